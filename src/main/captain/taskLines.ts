/*
 * Turns tasks of the board into plain records: short rows for a list, a fuller record of one task,
 * and what its crewmate did. A list is sorted and cut first, and the record of one task starts
 * from the same kind of row, so a change to that row shows in both. Long texts and logs are
 * shortened unless everything is asked for. Only the single-task records leave out empty values; a
 * list row keeps its nulls.
 */
import { excerpt } from '../../shared/common/cutText.ts';
import type { TaskBoard, TaskView } from '../../shared/records/taskBoard.ts';
import type { TaskDetail } from '../../shared/records/taskDetail.ts';
import { nowGroupOf } from '../../shared/taskWords/nowPanel.ts';
import { taskStatusLabel, taskStatusOf } from '../../shared/taskWords/taskPresentation.ts';
import { foldForSearch } from '../../shared/words/searchText.ts';
import { TASK_LANES, type TaskField } from './captainTerms.ts';

export interface ListedTasks {
  readonly total: number;
  readonly tasks: readonly Readonly<Record<string, unknown>>[];
  readonly more?: string;
}

export interface ListOptions {
  readonly limit?: number | undefined;
  readonly fields?: readonly TaskField[] | undefined;
  readonly full?: boolean | undefined;
}

const USUAL_FIELDS: readonly TaskField[] = ['key', 'title', 'lane', 'project', 'status'];
const USUAL_LIMIT = 50;
/** How much of a text is printed unless all of it is asked for. */
const TEXT_CHARS = 200;
const LATEST_ROWS = 10;

type Projects = TaskBoard['projects'];

export function laneOf(task: TaskView): (typeof TASK_LANES)[number] {
  // A task in no group counts as done just like a landed one, so that each task has a lane to sort
  // by.
  const group = nowGroupOf(task);
  return group === undefined || group === 'landed' ? 'done' : group;
}

/** The rows of a list, what waits for the captain first. */
export function listTasks(
  tasks: readonly TaskView[],
  projects: Projects,
  { limit = USUAL_LIMIT, fields = USUAL_FIELDS, full }: ListOptions,
): ListedTasks {
  // Lanes come in the order of TASK_LANES. Within one lane the first difference is 0, so the later
  // updatedAt goes first. The caller's array keeps its own order.
  const sorted = tasks.toSorted(
    (one, other) =>
      TASK_LANES.indexOf(laneOf(one)) - TASK_LANES.indexOf(laneOf(other)) || other.updatedAt - one.updatedAt,
  );
  const shown = sorted.slice(0, limit).map((task) => {
    const row = rowOf(task, projects, full);
    // The keys follow the order of the asked fields, not that of the row.
    return Object.fromEntries(fields.map((field) => [field, row[field]]));
  });
  // With 60 tasks and the usual limit, 50 are shown, rest is 10, and the hint names --limit 60.
  // When nothing is left over, spreading false adds no key.
  const rest = sorted.length - shown.length;
  return {
    total: sorted.length,
    tasks: shown,
    ...(rest > 0 && { more: `${rest} more: --limit ${sorted.length} prints them all` }),
  };
}

/**
 * The words are sought as one phrase within one text at a time. Words that fold to an empty string
 * are found in every task.
 */
export function holdsWords(task: TaskView, words: string): boolean {
  const sought = foldForSearch(words.trim());
  return [task.key, task.title, task.goal ?? '', task.outcomeSummary ?? ''].some((text) =>
    foldForSearch(text).includes(sought),
  );
}

function rowOf(task: TaskView, projects: Projects, full = false): Readonly<Record<TaskField, unknown>> {
  const text = (words: string | null) => (words === null || full ? words : excerpt(words, TEXT_CHARS));
  return {
    ...{ key: task.key, title: text(task.title), lane: laneOf(task) },
    status: taskStatusLabel(taskStatusOf(task)),
    project: projects.find(({ id }) => id === task.projectId)?.key ?? null,
    goal: text(task.goal),
    ...{ priority: task.priority, crewmate: task.assignee, model: task.model },
    computer: task.place?.name ?? null,
    waitsFor: task.blockedBy.join(' ') || null,
    card: task.waitingCardId,
    outcome: text(task.outcomeSummary),
    ...{ created: timeOf(task.createdAt), updated: timeOf(task.updatedAt), closed: timeOf(task.closedAt) },
  };
}

/** A task's record, without what it doesn't have. */
export function recordOf(task: TaskDetail, projects: Projects, full = false) {
  const text = (words: string) => (full ? words : excerpt(words, TEXT_CHARS));
  const latest = full ? task.activityLog : task.activityLog.slice(-LATEST_ROWS);
  // Keys after the spread win over those of the row: the task's outcome replaces the summary, and
  // where it is undefined the key drops out altogether. The Set prints a change once even if
  // several log rows carry its url. A move is listed only while it is ok, without its ending, so
  // 'start-task' would read 'start'.
  return withoutNothing({
    ...rowOf(task, projects, full),
    outcome: task.outcome === undefined ? undefined : text(task.outcome),
    partOf: task.parent?.key,
    parts: task.parts.map(({ key, title, status }) => ({ key, title: text(title), status })),
    branch: task.branch,
    changes: [...new Set(task.activityLog.flatMap(({ change }) => change?.url ?? []))],
    cards: task.cards.map(({ id, title, state }) => ({ id, title: text(title), state })),
    problem: task.problem,
    costUsd: task.cost?.usd,
    can: Object.entries(task.moves ?? {}).flatMap(([move, { ok }]) => (ok ? move.replace(/-task$/, '') : [])),
    latest: latest.map((row) => ({ at: timeOf(row.at), text: text(row.text) })),
  });
}

/** The task's crewmate as the app holds it. */
export function crewmateOf(task: TaskDetail, full = false) {
  const text = (words: string) => (full ? words : excerpt(words, TEXT_CHARS));
  // Log rows without actions add nothing. The cut to the last ten comes after the flattening, so
  // it counts actions and not log rows.
  const did = task.activityLog.flatMap(({ actions = [] }) => actions);
  return withoutNothing({
    ...{ task: task.key, crewmate: task.assignee, model: task.model, activity: task.activity ?? 'none' },
    status: taskStatusLabel(taskStatusOf(task)),
    computer: task.place?.name,
    card: task.waitingCardId,
    problem: task.problem,
    latest: did.slice(full ? 0 : -LATEST_ROWS).map((one) => ({ at: timeOf(one.at), text: text(one.text) })),
  });
}

function timeOf(at: number | null): string | null {
  return at === null ? null : new Date(at).toISOString();
}

function withoutNothing(record: Readonly<Record<string, unknown>>): Readonly<Record<string, unknown>> {
  return Object.fromEntries(
    Object.entries(record).filter(([, value]) => {
      // False, 0 and an empty string are values and stay.
      return value !== undefined && value !== null && !(Array.isArray(value) && value.length === 0);
    }),
  );
}
