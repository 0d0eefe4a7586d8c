import type { BatchChange, BatchMember, LeftOut, TaskVersion } from '../../../shared/records/batch.ts';
import { git, gitFields } from '../../git/gitProcess.ts';
import type { Combined } from '../record/course.ts';
import { type AttributesFolder, withAttributesOf } from './attributesFolder.ts';
import { LEFT_OUT_WORDS } from './leftOutWords.ts';
import { isIn, mergeBase, mergeOnto, type OwnDifference, writeCommit } from './mergeOnto.ts';
import { branchesAtHost, completeHistory, fetchVersions } from './remoteBranches.ts';

/** A version at which a batch was held, with the commit of each change in it. */
export interface HeldVersion {
  readonly head: string;
  readonly members: readonly (TaskVersion & { readonly commit: string })[];
}

export interface CombineRequest {
  /** The project's clone. */
  readonly dir: string;
  readonly defaultBranch: string;
  /** In the order in which they go in. */
  readonly changes: readonly BatchChange[];
  /** The time of the commits. */
  readonly at: number;
  /** Newest first; only where the batch carries fixes. */
  readonly held?: readonly HeldVersion[];
  /** Whether a task's change merged, at that version where one is named. */
  readonly hasMerged: (taskId: string, head?: string) => boolean;
  /** For a change on top of another whose task is closed without a merge: the versions that it may be built on. */
  readonly unmergedBase: (change: BatchChange) => readonly string[] | undefined;
}

type Refusal = Omit<LeftOut, 'change' | 'reason'> & { readonly reason: string; readonly heldBase?: string };
type Judged =
  { readonly own: OwnDifference; readonly heldBase?: string } | { readonly out: Refusal } | 'waits';

/**
 * Writes one commit for each change on top of the default branch as its host has it now. What doesn't combine is left out
 * with a reason, and the rest goes on. The person's checkout, index and branches stay as they are.
 */
export async function combine(request: CombineRequest): Promise<Combined> {
  const { dir, defaultBranch, changes } = request;
  const atHost = await branchesAtHost(dir, [defaultBranch, ...changes.map(({ branch }) => branch)]);
  const base = atHost.get(defaultBranch);
  if (base === undefined) throw new Error(`The project's host has no branch "${defaultBranch}".`);
  await fetchVersions(dir, atHost);
  return withAttributesOf(dir, base, (folder) => new Combining(request, folder, base, atHost).run());
}

/** One combine: what it has written so far, and what it left out. */
class Combining {
  readonly #request: CombineRequest;
  readonly #folder: AttributesFolder;
  readonly #base: string;
  readonly #atHost: ReadonlyMap<string, string>;
  readonly #members: BatchMember[] = [];
  readonly #leftOut: LeftOut[] = [];
  readonly #waiting: BatchChange[] = [];
  /** The files of the version written so far. */
  #tree: string | undefined;

  constructor(
    request: CombineRequest,
    folder: AttributesFolder,
    base: string,
    atHost: ReadonlyMap<string, string>,
  ) {
    this.#request = request;
    this.#folder = folder;
    this.#base = base;
    this.#atHost = atHost;
  }

  async run(): Promise<Combined> {
    for (const change of this.#request.changes) await this.#take(change);
    return {
      base: this.#base,
      head: this.#head,
      members: this.#members,
      leftOut: this.#leftOut,
      waiting: this.#waiting,
    };
  }

  get #head(): string {
    return this.#members.at(-1)?.commit ?? this.#base;
  }

