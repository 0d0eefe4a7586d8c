import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { commit, git, repository } from '../gitRepos.ts';

export type MergeMethod = 'merge' | 'squash' | 'rebase';
export type Permission = 'admin' | 'write' | 'read';

export interface HostedComment {
  readonly id: number;
  readonly login: string;
  body: string;
}

/** A change request, whatever its host calls it. */
export interface HostedPull<Project> {
  readonly number: number;
  readonly login: string;
  readonly from: Project;
  readonly branch: string;
  base: string;
  title: string;
  body: string;
  draft: boolean;
  state: 'open' | 'closed';
  mergedAs?: string;
  /** A merge queue of the host's holds it. */
  queued?: true;
  maintainersMayPush: boolean;
  headSha: string;
  updatedAt: number;
  readonly comments: HostedComment[];
}

export interface NewProject {
  readonly private?: boolean;
  readonly files?: Readonly<Record<string, string>>;
  /** What others than its owner may do. */
  readonly members?: Readonly<Record<string, Permission>>;
}

const AS_HOST = ['-c', 'user.name=Code host', '-c', 'user.email=noreply@host.test'];
const REFUSED = 1;

/** A project on a stand-in of any code host: a bare repository with its change requests, which it really merges. */
export class HostedRepository<Self extends HostedRepository<Self>> {
  readonly id: number;
  /** All that stands before its name. */
  owner: string;
  name: string;
  /** What it was called before. */
  readonly formerNames: string[] = [];
  isPrivate: boolean;
  /** Its bare repository. */
  readonly dir: string;
  readonly parent: Self | undefined;
  readonly members = new Map<string, Permission>();
  readonly pulls: HostedPull<Self>[] = [];
  defaultBranch = 'main';
  updatedAt = Date.now();
  #lastNumber = 0;
  /** Commits that are there; none ever goes. */
  readonly #known = new Set<string>();

  constructor(id: number, root: string, fullName: string, made: NewProject, parent?: Self) {
    this.id = id;
    this.owner = dirname(fullName);
    this.name = fullName.slice(this.owner.length + 1);
    this.isPrivate = made.private ?? false;
    this.parent = parent;
    for (const [login, permission] of Object.entries(made.members ?? {})) this.members.set(login, permission);
    this.dir = join(root, `${fullName}.git`);
    mkdirSync(dirname(this.dir), { recursive: true });
    const seed = parent?.dir ?? repository(mkdtempSync(join(tmpdir(), 'ambrovex-seed-')), made.files);
    git(dirname(this.dir), ...AS_HOST, 'clone', '-q', '--bare', '--no-local', seed, this.dir);
    git(this.dir, 'remote', 'remove', 'origin');
    if (parent === undefined) rmSync(seed, { recursive: true, force: true });
  }

  get fullName(): string {
    return `${this.owner}/${this.name}`;
  }

  /** It stays the same project, under another name or with another owner. */
  rename(fullName: string): void {
    this.formerNames.push(this.fullName);
    this.owner = dirname(fullName);
    this.name = fullName.slice(this.owner.length + 1);
  }

  permissionOf(login: string | undefined): Permission | undefined {
    if (login === this.owner) return 'admin';
    return (login && this.members.get(login)) || (this.isPrivate ? undefined : 'read');
  }

  mayPush(login: string | undefined): boolean {
    return ['admin', 'write'].includes(this.permissionOf(login) ?? '');
  }

  /** The commit of a branch, or nothing. Every request asks for some, so no git is started for it. */
  tip(branch: string): string | undefined {
    const name = `refs/heads/${branch}`;
    const own = textOf(join(this.dir, name));
    if (own !== undefined) return own.trim();
    const packed = textOf(join(this.dir, 'packed-refs'))?.split('\n') ?? [];
    return packed.find((line) => line.endsWith(` ${name}`))?.split(' ')[0];
  }

