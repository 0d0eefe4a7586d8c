import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { git, repository } from '../gitRepos.ts';
import type { HostedRun } from './hostedRuns.ts';

export type MergeMethod = 'merge' | 'squash' | 'rebase';
export type Permission = 'admin' | 'write' | 'read';

/** A check run as an app reports it; without a conclusion it still runs. */
export interface HostedCheck {
  readonly name: string;
  readonly conclusion?: 'success' | 'failure' | 'neutral' | 'cancelled' | 'skipped' | 'timed_out';
  readonly summary?: string;
}

export interface HostedStatus {
  readonly context: string;
  readonly state: 'success' | 'failure' | 'error' | 'pending';
  readonly description?: string;
}

export interface HostedComment {
  readonly id: number;
  readonly login: string;
  body: string;
}

export interface HostedPull {
  readonly number: number;
  readonly login: string;
  readonly from: HostedProject;
  readonly branch: string;
  base: string;
  title: string;
  body: string;
  draft: boolean;
  state: 'open' | 'closed';
  mergedAs?: string;
  /** GitHub's merge queue holds it. */
  queued?: true;
  maintainersMayPush: boolean;
  headSha: string;
  updatedAt: number;
  readonly comments: HostedComment[];
}

export interface MergeOrder {
  /** The head that the change must still have. */
  readonly sha?: string | undefined;
  readonly method: MergeMethod;
  readonly title?: string | undefined;
  readonly message?: string | undefined;
  readonly bypassesRules?: boolean | undefined;
}

export interface NewProject {
  readonly private?: boolean;
  readonly files?: Readonly<Record<string, string>>;
  /** What others than its owner may do. */
  readonly members?: Readonly<Record<string, Permission>>;
}

const AS_GITHUB = ['-c', 'user.name=GitHub', '-c', 'user.email=noreply@github.test'];
const REFUSED = 1;

/** A project on the stand-in: a bare repository with its pull requests, which it really merges. */
export class HostedProject {
  readonly id: number;
  readonly owner: string;
  readonly name: string;
  readonly isPrivate: boolean;
  /** Its bare repository. */
  readonly dir: string;
  readonly parent: HostedProject | undefined;
  readonly members = new Map<string, Permission>();
  readonly pulls: HostedPull[] = [];
  /** Runs of its workflows, the newest first. */
  readonly runs: HostedRun[] = [];
  readonly checks = new Map<string, HostedCheck[]>();
  readonly statuses = new Map<string, HostedStatus[]>();
  /** Checks without which nothing is merged. */
  requiredChecks: readonly string[] = [];
  mergeMethods: readonly MergeMethod[] = ['merge', 'squash', 'rebase'];
  /** Merges go through a queue, which takes them in only when `runQueue` is called. */
  hasQueue = false;
  /** Rules of the default branch, as GitHub tells them; `bypass` is who may skip their set. */
  rules: readonly Readonly<Record<string, unknown>>[] = [];
  defaultBranch = 'main';
  updatedAt = Date.now();
  #lastNumber = 0;

  constructor(id: number, root: string, fullName: string, made: NewProject, parent?: HostedProject) {
    const [owner = '', name = ''] = fullName.split('/');
    this.id = id;
    this.owner = owner;
    this.name = name;
    this.isPrivate = made.private ?? false;
    this.parent = parent;
    for (const [login, permission] of Object.entries(made.members ?? {})) this.members.set(login, permission);
    this.dir = join(root, `${fullName}.git`);
    mkdirSync(dirname(this.dir), { recursive: true });
    const seed = parent?.dir ?? repository(mkdtempSync(join(tmpdir(), 'ambrovex-seed-')), made.files);
    git(dirname(this.dir), ...AS_GITHUB, 'clone', '-q', '--bare', '--no-local', seed, this.dir);
    git(this.dir, 'remote', 'remove', 'origin');
    if (parent === undefined) rmSync(seed, { recursive: true, force: true });
  }

  get fullName(): string {
    return `${this.owner}/${this.name}`;
  }

  permissionOf(login: string | undefined): Permission | undefined {
    if (login === this.owner) return 'admin';
    return (login && this.members.get(login)) || (this.isPrivate ? undefined : 'read');
  }

  mayPush(login: string | undefined): boolean {
    return ['admin', 'write'].includes(this.permissionOf(login) ?? '');
  }

  /** The commit of a branch, or nothing. */
  tip(branch: string): string | undefined {
    return this.commitAt(`refs/heads/${branch}`);
  }

  commitAt(name: string): string | undefined {
    try {
      return git(this.dir, 'rev-parse', '--verify', '--quiet', '--end-of-options', `${name}^{commit}`);
    } catch (error) {
      if (statusOf(error) === REFUSED) return undefined;
      throw error;
    }
  }

  /** Reports a check on a version anew. */
  check(sha: string, check: HostedCheck): void {
    this.checks.set(sha, [...(this.checks.get(sha) ?? []).filter(({ name }) => name !== check.name), check]);
  }

