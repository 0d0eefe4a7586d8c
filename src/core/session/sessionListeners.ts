import type { SessionEvent } from './contract.ts';

/** Who hears a session, each told every event in order. One that throws stops neither the others nor the session. */
export class SessionListeners {
  readonly #listeners = new Set<(event: SessionEvent) => void>();

  readonly subscribe = (listener: (event: SessionEvent) => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  readonly tell = (event: SessionEvent): void => {
    for (const listener of this.#listeners) {
      try {
        listener(event);
      } catch (error) {
        queueMicrotask(() => {
          throw error;
        });
      }
    }
  };
}
