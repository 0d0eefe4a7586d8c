/*
 * Turns a task's detail into the plain data that the frame draws, with words, ages and counts
 * already put in the window's language. `recordBodyOf` walks the activity log from its start,
 * gives each line a key that is stable between calls, and then turns the list round so that the
 * newest stands first. The facts come from `factsOf`, which leaves out what the task doesn't have.
 * Nothing is kept between calls, and `now` is passed in so that all ages are measured from one
 * moment.
 */
import { formatNumber } from '../../../shared/i18n/language.ts';
import {
  cardFactCare,
  factChangeBatched,
  factChangeLocal,
  factChangePull,
  factEarlier,
  recordActivityNone,
  recordCardClosed,
  recordCardOpen,
  recordCardsNone,
  recordDeliversAnswer,
  recordDeliversChange,
  recordDeliversOperation,
  recordFactBranch,
  recordFactCrewmate,
  recordFactDeliverable,
  recordFactDelivery,
  recordFactMerging,
  recordFrom,
  recordMergesAlone,
  recordMergesAsked,
  recordResult,
} from '../../../shared/i18n/messages.ts';
import { isClosedTask } from '../../../shared/records/task.ts';
import type { TaskActivityRow } from '../../../shared/records/taskActivity.ts';
import type { TaskDetail } from '../../../shared/records/taskDetail.ts';
import { feedRelativeAge } from '../../../shared/words/relativeAge.ts';
import { RIGOR_WORDS } from '../../../shared/words/taskPolicies.ts';
import type { RecordView } from '../state/stack/heldEntry.ts';
import type { BodyFact, BodyLine, RecordBody } from './frame/recordBody.ts';

/** The newest lines that Activity shows at first. */
export const FIRST_LINES = 8;

/**
 * The tables hold functions, not words, so that the language is looked up each time a body is
 * made.
 */
const DELIVERIES: Readonly<Record<string, () => string>> = {
  'direct-pr': factChangePull,
  'queue-pr': factChangeBatched,
  'local-only': factChangeLocal,
};

/**
 * `satisfies` makes a new kind of deliverable a type error here until it has words.
 */
const DELIVERABLE_WORDS = {
  change: recordDeliversChange,
  answer: recordDeliversAnswer,
  operation: recordDeliversOperation,
} as const satisfies Readonly<Record<TaskDetail['deliverable'], () => string>>;

const MERGING_WORDS = {
  alone: recordMergesAlone,
  'asks-first': recordMergesAsked,
} as const satisfies Readonly<Record<TaskDetail['merging'], () => string>>;

/** A task's record as its frame draws it, in the window's language. */
export function recordBodyOf(detail: TaskDetail, view: RecordView, now: number): RecordBody {
  const { activityLog, cards, outcome, outcomeSummary } = detail;
  const report = activityLog.findLast(({ kind }) => kind === 'report');
  // Shared by the log's lines and those folded under them, so that a key is unique in the whole
  // body. Two notes at 1000 become "note 1000 0" and "note 1000 1". Counting runs before the list
  // is reversed: otherwise a new line of the same kind and moment would take the key of an older
  // one, and the frame would mix up their rows.
  const seen = new Map<string, number>();
  const lineOf = (
    row: Pick<TaskActivityRow, 'kind' | 'at' | 'text'> & Partial<TaskActivityRow>,
  ): BodyLine => {
    // Two lines of one moment are told apart by their order, which stays.
    const name = `${row.kind} ${row.at}`;
    const count = seen.get(name) ?? 0;
    seen.set(name, count + 1);
    const actions = (row.actions ?? []).map((action) => ({ ...action, kind: 'action' }));
    // Folded lines and actions become one list, the oldest first, unlike the outer list.
    const folded = [...(row.folded ?? []), ...actions].toSorted((one, other) => one.at - other.at);
    // The outcome opens under the last report alone, and not where the report's own text already
    // contains it. Trimming lets "Done." match an outcome that ends in a line break.
    const isWholeElsewhere = row !== report || !outcome || row.text.includes(outcome.trim());
    return {
      key: `${name} ${count}`,
      age: feedRelativeAge(row.at, now),
      text: row.text,
      change: row.change,
      from: row.from && recordFrom({ key: row.from.key }),
      whole: isWholeElsewhere ? undefined : outcome,
      folded: folded.map(lineOf),
    };
  };
  // A full outcome starts open once the task is closed; a summary, used where there is no outcome,
  // starts open in any case. With 12 lines `earlier` counts 4, and `Math.max` keeps a short log
  // from giving a negative count.
  return {
    view,
    facts: factsOf(detail),
    result: outcome
      ? { label: recordResult(), text: outcome, isOpen: isClosedTask(detail) }
      : outcomeSummary
        ? { label: recordResult(), text: outcomeSummary, isOpen: true }
        : null,
    lines: activityLog.map(lineOf).toReversed(),
    first: FIRST_LINES,
    earlier: factEarlier({ count: formatNumber(Math.max(0, activityLog.length - FIRST_LINES)) }),
    noLines: recordActivityNone(),
    cards: cards
      .toSorted((one, other) => other.at - one.at)
      .map(({ id, title, state, at }) => ({
        key: id,
        title,
        state: state === 'open' ? recordCardOpen() : recordCardClosed(),
        isOpen: state === 'open',
        age: feedRelativeAge(at, now),
      })),
    noCards: recordCardsNone(),
  };
}

/**
 * Deliverable and care are always there. A delivery mode outside the table gives no row, and
 * merging is told just for a task that delivers a change.
 */
function factsOf({ assignee, branch, delivery, ...asked }: TaskDetail): readonly BodyFact[] {
  const mode = DELIVERIES[delivery?.mode ?? ''];
  const ships = asked.deliverable === 'change';
  return [
    { key: 'deliverable', label: recordFactDeliverable(), value: DELIVERABLE_WORDS[asked.deliverable]() },
    ...(assignee ? [{ key: 'crewmate', label: recordFactCrewmate(), value: assignee } as const] : []),
    ...(branch ? [{ key: 'branch', label: recordFactBranch(), value: branch } as const] : []),
    ...(mode ? [{ key: 'delivery', label: recordFactDelivery(), value: mode() } as const] : []),
    ...(ships
      ? [{ key: 'merging', label: recordFactMerging(), value: MERGING_WORDS[asked.merging]() } as const]
      : []),
    { key: 'care', label: cardFactCare(), value: RIGOR_WORDS[asked.care]() },
  ];
}