  status(sha: string, status: HostedStatus): void {
    const others = (this.statuses.get(sha) ?? []).filter(({ context }) => context !== status.context);
    this.statuses.set(sha, [...others, status]);
  }

  open(
    pull: Pick<HostedPull, 'login' | 'from' | 'branch' | 'base' | 'title' | 'body' | 'draft'>,
  ): HostedPull {
    this.#lastNumber += 1;
    const opened: HostedPull = {
      ...pull,
      number: this.#lastNumber,
      state: 'open',
      maintainersMayPush: pull.from !== this,
      headSha: '',
      updatedAt: Date.now(),
      comments: [],
    };
    this.pulls.push(opened);
    this.refresh(opened);
    return opened;
  }

  /** Takes in what was pushed to the change's branch since. */
  refresh(pull: HostedPull): HostedPull {
    const head = pull.from.tip(pull.branch);
    if (pull.state === 'closed' || head === undefined || head === pull.headSha) return pull;
    const kept = `refs/pull/${pull.number}/head`;
    git(this.dir, 'fetch', '-q', pull.from.dir, `+refs/heads/${pull.branch}:${kept}`);
    pull.headSha = head;
    pull.updatedAt = Date.now();
    return pull;
  }

  /** Whether it would merge now, in GitHub's words. */
  mergeableState(pull: HostedPull): 'clean' | 'dirty' | 'blocked' | 'draft' | 'unstable' {
    if (this.#mergedTree(pull) === undefined) return 'dirty';
    if (pull.draft) return 'draft';
    if (this.#missingCheck(pull) !== undefined) return 'blocked';
    const ended = this.checks.get(pull.headSha) ?? [];
    return ended.every(({ conclusion }) => conclusion === 'success') ? 'clean' : 'unstable';
  }

  /** Merges a change and answers its merge commit, or says why it can't. */
  merge(pull: HostedPull, order: MergeOrder): { readonly sha: string } | { readonly refusal: string } {
    this.refresh(pull);
    if (order.sha !== undefined && order.sha !== pull.headSha) {
      return { refusal: 'Head branch was modified. Review and try the merge again.' };
    }
    const missing = order.bypassesRules ? undefined : this.#missingCheck(pull);
    if (missing !== undefined) return { refusal: `Required status check "${missing}" is expected.` };
    const onto = this.tip(pull.base) ?? '';
    const tree = this.#mergedTree(pull);
    if (tree === undefined) return { refusal: 'Merge conflict: the pull request could not be merged.' };
    const title = order.title ?? `${pull.title} (#${pull.number})`;
    const words = order.message ? `${title}\n\n${order.message}` : title;
    const sha =
      order.method === 'rebase'
        ? this.#rebased(pull.headSha, onto)
        : git(
            this.dir,
            ...AS_GITHUB,
            'commit-tree',
            tree,
            ...['-p', onto, ...(order.method === 'merge' ? ['-p', pull.headSha] : []), '-m', words],
          );
    git(this.dir, 'update-ref', `refs/heads/${pull.base}`, sha, onto);
    pull.state = 'closed';
    pull.mergedAs = sha;
    delete pull.queued;
    pull.updatedAt = Date.now();
    return { sha };
  }

  /** The merge queue takes in what it holds. */
  runQueue(): void {
    for (const pull of this.pulls.filter(({ queued }) => queued)) {
      this.merge(pull, { method: 'squash' });
      delete pull.queued;
    }
  }

  #missingCheck({ headSha }: HostedPull): string | undefined {
    const passed = [
      ...(this.checks.get(headSha) ?? []).filter(({ conclusion }) => conclusion === 'success'),
      ...(this.statuses.get(headSha) ?? [])
        .filter(({ state }) => state === 'success')
        .map(({ context }) => ({ name: context })),
    ].map(({ name }) => name);
    return this.requiredChecks.find((name) => !passed.includes(name));
  }

  #mergedTree({ base, headSha }: HostedPull): string | undefined {
    try {
      return git(this.dir, 'merge-tree', '--write-tree', `refs/heads/${base}`, headSha);
    } catch (error) {
      if (statusOf(error) === REFUSED) return undefined;
      throw error;
    }
  }

  #rebased(head: string, onto: string): string {
    const place = mkdtempSync(join(tmpdir(), 'ambrovex-rebase-'));
    try {
      git(this.dir, 'worktree', 'add', '-q', '--force', '--detach', place, head);
      git(place, ...AS_GITHUB, 'rebase', '-q', onto);
      return git(place, 'rev-parse', 'HEAD');
    } finally {
      git(this.dir, 'worktree', 'remove', '--force', place);
    }
  }
}

/** The exit code of a git run that failed. */
function statusOf(error: unknown): unknown {
  return error instanceof Error && 'status' in error ? error.status : undefined;
}
