import { errorWords } from '../../../shared/common/errorWords.ts';
import type { MergeWay, MergeWays } from '../../../shared/forge/forgeKinds.ts';
import { said, saidLine } from '../../../shared/i18n/said.ts';
import { type CheckReading, isOpenCheck, isRedCheck } from '../../../shared/records/changeChecks.ts';
import { overridePasses } from '../../../shared/records/holdOverride.ts';
import type { QueueApprovalRemoval } from '../../../shared/records/mergeApproval.ts';
import { softHoldWords } from '../../../shared/words/holds.ts';
import { ForgeError, ForgeMergeUnconfirmed, isTransientForgeFailure } from '../../forge/failures.ts';
import type { ForgeChange, ForgePull, PutInResult } from '../../forge/forge.ts';
import { requireNamedTitle } from '../../forge/namedTitle.ts';
import { mergeNewsWake } from '../../wakes/settling.ts';
import { BATCH_MERGE_WORDS } from '../batchRoadWords.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type {
  ChangeMerges,
  LastLook,
  LocatedChange,
  MergeGuard,
  MergeOutcome,
  MergeStop,
  ReviewedMerge,
} from '../settlingCore.ts';
import { pushedChange } from '../story/publishStory.ts';
import { approvedChange, batchOutcome } from './batchedMerge.ts';
import { OutsideMerges } from './outsideMerges.ts';

type Host = ConstructorParameters<typeof OutsideMerges>[0] &
  Pick<
    SettleServiceHost,
    'batches' | 'changes' | 'checks' | 'crew' | 'exclusion' | 'inbox' | 'namingRule' | 'repoOf' | 'stories'
  >;

const ATTEMPTS = 3;
/** What the captain reads while checks hold a merge. */
export const MERGE_CHECKS_HOLD_REASON = 'not every check of this version has passed';

/** A last look stopped the merge; nothing was sent. */
class MergeWithdrawn extends Error {
  override readonly name = 'MergeWithdrawn';
}

/** Something on the way to the merge holds it; nothing was sent. */
class MergeHeld extends Error {
  override readonly name = 'MergeHeld';
  readonly outcome: MergeOutcome;

  constructor(text: string, more: Omit<MergeOutcome, 'ok' | 'text'> = {}) {
    super(text);
    this.outcome = { ok: false, text, ...more };
  }
}

/** What is merged: the task's own change, unless another one was reviewed for it. */
interface MergedChange extends LocatedChange {
  readonly reviewed?: ReviewedMerge;
}

/** Puts a task's change in through its code host, at exactly the version whose checks and story it has just read. */
export class ChangeMerge implements ChangeMerges {
  readonly #host: Host;
  readonly #outside: OutsideMerges;

  constructor(host: Host) {
    this.#host = host;
    this.#outside = new OutsideMerges(host);
  }

  async merge(taskId: string, guard?: MergeGuard, boundary?: LastLook): Promise<MergeOutcome> {
    const located = this.#host.changes.locate(taskId);
    if (typeof located === 'string') return { ok: false, text: `Cannot merge: ${located}` };
    if (located.delivery === 'queue-pr') {
      try {
        return await this.#joinBatch(located, guard);
      } catch (error) {
        if (error instanceof MergeHeld) return error.outcome;
        throw error;
      }
    }
    // A request under an approval leaves once. Without one, what only failed in passing is tried again from the start.
    return this.#send(located, guard === undefined ? ATTEMPTS : 1, guard, boundary);
  }

  async mergeReviewed(taskId: string, reviewed: ReviewedMerge, guard?: MergeGuard): Promise<MergeOutcome> {
    const located = this.#host.changes.locate(taskId);
    if (typeof located === 'string') return { ok: false, text: `Cannot merge: ${located}` };
    return this.#send({ ...located, reviewed }, 1, guard);
  }

