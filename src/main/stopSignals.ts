/**
 * Hears the first signal that asks the process to end; a second one ends it at once. A terminal that closes is such a
 * signal too, and may tell it more than once: each program between the two passes it on.
 */
export function onStopSignal(stop: () => void): void {
  for (const signal of ['SIGTERM', 'SIGINT'] as const) process.once(signal, stop);
  process.on('SIGHUP', stop);
}
