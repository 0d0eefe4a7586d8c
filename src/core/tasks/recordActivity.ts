import type {
  OtherTask,
  TaskActionLine,
  TaskActivityLine,
  TaskActivityRow,
} from '../../shared/records/taskActivity.ts';
import type { ConcernedEvent, TaskEvent, TaskEventKind } from '../../shared/records/taskEvent.ts';
import {
  type ChecksTold,
  changeLink,
  changeNamed,
  checksTold,
  type RecordLabels,
  rowWords,
  toldByCaptain,
} from './recordActivityWords.ts';
import { inTimeOrder } from './timelineOrder.ts';

/** Where a line stands in a task's Activity: by itself, under the row it led to, or elsewhere in the task's record. */
export type ActivityPlace = 'row' | 'folded' | 'evidence';

/** What each kind of line is by default; its facts can say otherwise. */
export const ACTIVITY_PLACES: Readonly<Record<TaskEventKind, ActivityPlace>> = {
  created: 'row',
  status: 'folded',
  note: 'row',
  progress: 'row',
  moved: 'folded',
  linked: 'folded',
  unlinked: 'folded',
  dispatched: 'row',
  briefed: 'evidence',
  ask: 'row',
  steered: 'row',
  interrupted: 'row',
  report: 'row',
  turn_failed: 'row',
  decided: 'folded',
  escalated: 'row',
  card_raised: 'folded',
  card_resolved: 'row',
  replied: 'folded',
  pr_opened: 'row',
  ci: 'row',
  merged: 'row',
  compacted: 'folded',
};

const STOPPED_NOTHING: readonly unknown[] = ['requested', 'no-turn', 'cancelled-record'];

export interface AroundActivity {
  /** The events of other tasks that concern this one. */
  readonly concerned?: readonly (ConcernedEvent & { readonly from: OtherTask })[];
  /** What the crewmate did, the oldest first. */
  readonly actions?: readonly TaskActionLine[];
}

interface PlacedLine {
  readonly event: TaskEvent & { readonly from?: OtherTask };
  readonly words: string;
  place: ActivityPlace;
}

/** A task's lines as the captain reads them. Nothing of it is saved: it is put together at each read. */
export function condenseActivity(
  events: readonly TaskEvent[],
  labels: RecordLabels,
  { concerned = [], actions = [] }: AroundActivity = {},
): readonly TaskActivityRow[] {
  const rows = rowsOf(placedLines(inTimeOrder<PlacedLine['event']>(events, concerned), labels));
  const done = actionsByRow(rows, actions);
  return rows.map((row) => {
    const under = done.get(row);
    return under ? { ...row, actions: under } : row;
  });
}

function placedLines(events: readonly PlacedLine['event'][], labels: RecordLabels): readonly PlacedLine[] {
  const lines: PlacedLine[] = [];
  let change: string | undefined;
  let checks: ChecksTold | undefined;
  let row: PlacedLine | undefined;
  for (const event of events) {
    const line = { event, words: rowWords(event, change, labels), place: placeOf(event) };
    lines.push(line);
    if (event.kind === 'pr_opened' && !event.from) change = changeNamed(event);
    const told = checksTold(event, change);
    if (told && checks && saysNothingNew(told, checks)) line.place = 'folded';
    if (line.place !== 'row') continue;
    checks = told ?? checks;
    // What the crewmate noted right before its report is part of that report.
    if (event.kind === 'report' && row?.event.kind === 'progress') row.place = 'folded';
    row = line;
  }
  return lines;
}

function placeOf(event: PlacedLine['event']): ActivityPlace {
  const { kind, actor, data, from } = event;
  if (from) return 'row';
  switch (kind) {
    case 'note':
      return (data?.news ?? actor !== 'host') ? 'row' : 'folded';
    case 'status':
      return data?.status === 'done' || data?.status === 'dropped' ? 'row' : 'folded';
    case 'interrupted':
      // That a stop was asked for is told by what came of it; where nothing ran, nothing did.
      return STOPPED_NOTHING.includes(data?.effect) ? 'evidence' : 'row';
    case 'steered':
      // Of a click on a card the choice is the news, not how the crewmate was told of it.
      return actor === 'captain' && (data?.via !== 'card' || toldByCaptain(event)) ? 'row' : 'folded';
    default:
      return isKnownKind(kind) ? ACTIVITY_PLACES[kind] : 'folded';
  }
}

function isKnownKind(kind: string): kind is TaskEventKind {
  return Object.hasOwn(ACTIVITY_PLACES, kind);
}

function saysNothingNew(told: ChecksTold, before: ChecksTold): boolean {
  return told.outcome === before.outcome && told.of === before.of && told.round <= before.round;
}

/** Each minor line goes under the row that follows it; those after the last row, under that. */
function rowsOf(lines: readonly PlacedLine[]): readonly TaskActivityRow[] {
  const rows: TaskActivityRow[] = [];
  let folded: TaskActivityLine[] = [];
  for (const { event, words, place } of lines) {
    const { kind, at, from } = event;
    const line = { kind, text: words, at };
    if (place === 'folded') folded.push(line);
    if (place !== 'row') continue;
    const change = changeLink(event, words);
    rows.push({ ...line, folded, ...(change && { change }), ...(from && { from }) });
    folded = [];
  }
  const newest = rows.pop();
  return newest ? [...rows, { ...newest, folded: [...newest.folded, ...folded] }] : [];
}

/** Each action goes under the task's own row that it led to, never under another task's. */
function actionsByRow(
  rows: readonly TaskActivityRow[],
  actions: readonly TaskActionLine[],
): ReadonlyMap<TaskActivityRow, readonly TaskActionLine[]> {
  const own = rows.filter(({ from }) => from === undefined);
  const rowFor = ({ at }: TaskActionLine) => own.find((row) => row.at >= at) ?? own.at(-1);
  const placed = actions.flatMap((action) => {
    const row = rowFor(action);
    return row ? { row, action } : [];
  });
  const byRow = Map.groupBy(placed, ({ row }) => row);
  return new Map([...byRow].map(([row, under]) => [row, under.map(({ action }) => action)]));
}
