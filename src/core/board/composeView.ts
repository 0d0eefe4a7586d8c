/*
 * Turns a task's record, together with the cards about it and what the crew knows of it, into the
 * view that lists show. composeView asks the graph, the board, the tags and the crew in turn, and
 * derives the flags from the answers. tasksHolding decides which blockers count, and cardsUp picks
 * the cards that a row points to; TaskProtocol calls cardsUp as well, to see whether a change of a
 * card touches a row. The functions keep no state between calls, so a view is right for the moment
 * it was composed and has to be composed again after a change.
 */
import type { Card } from '../../shared/cards/card.ts';
import type { TaskCost } from '../../shared/records/costLimit.ts';
import { isClosedTask, type TaskRecord, taskHandle } from '../../shared/records/task.ts';
import type { TaskView } from '../../shared/records/taskBoard.ts';
import { deliveryViewOf } from '../../shared/records/taskDelivery.ts';
import type { WorkPosture } from '../../shared/records/workPosture.ts';
import type { Deliverable } from '../../shared/records/workShape.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { TaskWaitFacts } from '../tasks/taskWaits.ts';

export type BoardTasks = Pick<
  TaskService,
  | 'get'
  | 'listLive'
  | 'projects'
  | 'graph'
  | 'board'
  | 'capture'
  | 'filings'
  | 'tagsOf'
  | 'readProjection'
  | 'boardSeq'
  | 'onChange'
  | 'refreshPresentation'
>;

/** What a row shows of the crew's work. */
export interface CrewOnBoard {
  /**
   * composeView asks this for tasks that are not closed; undefined leaves workPosture out of the
   * row.
   */
  readonly workPosture: (task: TaskRecord) => WorkPosture | undefined;
  /** Somebody stopped its crewmate, which goes on only with a word. */
  readonly isStopped: (task: TaskRecord) => boolean;
  /** The level of the model that serves the task. */
  readonly tier: (task: TaskRecord) => string | undefined;
  /** What the posture's owner knows of the task's waits. */
  readonly waitFacts: (task: TaskRecord) => TaskWaitFacts;
  /** The other computer that it runs on. */
  readonly place: (task: TaskRecord) => TaskView['place'];
  readonly cost: (task: TaskRecord) => TaskCost | undefined;
  readonly deliverable: (task: TaskRecord) => Deliverable;
  /** What an unstarted task waits for, in words. */
  readonly queueWait: (task: TaskRecord) => TaskView['queueWait'];
}

/** The cards about each task, as the captain sees them. */
export type CardsByTask = ReadonlyMap<string | undefined, readonly Card[]>;

