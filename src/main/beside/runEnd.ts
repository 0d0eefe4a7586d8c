import type { CommandNotice } from '../../shared/records/thisMac.ts';
import { type OwnedRun, RUN_UPDATED_EXIT, type RunStatus } from '../run/runRecords.ts';

/** How a command run ended, as the window beside it reads it. */
export interface RunEnding {
  /** A stop reason, or "crashed": a kill names no cause and no time, whatever an earlier record says. */
  readonly ending: string;
  readonly exitCode: number | null;
  readonly of: OwnedRun | null;
  readonly at: number | null;
}

/** The end of the run that the window joined. Records that can't be read never count as one. */
export function runEnd({ running, lastStop }: RunStatus, joined: OwnedRun | null): RunEnding | null {
  if (running !== false || (lastStop === null && joined === null)) return null;
  const isJoined = joined === null || (lastStop && isSameRun(lastStop, joined));
  if (!lastStop || !isJoined || lastStop.stoppedAt === null) {
    return { ending: 'crashed', exitCode: null, of: joined, at: null };
  }
  const { reason, exitCode, stoppedAt, pid, startedAt } = lastStop;
  return { ending: reason, exitCode, of: joined ?? { pid, startedAt }, at: Date.parse(stoppedAt) };
}

/** What the window says of an end: that the next run is on its way, or that nothing will start one. */
export function commandNotice(
  end: RunEnding | null,
  hasEntry: boolean,
  goneForMs: number,
  entryWaitMs: number,
): CommandNotice | null {
  if (!end) return null;
  const isAwaited = hasEntry && end.exitCode === RUN_UPDATED_EXIT && goneForMs < entryWaitMs;
  return { state: isAwaited ? 'waiting' : 'stopped', ending: end.ending };
}

/**
 * Whether a window that opens now, while nothing holds the folder, is to wait for the next run. Only a run that asked to be
 * started again is awaited: one that was killed is started at once or never, and may have ended with the computer.
 */
export function betweenStops(
  status: RunStatus,
  hasEntry: boolean,
  now: number,
  entryWaitMs: number,
  startedHereAt: number | undefined,
): boolean {
  const end = runEnd(status, null);
  if (end === null || end.at === null || (startedHereAt ?? 0) >= end.at) return false;
  return commandNotice(end, hasEntry, now - end.at, entryWaitMs)?.state === 'waiting';
}

export function isSameRun(one: OwnedRun, other: OwnedRun): boolean {
  return one.pid === other.pid && one.startedAt === other.startedAt;
}
