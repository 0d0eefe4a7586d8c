/*
 * Polls with a pause of ten milliseconds between looks, returns the first truthy result, and
 * throws once `PATIENCE_MS` has run out.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { PATIENCE_MS } from './patience.ts';

/** Looks again until there is something. */
export async function until<Value>(
  look: () => Value | undefined | false | Promise<Value | undefined | false>,
): Promise<Value> {
  for (const end = Date.now() + PATIENCE_MS; Date.now() < end; await sleep(10)) {
    const found = await look();
    if (found) return found;
  }
  throw new Error('It never came.');
}