/** One task as lists show it. */
export function composeView(
  task: TaskRecord,
  {
    tasks,
    cards,
    crew,
  }: { readonly tasks: BoardTasks; readonly cards: CardsByTask; readonly crew: CrewOnBoard },
): TaskView {
  const { id, gate } = task;
  const isClosed = isClosedTask(task);
  const blockers = tasksHolding(task, tasks);
  // A live waiter counts while waitingOn still names this task for it. If t2 is among the waiters
  // of t1 but waitingOn(t2) no longer gives t1, then t2 is missing from what t1 blocks.
  const waiters = tasks.graph
    .liveWaiters(id)
    .filter((waiter) => tasks.graph.waitingOn(waiter.id).some((blocker) => blocker.id === id));
  // A start under way outranks the recorded activity: the row says 'starting', is not ready and
  // shows no queueWait, though its status may still be 'open'.
  const attempt = isClosed ? undefined : tasks.board.startAttempt(id);
  const { total, closedIds } = tasks.board.parts(id);
  // A task without cards goes through cardsUp with an empty list, so its waitingCardId is null and
  // not absent.
  const up = cardsUp(cards.get(id) ?? []);
  const tags = tasks.tagsOf(id);
  const tier = crew.tier(task);
  const queueWait = task.status === 'open' && !attempt ? crew.queueWait(task) : undefined;
  const posture = isClosed ? undefined : crew.workPosture(task);
  const reviewOf = task.shape?.review_of;
  const place = isClosed ? undefined : crew.place(task);
  // The crew is asked about a stop for an idle task alone, so a stop does not hide any other
  // recorded activity.
  const isStopped = task.activity === 'idle' && crew.isStopped(task);
  // A captain's gate counts as needsYou and not as held: an unclosed task with that gate and no
  // card has held false and needsYou true. A gate of another kind gives held. A waiting card sets
  // needsYou even on a closed task, since that half of the test does not look at isClosed. Most
  // optional facts are spread in, so that a row without them lacks the key.
  return {
    id,
    key: taskHandle(task),
    projectId: task.projectId,
    parentId: task.parentId,
    kind: task.kind,
    title: task.title,
    goal: task.goal,
    priority: task.priority,
    status: task.status,
    activity: attempt ? 'starting' : isStopped ? 'interrupted' : task.activity,
    closedReason: task.closedReason,
    startPolicy: task.startPolicy,
    flags: {
      blocked: blockers.length > 0,
      held: !isClosed && gate !== null && gate.kind !== 'captain',
      needsYou: up.waitingCardId !== null || (!isClosed && gate?.kind === 'captain'),
      ready: task.status === 'open' && !attempt && task.waitingOn === 'turn',
    },
    blockedBy: blockers.map(taskHandle),
    blocks: waiters.map(taskHandle),
    children: { total, closed: closedIds.length, closedIds: [...closedIds] },
    createdAt: task.createdAt,
    updatedAt: task.updatedAt,
    startedAt: task.startedAt,
    closedAt: task.closedAt,
    pinnedAt: task.pinnedAt,
    backlogSince: task.backlogSince,
    assignee: task.assignee,
    model: task.model,
    repo: task.repoId,
    delivery: deliveryViewOf(task.delivery),
    outcomeSummary: task.outcomeSummary,
    ...up,
    executionDeviceId: task.deviceId,
    ...(place && { place }),
    ...(tier !== undefined && { tier }),
    ...(posture && { workPosture: posture }),
    ...foundOn(id, tasks),
    ...(reviewOf !== undefined && { reviewOf }),
    ...(task.shape?.program && { program: true as const, programParts: tasks.board.programParts(id) }),
    ...(tags.length > 0 && { tags: [...tags] }),
    ...(queueWait && { queueWait }),
  };
}

/** What holds the start of a live task, or its close once it has started. */
export function tasksHolding(task: TaskRecord, { graph }: Pick<BoardTasks, 'graph'>): readonly TaskRecord[] {
  // A closed task answers with an empty list before the graph is asked, so its row is not flagged
  // as blocked.
  if (isClosedTask(task)) return [];
  return task.status === 'open' ? graph.waitingOn(task.id) : graph.blockersHoldingClose(task.id);
}

/** A card that asks the captain counts while it is theirs to answer, not while its author revises it. */
export function cardsUp(
  cards: readonly Card[],
): Pick<TaskView, 'waitingCardId' | 'minimizedCardId' | 'answerNoteId'> {
  // An ended or awaiting card drops out here, before both searches, so it can be neither the
  // waiting card nor the answer note.
  const open = cards.filter(({ ended, awaiting }) => !ended && !awaiting);
  const asking = open.filter(({ actions }) => actions.length > 0);
  const aside = asking.find(({ minimized }) => minimized);
  // A card that is not minimized goes first, whatever its place in the list. With A minimized and
  // B not, waitingCardId is B and minimizedCardId is left out; with A alone, both are A.
  const waiting = asking.find(({ minimized }) => !minimized) ?? aside;
  // A card without actions asks nothing, so it cannot be the waiting card; it is named separately
  // while its answer is unfinished.
  const note = open.find(
    ({ actions, answering, answerDone }) => actions.length === 0 && answering && !answerDone,
  );
  return {
    waitingCardId: waiting?.id ?? null,
    ...(aside && aside === waiting && { minimizedCardId: aside.id }),
    ...(note && { answerNoteId: note.id }),
  };
}

function foundOn(id: string, tasks: BoardTasks): Pick<TaskView, 'foundOn' | 'filingNew'> {
  // The check of fromId keeps the direction: a link that ends at this task would otherwise name
  // the task as its own origin.
  const found = tasks.board.links(id).find(({ type, fromId }) => type === 'discovered-from' && fromId === id);
  const origin = found && tasks.get(found.toId);
  // Without an origin that can still be read, the row gets neither field, so filingNew does not
  // appear on its own.
  if (!origin) return {};
  const isNew = tasks.filings.factsOf(id).openedAt === null;
  return { foundOn: taskHandle(origin), ...(isNew && { filingNew: true }) };
}