  commitAt(name: string): string | undefined {
    if (this.#known.has(name)) return name;
    const id = this.#answerOf('rev-parse', '--verify', '--quiet', '--end-of-options', `${name}^{commit}`);
    if (id) this.#known.add(id);
    return id;
  }

  /** Commits files on a branch, as a push would bring them. */
  push(branch: string, files: Readonly<Record<string, string>>): string {
    const copy = mkdtempSync(join(tmpdir(), 'ambrovex-push-'));
    try {
      git(this.dir, 'clone', '-q', this.dir, copy);
      git(copy, 'checkout', '-q', '-B', branch, this.tip(branch) ?? 'HEAD');
      const sha = commit(copy, files);
      git(copy, 'push', '-q', 'origin', branch);
      return sha;
    } finally {
      rmSync(copy, { recursive: true, force: true });
    }
  }

  open(
    pull: Pick<HostedPull<Self>, 'login' | 'from' | 'branch' | 'base' | 'title' | 'body' | 'draft'>,
  ): HostedPull<Self> {
    this.#lastNumber += 1;
    const opened: HostedPull<Self> = {
      ...pull,
      number: this.#lastNumber,
      state: 'open',
      maintainersMayPush: pull.from.id !== this.id,
      headSha: '',
      updatedAt: Date.now(),
      comments: [],
    };
    this.pulls.push(opened);
    this.refresh(opened);
    return opened;
  }

  /** Takes in what was pushed to the change's branch since. */
  refresh(pull: HostedPull<Self>): HostedPull<Self> {
    const head = pull.from.tip(pull.branch);
    if (pull.state === 'closed' || head === undefined || head === pull.headSha) return pull;
    const kept = `refs/pull/${pull.number}/head`;
    git(this.dir, 'fetch', '-q', pull.from.dir, `+refs/heads/${pull.branch}:${kept}`);
    pull.headSha = head;
    pull.updatedAt = Date.now();
    return pull;
  }

  /** Whether the change can go in without a conflict. */
  mergesCleanly(pull: HostedPull<Self>): boolean {
    return this.#mergedTree(pull) !== undefined;
  }

  /** Whether the change holds all that its base has. */
  isUpToDate({ base, headSha }: HostedPull<Self>): boolean {
    return this.#answerOf('merge-base', '--is-ancestor', `refs/heads/${base}`, headSha) !== undefined;
  }

  /** The files that a commit changes, by their names before and after it. */
  changedFiles(commit: string): readonly { readonly before?: string; readonly after?: string }[] {
    const show = ['-r', '-m', '--first-parent', '--root', '--no-commit-id', '--name-status', '-M'];
    const lines = git(this.dir, 'diff-tree', ...show, commit)
      .split('\n')
      .filter(Boolean);
    return lines.map((line) => {
      const [letter = '', first = '', second = first] = line.split('\t');
      return { ...(letter !== 'A' && { before: first }), ...(letter !== 'D' && { after: second }) };
    });
  }

  /** Moves the base to what the merge makes of it, and answers that commit; nothing where there is a conflict. */
  putIn(pull: HostedPull<Self>, method: MergeMethod, words: string): string | undefined {
    const onto = this.tip(pull.base) ?? '';
    const tree = this.#mergedTree(pull);
    if (tree === undefined) return undefined;
    const parents = ['-p', onto, ...(method === 'merge' ? ['-p', pull.headSha] : [])];
    const sha =
      method === 'rebase'
        ? this.#rebased(pull.headSha, onto)
        : git(this.dir, ...AS_HOST, 'commit-tree', tree, ...parents, '-m', words);
    this.settle(pull, sha);
    return sha;
  }

  /** The base is at this commit now, and the change merged. */
  settle(pull: HostedPull<Self>, sha: string): void {
    git(this.dir, 'update-ref', `refs/heads/${pull.base}`, sha);
    pull.state = 'closed';
    pull.mergedAs = sha;
    delete pull.queued;
    pull.updatedAt = Date.now();
  }

  #mergedTree({ base, headSha }: HostedPull<Self>): string | undefined {
    return this.#answerOf('merge-tree', '--write-tree', `refs/heads/${base}`, headSha);
  }

  #rebased(head: string, onto: string): string {
    const place = mkdtempSync(join(tmpdir(), 'ambrovex-rebase-'));
    try {
      git(this.dir, 'worktree', 'add', '-q', '--force', '--detach', place, head);
      git(place, ...AS_HOST, 'rebase', '-q', onto);
      return git(place, 'rev-parse', 'HEAD');
    } finally {
      git(this.dir, 'worktree', 'remove', '--force', place);
    }
  }

  /** What git prints, or nothing where its answer is no. */
  #answerOf(...args: readonly string[]): string | undefined {
    try {
      return git(this.dir, ...args);
    } catch (error) {
      if (error instanceof Error && 'status' in error && error.status === REFUSED) return undefined;
      throw error;
    }
  }
}

function textOf(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return undefined;
  }
}
