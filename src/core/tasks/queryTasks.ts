/*
 * Answers a task query with rows, with one page of a long field, or with projects. Without a key,
 * the record reader finds the ids and `indexRow` makes a short row of each. With a key, `wholeRow`
 * takes that same short row and adds the goal, outcome, result, sessions and timeline. With a
 * field as well, the value is picked out of the whole row and handed out through `FieldPages`.
 * Plans and answer cards pass through the functions of `readerWords.ts`, which put marks around
 * the words of a task that reads unsafe data.
 */
import { withoutLargeMaps } from '../../shared/cardMarkup/mapPart.ts';
import { isQuickAnswer } from '../../shared/cards/shapeMarks.ts';
import { inLanguage, SOURCE_LANGUAGE } from '../../shared/i18n/language.ts';
import type { RepoView } from '../../shared/records/repo.ts';
import { isClosedTask, type TaskRecord, taskHandle } from '../../shared/records/task.ts';
import type { RecordReader } from '../recordReads/recordReader.ts';
import type { CardStore } from '../storage/cards/cardStore.ts';
import type { TaskQuery, TaskQueryResult } from '../tools/tasksQuery.ts';
import { latestResultOf, legacyResult } from './latestResult.ts';
import { FieldPages } from './queryPages.ts';
import { queueWaitLine } from './queueWaitLine.ts';
import { dataToldToAgents, toldToAgents } from './readerWords.ts';
import type { TaskService } from './taskService.ts';
import type { TaskTimeline } from './timeline.ts';

/** More rows than this don't fit into one answer. */
const MOST_ROWS = 200;

export interface QueriedTasks {
  readonly tasks: Pick<
    TaskService,
    'allowances' | 'archive' | 'get' | 'graph' | 'projects' | 'resolve' | 'timeline' | 'turns'
  >;
  readonly taskTimeline: Pick<TaskTimeline, 'sources'>;
  readonly recordReader: Pick<RecordReader, 'tasks'>;
  readonly cardStore: Pick<CardStore, 'newestAnswerForTask' | 'resolved'>;
  readonly repos: { readonly list: () => readonly Pick<RepoView, 'name' | 'path' | 'projectId'>[] };
}

/**
 * `answerCard` and `closingCard` may return an empty object as a row, so code that gets a row
 * can't count on a field being there.
 */
type Row = TaskQueryResult['rows'][number];

/**
 * The tasks as an agent reads them: an index of those that match, or one by its key with what to build on. Whoever reads
 * long fields page by page gives the same `pages` with each call.
 */
export async function queryTasks(
  over: QueriedTasks,
  query: TaskQuery,
  pages: FieldPages = new FieldPages(),
): Promise<TaskQueryResult> {
  const { tasks, recordReader } = over;
  // Stays falsy when projects weren't asked for, and spreading that adds nothing to the answer.
  const projects = query.projects && { projects: projectsOf(over) };
  if (query.key) {
    const task = tasks.resolve(query.key);
    // An unknown key is an empty answer and no error, and projects are still told with it.
    if (task === undefined) return { rows: [], total: 0, ...projects };
    if (query.field === undefined) return { rows: [await wholeRow(task, over)], total: 1, ...projects };
    // The total says that the task was found, though its row is left out in favour of the page. An
    // offset that isn't given counts as 0, which starts a fresh reading.
    return { rows: [], total: 1, page: await pageOf(task, query.field, query.offset ?? 0, pages, over) };
  }
  if (query.field !== undefined) throw new Error('A field is read of one task: give its key as well.');
  const { text, status, limit = MOST_ROWS } = query;
  // A limit of 500 is lowered to 200, one of 5 stays. The total comes from the reader and may be
  // larger than the number of rows.
  const { ids, total } = await recordReader.tasks({ text, status, limit: Math.min(limit, MOST_ROWS) });
  // An id that the service doesn't find is passed over, so there can be fewer rows than ids.
  const rows = ids.flatMap((id) => {
    const task = tasks.get(id);
    return task ? [indexRow(task, over)] : [];
  });
  return { rows, total, ...projects };
}

function projectsOf({ tasks, repos }: QueriedTasks): NonNullable<TaskQueryResult['projects']> {
  const foldersOf = Map.groupBy(repos.list(), ({ projectId }) => projectId);
  return tasks.projects
    .list()
    .filter(({ archivedAt }) => archivedAt === null)
    .map(({ id, key, name }) => {
      // No repo gives just key and name, one gives `folder`, two or more give `repos` with a name
      // and folder each. Readers have to expect all three forms.
      const [only, ...others] = foldersOf.get(id) ?? [];
      if (only === undefined) return { key, name };
      if (others.length === 0) return { key, name, folder: only.path };
      return { key, name, repos: [only, ...others].map((repo) => ({ name: repo.name, folder: repo.path })) };
    });
}

