import { throwLater } from './throwLater.ts';

/** Who hears of something, each told in order. One that throws stops neither the others nor whoever tells. */
export class Listeners<Told extends readonly unknown[]> {
  readonly #listeners = new Set<(...told: Told) => void>();

  /** Answers what ends it. */
  readonly subscribe = (listener: (...told: Told) => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  readonly tell = (...told: Told): void => {
    for (const listener of this.#listeners) {
      try {
        listener(...told);
      } catch (error) {
        throwLater(error);
      }
    }
  };
}
