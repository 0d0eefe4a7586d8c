import { type MoveDeps, type MoveProgress, runMove } from '../../core/folderMove/folderMove.ts';
import { stopOlderCopyNow, takeOverOlderCopy } from '../../core/folderMove/olderCopy.ts';
import {
  handoverRunAsk,
  handoverRunChecking,
  handoverRunContinueLater,
  handoverRunLeftRunning,
  handoverRunMoved,
  handoverRunMoving,
  handoverRunNoTerminal,
  handoverRunProgress,
  handoverRunStillOpen,
  handoverRunTwoPlaces,
  handoverRunWontStop,
  handoverStoppingText,
  handoverStoppingTitle,
  handoverWontStopTitle,
} from '../../shared/i18n/messages.ts';
import type { RunEnd } from '../run/runRecords.ts';
import { RUN_WORDS } from '../run/runWords.ts';
import { type HandOver, startedAgain, unloadedBy } from './handOver.ts';
import { HAND_OVER_NAMES as names, refusalWords } from './handOverWords.ts';

export interface Terminal {
  readonly print: (line: string) => void;
  /** Absent where nobody can type an answer. */
  readonly ask?: (prompt: string) => Promise<string>;
  /** Aborts when the run is asked to stop. */
  readonly stop: AbortSignal;
}

/** Every tenth of the copy is told. */
const STEP_PERCENT = 10;

/** Brings the earlier edition's work over line by line: the run goes on here, or ends with what is answered. */
export async function runHandOverInTerminal(
  handOver: HandOver,
  { print, ask, stop }: Terminal,
): Promise<'here' | RunEnd> {
  const { move, deps } = handOver;
  const takeOver = { ...handOver.takeOver, signal: stop };
  const taken = await takeOverOlderCopy(move.from, {
    ...takeOver,
    stopping: () => {
      print(handoverStoppingTitle(names));
      print(handoverStoppingText(names));
    },
  });
  if (taken.kind === 'left' && taken.why === 'window') return failed([handoverRunStillOpen(names)]);
  let isHere = false;
  try {
    if (taken.kind === 'still-running') {
      if (stop.aborted) return stopped();
      const title = handoverWontStopTitle(names);
      if (!ask) return failed([title, handoverRunNoTerminal(names)]);
      print(title);
      print(handoverRunWontStop());
      const answer = await ask(`${handoverRunAsk()} `);
      if (stop.aborted) return stopped();
      if (answer.trim() !== 'yes') return failed([handoverRunLeftRunning(names)]);
      await stopOlderCopyNow(move.from, taken.pid, takeOver);
    }
    const outcome = await runMove(move, { ...deps, signal: stop, progress: told(print) });
    if (outcome.kind === 'refused') {
      if (stop.aborted) return stopped();
      const { title, text } = refusalWords(outcome.refusal, names);
      return failed([title, text]);
    }
    print(outcome.kind === 'ask' ? handoverRunTwoPlaces(names) : handoverRunMoved(names));
    isHere = true;
    return 'here';
  } finally {
    if (!isHere) await startedAgain(handOver, unloadedBy(taken));
  }
}

function told(print: (line: string) => void): NonNullable<MoveDeps['progress']> {
  let phase: MoveProgress['phase'] | undefined;
  let next = STEP_PERCENT;
  return (progress) => {
    if (phase === undefined && progress.phase === 'copying') {
      print(handoverRunMoving(names));
      print(handoverRunContinueLater());
    }
    if (progress.phase === 'verifying' && phase !== 'verifying') print(handoverRunChecking());
    phase = progress.phase;
    const percent = (progress.done / Math.max(1, progress.total)) * 100;
    if (phase !== 'copying' || percent < next) return;
    const reached = Math.floor(percent / STEP_PERCENT) * STEP_PERCENT;
    print(handoverRunProgress({ percent: `${reached}%` }));
    next = reached + STEP_PERCENT;
  };
}

function failed(lines: readonly string[]): RunEnd {
  return { reason: 'start-failed', exitCode: 1, lines };
}

function stopped(): RunEnd {
  return { reason: 'signal', exitCode: 0, lines: [RUN_WORDS.stopped()] };
}
