import { formatDurationShort } from '../common/duration.ts';
import { formatDateTime } from '../i18n/language.ts';
import {
  factChecksFirstStarted,
  factChecksForTime,
  factChecksInTime,
  factChecksReadDays,
  factChecksReadHours,
  factChecksReadJust,
  factChecksReadMinutes,
  factTimeAgo,
} from '../i18n/messages.ts';
import type { TaskDelivery } from '../records/taskDelivery.ts';

const MINUTE_MS = 60_000;
const HOUR_MINUTES = 60;
const DAY_MINUTES = 24 * HOUR_MINUTES;

/** When the first check of a change started and, once all are done, when the last one ended, as the code host tells. */
export interface ChecksSpan {
  readonly start: number;
  readonly end?: number;
}

export function checksSpanOf(
  delivery: Pick<TaskDelivery, 'ci' | 'ciStartedAt' | 'ciFinishedAt'>,
): ChecksSpan | undefined {
  const { ci, ciStartedAt: start, ciFinishedAt: end } = delivery;
  if (start === undefined) return undefined;
  return ci === 'pending' || end === undefined ? { start } : { start, end };
}

/** How the checks stand, with how long they have run or took. */
export function checksSpanWords(state: string, span: ChecksSpan, now: number): string {
  const time = checksDuration(span, now);
  return span.end === undefined ? factChecksForTime({ state, time }) : factChecksInTime({ state, time });
}

export function checksDuration({ start, end }: ChecksSpan, now: number): string {
  return formatDurationShort((end ?? now) - start);
}

export function checksFinishedAgo(at: number, now: number): string {
  return factTimeAgo({ time: formatDurationShort(now - at) });
}

/** The exact times behind the words: when the first check started, and how long before now the app last looked. */
export function checksRestWords(
  span: ChecksSpan | undefined,
  readAt: number | undefined,
  now: number,
): string | undefined {
  const words = [
    ...(span ? [factChecksFirstStarted({ time: formatDateTime(span.start) })] : []),
    ...(readAt === undefined ? [] : [readingAge(now - readAt)]),
  ];
  return words.length > 0 ? words.join(' · ') : undefined;
}

function readingAge(ms: number): string {
  const minutes = Math.floor(ms / MINUTE_MS);
  if (minutes < 1) return factChecksReadJust();
  if (minutes < HOUR_MINUTES) return factChecksReadMinutes({ count: minutes });
  if (minutes < DAY_MINUTES) return factChecksReadHours({ count: Math.floor(minutes / HOUR_MINUTES) });
  return factChecksReadDays({ count: Math.floor(minutes / DAY_MINUTES) });
}
