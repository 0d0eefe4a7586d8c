/*
 * Reduces the check items of a reading to one outcome, then calls the message function that
 * belongs to it, so the sentence is worded anew on each call.
 */
import { taskChecksFailed, taskChecksNone, taskChecksPassed, taskChecksRunning } from '../i18n/messages.ts';
import { type CheckReading, checksOverall } from '../records/changeChecks.ts';

/** What a version's checks come to together. */
export type ChecksOutcome = 'failed' | 'running' | 'passed' | 'none';

const SENTENCES: Readonly<Record<ChecksOutcome, () => string>> = {
  failed: taskChecksFailed,
  running: taskChecksRunning,
  passed: taskChecksPassed,
  none: taskChecksNone,
};

export function checksSentence(reading: Pick<CheckReading, 'items'>): string {
  return SENTENCES[checksOutcome(reading)]();
}

export function checksOutcome(reading: Pick<CheckReading, 'items'>): ChecksOutcome {
  // An empty list is answered first, so 'none' doesn't depend on what checksOverall makes of zero
  // items.
  return reading.items.length === 0 ? 'none' : OUTCOMES[checksOverall(reading)];
}

const OUTCOMES = { red: 'failed', pending: 'running', green: 'passed' } as const;
