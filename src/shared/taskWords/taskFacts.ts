/*
 * Derives what is said of a task from its record or board row: change, checks, review, newest own
 * line, plan, model and browser. taskFactsOf asks a helper for each of the first three and leaves
 * out the key of a fact that has nothing to say. Change and checks are read for an open task
 * alone, while the review outlives the closing. No state is kept, and names of models and other
 * tasks come in through FactNames.
 */
import type { TaskBrowserFact } from '../browser/taskBrowser.ts';
import {
  factChangeBatched,
  factChangeLocal,
  factChangePull,
  factChecksCannotRead,
  factChecksFailed,
  factChecksFailedCount,
  factChecksNone,
  factChecksNotRead,
  factChecksPassed,
  factChecksRunning,
  factChecksRunningCount,
  factReviewEarlier,
  factReviewFindings,
  factReviewFrom,
  factReviewPassed,
  factReviewRisk,
  factRiskHigh,
  factRiskLow,
  factRiskMedium,
} from '../i18n/messages.ts';
import { isOpenCheck, isRedCheck } from '../records/changeChecks.ts';
import { isClosedTask, type TaskPlan } from '../records/task.ts';
import type { TaskActivityRow } from '../records/taskActivity.ts';
import type { TaskView } from '../records/taskBoard.ts';
import type { TaskDelivery } from '../records/taskDelivery.ts';
import { type BrowserLine, browserLine } from './browserFact.ts';
import { type ChecksSpan, checksSpanOf } from './checksSpan.ts';

export type FactDotState = 'ok' | 'running' | 'warn' | 'failed' | 'idle';

export interface ChecksFact {
  readonly dot: FactDotState;
  readonly words: string;
  /** The one word that a small preview shows. */
  readonly state: string;
  /** When the app last read them. */
  readonly at?: number;
  /**
   * Absent where the checks were read for another version, could not all be read, or are none.
   */
  readonly span?: ChecksSpan;
}

export interface ChangeFact {
  readonly noun: string;
  readonly label: string;
  readonly url?: string;
}

/** What is known of a task, as the summary, the record and the phone say it alike. */
export interface TaskFacts {
  readonly change?: ChangeFact;
  readonly checks?: ChecksFact;
  readonly review?: { readonly dot: FactDotState; readonly words: string };
  readonly now?: Pick<TaskActivityRow, 'text' | 'at' | 'change'>;
  readonly plan?: TaskPlan;
  readonly model?: string;
  readonly browser?: BrowserLine;
}

/** A task's record, or its row of the board, which has neither plan nor Activity. */
export type TaskWithFacts = Pick<TaskView, 'status' | 'model' | 'delivery'> & {
  readonly activity?: TaskView['activity'];
  readonly browser?: TaskBrowserFact | undefined;
  readonly activityLog?: readonly TaskActivityRow[];
  readonly plan?: TaskPlan | undefined;
};

export interface FactNames {
  readonly modelName: (model: string) => string;
  /** The key of a task by its id, where that is known. */
  readonly keyOf?: (taskId: string) => string | undefined;
}

export function taskFactsOf(task: TaskWithFacts, names: FactNames): TaskFacts {
  const { delivery, plan, model, activityLog = [], browser, activity } = task;
  // Another task's line would read here as if it told of this one.
  const own = activityLog.filter(({ from }) => from === undefined);
  // The log need not be sorted, as the greatest time wins; of two lines with the same time the
  // later in the list is kept.
  const newest = own.reduce<TaskActivityRow | undefined>(
    (latest, row) => (latest && latest.at > row.at ? latest : row),
    undefined,
  );
  // A closed task names its change in the line that closed it.
  const open = isClosedTask(task) ? null : delivery;
  const change = open ? changeOf(open) : undefined;
  const checks = open ? checksOf(open) : undefined;
  // Taken from the delivery itself and not from the open one, so a closed task still tells of its
  // review.
  const review = delivery ? reviewOf(delivery, names) : undefined;
  return {
    ...(change && { change }),
    ...(checks && { checks }),
    ...(review && { review }),
    ...(newest && {
      now: { text: newest.text, at: newest.at, ...(newest.change && { change: newest.change }) },
    }),
    ...(plan && { plan }),
    ...(model !== null && { model: names.modelName(model) }),
    ...(browser && { browser: browserLine(browser, activity === 'running') }),
  };
}

/**
 * A change needs a label: the recorded one comes first, then the number, as 84 gives "#84". With
 * neither there is no change to tell of, even if a URL is known.
 */
