/**
 * Runs beside the app and ends what its agents left running, however the app ended: the channel between the two closes
 * with it. A signal to the app's whole terminal is not for the keeper.
 */
import type { KeptRun } from './agentPrograms.ts';
import { endMarked } from './markedPrograms.ts';

let kept: KeptRun | undefined;

for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => {});
process.on('message', (run: KeptRun) => {
  kept = run;
});
process.once('disconnect', async () => {
  const { marks, folder } = kept ?? {};
  if (marks !== undefined) await endMarked((mark) => mark.startsWith(marks), folder);
  process.exit();
});
