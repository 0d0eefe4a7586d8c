import { setImmediate as nextTurn } from 'node:timers/promises';

/** How long the thread is held at a time. */
const TURN_MS = 20;

/** Lets others have the thread now and then, while thousands of files are looked at in the fastest way, which waits for each. */
export class ShortTurns {
  #ends = performance.now() + TURN_MS;

  get isOver(): boolean {
    return performance.now() >= this.#ends;
  }

  async next(): Promise<void> {
    await nextTurn();
    this.#ends = performance.now() + TURN_MS;
  }
}