function changeOf({ mode, prNumber, prUrl, changeLabel }: TaskDelivery): ChangeFact | undefined {
  const label = changeLabel ?? (prNumber === undefined ? undefined : `#${prNumber}`);
  if (label === undefined) return undefined;
  // Picks the message function and calls it below; a mode other than these two, or none, reads as
  // a pull request.
  const noun =
    mode === 'queue-pr' ? factChangeBatched : mode === 'local-only' ? factChangeLocal : factChangePull;
  return { noun: noun(), label, ...(prUrl !== undefined && { url: prUrl }) };
}

const STATES = {
  red: { dot: 'failed', word: factChecksFailed },
  pending: { dot: 'running', word: factChecksRunning },
  green: { dot: 'ok', word: factChecksPassed },
} as const;

/**
 * The order of the tests keeps checks from reading better than they are: another version first,
 * then an unreadable list, then failures, then running checks, and last the overall result.
 * Undefined means that nothing is known to say.
 */
function checksOf(delivery: TaskDelivery): ChecksFact | undefined {
  const { ci, ciAt: at, headSha } = delivery;
  const list = delivery.checks;
  const read = at === undefined ? {} : { at };
  // A list without a headSha passes as being of this version. A list that has one while the
  // delivery has none counts as another version's.
  if (list?.headSha !== undefined && list.headSha !== headSha) {
    return { dot: 'idle', words: factChecksNotRead(), state: factChecksNotRead() };
  }
  // Comes before the counting, since an incomplete list could hide a failure. An incomplete list
  // that names no problem goes on to be counted.
  if (list?.complete === false && list.problem) {
    const words = factChecksCannotRead({ reason: list.problem });
    return { dot: 'warn', words, state: words, ...read };
  }
  const span = checksSpanOf(delivery);
  const known = { ...read, ...(span && { span }) };
  const failed = list?.items.filter(isRedCheck).length ?? 0;
  const running = list?.items.filter(isOpenCheck).length ?? 0;
  // One failed and one still running give the words "1 failed · 1 running", while the state stays
  // at the single word for failed.
  if (failed > 0) {
    const counts = [factChecksFailedCount({ count: failed })];
    if (running > 0) counts.push(factChecksRunningCount({ count: running }));
    return { dot: 'failed', words: counts.join(' · '), state: factChecksFailed(), ...known };
  }
  // A check still open outweighs a recorded green. With none open, 'merged' has no entry in STATES
  // and so ends with no fact.
  const overall = running > 0 ? 'pending' : ci === 'merged' ? undefined : ci;
  if (overall === undefined) return undefined;
  // Green with an empty list means that no check ran, so it must not read as passed. Without a
  // list at all, green is taken at its word.
  if (overall === 'green' && list?.items.length === 0) {
    return { dot: 'idle', words: factChecksNone(), state: factChecksNone(), ...read };
  }
  const { dot, word } = STATES[overall];
  return { dot, words: word(), state: word(), ...known };
}

const RISKS: Readonly<Record<string, () => string>> = {
  low: factRiskLow,
  medium: factRiskMedium,
  high: factRiskHigh,
};

/**
 * A verdict other than 'pass' warns, and one that is not known is shown as it was written. A pass
 * counts unless reviewCovers is exactly false; undefined still counts as covering.
 */
function reviewOf(delivery: TaskDelivery, { keyOf }: FactNames): TaskFacts['review'] {
  const { reviewVerdict: verdict, reviewRisk: risk, reviewSha = '', reviewCovers, reviewFrom } = delivery;
  if (verdict === undefined) return undefined;
  // A risk outside RISKS is shown as its raw text, so a new level still appears.
  const withRisk = (words: string) =>
    risk === undefined ? words : factReviewRisk({ verdict: words, risk: RISKS[risk]?.() ?? risk });
  if (verdict !== 'pass') {
    return { dot: 'warn', words: withRisk(verdict === 'findings' ? factReviewFindings() : verdict) };
  }
  const version = reviewSha.slice(0, 7);
  if (reviewCovers === false) return { dot: 'warn', words: withRisk(factReviewEarlier({ version })) };
  // Where the other task's key is not known, the words fall back to a plain pass and name no task.
  const key = reviewFrom === undefined ? undefined : keyOf?.(reviewFrom);
  const words = key === undefined ? factReviewPassed({ version }) : factReviewFrom({ key, version });
  return { dot: 'ok', words: withRisk(words.trimEnd()) };
}
