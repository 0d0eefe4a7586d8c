import { constants } from 'node:os';

/** One press of Ctrl+C can arrive twice: from the terminal, and passed on by each program between the two. */
const SAME_STOP_MS = 3_000;

/**
 * Hears the first signal that asks the process to end; a person who asks again later ends it at once. The listeners
 * stay: a library that finds its own the only one left takes the signal for unheard, and sends it again to kill.
 */
export function onStopSignal(stop: () => void, sameStopMs = SAME_STOP_MS): void {
  let askedAt: number | undefined;
  const hear = (signal: NodeJS.Signals) => {
    const now = performance.now();
    if (askedAt === undefined) {
      askedAt = now;
      stop();
    } else if (signal !== 'SIGHUP' && now - askedAt > sameStopMs) {
      process.exit(128 + constants.signals[signal]);
    }
  };
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, hear);
}
