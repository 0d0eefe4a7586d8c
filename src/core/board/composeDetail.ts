/*
 * Composes everything the detail of one task shows, starting from its board row and adding what
 * the timeline, the graph, the cards, the crew and the policies know of it. The facts are gathered
 * first and put into one object at the end, with small helpers each shaping a part of it. A fact
 * that is absent mostly leaves its key out instead of holding undefined, so readers can test for
 * the key. Other tasks are cut down to short forms before they go in.
 */
import type { TaskBrowserFact } from '../../shared/browser/taskBrowser.ts';
import { withoutFences } from '../../shared/outsideWords.ts';
import { REASONING_LEVELS } from '../../shared/records/crewChoices.ts';
import { isClosedTask, type TaskRecord, taskHandle } from '../../shared/records/task.ts';
import type { TaskActionLine } from '../../shared/records/taskActivity.ts';
import type { TaskView } from '../../shared/records/taskBoard.ts';
import type { DropEffects, NamedTask, TaskDetail, TaskPart } from '../../shared/records/taskDetail.ts';
import { INTELLIGENCE_LEVELS } from '../../shared/records/workShape.ts';
import { taskMovesOf } from '../../shared/taskWords/taskMoves.ts';
import { liveValidationLine } from '../../shared/words/liveValidation.ts';
import type { ModelReason } from '../../shared/words/modelReason.ts';
import { plainProblem } from '../../shared/words/plainProblem.ts';
import type { CardStore } from '../storage/cards/cardStore.ts';
import { condenseActivity } from '../tasks/recordActivity.ts';
import type { RecordLabels } from '../tasks/recordActivityWords.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { type HoldingTask, taskWaits } from '../tasks/taskWaits.ts';
import { liveValidationSummary } from '../tasks/validation/readValidation.ts';
import { type CrewOnBoard, tasksHolding } from './composeView.ts';

export interface DetailSources {
  readonly tasks: Pick<
    TaskService,
    'get' | 'resolve' | 'timeline' | 'graph' | 'board' | 'filings' | 'policiesOf'
  >;
  readonly cardStore: Pick<CardStore, 'forTask'>;
  readonly isOpenCard: (cardId: string) => boolean;
  readonly labels: RecordLabels;
  readonly modelReason: (task: TaskRecord) => ModelReason | undefined;
  readonly browserOf: (taskId: string) => TaskBrowserFact | undefined;
  /**
   * Called at each use while a detail is composed, so cost, deliverable and wait facts are asked
   * for at that moment.
   */
  readonly crew: () => Pick<CrewOnBoard, 'cost' | 'deliverable' | 'waitFacts'>;
  /** The row that the board shows of a task. */
  readonly viewOf: (task: TaskRecord) => TaskView;
}

/** A task's record, over the row that the board shows of it. Reading it writes nothing. */
export function composeDetail(
  task: TaskRecord,
  view: TaskView,
  actions: readonly TaskActionLine[],
  { tasks, cardStore, isOpenCard, labels, modelReason, browserOf, crew, viewOf }: DetailSources,
): TaskDetail {
  const { id, plan, closing, startNotice, outcome } = task;
  const events = tasks.timeline(id);
  // Events of other tasks that concern this one, each marked with the task it came from. An event
  // whose task can't be found is dropped, as there would be nobody to name.
  const concerned = tasks.graph.concerning(id).flatMap((event) => {
    const other = tasks.get(event.taskId);
    return other ? [{ ...event, from: { id: other.id, key: taskHandle(other) } }] : [];
  });
  const attempt = tasks.board.startAttempt(id);
  const replacedBy = tasks.graph.replacementOf(id);
  // A later report or dispatch outdates a failed turn. After turn_failed and then dispatched, the
  // last match is the dispatch, so the problem falls back to the error of the closing, if there is
  // one.
  const failed = events.findLast(({ kind }) => ['turn_failed', 'report', 'dispatched'].includes(kind));
  const problem = failed?.kind === 'turn_failed' ? failed.text : closing?.error;
  const moves = taskMovesOf(view);
  const waits = taskWaits(task, {
    posture: view.workPosture,
    facts: crew().waitFacts(task),
    heldBy: holdingTasks(task, tasks),
    queueWait: view.queueWait,
  });
  const waitChain = tasks.graph.waitChain(task);
  const cost = crew().cost(task);
  const reason = modelReason(task);
  const browser = browserOf(id);
  // A task without a parent and one whose parent can't be found both end up with no parent in the
  // detail.
  const parent = task.parentId === null ? undefined : tasks.get(task.parentId);
  const { autonomy, rigor } = tasks.policiesOf(task);
  // The row is spread first, so a field set further down replaces the row's field of the same
  // name.
  return {
    ...view,
    ...(outcome && { outcome: withoutFences(outcome) }),
    ...(parent && { parent: named(parent) }),
    parts: tasks.graph.children(id).map((part) => partOf(viewOf(part))),
    deliverable: crew().deliverable(task),
    merging: autonomy.value ? 'alone' : 'asks-first',
    care: rigor.value,
    activityLog: [...condenseActivity(events, labels, { concerned, actions })],
    ...(plan && { plan }),
    ...(!isClosedTask(task) && { dropEffects: dropEffectsOf(task, tasks) }),
    ...(closing && { closing }),
    ...filingOf(task, view, tasks),
    ...(moves && { moves }),
    cards: cardStore.forTask(id).map(({ id: cardId, title, author, createdAt }) => ({
      id: cardId,
      title,
      author,
      state: isOpenCard(cardId) ? ('open' as const) : ('closed' as const),
      at: createdAt,
    })),
    asks: events.flatMap(({ kind, ref, text, at }) =>
      kind === 'ask' && ref !== null ? [{ id: ref, text, at }] : [],
    ),
    ...(problem !== undefined && { problem: plainProblem(problem) }),
    ...(cost && { cost }),
    ...(replacedBy !== undefined && { replacedBy }),
    ...(attempt && { startAttempt: attempt }),
    ...(startNotice && { startNotice }),
    ...(task.branch !== '' && { branch: task.branch }),
    ...(task.shape?.issue && { issue: issueOf(task.shape.issue) }),
    ...askedOfWork(task),
    ...(reason && { modelReason: reason }),
    ...validationOf(task),
    ...(task.delivery?.captainWait !== undefined && { captainWait: true }),
    ...(waits.length > 0 && { waits: [...waits] }),
    ...(waitChain && { waitChain }),
    ...(browser && { browser }),
  };
}

