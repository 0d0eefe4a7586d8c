import { errorWords } from '../../shared/common/errorWords.ts';
import type { DefaultBranchFetch, FetchOptions } from '../git/defaultBranch.ts';
import type { NamingRule } from '../git/naming.ts';
import type { RemoteAddress } from '../git/taskRemotes.ts';
import type { TaskShell } from '../processes/hostEnv.ts';

/** The folders of the tasks' working copies, all on one disk: a copy changes its place by a rename. */
export interface WorkspacePaths {
  /** One folder for each task, named by the task's id. */
  readonly worktreesDir: string;
  /** Copies that wait for their deletion. */
  readonly worktreeTrashDir: string;
  /** Copies that are kept ready for a later task. */
  readonly worktreePoolDir: string;
  /** The repository of tasks without a project. */
  readonly defaultWorkspaceDir: string;
}

export interface WorkspaceOptions {
  /** Whether a copy that kept nothing is parked for the next task of its repository; it is, unless this is false. */
  readonly pool?: boolean;
  /** The package manager's program; by default the search path's. */
  readonly pnpm?: string;
  /** How long a start waits for the origin. */
  readonly fetchTimeoutMs?: number;
  /** The rule in force, read each time the app names a commit. */
  readonly namingRule?: () => NamingRule | null;
  /** Deletes a folder; by default whole, in the background. */
  readonly deleteTree?: (folder: string) => Promise<void>;
  /** Renews the sign-in to a code host where that is due, before git reaches the host. */
  readonly freshSignIn?: FetchOptions['freshSignIn'];
}

/** A task's working copy, as the task's record keeps it. */
export interface TaskCopy {
  readonly taskId: string;
  readonly cwd: string;
  readonly branch: string;
  readonly repoDir: string;
}

export interface TaskWorkspace extends TaskCopy {
  /** Only where this call made the copy or took it from the pool. */
  readonly acquired?: {
    readonly source: 'new' | 'pool';
    readonly base: StartBase;
  };
}

/**
 * The commit that work starts from. The origin was asked for its newest commits first, if there is one; where it didn't
 * answer, the reason tells why, and the commit is the newest that is known here.
 */
export type StartBase = { readonly sha: string } & DefaultBranchFetch;

/** What a start asks of its copy; all of it can be left out. */
export interface TaskCopyRequest {
  /** By default the repository of tasks without a project. */
  readonly repoDir?: string;
  /** By default `defaultTaskBranch`. */
  readonly branch?: string;
  /**
   * The commit that the copy must stand at. A copy that is there already moves only from the one it was assigned
   * before, and never with edits.
   */
  readonly base?: { readonly headSha: string; readonly previousHead?: string };
  /** The addresses that the task keeps pushing to, whatever becomes of the project's own. */
  readonly origin?: RemoteAddress;
}

export interface RemovedCopy {
  /** The commit that holds what the copy had beyond the project's main branch; null when it had nothing. */
  readonly kept: string | null;
}

export interface TaskWorkStatus {
  /** Whether something is not committed yet, new files included. */
  readonly dirty: boolean;
  /** How many commits of the task aren't on the project's main branch. */
  readonly unlandedCommits: number;
}

/** What a working copy is at. */
export interface CheckedOut {
  /** The full id of the commit. */
  readonly head: string;
  /** Null while no branch is checked out, as in the middle of a rebase. */
  readonly branch: string | null;
}

export interface LandResult {
  /** The project's branch that has the work now. */
  readonly into: string;
  /** Whether the project's branch just moved forward, or a merge commit joined the two. */
  readonly mode: 'fast-forward' | 'merge';
}

export type InstallResult =
  | { readonly outcome: 'offline' | 'online' | 'skipped'; readonly ms: number }
  | { readonly outcome: 'failed'; readonly ms: number; readonly error: string };

/**
 * The working copies of tasks on this computer. The person's own checkout, branches and git settings stay as they
 * are, and nothing that isn't saved elsewhere is deleted. A failure is thrown in git's words or in a sentence.
 */
