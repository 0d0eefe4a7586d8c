import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { isClosedTask, type TaskRecord } from '../../shared/records/task.ts';
import { singleFlight } from '../common/singleFlight.ts';
import { unlessMissing } from '../common/unlessMissing.ts';
import { type TaskCopy, UnsavedCopyError, type WorkspaceService } from '../workspace/workspace.ts';
import { copyPlaceOf, type TaskCopies } from './taskCopies.ts';
import type { TaskService } from './taskService.ts';

export interface ClosedCopiesOptions {
  readonly tasks: Pick<TaskService, 'get' | 'note' | 'onChange' | 'placement'>;
  readonly workspace: Pick<WorkspaceService, 'findTaskWorktree' | 'removeTaskWorktree'>;
  readonly taskCopies: Pick<TaskCopies, 'endElsewhere'>;
  /** The captain's projects. */
  readonly repos: { get(repoId: string): { readonly path: string } | undefined };
  /** One folder for each task that has a copy, named by the task's id. */
  readonly worktreesDir: string;
}

/**
 * Takes away the working copies of tasks that have closed, once their work is saved. One that can't go yet, or whose
 * removal ended with the app, is tried again until it has gone.
 */
export class ClosedCopies {
  /** The tasks whose copies are still to go, each with whether its branch stays. */
  readonly #due = new Map<string, boolean>();
  readonly #told = new Set<string>();
  #stopped = false;
  readonly #options: ClosedCopiesOptions;
  readonly #removed = singleFlight((taskId: string) => this.#remove(taskId));

  constructor(options: ClosedCopiesOptions) {
    this.#options = options;
  }

  /**
   * Removes a task's copy, also one that its record has forgotten. The crewmate and whatever it left running must have
   * ended. Answers false where the copy stays for now.
   */
  remove(taskId: string, { keepBranch = false }: { readonly keepBranch?: boolean } = {}): Promise<boolean> {
    this.#due.set(taskId, keepBranch);
    return this.#removed(taskId);
  }

  /** Finishes what an earlier run left. */
  async removeLeftBehind(): Promise<void> {
    const { tasks, worktreesDir } = this.#options;
    const folders = (await unlessMissing(readdir(worktreesDir))) ?? [];
    if (this.#stopped) return;
    // A copy whose task has no record belongs to nobody: its work is saved like any other, and then it goes.
    const left = folders.filter((id) => !isUnderWay(tasks.get(id)));
    for (const taskId of new Set([...tasks.placement.closedWithWorkspace(), ...left])) {
      if (!this.#stopped) await this.remove(taskId);
    }
  }

  async retry(): Promise<void> {
    for (const taskId of [...this.#due.keys()]) {
      if (!this.#stopped) await this.#removed(taskId);
    }
  }

  /** The records are closing: a removal that is under way is finished by the next run. */
  stop(): void {
    this.#stopped = true;
  }

  /** From now on the copy of work that is dropped before it began goes at once: nobody else closes anything for it. */
  watch(): () => void {
    const { tasks } = this.#options;
    return tasks.onChange(({ events }) => {
      for (const { taskId, kind, data } of events) {
        if (kind !== 'status' || data?.status !== 'dropped') continue;
        const task = tasks.get(taskId);
        if (task?.kind === 'work' && task.startedAt === null) void this.remove(taskId);
      }
    });
  }

  async #remove(taskId: string): Promise<boolean> {
    const { tasks, workspace, taskCopies } = this.#options;
    const keepBranch = this.#due.get(taskId) ?? false;
    try {
      const found = await workspace.findTaskWorktree(taskId);
      if (this.#stopped) return false;
      const task = tasks.get(taskId);
      // What the record knows lets another run finish a removal whose folder has gone already.
      if (found && task && task.workspaceState !== 'present') tasks.placement.setWorkspace(taskId, found);
      const isElsewhere = !found && task !== undefined && copyPlaceOf(task).at === 'elsewhere';
      if (isElsewhere) await taskCopies.endElsewhere(task, { keepBranch });
      const copy = found ?? recorded(task);
      if (copy && task) this.#refuseMissingProject(task);
      if (copy) await workspace.removeTaskWorktree(copy, { keepBranch });
      if (this.#stopped) return false;
      if ((copy || isElsewhere) && task) tasks.placement.markWorkspaceRemoved(taskId);
      this.#due.delete(taskId);
      return true;
    } catch (error) {
      if (!this.#stopped) this.#tell(taskId, error);
      return false;
    }
  }

  /** A project of the captain's whose folder is missing was moved, or comes back: only then the work can be saved there. */
  #refuseMissingProject({ id, repoId }: TaskRecord): void {
    const project = repoId === null ? undefined : this.#options.repos.get(repoId);
    if (project === undefined || existsSync(project.path)) return;
    throw new UnsavedCopyError(id, `the folder of its project is missing, ${project.path}`);
  }

  #tell(taskId: string, error: unknown): void {
    if (this.#told.has(taskId)) return;
    this.#told.add(taskId);
    console.error(`[tasks] The working copy of task ${taskId} stays for now:`, error);
    const { tasks } = this.#options;
    if (error instanceof UnsavedCopyError && tasks.get(taskId)) tasks.note(taskId, error.message);
  }
}

function isUnderWay(task: TaskRecord | undefined): boolean {
  return task !== undefined && !isClosedTask(task);
}

/** The copy on this computer that the record names. */
function recorded(task: TaskRecord | undefined): TaskCopy | undefined {
  if (task === undefined) return undefined;
  const place = copyPlaceOf(task);
  if (place.at !== 'copy') return undefined;
  const { id: taskId, branch, repoDir } = task;
  return { taskId, cwd: place.folder, branch, repoDir };
}