/** What dropping the task would take along or leave waiting for ever. */
export function dropEffectsOf(task: TaskRecord, tasks: Pick<TaskService, 'get' | 'graph'>): DropEffects {
  const parts = partsBelow(task.id, tasks);
  // A waiting task that is itself among the parts goes with the drop, so it is listed there and
  // not as left waiting.
  const waiting = tasks.graph.liveWaiters(task.id).filter(({ id }) => parts.every((part) => part.id !== id));
  // The task itself counts here too, though it is not among its parts.
  const underway = [task, ...parts].filter(({ status }) => status === 'active');
  return { parts: parts.map(named), waiting: waiting.map(named), underway: underway.map(named) };
}

function holdingTasks(task: TaskRecord, tasks: Pick<TaskService, 'graph'>): readonly HoldingTask[] {
  const links = tasks.graph.linksTo(task.id, 'blocks');
  return tasksHolding(task, tasks).map((holder) => {
    // The wait counts from when the blocking link was made. A holder without a direct link to this
    // task has no such time, so the task's own creation stands in.
    const since = links.find(({ fromId }) => fromId === holder.id)?.createdAt ?? task.createdAt;
    return { id: holder.id, key: taskHandle(holder), since };
  });
}

/**
 * Lists each open part before the parts below it. The walk does not go below a closed part, and it
 * relies on the parts forming a tree, since a loop of open parts would never end.
 */
function partsBelow(id: string, tasks: Pick<TaskService, 'graph'>): readonly TaskRecord[] {
  const open = tasks.graph.children(id).filter((part) => !isClosedTask(part));
  return open.flatMap((part) => [part, ...partsBelow(part.id, tasks)]);
}

/** How hard the work is and its model thinks, and why it has no plan, as far as that was said. */
function askedOfWork({
  difficulty,
  shape,
}: TaskRecord): Pick<TaskDetail, 'difficulty' | 'reasoning' | 'noPlan'> {
  // Looking the value up in the known levels also narrows its type; a value that is not among them
  // is left out of the detail.
  const level = INTELLIGENCE_LEVELS.find((one) => one === difficulty);
  const reasoning = REASONING_LEVELS.find((one) => one === shape?.override_reasoning);
  const noPlan = shape?.skipped_plan_because;
  return { ...(level && { difficulty: level }), ...(reasoning && { reasoning }), ...(noPlan && { noPlan }) };
}

/** Told of the change as it stands now: what was driven at an earlier version is no result of this one. */
function validationOf({ delivery }: TaskRecord): Pick<TaskDetail, 'liveValidation'> {
  if (!delivery?.liveValidation) return {};
  const summary = liveValidationSummary(delivery.liveValidation, delivery.headSha ?? '');
  // Only these three fields of a row go into the detail, so a field added to the summary's rows
  // has to be added here to be seen.
  const rows = summary.rows.map(({ id, drives, result }) => ({ id, drives, result }));
  return { liveValidation: { line: liveValidationLine(summary), rows } };
}

function issueOf({ number, url }: NonNullable<TaskDetail['issue']>): NonNullable<TaskDetail['issue']> {
  // Copies the fields by name, so anything else the task's shape holds about the issue stays
  // behind, and a missing url leaves no key.
  return { number, ...(url !== undefined && { url }) };
}

function filingOf(
  { id }: TaskRecord,
  { foundOn }: TaskView,
  { filings }: Pick<TaskService, 'filings'>,
): Pick<TaskDetail, 'filing'> {
  const { why, verdict } = filings.factsOf(id);
  // A filing needs both the reason and the key of the task it was found on; with either one
  // missing, the detail has no filing at all.
  return why === null || foundOn === undefined ? {} : { filing: { why, originKey: foundOn, verdict } };
}

/**
 * Picks the fields by name because the whole row of a part holds more than the list of parts
 * should carry.
 */
function partOf(part: TaskView): TaskPart {
  const { id, key, title, status, activity, closedReason, closedAt } = part;
  const { startPolicy, flags, waitingCardId, children } = part;
  return {
    ...{ id, key, title, status, activity, closedReason, closedAt },
    ...{ startPolicy, flags, waitingCardId, children },
  };
}

function named(task: TaskRecord): NamedTask {
  return { id: task.id, key: taskHandle(task), title: task.title };
}