  async #take(change: BatchChange): Promise<void> {
    const judged = await this.#judge(change);
    if (judged === 'waits') {
      this.#waiting.push(change);
      return;
    }
    const known =
      'heldBase' in judged && judged.heldBase !== undefined
        ? { ...change, heldBase: judged.heldBase }
        : change;
    const written = 'out' in judged ? judged.out : await this.#write(change, judged.own);
    if (typeof written === 'string') {
      this.#members.push({ ...known, commit: written });
      return;
    }
    const { heldBase = known.heldBase, ...refusal } = written;
    this.#leftOut.push({ change: { ...known, ...(heldBase !== undefined && { heldBase }) }, ...refusal });
  }

  /** Where the change's own difference begins, or why it is not carried. */
  async #judge(change: BatchChange): Promise<Judged> {
    const { head, branch, onBatch, fix } = change;
    if (this.#atHost.get(branch) !== head) return out('moved', LEFT_OUT_WORDS.moved());
    const shared = await this.#sharedWithBase(head);
    if (shared === null) return out('unrelated', LEFT_OUT_WORDS.unrelated());
    const below = await this.#below(change, shared);
    if (below) return below;
    // A fix can have been in line before it was declared one.
    const held = fix && (await this.#heldUnder(change));
    if (onBatch && !held) {
      const all = onBatch.members.every(
        (one) => this.#carries(one) || this.#request.hasMerged(one.taskId, one.head),
      );
      if (!all) return out('batchChanged', LEFT_OUT_WORDS.batchChanged(short(onBatch.head)), { clash: true });
      if (await isIn(this.#folder, onBatch.head, head)) return { own: { from: onBatch.head, head } };
    }
    if (!held) return { own: { from: shared, head, isWhole: true } };
    const own = { from: held.head, head };
    if (await this.#touchesSentBack(held, own)) {
      const reason = LEFT_OUT_WORDS.fixClash(short(held.head));
      return { out: { kind: 'fixClash', reason, heldBase: held.head } };
    }
    return { own, heldBase: held.head };
  }

  async #sharedWithBase(head: string): Promise<string | null> {
    const shared = await mergeBase(this.#folder, this.#base, head);
    if (shared !== null || !(await completeHistory(this.#request.dir))) return shared;
    return mergeBase(this.#folder, this.#base, head);
  }

  /** Judges a change on top of another one that has not merged with its own history. */
  async #below(change: BatchChange, shared: string): Promise<Judged | undefined> {
    const { after, baseHead, head } = change;
    if (after === undefined || baseHead === undefined) return undefined;
    // Work that was brought up to date since then holds the merged change, whatever it was built on.
    const from = async (versions: readonly string[]): Promise<Judged | undefined> => {
      for (const version of versions) {
        if ((await isIn(this.#folder, version, head)) && !(await isIn(this.#folder, version, shared))) {
          return { own: { from: version, head } };
        }
      }
      return undefined;
    };
    const carried = this.#members.find(({ taskId }) => taskId === after);
    if (carried?.head === baseHead) return from([baseHead]);
    if (carried) return out('behindBase', LEFT_OUT_WORDS.behindBase(short(carried.head)));
    if (this.#request.hasMerged(after)) return from([baseHead]);
    const versions = this.#request.unmergedBase(change);
    return versions ? from(versions) : 'waits';
  }

  #carries({ taskId, head }: TaskVersion): boolean {
    return this.#members.some((member) => member.taskId === taskId && member.head === head);
  }

  /** The held version that a fix was first tried on, or else the newest that its branch builds on. */
  async #heldUnder({ head, heldBase }: BatchChange): Promise<HeldVersion | undefined> {
    const { held = [] } = this.#request;
    const first = held.filter((version) => version.head === heldBase);
    for (const version of [...first, ...held]) {
      if (await isIn(this.#folder, version.head, head)) return version;
    }
    return undefined;
  }

  async #touchesSentBack(held: HeldVersion, own: OwnDifference): Promise<boolean> {
    const gone = held.members.filter(
      (member) =>
        !this.#members.some(({ taskId }) => taskId === member.taskId) &&
        !this.#request.hasMerged(member.taskId),
    );
    if (gone.length === 0) return false;
    const files = new Set(await this.#filesBetween(own.from, own.head));
    for (const { commit } of gone) {
      if ((await this.#filesBetween(`${commit}^`, commit)).some((file) => files.has(file))) return true;
    }
    return false;
  }

  #filesBetween(from: string, to: string): Promise<readonly string[]> {
    const { dir, env } = this.#folder;
    return gitFields(dir, ['diff-tree', '-r', '-z', '--name-only', '--no-renames', from, to], { env });
  }

  /** The commit of the change on top of all that was written so far, or why there is none. */
  async #write(change: BatchChange, own: OwnDifference): Promise<string | Refusal> {
    const tree = await mergeOnto(this.#folder, this.#head, own);
    if (tree === undefined) return this.#clashOf(own);
    this.#tree ??= await this.#treeOf(this.#base);
    if (tree === this.#tree) return { kind: 'nothing', reason: LEFT_OUT_WORDS.nothing() };
    this.#tree = tree;
    const { title, body } = change;
    return writeCommit(this.#folder, tree, this.#head, commitWords(title, body), this.#request.at);
  }

  /** A change that combines with what stands below another one is kept out by that one. */
  async #clashOf(own: OwnDifference): Promise<Refusal> {
    let fits = (await mergeOnto(this.#folder, this.#base, own)) !== undefined;
    for (const { taskId: ahead, title, commit } of this.#members) {
      const fitted = fits;
      fits = (await mergeOnto(this.#folder, commit, own)) !== undefined;
      if (fitted && !fits) return { kind: 'ahead', reason: LEFT_OUT_WORDS.ahead(title), ahead, clash: true };
    }
    return { kind: 'conflict', reason: LEFT_OUT_WORDS.conflict() };
  }

  #treeOf(commit: string): Promise<string> {
    const { dir, env } = this.#folder;
    return git(dir, ['rev-parse', `${commit}^{tree}`], { env });
  }
}

function out(
  kind: LeftOut['kind'],
  reason: string,
  more: Pick<Refusal, 'clash'> = {},
): { readonly out: Refusal } {
  return { out: { kind, reason, ...more } };
}

function short(commit: string): string {
  return commit.slice(0, 10);
}

export function commitWords(title: string, body: string): string {
  return body.trim() === '' ? `${title}\n` : `${title}\n\n${body.trimEnd()}\n`;
}
