import { randomUUID } from 'node:crypto';
import { ownWindowNotConnected } from '../../shared/i18n/messages.ts';
import type { CoreEventSink } from '../events.ts';

/** How long a busy window has to answer. */
export const WINDOW_ANSWER_WAIT_MS = 5_000;

/** The key reminders, which each computer's window keeps as its own: the core has to ask for them. */
export class KeyReminders {
  readonly #emit: CoreEventSink;
  readonly #waitMs: number;
  readonly #waiting = new Map<string, (on: boolean) => void>();

  constructor(emit: CoreEventSink, waitMs = WINDOW_ANSWER_WAIT_MS) {
    this.#emit = emit;
    this.#waitMs = waitMs;
  }

  async get(): Promise<{ readonly on: boolean } | null> {
    const on = await this.#ask({});
    return on === undefined ? null : { on };
  }

  async set(wanted: boolean): Promise<{ readonly on: boolean }> {
    const on = await this.#ask({ set: wanted });
    if (on === undefined) throw new Error(ownWindowNotConnected());
    return { on };
  }

  /** Of several windows on this computer the first answer counts: they share what they keep. */
  answer(id: string, on: boolean): void {
    this.#waiting.get(id)?.(on);
  }

  #ask(ask: { readonly set?: boolean }): Promise<boolean | undefined> {
    const id = randomUUID();
    const { promise, resolve } = Promise.withResolvers<boolean | undefined>();
    const patience = setTimeout(resolve, this.#waitMs, undefined);
    this.#waiting.set(id, resolve);
    this.#emit('amx:settings:key-reminders', { id, ...ask });
    return promise.finally(() => {
      clearTimeout(patience);
      this.#waiting.delete(id);
    });
  }
}