  async #send(
    located: MergedChange,
    attempts: number,
    guard: MergeGuard | undefined,
    boundary?: LastLook,
  ): Promise<MergeOutcome> {
    for (let attempt = 1; ; attempt += 1) {
      try {
        return await this.#attempt(located, guard, boundary);
      } catch (error) {
        const outcome = await this.#failed(located, guard, error);
        if (outcome !== 'again') return outcome;
        if (attempt >= attempts) return refusedBy(error);
      }
    }
  }

  async removeQueuedApproval(taskId: string, { target, head }: QueueApprovalRemoval): Promise<void> {
    if (this.#host.batches.standing(target.repoId, taskId, head)) {
      return this.#host.batches.withdraw(target.repoId, taskId);
    }
    const located = this.#host.changes.locate(taskId);
    if (typeof located === 'string' || target.prNumber === undefined) return;
    if (!(await located.forge.inHostQueue?.(target.prNumber))) return;
    throw new Error('This app cannot remove the queued approval.');
  }

  reconcileMerged(taskId: string): Promise<boolean> {
    return this.#outside.reconcile(taskId);
  }

  async #attempt(
    located: MergedChange,
    guard: MergeGuard | undefined,
    boundary: LastLook | undefined,
  ): Promise<MergeOutcome> {
    const { forge, branch, reviewed } = located;
    const change = reviewed?.change ?? (await forge.changeFor(branch));
    if (change === null) return this.#withoutOpenChange(located, guard);
    if (guard) this.#requireApproved(located, change, guard);
    // Checks may be among the rules that the captain said to skip.
    const reading = reviewed?.pastRules ? undefined : await this.#readChecks(located.task.id, change, forge);
    const requireChecks = () => reading && this.#requireChecks(located, change, reading, guard);
    requireChecks();
    this.#requireName(located, change);
    this.#requireStory(located, change);
    const way = reviewed?.pastRules?.way ?? wayOf(await forge.mergeWays());
    if (guard?.prNumber !== undefined) {
      const pull = await forge.pull(guard.prNumber);
      if (pull.merged || pull.state === 'closed') return this.#withoutOpenChange(located, guard);
      if (pull.headSha !== guard.head) throw moved(this.#label(located, change), guard.head);
    }
    const squashMessage = this.#requireStory(located, change);
    const lastCheck = () => {
      // The captain may have taken back meanwhile what let failed checks or an unpublished story pass.
      requireChecks();
      this.#requireStory(located, change);
      this.#lastLook(located.task.id, change.headSha, guard, boundary);
      reviewed?.pastRules?.sent();
    };
    const worded = { ...change, ...(squashMessage !== undefined && { squashMessage }) };
    const put =
      reviewed?.pastRules && way && forge.putInSkippingRules
        ? await forge.putInSkippingRules(worded, change.headSha, { way, lastCheck })
        : await forge.putIn(worded, change.headSha, way, lastCheck);
    return this.#merged(located, change, put);
  }

  /** Puts an approved version in line for its project's next batch, or says how it stands there. */
  async #joinBatch(located: LocatedChange, guard: MergeGuard | undefined): Promise<MergeOutcome> {
    const { forge, branch, repo, task } = located;
    const { batches } = this.#host;
    const { needsCard, needsCardPlain } = BATCH_MERGE_WORDS;
    if (!guard) return { ok: false, text: needsCard, plain: needsCardPlain };
    const place = () => batches.standing(repo.id, task.id, guard.head);
    const before = place();
    if (before?.state === 'merged') return batchOutcome(forge, before);
    const change = await pushedChange(forge, branch);
    if (change === null) throw new MergeHeld(`Cannot merge: ${branch} is not on ${forge.place}.`);
    if (change.headSha !== guard.head) throw moved(branch, guard.head);
    const reading = await this.#readChecks(task.id, change, forge);
    const now = place();
    if (now) {
      // Its story may have been told anew since it went in line.
      const isIn = now.state === 'waiting' || now.state === 'in-batch';
      if (isIn) await batches.revise(repo.id, approvedChange(this.#host, task.id, guard.head));
      return batchOutcome(forge, now);
    }
    this.#requireChecks(located, change, reading, guard);
    this.#requireStory(located, change);
    const approved = approvedChange(this.#host, task.id, guard.head);
    this.#requireName(located, { ...change, title: approved.title });
    const refusal = guard.beforeDispatch(guard.head);
    if (refusal !== undefined) {
      const words = refusal.replace(/\.$/, '');
      return { ok: false, text: `Cannot merge: ${words}.`, stop: 'withdrawn', plain: words };
    }
    await batches.enqueue(repo.id, approved);
    return batchOutcome(forge, { state: 'waiting', place: 'line' });
  }

  /** Nothing of this waits, and the request leaves right behind it. */
  #lastLook(
    taskId: string,
    head: string,
    guard: MergeGuard | undefined,
    boundary: LastLook | undefined,
  ): void {
    const refusal = guard?.beforeDispatch(head) ?? boundary?.(head);
    if (refusal !== undefined) throw new MergeWithdrawn(refusal);
    guard?.leaves(head);
    this.#host.exclusion.mergeLeaves(taskId);
  }

  #merged(located: LocatedChange, change: ForgeChange, put: PutInResult): MergeOutcome {
    const { place } = located.forge;
    const label = this.#label(located, change);
    if (put.queued) {
      const text = `${label} waits in ${place}'s merge queue, which merges it or says why not.`;
      return { ok: false, text, stop: 'queue', plain: `it waits in ${place}'s merge queue` };
    }
    const isNewer = put.mergedHead !== undefined && put.mergedHead !== change.headSha;
    const fills = { change: label, place };
    const { text: line, said: lineSaid } = saidLine(
      isNewer ? said('mergedChangeNewerOn', fills) : said('mergedChangeOn', fills),
    );
    return {
      ok: true,
      text: change.url === null ? `${line}.` : `${line}. ${change.url}`,
      line,
      lineSaid,
      receipt: { head: put.mergedHead ?? change.headSha, sha: put.sha },
    };
  }

  /** The change left the branch: it was merged, closed, or was never opened. */
  async #withoutOpenChange(located: MergedChange, guard: MergeGuard | undefined): Promise<MergeOutcome> {
    const { forge, branch } = located;
    const number = this.#numberOf(located, guard);
    if (number === undefined) {
      throw new MergeHeld(`Cannot merge: ${branch} has no open pull request.`, {
        plain: 'it has no pull request',
      });
    }
    const pull = await forge.pull(number);
    const label = forge.label({ number });
    if (pull.merged) return alreadyMerged(label, forge.place, pull, guard?.head);
    if (pull.state === 'open') {
      throw new MergeHeld(`Cannot merge: ${label} is open, but not from ${branch}.`, { stop: 'identity' });
    }
    throw new MergeHeld(`Cannot merge: ${label} is closed, and was not merged.`, {
      stop: 'closed',
      plain: 'its pull request was closed',
    });
  }

  #requireApproved({ forge }: LocatedChange, change: ForgeChange, { prNumber, head }: MergeGuard): void {
    if (change.number !== prNumber) {
      const approved = prNumber === undefined ? 'pushed branch' : forge.label({ number: prNumber });
      const text = `Cannot merge: the branch's open pull request is ${forge.label(change)}, not the ${approved} the captain approved.`;
      throw new MergeHeld(text, {
        stop: 'identity',
        plain: 'its pull request is not the one you approved',
      });
    }
    if (change.headSha !== head) throw moved(forge.label(change), head);
  }

  #requireChecks(
    { task }: LocatedChange,
    change: ForgeChange,
    reading: CheckReading,
    guard: MergeGuard | undefined,
  ): void {
    if (reading.overall === 'green') return;
    const { delivery } = this.#host.tasks.get(task.id) ?? {};
    if (overridePasses(delivery, 'checks', change.headSha)) return;
    const red = reading.items.filter(isRedCheck).map(({ name }) => name);
    // The captain saw these very failures and said to merge anyway; nothing else may be open.
    const passed = guard?.passedChecks ?? [];
    if (red.length > 0 && red.every((name) => passed.includes(name)) && onlyFailed(reading)) return;
    const named = red.length > 0 ? `the checks failed: ${red.join(', ')}` : heldBy(reading);
    const text = `Cannot merge yet: ${MERGE_CHECKS_HOLD_REASON}; ${named}. ${softHoldWords('checks', 'steerwright')}`;
    const plain = red.length > 0 && guard ? 'the checks failed' : MERGE_CHECKS_HOLD_REASON;
    throw new MergeHeld(text, { stop: 'checks', notGreen: true, plain });
  }

  async #readChecks(
    taskId: string,
    change: ForgeChange,
    forge: LocatedChange['forge'],
  ): Promise<CheckReading> {
    try {
      return await this.#host.checks.readAt(taskId, change, forge);
    } catch (error) {
      if (isTransientForgeFailure(error)) throw error;
      const problem = errorWords(error);
      throw new MergeHeld(`Cannot merge: the checks could not be read. ${problem}`, { problem });
    }
  }

  #requireName(located: MergedChange, change: ForgeChange): void {
    try {
      requireNamedTitle(change.title, this.#host.namingRule());
    } catch (error) {
      const named = { change: this.#label(located, change), why: errorWords(error) };
      this.#tellMisnamed(located.task.id, { ...named, ...(located.reviewed && { isReviewed: true }) });
      throw new MergeHeld(`Cannot merge: ${errorWords(error)}`, {
        stop: 'name',
        plain: "its title does not follow the project's rule",
      });
    }
  }

  /** Its crewmate gives it another title. Whoever asked for the merge may ask again until then. */
  #tellMisnamed(
    taskId: string,
    news: { readonly change: string; readonly why: string; readonly isReviewed?: true },
  ): void {
    const { crew, inbox } = this.#host;
    const once = `misnamed:${news.change}:${news.why}`;
    if (inbox.woken(taskId, once)) return;
    void crew.steer
      .steerInternal(taskId, { ...mergeNewsWake({ what: 'misnamed', ...news }), once })
      .catch((error: unknown) =>
        console.error(`[settle] Task ${taskId}'s crewmate didn't hear of its change's title:`, error),
      );
  }

  /** Answers what the commit says under its title. */
  #requireStory({ task, forge, reviewed }: MergedChange, change: ForgeChange): string | undefined {
    // The saved story tells of the task's own change.
    if (reviewed) return undefined;
    const { delivery } = this.#host.tasks.get(task.id) ?? {};
    if ((delivery?.presentation?.revisions.length ?? 0) === 0) return undefined;
    if (overridePasses(delivery, 'story', change.headSha)) return change.body;
    try {
      this.#host.stories.assertPublished(task.id, change, forge);
      return this.#host.stories.commitMessage(task.id);
    } catch (error) {
      throw new MergeHeld(`Cannot merge: ${errorWords(error)}`, {
        stop: 'story',
        plain: 'its story is not published at this version',
      });
    }
  }

  /** What an attempt's failure means; "again" where nothing is known to have come of it and it may be asked anew. */
  async #failed(
    located: MergedChange,
    guard: MergeGuard | undefined,
    error: unknown,
  ): Promise<MergeOutcome | 'again'> {
    if (error instanceof MergeHeld) return error.outcome;
    if (error instanceof MergeWithdrawn) {
      const words = error.message.replace(/\.$/, '');
      return { ok: false, text: `Cannot merge: ${words}.`, stop: 'withdrawn', plain: words };
    }
    if (error instanceof ForgeMergeUnconfirmed) return this.#readBack(located, guard, error);
    if (isTransientForgeFailure(error)) return 'again';
    const outcome = refusedBy(error);
    if (error instanceof ForgeError && error.failure === 'sign-in') {
      const { forge, repo } = located;
      return { ...outcome, signIn: { host: forge.host, name: forge.place, repoId: repo.id } };
    }
    return (await this.#conflicts(located, guard)) ? { ...outcome, stop: 'conflict' } : outcome;
  }

  /** The request left and nobody knows what came of it: the host says, and nothing is sent again on a guess. */
  async #readBack(
    located: MergedChange,
    guard: MergeGuard | undefined,
    error: ForgeMergeUnconfirmed,
  ): Promise<MergeOutcome | 'again'> {
    const { forge, branch, reviewed } = located;
    const number = this.#numberOf(located, guard);
    const pull = number === undefined ? undefined : await forge.pull(number).catch(() => undefined);
    const label = forge.label({ number, branch });
    if (pull?.merged) return alreadyMerged(label, forge.place, pull, guard?.head);
    if (!guard && !reviewed && !forge.mergeNamesNoVersion && pull?.state === 'open') return 'again';
    const { mergeTask, message: problem } = error;
    return {
      ok: false,
      text: `The merge of ${label} was sent, and its outcome is unknown: it is still being read back. ${problem}`,
      stop: 'outcome',
      plain: `${forge.place} has not said yet whether it merged it`,
      problem,
      mergeTask,
    };
  }

  async #conflicts(located: MergedChange, guard: MergeGuard | undefined): Promise<boolean> {
    const number = this.#numberOf(located, guard);
    if (number === undefined) return false;
    const pull = await located.forge.pull(number).catch(() => undefined);
    return pull?.readiness === 'conflict';
  }

  #numberOf({ task, reviewed }: MergedChange, guard: MergeGuard | undefined): number | undefined {
    const own = () => this.#host.tasks.get(task.id)?.delivery?.prNumber;
    return guard?.prNumber ?? reviewed?.change.number ?? own();
  }

  #label({ forge, branch }: LocatedChange, { number }: ForgeChange): string {
    return forge.label({ number, branch });
  }
}

