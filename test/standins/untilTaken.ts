import { setTimeout as wait } from 'node:timers/promises';
import { PATIENCE_MS } from './patience.ts';

/** How long one try may take to show what it did, before the next. */
const TRY_MS = 1_000;
const LOOK_MS = 50;

/**
 * Presses, clicks or points until that has done something, as a person would. The browser drops whatever comes to a frame
 * that was drawn or moved just now, and on a busy computer no fixed wait is long enough.
 */
export async function untilTaken(
  act: () => Promise<unknown>,
  isTaken: () => unknown | Promise<unknown>,
): Promise<void> {
  const end = performance.now() + PATIENCE_MS;
  while (performance.now() < end) {
    await act();
    for (let waited = 0; waited < TRY_MS; waited += LOOK_MS) {
      if (await isTaken()) return;
      await wait(LOOK_MS);
    }
  }
  throw new Error('It was never taken.');
}
