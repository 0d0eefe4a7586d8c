import type { TaskActor, TaskGate } from '../../shared/records/task.ts';
import { type ComputerMove, DERIVED_SHAPE_FIELDS, type WorkShape } from '../../shared/records/workShape.ts';
import type { TaskCopy } from '../workspace/workspace.ts';
import { changeHold, type GateCard, settleGate } from './gates.ts';
import { changeShape } from './shapes.ts';
import type { TaskWriter } from './taskWriter.ts';

/** Records what holds a task, where its work is, and what it was built on. */
export class TaskPlacements {
  readonly #writer: TaskWriter;

  constructor(writer: TaskWriter) {
    this.#writer = writer;
  }

  /** Whoever keeps the cards says here which are open about a task: tasks are held by what those ask. */
  readCards(about: (taskId: string) => readonly GateCard[]): void {
    this.#writer.cardsAbout = about;
  }

  /** Holds the task until a time, an allowance or a sign-in, or lifts that; answers whether it changed anything. */
  setHold(taskId: string, hold: TaskGate | null, why?: string, actor?: TaskActor): boolean {
    return this.#writer.write(() => changeHold(this.#writer, taskId, hold, why, actor));
  }

  /** Works out anew what holds the task, after its cards or what it waits for changed; answers whether that changed. */
  settleGate(taskId: string): boolean {
    return this.#writer.write(() => this.#writer.tasks.has(taskId) && settleGate(this.#writer, taskId));
  }

  /** Names the computer that holds the task's work; null for this one. */
  setDevice(taskId: string, deviceId: string | null): boolean {
    return this.#writer.write(() => {
      if (this.#writer.mustGet(taskId).deviceId === deviceId) return false;
      this.#writer.patch(taskId, { deviceId });
      return true;
    });
  }

  /**
   * Records what a classifier made of the work. It may have been asked about an older shape: only what a classifier
   * decides is taken from its answer, so the captain's choices stay as they are now.
   */
  recordShape(taskId: string, classified: WorkShape, confidence?: string): boolean {
    const decided = DERIVED_SHAPE_FIELDS.filter((field) => Object.hasOwn(classified, field));
    return this.#changeShape(taskId, {
      ...Object.fromEntries(decided.map((field) => [field, classified[field]])),
      ...(confidence !== undefined && { kind_confidence: confidence }),
    });
  }

  /** Keeps the approved version of earlier work that the task was started on. */
  setBuiltOn(
    taskId: string,
    base: { readonly key: string; readonly branch: string; readonly head: string },
  ): void {
    const writer = this.#writer;
    writer.write(() => {
      const task = writer.tasks.byKey(base.key);
      writer.patch(taskId, { builtOn: { ...base, ...(task && { taskId: task.id }) } });
    });
  }

  /** Records the newest commit of the task that was brought home from its computer. */
  setHomeCopy(taskId: string, sha: string): boolean {
    return this.#changeShape(taskId, { home_copy: { sha, at: this.#writer.now } });
  }

  /** Keeps a planned move of the work between computers; it counts for nothing before the move is made. */
  // Waits for crewmates on other computers.
  setComputerMove(taskId: string, move: ComputerMove | null): boolean {
    return this.#changeShape(taskId, { computer_move: move ?? undefined });
  }

  /**
   * Notes that the other computer is about to be asked to prepare the committed placement. What came of that may stay
   * unknown over a restart, and the task is then placed nowhere else. Answers false for a task that is placed nowhere.
   */
  // Waits for crewmates on other computers.
  beginPlacementPreparation(taskId: string): boolean {
    const writer = this.#writer;
    return writer.write(() => {
      const { placement } = writer.mustGet(taskId);
      if (placement === null) return false;
      writer.patch(taskId, { placement: { ...placement, preparationBegan: writer.now } });
      return true;
    });
  }

  /** Records the working copy that was found to be the task's. */
  setWorkspace(taskId: string, copy: Pick<TaskCopy, 'cwd' | 'branch' | 'repoDir'>): void {
    const { cwd: worktreeDir, branch, repoDir } = copy;
    const fields = { worktreeDir, branch, repoDir, workspaceState: 'present' } as const;
    this.#writer.write(() => this.#writer.patch(taskId, fields));
  }

  /** The closed tasks whose records still name a working copy on this computer. */
  closedWithWorkspace(): readonly string[] {
    return this.#writer.tasks.closedWithWorkspace();
  }

  /** Records that the task's working copy is gone. */
  markWorkspaceRemoved(taskId: string): void {
    this.#writer.write(() => this.#writer.patch(taskId, { workspaceState: 'removed' }));
  }

  #changeShape(taskId: string, fields: Partial<WorkShape>): boolean {
    return this.#writer.write(() => changeShape(this.#writer, taskId, fields, 'host'));
  }
}
