import type { Pace, QuotaSignals, QuotaWindowView } from '../records/quota.ts';

/** How far use may stray from the clock of its window and still keep pace with it. */
const ON_PACE_WITHIN = 0.1;
/** Before this share of a window has run, a projection of its end is an early one. */
const ESTABLISHED_FROM = 0.1;
/** Just before a reset hardly any time is left to divide by. */
const LEAST_TIME_LEFT = 0.01;

export interface SignalsOf {
  readonly scope: string;
  /** The windows that bound the scope together. */
  readonly windows: readonly QuotaWindowView[];
  readonly nowMs: number;
}

/**
 * How the windows that bound one scope stand together. What can't be measured is absent, which never means zero: one
 * unread window leaves what is left unknown.
 */
export function scopeSignals({ scope, windows, nowMs }: SignalsOf): QuotaSignals {
  const courses = windows.map((window) => ({ window, course: courseOf(window, nowMs) }));
  const tightest = leastOf(windows, ({ percentRemaining }) => percentRemaining);
  const unmeasurable = courses.flatMap(({ window, course }) => (course === undefined ? window.id : []));
  const spendPriority = leastOf(courses, ({ course }) => course && priorityOf(course))?.least;
  return {
    scope,
    boundedBy: windows.map(({ id }) => id),
    ...(tightest && { effectivePercentRemaining: tightest.least, limitingWindowId: tightest.of.id }),
    pace: sharedPace(windows.map((window) => window.pace ?? paceForWindow(window, nowMs))),
    runway: runwayOf(courses),
    ...(spendPriority === undefined ? {} : { spendPriority }),
    ...(unmeasurable.length === 0 ? {} : { unmeasurableWindowIds: unmeasurable }),
  };
}

/** Whether the window is used faster than its time runs, or slower; nothing when that can't be measured. */
export function paceForWindow(window: QuotaWindowView, nowMs: number): Pace | undefined {
  const course = courseOf(window, nowMs);
  if (course === undefined) return undefined;
  const ahead = course.timeLeft - course.left;
  if (Math.abs(ahead) <= ON_PACE_WITHIN) return 'on_pace';
  return ahead > 0 ? 'ahead' : 'behind';
}

/** A window between its start and its reset; the shares run from 1 to 0. */
interface Course {
  readonly left: number;
  readonly timeLeft: number;
  readonly lengthMs: number;
  readonly resetsAt: number;
}

/** A window whose reset has passed was read before it, and says nothing of the one that runs now. */
function courseOf(window: QuotaWindowView, nowMs: number): Course | undefined {
  const { percentRemaining, resetsAtMs, windowSeconds } = window;
  if (percentRemaining === undefined || resetsAtMs === undefined || !windowSeconds) return undefined;
  if (resetsAtMs <= nowMs) return undefined;
  const lengthMs = windowSeconds * 1000;
  const timeLeft = Math.min(1, (resetsAtMs - nowMs) / lengthMs);
  return { left: percentRemaining / 100, timeLeft, lengthMs, resetsAt: resetsAtMs };
}

/**
 * How much of the allowance is on its way to expire unused: 0 when it ends with its window, 1 when twice as much is
 * left as its time needs, below 0 when it ends early.
 */
function priorityOf({ left, timeLeft }: Course): number {
  return left / Math.max(timeLeft, LEAST_TIME_LEFT) - 1;
}

/** When the allowance runs out at the speed of use so far, if that is before its reset. */
function endOf({ left, timeLeft, lengthMs, resetsAt }: Course): number | undefined {
  const used = 1 - left;
  const elapsed = 1 - timeLeft;
  if (used === 0 || elapsed === 0) return undefined;
  const end = resetsAt - timeLeft * lengthMs + (left / used) * elapsed * lengthMs;
  return end < resetsAt ? end : undefined;
}

interface WindowCourse {
  readonly window: QuotaWindowView;
  readonly course: Course | undefined;
}

function runwayOf(courses: readonly WindowCourse[]): QuotaSignals['runway'] {
  const spent = courses.find(({ window }) => window.percentRemaining === 0);
  if (spent) return { status: 'exhausted_now', limitingWindowId: spent.window.id };
  const [first] = courses
    .flatMap(({ window, course }) => {
      const end = course && endOf(course);
      return course === undefined || end === undefined ? [] : { id: window.id, course, end };
    })
    .sort((a, b) => a.end - b.end);
  if (first) {
    return {
      status: 'projected_exhaustion',
      projectedExhaustedAtMs: first.end,
      limitingWindowId: first.id,
      confidence: 1 - first.course.timeLeft < ESTABLISHED_FROM ? 'early' : 'established',
    };
  }
  const isMeasured = courses.length > 0 && courses.every(({ course }) => course !== undefined);
  return { status: isMeasured ? 'through_reset' : 'unknown' };
}

function sharedPace(paces: readonly (Pace | undefined)[]): QuotaSignals['pace'] {
  const known = new Set(paces.flatMap((pace) => pace ?? []));
  const [pace = 'unknown'] = known;
  return known.size > 1 ? 'mixed' : pace;
}

/** The least of the values and whose it is; nothing when there are none or one of them is unknown. */
function leastOf<Item>(
  items: readonly Item[],
  measure: (item: Item) => number | undefined,
): { readonly of: Item; readonly least: number } | undefined {
  let found: { readonly of: Item; readonly least: number } | undefined;
  for (const of of items) {
    const least = measure(of);
    if (least === undefined) return undefined;
    if (found === undefined || least < found.least) found = { of, least };
  }
  return found;
}
