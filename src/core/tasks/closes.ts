import {
  type CloseReason,
  isClosedTask,
  type TaskActor,
  type TaskClosing,
  type TaskRecord,
  taskHandle,
} from '../../shared/records/task.ts';
import type { TaskEventData } from '../../shared/records/taskEvent.ts';
import type { AfterMerge } from './afterMerge.ts';
import type { TaskPolicyReads } from './policies.ts';
import { TaskGraphRefusal } from './refusals.ts';
import { endStartAttempt } from './returnedStart.ts';
import type { TaskGraph } from './taskGraph.ts';
import type { TaskWriter } from './taskWriter.ts';
import { walkTasks } from './walk.ts';

export interface TaskClose {
  readonly status: 'done' | 'dropped';
  readonly reason: CloseReason;
  readonly actor: TaskActor;
  /** The closing note. */
  readonly text?: string;
  /** The line on the timeline, where it says something else than the note. */
  readonly line?: string;
  readonly data?: TaskEventData;
  /** What went wrong, on a task that failed. */
  readonly error?: string;
  /** Its open parts stay planned: another task carries the work on, or a merge has happened and can't be undone. */
  readonly leavesParts?: true;
  /** What was read of the task's work at the close. */
  readonly facts?: TaskClosing['facts'];
}

/** Closes tasks. A closed one is never opened again: work that goes on is a new task. */
export class TaskCloses {
  readonly #writer: TaskWriter;
  readonly #graph: TaskGraph;
  readonly #policies: TaskPolicyReads;
  readonly #afterMerge: AfterMerge;
  readonly #closed: (taskId: string) => void;

  constructor(
    writer: TaskWriter,
    graph: TaskGraph,
    policies: TaskPolicyReads,
    afterMerge: AfterMerge,
    closed: (taskId: string) => void = () => {},
  ) {
    this.#closed = closed;
    this.#writer = writer;
    this.#graph = graph;
    this.#policies = policies;
    this.#afterMerge = afterMerge;
  }

  /**
   * Answers whether this closed the task: one that is closed keeps its reason. A task with an open part is refused,
   * unless its parts may stay.
   * What was to follow a merge is filed with it.
   */
  close(taskId: string, close: TaskClose): boolean {
    const writer = this.#writer;
    return writer.write(() => {
      const task = writer.mustGet(taskId);
      if (isClosedTask(task)) return false;
      const refusal = close.leavesParts ? undefined : this.#graph.partsRefusal(task);
      if (refusal) throw new TaskGraphRefusal(refusal.text);
      if (task.kind === 'work') {
        writer.tasks.delivery.patch(taskId, { closedPolicies: this.#policies.standing(task) });
      }
      const { status, reason, actor, text, line = text, data, error, facts } = close;
      const closing = { note: text, error, facts };
      const said = text !== undefined || error !== undefined || facts !== undefined;
      endStartAttempt(writer, taskId);
      this.#closed(taskId);
      writer.patch(taskId, {
        status,
        closedReason: reason,
        closedAt: writer.now,
        activity: null,
        gate: null,
        hold: null,
        pendingSettle: null,
        ...(said && { closing }),
      });
      writer.addMilestone({
        taskId,
        actor,
        kind: 'status',
        text: line ?? `${status === 'done' ? 'done' : 'dropped'} - ${reason}`,
        data: { ...data, status, reason, ...(error !== undefined && { error }) },
      });
      for (const { taskId: builder } of writer.tasks.references.naming(taskId, 'basis'))
        writer.touch(builder);
      this.#graph.carryAnswer(taskId, actor);
      if (reason === 'merged') this.#afterMerge.activate(taskId, actor);
      return true;
    });
  }

  /**
   * Drops a task with its live parts. A replacement carries its work on, and takes over what waited for it; it can't
   * be a task that the drop takes along, nor one that was dropped itself.
   */
  dropWithChildren(taskId: string, why: string, actor: TaskActor, replacementId?: string): void {
    const writer = this.#writer;
    writer.write(() => {
      const parts = (id: string) => writer.tasks.liveChildIds(id);
      const dropped = [...walkTasks([taskId], parts)].map(({ id }) => id);
      const replacement = replacementId === undefined ? undefined : writer.mustGet(replacementId);
      if (replacement) this.#refuseReplacement(writer.mustGet(taskId), replacement);
      const reason = replacement ? 'superseded' : 'cancelled';
      for (const id of dropped.toReversed()) {
        this.close(id, { status: 'dropped', reason, actor, text: why });
      }
      if (!replacement) return;
      this.#graph.link(taskId, replacement.id, 'replaced-by', actor);
      this.#graph.carryAnswer(replacement.id, actor);
    });
  }

  #refuseReplacement(task: TaskRecord, replacement: TaskRecord): void {
    const under = (id: string) => this.#writer.tasks.childIds(id);
    const handle = taskHandle(replacement);
    if ([...walkTasks([task.id], under)].some(({ id }) => id === replacement.id)) {
      throw new TaskGraphRefusal(`${handle} can't replace ${taskHandle(task)}: the drop takes it along.`);
    }
    if (replacement.status === 'dropped') {
      throw new TaskGraphRefusal(`${handle} was dropped, so it can't replace ${taskHandle(task)}.`);
    }
  }
}
