/*
 * Keeps one set of listeners for each event name, and hands the detail of a told event to them one
 * after another, in the order they were added.
 */
import type { WindowEvents } from './webview.ts';

type Listeners = { readonly [Name in keyof WindowEvents]: Set<(detail: WindowEvents[Name]) => void> };

/** Who hears the events of one window. A listener that throws does not keep the others from hearing. */
export class WindowListeners {
  readonly #listeners: Listeners = {
    focus: new Set(),
    blur: new Set(),
    closed: new Set(),
    document: new Set(),
    key: new Set(),
    release: new Set(),
    crashed: new Set(),
    leave: new Set(),
    open: new Set(),
  };

  on<Name extends keyof WindowEvents>(
    event: Name,
    listener: (detail: WindowEvents[Name]) => void,
  ): () => void {
    const listeners: Set<(detail: WindowEvents[Name]) => void> = this.#listeners[event];
    listeners.add(listener);
    return () => listeners.delete(listener);
  }

  tell<Name extends keyof WindowEvents>(event: Name, detail: WindowEvents[Name]): void {
    const listeners: Set<(detail: WindowEvents[Name]) => void> = this.#listeners[event];
    // Goes over a copy, so a listener that is added or removed during the telling changes only the
    // next one.
    for (const listener of [...listeners]) {
      try {
        listener(detail);
      } catch (error) {
        // Thrown again from a microtask, the error still surfaces as an uncaught one, once the
        // loop is through.
        queueMicrotask(() => {
          throw error;
        });
      }
    }
  }
}
