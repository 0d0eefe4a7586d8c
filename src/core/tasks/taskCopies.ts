import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { type TaskRecord, taskHandle } from '../../shared/records/task.ts';
import { DeviceOutOfReachError } from '../connection/workLink.ts';
import { ForgeError } from '../forge/failures.ts';
import { type ReleaseFile, takeReleaseFile } from '../forge/files/releaseFile.ts';
import type { CheckedOut, TaskWorkStatus, WorkspaceService } from '../workspace/workspace.ts';
import { isInPlace } from './workInPlace.ts';

/** Where a task's crewmate works. A folder that is named is always one of this computer. */
export type CopyPlace =
  /** In a working copy of the task's own. */
  | { readonly at: 'copy'; readonly folder: string }
  /** In the folder where the captain keeps the project. */
  | { readonly at: 'project'; readonly folder: string }
  | { readonly at: 'elsewhere' }
  | { readonly at: 'nowhere' };

type PlacedTask = Pick<
  TaskRecord,
  'deviceId' | 'id' | 'intent' | 'key' | 'repoDir' | 'shape' | 'workspaceState' | 'worktreeDir'
>;

export type TaskCopiesGround = Pick<
  WorkspaceService,
  'branchHead' | 'checkedOut' | 'createTaskWorktree' | 'taskWorkStatus'
>;

/** What a working copy holds that the project doesn't have; null where it can't be read, nothing without a copy. */
export type HeldWork = TaskWorkStatus | null | undefined;

/** The working copies of tasks that run on other computers. What can't be had from there rejects in a sentence. */
export interface CopiesElsewhere {
  readonly checkedOut: (task: TaskRecord) => Promise<CheckedOut>;
  /** Brings the task's commits here, and answers the newest. */
  readonly branchHead: (task: TaskRecord) => Promise<string | null>;
  readonly heldWork: (task: TaskRecord) => Promise<HeldWork>;
  /** Where the copies lie of the files that its crewmate's calls name; nothing while none can come. */
  readonly filesDir: (task: Pick<TaskRecord, 'deviceId' | 'id'>) => string | undefined;
  /** Ends the task there once all its work is here; rejects while that can't be. */
  readonly end: (task: TaskRecord, options: { readonly keepBranch?: boolean }) => Promise<void>;
}

/** What was asked of a task's working copy can't be had here. The message is a whole sentence for whoever asked. */
export class CopyOutOfReachError extends Error {
  override readonly name = 'CopyOutOfReachError';
}

/**
 * The one door to what a task's crewmate works in. Whoever needs its folder, its commits, its state or its files asks
 * here, and is told in words where that lies on another computer. Then nothing is read or written in its place.
 */
export class TaskCopies {
  readonly #workspace: TaskCopiesGround;
  #elsewhere: CopiesElsewhere | undefined;

  constructor(workspace: TaskCopiesGround) {
    this.#workspace = workspace;
  }

  /** Whoever speaks with other computers answers for the copies there. */
  reach(elsewhere: CopiesElsewhere): void {
    this.#elsewhere = elsewhere;
  }

  /** What the task's own copy has checked out. Work in the captain's folder has no commits of its own there. */
  async checkedOut(task: TaskRecord): Promise<CheckedOut> {
    const place = copyPlaceOf(task);
    if (place.at === 'elsewhere') return this.#ask(task, (there) => there.checkedOut(task));
    const found = place.at === 'copy' ? await this.#workspace.checkedOut(place.folder) : null;
    if (found) return found;
    throw new CopyOutOfReachError(`The working copy of ${taskHandle(task)} can't be read here.`);
  }

  /** The newest commit of the task's branch, also when its copy is gone; null for a task without one. */
  async branchHead(task: TaskRecord): Promise<string | null> {
    if (copyPlaceOf(task).at === 'elsewhere') return this.#ask(task, (there) => there.branchHead(task));
    const { branch, repoDir } = task;
    return branch === '' || repoDir === '' ? null : this.#workspace.branchHead(repoDir, branch);
  }

  async heldWork(task: TaskRecord): Promise<HeldWork> {
    const place = copyPlaceOf(task);
    if (place.at === 'elsewhere') return this.#elsewhere?.heldWork(task) ?? null;
    if (place.at !== 'copy') return undefined;
    const { id: taskId, branch, repoDir } = task;
    return this.#workspace.taskWorkStatus({ taskId, cwd: place.folder, branch, repoDir });
  }

  /** Makes the task's copy again from its branch where the copy is gone; answers whether it was. */
  async restore(task: PlacedTask & Pick<TaskRecord, 'branch'>): Promise<boolean> {
    const place = copyPlaceOf(task);
    if (place.at !== 'copy' || existsSync(join(place.folder, '.git'))) return false;
    const { id, branch, repoDir } = task;
    await this.#workspace.createTaskWorktree(id, { repoDir, branch });
    return true;
  }

  /** Opens a plain file that the crewmate made, to be sent or shown. A refusal says that nothing was sent. */
  async takeFile(task: PlacedTask, file: string): Promise<ReleaseFile> {
    const place = copyPlaceOf(task);
    if ('folder' in place) return takeReleaseFile(place.folder, file);
    const sent = place.at === 'elsewhere' ? this.#elsewhere?.filesDir(task) : undefined;
    if (sent !== undefined) return takeReleaseFile(sent, file);
    throw new ForgeError('refused', outOfReach(task).message, { beforeSend: true });
  }

  /** Takes away the copy that a closed task has on another computer, once its work is here. */
  async endElsewhere(task: TaskRecord, options: { readonly keepBranch?: boolean }): Promise<void> {
    if (this.#elsewhere === undefined) throw outOfReach(task);
    await this.#elsewhere.end(task, options);
  }

  async #ask<Answer>(task: PlacedTask, ask: (there: CopiesElsewhere) => Promise<Answer>): Promise<Answer> {
    if (this.#elsewhere === undefined) throw outOfReach(task);
    try {
      return await ask(this.#elsewhere);
    } catch (error) {
      throw error instanceof DeviceOutOfReachError ? outOfReach(task) : error;
    }
  }
}

export function copyPlaceOf(task: PlacedTask): CopyPlace {
  const hasCopy = task.workspaceState === 'present';
  if (task.deviceId !== null) return { at: hasCopy ? 'elsewhere' : 'nowhere' };
  const folder = workedIn(task);
  if (folder === undefined) return { at: 'nowhere' };
  if (task.worktreeDir === '') return { at: 'project', folder };
  return hasCopy ? { at: 'copy', folder } : { at: 'nowhere' };
}

/** The folder on this computer in which its conversations were held, which may be gone by now. */
export function workedIn(task: PlacedTask): string | undefined {
  const { deviceId, worktreeDir, repoDir } = task;
  if (deviceId !== null) return undefined;
  return worktreeDir || (isInPlace(task) && repoDir) || undefined;
}

/** The folder on this computer in which the crewmate works; throws in a sentence where there is none. */
export function copyFolderOf(task: PlacedTask): string {
  const place = copyPlaceOf(task);
  if ('folder' in place) return place.folder;
  throw outOfReach(task);
}

function outOfReach(task: PlacedTask): CopyOutOfReachError {
  const handle = taskHandle(task);
  return new CopyOutOfReachError(
    copyPlaceOf(task).at === 'elsewhere'
      ? `The working copy of ${handle} lies on another computer, and can't be reached from here.`
      : `${handle} has no working copy.`,
  );
}