export interface WorkspaceService {
  /** The repository of tasks without a project, made when it is first needed. */
  ensureDefaultRepo(): Promise<string>;
  /** The task's copy, made or as it stands. Two calls for one task must not overlap. */
  createTaskWorktree(taskId: string, request?: TaskCopyRequest): Promise<TaskWorkspace>;
  /** The copy that lies in the task's folder, also where no record names it any more. */
  findTaskWorktree(taskId: string): Promise<TaskCopy | undefined>;
  /**
   * Saves what the copy holds beyond the project under the task's kept reference, and leaves the copy as it is. Answers the commit,
   * or null where there is nothing to save.
   */
  keepTaskWork(copy: TaskCopy): Promise<string | null>;
  /**
   * Saves what the copy holds under the task's kept reference, then removes it with its branch. Throws
   * `UnsavedCopyError` and leaves everything in place when the work can't be saved just now: call again later. Another
   * call also finishes a removal that was cut short, and clears what a start left that never came to its copy.
   */
  removeTaskWorktree(copy: TaskCopy, options?: { readonly keepBranch?: boolean }): Promise<RemovedCopy>;
  /** The commit that keeps a closed task's work, or null. */
  keptHead(repoDir: string, taskId: string): Promise<string | null>;
  /** The full id of a branch's newest commit, or null when there is no such branch. */
  branchHead(repoDir: string, branch: string): Promise<string | null>;
  /** The paths that a head's own commits changed, or null when the repository doesn't know the head. */
  reviewChangedFiles(repoDir: string, headSha: string): Promise<readonly string[] | null>;
  /** Null when the copy can't be read. */
  checkedOut(cwd: string): Promise<CheckedOut | null>;
  /** Null when the copy can't be read. */
  taskWorkStatus(copy: TaskCopy): Promise<TaskWorkStatus | null>;
  /**
   * Brings the task's branch into the project's default branch, which must be checked out without edits. With a subject
   * it goes in under a commit of that name. Work that is there already stays as it is.
   */
  landTaskWork(
    copy: Pick<TaskCopy, 'repoDir' | 'branch'>,
    options?: { readonly subject?: string | undefined },
  ): Promise<LandResult>;
  /** The name for a new task's branch that no branch of the repository has yet. */
  taskBranchName(task: { readonly id: string; readonly repoDir?: string }): Promise<string>;
  /** The commit that new work starts from, asked of the origin first. */
  dispatchBase(repoDir: string): Promise<StartBase>;
  /** What the packages run on the way has the task's own shell, and none of the captain's sign-ins. */
  installDependencies(cwd: string, shell: TaskShell): Promise<InstallResult>;
  /** Takes a folder away at once and deletes it in the background. */
  deleteInBackground(folder: string): void;
  /** Resolves once every deletion asked for so far has ended. */
  deletionsSettled(): Promise<void>;
  /** Resolves once the pool's work so far has ended. */
  poolSettled(): Promise<void>;
}

/** The branch of a task that was given no other name. */
export function defaultTaskBranch(taskId: string): string {
  return `zw/task-${taskId}`;
}

/** Where a closed task's work stays reachable, shown among neither branches nor tags. */
export function keptRefFor(taskId: string): string {
  return `refs/ambrovex/kept/${taskId}`;
}

/** Every place where a task's kept work can be: the current one, then that of the earlier edition. */
export function keptRefsFor(taskId: string): readonly string[] {
  return [keptRefFor(taskId), `refs/zw3000/kept/${taskId}`];
}

/** The work of a copy can't be saved for a reason that may pass, so the copy stays. */
export class UnsavedCopyError extends Error {
  override readonly name = 'UnsavedCopyError';

  constructor(taskId: string, cause: unknown) {
    const reason = errorWords(cause);
    super(`The working copy of task ${taskId} stays, since its work can't be saved: ${reason}`, { cause });
  }
}
