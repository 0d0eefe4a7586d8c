import { PushJournal } from '../../core/connection/pushJournal.ts';
import type { CoreEventBus } from '../../core/events.ts';
import type { CorePushChannel } from '../../shared/ipc.ts';

/** What a watch tells of. Words that agents are still writing come many times a second, and are in none of these. */
const WATCHED: readonly CorePushChannel[] = [
  'amx:integrations',
  'amx:tasks:board',
  'amx:cards',
  'amx:cards:thread',
  'amx:automation:changed',
  'amx:forges:changed',
];
const BOUNDS = { entries: 1_000, bytes: 8 * 1024 * 1024 };

export interface CommandDoorOptions {
  readonly events: Pick<CoreEventBus, 'subscribe'>;
  /** Whether the captain's command may reach the app. */
  readonly isOn: () => boolean;
  readonly now?: () => number;
}

export interface WatchedChange {
  readonly at: number;
  /** The channel, and what the core said on it. */
  readonly payload: unknown;
}

/** What came after a cursor, or that it isn't all here: then the caller reads the app afresh. */
export type Watched =
  | { readonly cursor: number; readonly changes: readonly WatchedChange[] }
  | { readonly cursor: number; readonly reloaded: true };

/** Keeps what changes in the app for those who watch it from a terminal, while they may. */
export class CommandDoor {
  readonly #journal = new PushJournal(BOUNDS);
  /** Where this run's numbers begin: beyond those of any earlier run, whose cursors then read as too old. */
  readonly #first: number;
  readonly #end: () => void;
  #isOn: boolean;
  #waiting = new Set<() => void>();

  constructor({ events, isOn, now = Date.now }: CommandDoorOptions) {
    this.#first = now();
    this.#isOn = isOn();
    this.#end = events.subscribe((...push) => {
      const [channel] = push;
      if (!WATCHED.includes(channel)) return;
      if (channel === 'amx:integrations') this.#isOn = isOn();
      if (this.#isOn) this.#journal.add(channel, { at: now(), payload: push } satisfies WatchedChange);
      else this.#journal.skip();
      // One that waits again as it is woken waits for the next push.
      const waiting = this.#waiting;
      this.#waiting = new Set();
      for (const wake of waiting) wake();
    });
  }

  /** Where a watch begins that wants only what comes from now on. */
  get cursor(): number {
    return this.#first + this.#journal.seq;
  }

  /** Answers as soon as there is something to tell. */
  async watch(after: number, signal: AbortSignal): Promise<Watched> {
    const { epoch } = this.#journal;
    while (true) {
      signal.throwIfAborted();
      const kept = this.#isOn && this.#journal.after({ epoch, seq: after - this.#first });
      const { cursor } = this;
      if (!kept) return { cursor, reloaded: true };
      if (kept.length > 0) return { cursor, changes: kept.map(({ payload }) => JSON.parse(payload)) };
      await this.#next(signal);
    }
  }

  dispose(): void {
    this.#end();
  }

  async #next(signal: AbortSignal): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#waiting.add(resolve);
    signal.addEventListener('abort', () => resolve(), { once: true });
    await promise;
    this.#waiting.delete(resolve);
  }
}
