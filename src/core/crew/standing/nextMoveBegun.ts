import { isClosedTask, type TaskRecord } from '../../../shared/records/task.ts';
import type { PutOffs } from '../../cards/putOffs.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { BegunFacts } from '../../wakes/nextMove.ts';
import { keyedTask } from '../../wakes/tasks.ts';
import { deliverableOf } from '../starting/workShape.ts';

export interface BegunReads {
  readonly tasks: Pick<TaskService, 'get' | 'graph' | 'listActive'>;
  readonly putOffs: Pick<PutOffs, 'list'>;
}

/** A task that work was begun around, and since when. */
export interface BegunTask {
  readonly task: TaskRecord;
  readonly facts: BegunFacts;
  readonly since: number;
}

/** Work that started building: neither an answer nor what was dropped. */
export function startedBuilding(task: TaskRecord): task is TaskRecord & { readonly startedAt: number } {
  const { kind, startedAt, status } = task;
  return kind === 'work' && startedAt !== null && status !== 'dropped' && deliverableOf(task) !== 'answer';
}

/**
 * The tasks on request that are part of work under way. It looks from the started work to what that waits for, so that a
 * long backlog of ideas costs nothing.
 */
export function begunWork(reads: BegunReads): readonly BegunTask[] {
  const { tasks, putOffs } = reads;
  const found = new Map<string, BegunTask>();
  /** Whoever waits for other work has that begun too; the list grows while it is walked. */
  const waiters: { readonly task: TaskRecord; readonly since: number }[] = [];
  const add = (begun: BegunTask) => {
    if (found.has(begun.task.id)) return;
    found.set(begun.task.id, begun);
    waiters.push(begun);
  };
  for (const task of tasks.listActive()) {
    if (!startedBuilding(task) || task.stoppedAt !== null) continue;
    const { backlogSince, startedAt } = task;
    if (backlogSince === null) waiters.push({ task, since: startedAt });
    else add({ task, facts: { why: 'started-before' }, since: backlogSince });
  }
  for (const task of tasks.graph.listSetAside()) {
    if (task.startedAt !== null) add({ task, facts: { why: 'started-before' }, since: task.startedAt });
    else {
      const sibling = startedSibling(reads, task);
      if (sibling) {
        add({
          task,
          facts: { why: 'sibling-started', started: keyedTask(sibling) },
          since: sibling.startedAt,
        });
      }
    }
  }
  const waitsFor = Map.groupBy(putOffs.list(), ({ taskId }) => taskId);
  for (const { task: waiter, since } of waiters) {
    if (isStopped(reads, waiter)) continue;
    const linked = tasks.graph.blockers(waiter.id).map((level) => ({ level, from: since }));
    const putOff = (waitsFor.get(waiter.id) ?? []).flatMap(({ closeOf, keptAt }) => {
      const level = closeOf === undefined ? undefined : tasks.get(closeOf);
      return level ? { level, from: Math.max(since, keptAt) } : [];
    });
    for (const { level, from } of [...linked, ...putOff]) {
      for (const task of readUnder(reads, level)) {
        const via = task.id === level.id ? {} : { via: keyedTask(level) };
        add({ task, facts: { why: 'waited-on', started: keyedTask(waiter), ...via }, since: from });
      }
    }
  }
  return [...found.values()].filter(({ task }) =>
    [...readUnder(reads, task)].some(({ id }) => id === task.id),
  );
}

/** Whether the captain stopped the task, or one that it is a part of. */
export function isStopped({ tasks }: Pick<BegunReads, 'tasks'>, task: TaskRecord): boolean {
  return [...above(tasks, task)].some(({ stoppedAt }) => stoppedAt !== null);
}

/** The task and those that it is a part of, the nearest first. */
export function* above(tasks: Pick<TaskService, 'get'>, task: TaskRecord): Generator<TaskRecord> {
  for (
    let at: TaskRecord | undefined = task;
    at;
    at = at.parentId === null ? undefined : tasks.get(at.parentId)
  ) {
    yield at;
  }
}

/** What is looked at of a task: its live parts in its place, and of one that answers never its parts. */
function* readUnder(reads: BegunReads, task: TaskRecord): Generator<TaskRecord> {
  if (isClosedTask(task)) return;
  const isAnswer = deliverableOf(task) === 'answer';
  const parts = isAnswer ? [] : reads.tasks.graph.liveParts(task.id);
  if (parts.length === 0 && (task.status === 'open' || (!isAnswer && task.backlogSince !== null))) yield task;
  for (const part of parts) yield* readUnder(reads, part);
}

/** The part of the same task that started first, unless the captain stopped it. */
function startedSibling({ tasks }: BegunReads, { id, parentId }: TaskRecord) {
  if (parentId === null) return undefined;
  return tasks.graph
    .children(parentId)
    .filter(startedBuilding)
    .filter((part) => part.id !== id && part.stoppedAt === null)
    .toSorted((one, other) => one.startedAt - other.startedAt)[0];
}
