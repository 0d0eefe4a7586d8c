/*
 * Turns the reason a task closed, or the one who stopped a turn, into display words. Close reasons
 * go through a table, stoppers through plain comparisons.
 */
import {
  crewmateSteerwrightStopped,
  crewmateTurnStopped,
  crewmateYouStopped,
  recordClosedAnswered,
  recordClosedCancelled,
  recordClosedDiscarded,
  recordClosedFailed,
  recordClosedFinished,
  recordClosedLanded,
  recordClosedReleased,
  recordClosedSettled,
  recordClosedSuperseded,
} from '../i18n/messages.ts';
import type { CloseReason } from '../records/task.ts';

/**
 * The Record type demands an entry for each CloseReason, so a new reason fails type checking until
 * it has words here. Merged and landed read the same.
 */
const CLOSED: Readonly<Record<CloseReason, () => string>> = {
  merged: recordClosedLanded,
  landed: recordClosedLanded,
  finished: recordClosedFinished,
  released: recordClosedReleased,
  answered: recordClosedAnswered,
  settled: recordClosedSettled,
  cancelled: recordClosedCancelled,
  discarded: recordClosedDiscarded,
  superseded: recordClosedSuperseded,
  failed: recordClosedFailed,
};

/** How a task closed, in a word or two. */
export function closedWords(reason: CloseReason): string {
  return CLOSED[reason]();
}

/** That a crewmate's turn was stopped, and by whom. */
export function stoppedWords(by: string): string {
  // Any other name gets the general words, so an unknown stopper is not shown by name.
  if (by === 'captain') return crewmateYouStopped();
  return by === 'steerwright' ? crewmateSteerwrightStopped() : crewmateTurnStopped();
}
