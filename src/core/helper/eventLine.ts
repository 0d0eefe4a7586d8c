import { errorWords } from '../../shared/common/errorWords.ts';
import { PLACED_COPY_CHUNK_BYTES } from '../../shared/link/placedWork.ts';
import type { NumberedLog } from '../common/numberedLog.ts';
import type { WorkHome } from '../connection/workLink.ts';

const MOST_RECORDS = 1_000;

export interface EventLineOptions {
  readonly task: string;
  readonly log: NumberedLog;
  readonly home: Pick<WorkHome, 'invoke'>;
  readonly onProblem: (line: string) => void;
}

/** Tells the home a task's events, in order, and forgets those that it keeps. One request is under way at a time. */
export class EventLine {
  readonly #options: EventLineOptions;
  readonly #closing = new AbortController();
  /** The last number that the home has, as it said last. */
  #through: number;
  /** The home may have started anew since it was asked last, and lost what it hadn't kept. */
  #asksAnew = false;
  #running: Promise<void> | undefined;
  readonly #waiting = new Set<{ readonly seq: number; readonly resolve: () => void }>();

  constructor(options: EventLineOptions) {
    this.#options = options;
    this.#through = options.log.dropped;
  }

  /** The home is in reach, which is asked what it has. */
  contact(): void {
    this.#asksAnew = this.#options.log.seq > this.#options.log.dropped;
    this.send();
  }

  /** Resolves once the home has every event of now; while it is out of reach, that takes until it is back. */
  flushed(): Promise<void> {
    const { seq } = this.#options.log;
    if (this.#through >= seq) return Promise.resolve();
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#waiting.add({ seq, resolve });
    this.send();
    return promise;
  }

  /** Tells the home what is new. */
  send(): void {
    if (this.#running || this.#closing.signal.aborted) return;
    this.#running = this.#tell()
      .catch((error: unknown) => {
        // It is asked again with the next event, and at the next contact.
        if (!this.#closing.signal.aborted)
          this.#options.onProblem(`could not tell the events of ${this.#options.task}: ${errorWords(error)}`);
      })
      .finally(() => {
        this.#running = undefined;
      });
  }

  /** An answer that comes later writes nothing: the next run may have the folder already. */
  async close(): Promise<void> {
    this.#closing.abort(new Error('This computer stops its work.'));
    await this.#running;
  }

  async #tell(): Promise<void> {
    const { task, log, home } = this.#options;
    const { signal } = this.#closing;
    for (let count = 0; this.#asksAnew || log.seq > this.#through; count += 1) {
      await log.save();
      const isAsking = this.#asksAnew;
      this.#asksAnew = false;
      const texts = isAsking ? [] : log.after(this.#through, PLACED_COPY_CHUNK_BYTES, MOST_RECORDS);
      const records = texts.map(({ seq, text }): unknown => ({ seq, event: JSON.parse(text) }));
      const asked = { task, callId: `events:${count}`, records };
      const answer = (await home.invoke('amx:work:events', [asked], signal)) as Readonly<
        Record<'through' | 'kept', unknown>
      >;
      signal.throwIfAborted();
      const known = (seq: unknown) => (Number.isSafeInteger(seq) ? Math.min(Number(seq), log.seq) : 0);
      const before = this.#through;
      this.#through = Math.max(known(answer.through), log.dropped);
      for (const waiting of this.#waiting) {
        if (waiting.seq > this.#through) continue;
        this.#waiting.delete(waiting);
        waiting.resolve();
      }
      if (known(answer.kept) > log.dropped) await log.drop(known(answer.kept));
      // A home that takes nothing is asked again when there is more to tell.
      if (!isAsking && this.#through === before) break;
    }
  }
}
