import { setImmediate as nextTurn } from 'node:timers/promises';

/**
 * Gives each piece of work that asks a turn of the event loop of its own, in the order of asking, so that work which
 * became ready at the same moment doesn't hold the thread together.
 */
export class LoopTurns {
  #last: Promise<void> = Promise.resolve();

  next(): Promise<void> {
    this.#last = this.#last.then(() => nextTurn());
    return this.#last;
  }
}