/** The answer about a change that needs no merge any more. */
export function alreadyMerged(
  label: string,
  place: string,
  { headSha, mergedSha }: ForgePull,
  approved?: string,
): MergeOutcome {
  return {
    ok: true,
    text: `${label} is already merged on ${place}.`,
    receipt: { head: approved ?? headSha, sha: mergedSha, already: true },
  };
}

function moved(label: string, head: string): MergeHeld {
  const stop: MergeStop = 'moved';
  return new MergeHeld(`Cannot merge: ${label} moved past ${head}, the approved version.`, {
    stop,
    plain: 'its branch moved past the version that you approved',
  });
}

function refusedBy(error: unknown): MergeOutcome {
  const problem = errorWords(error);
  return { ok: false, text: `Cannot merge: ${problem}`, problem };
}

/** One commit for a change, where the project allows that. */
export function wayOf({ squash, merge, rebase }: MergeWays): MergeWay | undefined {
  if (squash) return 'squash';
  if (merge) return 'merge';
  return rebase ? 'rebase' : undefined;
}

function onlyFailed({ items, complete = true }: CheckReading): boolean {
  return complete && !items.some(isOpenCheck);
}

function heldBy({ items, complete = true, problem }: CheckReading): string {
  const open = items.filter(isOpenCheck).map(({ name }) => name);
  if (open.length > 0) return `still open: ${open.join(', ')}`;
  return complete ? 'none has run yet' : (problem ?? 'the host did not list them all');
}