async function pageOf(
  task: TaskRecord,
  field: string,
  offset: number,
  pages: FieldPages,
  over: QueriedTasks,
): Promise<NonNullable<TaskQueryResult['page']>> {
  // The callback runs only when no text is held for this task and field, or when the offset is 0.
  // If it throws, nothing is held.
  return pages.page(task.id, field, offset, async () => {
    const row = await wholeRow(task, over);
    // Asks for own properties only, so that a name such as `constructor` is refused. A field that
    // was left out of this row for being empty is refused as well, and the message lists those the
    // row does have.
    if (Object.hasOwn(row, field)) return row[field];
    throw new Error(`${taskHandle(task)} has no field "${field}". It has ${Object.keys(row).join(', ')}.`);
  });
}

function indexRow(task: TaskRecord, { tasks }: QueriedTasks): Row {
  const { closedReason, shape } = task;
  const origins = tasks.graph.discoveredOrigins(task.id).map(taskHandle);
  // Agents get this line in the source language, whichever language is set otherwise.
  const wait = inLanguage(SOURCE_LANGUAGE, () => queueWaitLine(task, tasks.graph));
  // What doesn't apply is left out and not told as null; hence the conditional spreads. `wholeRow`
  // builds on this row, so a field added here shows in both kinds of answer.
  return {
    task_id: task.id,
    key: task.key,
    title: task.title,
    kind: task.kind,
    status: task.status,
    start_policy: task.startPolicy,
    ...(closedReason && { closed_as: closedReason }),
    ...(wait && { waiting: wait.line }),
    ...(origins.length > 0 && { discovered_from: origins }),
    ...(shape?.override_reasoning && { reasoning: shape.override_reasoning }),
    ...(shape?.escalate_from && { earlier_attempt: shape.escalate_from }),
    updated: new Date(task.updatedAt).toISOString(),
  };
}

async function wholeRow(task: TaskRecord, over: QueriedTasks): Promise<Row> {
  const { goal, outcome, parentId, plan, shape } = task;
  const { tasks } = over;
  const parent = parentId === null ? undefined : tasks.get(parentId);
  const waits = tasks.graph.waitingOn(task.id).map(taskHandle);
  const reported = tasks.turns.latestResult(task.id);
  const allowed = tasks.allowances.alreadyAllowed(task).map(({ words, covers, card, from }) => {
    return { words, covers, card, given_on: from.key };
  });
  const result = latestResultOf(reported && { at: reported.at, result: reported.value }, legacyResult(task));
  // An answer's outcome is named `report`, that of other work `outcome`, never both. Under
  // `closing`, a card found by `closingCard` is spread last and so replaces one of the same name
  // in the task's own closing.
  return {
    ...indexRow(task, over),
    created: new Date(task.createdAt).toISOString(),
    ...(goal && { goal }),
    ...(parent && { parent: taskHandle(parent) }),
    ...(waits.length > 0 && { blocked_by: waits }),
    ...(allowed.length > 0 && { already_allowed: allowed }),
    ...(plan && { plan: dataToldToAgents(task, plan.items, plan.at) }),
    ...(outcome && (isAnswer(task) ? { report: outcome } : { outcome })),
    ...(isAnswer(task) && answerCard(task, over)),
    ...(result && { result: result.value, result_schema: shape?.result_schema }),
    ...(isClosedTask(task) && { closing: { ...task.closing, ...closingCard(task, over) } }),
    sessions: tasks.archive.recordedSessions(task.id),
    timeline: await over.taskTimeline.sources(task.id),
  };
}

function isAnswer({ shape }: TaskRecord): boolean {
  return shape !== null && (shape.deliverable === 'answer' || isQuickAnswer(shape));
}

/** The card on which the captain read the answer. */
function answerCard(task: TaskRecord, { cardStore }: QueriedTasks): Row {
  // A task without such a card gets no `card` field at all.
  const card = cardStore.newestAnswerForTask(task.id);
  if (card === undefined) return {};
  // Undefined as long as nothing was chosen on the card, and then left out below.
  const chosen = cardStore.resolved(card.id)?.chosen;
  // Title and body are each marked on their own and dated by the card's creation. Large maps are
  // taken out of the body before that, so the marks enclose the text as it is finally told.
  const told = (words: string) => toldToAgents(task, words, card.createdAt);
  return {
    card: {
      id: card.id,
      title: told(card.title),
      body: told(withoutLargeMaps(card.body)),
      ...(chosen && { chosen }),
    },
  };
}

/** The card whose choice closed the task. */
function closingCard({ id, delivery, status }: TaskRecord, { tasks }: QueriedTasks): Row {
  const events = tasks.timeline(id);
  // Searches from the end for the event that brought the present status, since a task may have had
  // that status earlier too.
  const close = events.findLastIndex(({ kind, data }) => kind === 'status' && data?.status === status);
  // If no such event is found, or it is the first one, the index is negative and this is
  // undefined, which leads to no card.
  const before = events[close - 1];
  // The card of a merge click comes first. Otherwise only a card resolved directly before the
  // close counts: `card_resolved` for `c1` followed by the closing status gives `c1`, but any
  // event between the two gives none.
  const card = delivery?.mergeClick?.cardId ?? (before?.kind === 'card_resolved' ? before.ref : null);
  return card === null ? {} : { card };
}
