import { existsSync } from 'node:fs';
import type { KnownForgeHost } from '../../../shared/forge/forgeKinds.ts';
import { isClosedTask, type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import { forgeAuthRequired } from '../../forge/signInRequired.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { isInPlace, isPanelWork } from '../../tasks/workInPlace.ts';
import type { TaskWorkspace, WorkspaceService } from '../../workspace/workspace.ts';
import type { PanelBuilding } from './panelWork.ts';
import { branchFromSource } from './workShape.ts';

export interface StartCopyHost {
  readonly tasks: Pick<TaskService, 'graph' | 'placement' | 'resolve'>;
  readonly repos: {
    get(repoId: string): { readonly path: string; readonly origin: string | null } | undefined;
  };
  readonly knownHosts: () => readonly KnownForgeHost[];
  readonly building?: Pick<PanelBuilding, 'workspaceProject'> | undefined;
  /** Has the folder brought back; answers why the task can't start in it. */
  readonly folderMissing: (repoId: string, task: TaskRecord) => Promise<string>;
  readonly workspace: Pick<
    WorkspaceService,
    | 'branchHead'
    | 'createTaskWorktree'
    | 'dispatchBase'
    | 'ensureDefaultRepo'
    | 'findTaskWorktree'
    | 'keptHead'
    | 'removeTaskWorktree'
    | 'taskBranchName'
    | 'taskWorkStatus'
  >;
}

/**
 * The task's working copy: at the project's default branch, or where the work builds on other work. One that an earlier
 * start made stays as it stands. Work in the project's own folder has none, so that nothing ever removes that folder.
 */
export async function copyForStart(task: TaskRecord, host: StartCopyHost): Promise<TaskWorkspace> {
  const { tasks, workspace } = host;
  const { id, shape } = task;
  const repoDir = await repoDirOf(task, host);
  // Only the repair brings a missing folder back, so it alone starts without one.
  if (task.repoId !== null && !shape?.in_place && !existsSync(repoDir)) {
    throw new Error(await host.folderMissing(task.repoId, task));
  }
  if (isInPlace(task)) return { taskId: id, cwd: '', branch: '', repoDir };
  const branch = task.branch || shape?.branch || (await workspace.taskBranchName({ id, repoDir }));
  const approved = tasks.graph.approvedBase(task);
  const headSha = approved?.head ?? (await assignedHead(task, repoDir, host));
  const isNew = await beginsAnew(task, repoDir, headSha, workspace);
  const base = isNew && headSha !== undefined ? { headSha } : undefined;
  const copy = await workspace.createTaskWorktree(id, { repoDir, branch, ...(base && { base }) });
  const signedOut = wantsSignIn(copy, task, host);
  if (signedOut) {
    // The next start asks the origin again, and begins at what it has by then.
    await workspace.removeTaskWorktree(copy);
    throw signedOut;
  }
  if (approved) {
    const { branch: from, head } = approved;
    tasks.placement.setBuiltOn(id, { key: taskHandle(approved.task), branch: from, head });
  }
  return copy;
}

/** The branch of a task that starts on another computer, which makes its copy with the conversation. */
export async function branchForStart(task: TaskRecord, host: StartCopyHost): Promise<TaskWorkspace> {
  const { workspace } = host;
  const { id: taskId, shape } = task;
  const repoDir = await repoDirOf(task, host);
  const branch = task.branch || shape?.branch || (await workspace.taskBranchName({ id: taskId, repoDir }));
  return { taskId, cwd: '', branch, repoDir };
}

/**
 * The commit at which the copy of a task begins that runs on another computer; nothing where that is the newest of its project, which
 * the other computer gets from where the project lives.
 */
export async function startHead(task: TaskRecord, host: StartCopyHost): Promise<string | undefined> {
  const { tasks, workspace } = host;
  const approved = tasks.graph.approvedBase(task);
  const head = approved?.head ?? (await assignedHead(task, task.repoDir, host));
  if (approved) {
    const { branch, head: built } = approved;
    tasks.placement.setBuiltOn(task.id, { key: taskHandle(approved.task), branch, head: built });
  }
  if (head !== undefined || task.repoId !== null) return head;
  return (await workspace.dispatchBase(task.repoDir)).sha;
}

/**
 * A copy that an earlier start left goes when nobody has worked in it: the project may have gone on since, and the work may
 * build on something else now.
 */
async function beginsAnew(
  { id, sessionFile }: TaskRecord,
  repoDir: string,
  headSha: string | undefined,
  workspace: StartCopyHost['workspace'],
): Promise<boolean> {
  const left = await workspace.findTaskWorktree(id);
  if (left === undefined) return true;
  if (sessionFile !== null) return false;
  if (headSha === undefined) {
    const work = await workspace.taskWorkStatus(left);
    if (work === null || work.dirty || work.unlandedCommits > 0) return false;
  } else if ((await workspace.branchHead(repoDir, left.branch)) === headSha) return false;
  await workspace.removeTaskWorktree(left);
  return true;
}

/** The sign-in to the project's code host that the copy was made without, if the app can have it. */
function wantsSignIn(
  { acquired }: TaskWorkspace,
  { repoId }: TaskRecord,
  { repos, knownHosts }: StartCopyHost,
) {
  const address = repoId === null ? undefined : repos.get(repoId)?.origin;
  if (!address || acquired?.base.fetch !== 'failed') return undefined;
  return forgeAuthRequired(address, acquired.base.reason.message, knownHosts());
}

async function repoDirOf(
  { repoId, intent }: TaskRecord,
  { repos, workspace, building }: StartCopyHost,
): Promise<string> {
  // The workspace of panels is made anew where it is gone: nobody has to be asked for that.
  if (isPanelWork({ intent })) await building?.workspaceProject();
  if (repoId === null) return workspace.ensureDefaultRepo();
  const repo = repos.get(repoId);
  if (repo === undefined) throw new Error('Its project is not among your projects any more.');
  return repo.path;
}

/** The commit that the task was told to start at. */
async function assignedHead(
  { shape, delivery, repoId }: TaskRecord,
  repoDir: string,
  { tasks, workspace }: StartCopyHost,
): Promise<string | undefined> {
  if (shape?.review_of && delivery?.headSha) return delivery.headSha;
  if (!shape?.branch_from) return undefined;
  const source = branchFromSource(tasks, shape.branch_from, repoId);
  const standing = source.branch === '' ? null : await workspace.branchHead(repoDir, source.branch);
  const head = standing ?? (await workspace.keptHead(repoDir, source.id));
  if (head !== null) return head;
  // Work that closed without a commit of its own left nothing beyond the default branch.
  if (isClosedTask(source)) return undefined;
  throw new Error(`${taskHandle(source)} has no branch yet that this task could start from.`);
}
