/*
 * Gives tests a model session that does nothing by itself: prompts, abort reasons and disposals
 * are recorded, while events and endings come from the test. A test opens a session through the
 * factory, lets the code under test subscribe and prompt, then calls emit and settle in the order
 * it wants to examine.
 */
import type {
  ControlProfile,
  ModelSession,
  SessionBackend,
  SessionEvent,
  SessionFactory,
  SessionSpec,
} from '../../src/core/session/contract.ts';

const profile: ControlProfile = {
  steer: 'native',
  interruptGranularity: 'turn',
  quotaEvents: false,
  backgroundWork: 'host',
  failureSignals: 'text',
};

/** A session whose events the test sends by hand, and whose prompts settle when the test says so. */
export class HandSession implements ModelSession {
  readonly sessionId = 'by-hand';
  readonly controlProfile = profile;
  readonly spec: SessionSpec;
  readonly prompts: string[] = [];
  readonly aborts: (string | undefined)[] = [];
  disposed = 0;
  readonly #listeners = new Set<(event: SessionEvent) => void>();
  /**
   * Resolved by release alone; dispose only counts, so closed stays pending after it.
   */
  readonly #closed = Promise.withResolvers<void>();
  #prompt = Promise.withResolvers<void>();

  constructor(spec: SessionSpec) {
    this.spec = spec;
  }

  emit(...events: readonly SessionEvent[]): void {
    // Listeners run synchronously, and all of them get one event before the next is sent.
    for (const event of events) for (const listener of this.#listeners) listener(event);
  }

  /** Ends the pending prompt, and lets what waits for it run. */
  async settle(error?: Error): Promise<void> {
    if (error) this.#prompt.reject(error);
    else this.#prompt.resolve();
    // Promise callbacks run before setImmediate fires, so code awaiting the prompt has moved on
    // when settle returns.
    await new Promise(setImmediate);
  }

  async release(): Promise<void> {
    this.#closed.resolve();
    await new Promise(setImmediate);
  }

  prompt(text: string): Promise<void> {
    this.prompts.push(text);
    // Each prompt gets a new promise and settle reaches only the latest, so settle one before
    // sending the next.
    this.#prompt = Promise.withResolvers();
    return this.#prompt.promise;
  }

  async abort(reason?: string): Promise<void> {
    // Only noted: the pending prompt stays open until the test settles it.
    this.aborts.push(reason);
  }

  subscribe(listener: (event: SessionEvent) => void): () => void {
    // A Set, so a function subscribed twice hears each event once, and one unsubscribe removes it.
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  dispose(): void {
    this.disposed += 1;
  }

  closed = () => this.#closed.promise;
  steer = async () => {};
  takeUndeliveredSteers = () => [];
  isStreaming = () => false;
  resume = () => undefined;
  recordPath = () => undefined;
  modelRef = () => undefined;
  modelLabel = () => undefined;
}

/** A factory that keeps each session it opened. */
export class HandFactory implements SessionFactory {
  readonly backend: SessionBackend;
  readonly controlProfile = profile;
  readonly sessions: HandSession[] = [];

  constructor(backend: SessionBackend = 'pi') {
    this.backend = backend;
  }

  async open(spec: SessionSpec): Promise<HandSession> {
    const session = new HandSession(spec);
    this.sessions.push(session);
    return session;
  }
}
