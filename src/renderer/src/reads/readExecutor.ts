import { errorWords } from '../../../shared/common/errorWords.ts';
import type { PushChannel } from '../../../shared/ipc.ts';
import type { NamedRead, ReadGrant } from '../../../shared/reads/namedRead.ts';
import { isReadName, type ReadName, readCatalog } from '../../../shared/reads/readCatalog.ts';
import {
  type ReadError,
  type ReadListener,
  type ReadSource,
  ReadSubscriptionError,
} from '../../../shared/reads/readSource.ts';
import type { ZwEvent } from '../../../shared/records/event.ts';

/** How long what may have changed a value is gathered into one read. */
export const COALESCE_MS = 40;

/** How named reads reach the home. */
export interface ReadApi {
  readonly ask: (channel: NamedRead['channel'], request: readonly unknown[]) => Promise<unknown>;
  readonly on: (listener: (event: ZwEvent) => void) => () => void;
  readonly onPush: (channel: PushChannel, listener: () => void) => () => void;
  /** Hears each whole value of a read that the home pushes, also the one that is there already. */
  readonly onPushed: (name: ReadName, listener: (value: unknown) => void) => () => void;
  /** The window may have missed what the home told. */
  readonly onResync: (listener: () => void) => () => void;
}

/**
 * The one place in a window where named reads are held. Each is read at once, and again when something says that its value
 * may have changed; a burst of that is one read.
 */
export class ReadExecutor implements ReadSource {
  readonly #api: ReadApi;
  readonly #catalog: Readonly<Record<string, NamedRead>>;
  /** Reads that the home pushes are shared by all who ask for the same. */
  readonly #shared = new Map<string, RunningRead>();

  constructor(api: ReadApi, catalog: Readonly<Record<string, NamedRead>> = readCatalog) {
    this.#api = api;
    this.#catalog = catalog;
  }

  subscribe(name: string, args: unknown, listener: ReadListener, grant: ReadGrant = {}): () => void {
    const read = Object.hasOwn(this.#catalog, name) ? this.#catalog[name] : undefined;
    if (!read) throw new ReadSubscriptionError('read_unknown', `no read named "${name}"`);
    const parsed = read.args.safeParse(args ?? {});
    if (!parsed.success) {
      const [issue] = parsed.error.issues;
      throw new ReadSubscriptionError('bad_args', `"${name}" takes other arguments: ${issue?.message}`);
    }
    const request = read.toRequest(parsed.data, grant);
    const key = read.isPushed && JSON.stringify([name, request]);
    const known = key && this.#shared.get(key);
    const running = known || new RunningRead(this.#api, name, read, parsed.data, request);
    if (key) this.#shared.set(key, running);
    return running.join(listener, () => {
      if (key) this.#shared.delete(key);
    });
  }
}

/** One read from its first reader to its last. */
class RunningRead {
  readonly #api: ReadApi;
  readonly #read: NamedRead;
  readonly #request: readonly unknown[];
  readonly #readers = new Set<ReadListener>();
  readonly #ends: (() => void)[] = [];
  #held: { readonly answer: unknown; readonly value: unknown } | undefined;
  #failure: ReadError | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isReading = false;
  #isDirty = false;
  #isStopped = false;
  #pushes = 0;
  #readAt = -Infinity;

  constructor(api: ReadApi, name: string, read: NamedRead, args: unknown, request: readonly unknown[]) {
    this.#api = api;
    this.#read = read;
    this.#request = request;
    const { events, pushes = [], everyMs } = read.invalidate;
    const stale = () => this.#ask();
    this.#ends.push(api.onResync(stale), ...pushes.map((channel) => api.onPush(channel, stale)));
    if (events) {
      // The arguments were read by the schema that the predicate is declared with.
      this.#ends.push(api.on((event) => Reflect.apply(events, undefined, [event, args]) && stale()));
    }
    if (everyMs !== undefined) {
      const poll = setInterval(stale, everyMs);
      this.#ends.push(() => clearInterval(poll));
    }
    if (read.isPushed && isReadName(name)) {
      this.#ends.push(
        api.onPushed(name, (value) => {
          this.#pushes += 1;
          this.#take(value);
        }),
      );
    }
    if (!this.#held) void this.#run();
  }

  join(reader: ReadListener, stopped: () => void): () => void {
    // A listener of its own for each reader: the same one may join twice.
    const own: ReadListener = {
      onValue: (value) => reader.onValue(value),
      onError: (error) => reader.onError(error),
    };
    this.#readers.add(own);
    const held = this.#held;
    const failure = this.#failure;
    if (held) tell([own], (each) => each.onValue(held.value));
    if (failure) tell([own], (each) => each.onError(failure));
    return () => {
      if (!this.#readers.delete(own) || this.#readers.size > 0) return;
      this.#isStopped = true;
      clearTimeout(this.#timer);
      for (const end of this.#ends) end();
      stopped();
    };
  }

  #ask(): void {
    if (this.#timer !== undefined || this.#isStopped) return;
    const { atMostEveryMs = 0 } = this.#read.invalidate;
    const wait = Math.max(COALESCE_MS, this.#readAt + atMostEveryMs - performance.now());
    this.#timer = setTimeout(() => {
      this.#timer = undefined;
      if (this.#isReading) this.#isDirty = true;
      else void this.#run();
    }, wait);
  }

  async #run(): Promise<void> {
    this.#isReading = true;
    this.#readAt = performance.now();
    const pushes = this.#pushes;
    try {
      const answer = await this.#api.ask(this.#read.channel, this.#request);
      // What was pushed meanwhile is newer.
      if (pushes === this.#pushes) this.#take(answer);
    } catch (error) {
      if (pushes === this.#pushes) this.#fail(error);
    }
    this.#isReading = false;
    if (!this.#isDirty) return;
    this.#isDirty = false;
    this.#ask();
  }

  #take(answer: unknown): void {
    if (this.#isStopped) return;
    const { sameValue, shown } = this.#read;
    const isKnown = this.#held !== undefined && sameValue?.(this.#held.answer, answer) === true;
    // After a failure its readers wait for a value, even for the one that they had.
    if (isKnown && !this.#failure) return;
    const value = shown ? shown.of(answer) : answer;
    this.#failure = undefined;
    this.#held = { answer, value };
    tell(this.#readers, (reader) => reader.onValue(value));
  }

  #fail(error: unknown): void {
    if (this.#isStopped) return;
    const failure: ReadError = {
      code: 'read_failed',
      message: errorWords(error),
    };
    this.#failure = failure;
    tell(this.#readers, (reader) => reader.onError(failure));
  }
}

/** Tells a copy of them. One that throws stops none of the others. */
function tell(readers: Iterable<ReadListener>, say: (reader: ReadListener) => void): void {
  for (const reader of [...readers]) {
    try {
      say(reader);
    } catch (error) {
      queueMicrotask(() => {
        throw error;
      });
    }
  }
}
