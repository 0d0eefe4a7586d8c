import { RUN_UPDATED_EXIT, type RunEnd } from './runRecords.ts';
import { RUN_WORDS } from './runWords.ts';

export interface RunEnding {
  /** Resolves with the first reason that ended the run; later ones change nothing. */
  readonly ended: Promise<RunEnd>;
  /** A stop that somebody asked for. */
  readonly stop: () => void;
  /** Ends the run for its start entry to start it again. */
  readonly endToStartAgain: (reason: 'updated' | 'restart') => void;
}

/** Decides once how a command run ends: its exit code, and the words it leaves. */
export function runEnding(print: (line: string) => void): RunEnding {
  const { promise: ended, resolve } = Promise.withResolvers<RunEnd>();
  let isOver = false;
  const end = (how: () => RunEnd) => {
    if (isOver) return;
    isOver = true;
    resolve(how());
  };
  return {
    ended,
    stop: () => end(() => ({ reason: 'signal', exitCode: 0, lines: [RUN_WORDS.stopped()] })),
    endToStartAgain: (reason) =>
      end(() => {
        const lines = RUN_WORDS[reason]();
        for (const line of lines) print(line);
        return { reason, exitCode: RUN_UPDATED_EXIT, lines };
      }),
  };
}
