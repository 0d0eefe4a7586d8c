/*
 * Plays the model's side of a session in memory, so that a test decides when and how each turn
 * ends. A prompt is recorded and its promise stays open until the test answers or settles it, or
 * the session is aborted or disposed of. The factory keeps its sessions in the order of opening,
 * so a test can reach the one that the code it tries was given.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { PI_CONTROL_PROFILE } from '../../src/core/pi/controlProfile.ts';
import type {
  ModelSession,
  ResumeHandle,
  SessionEvent,
  SessionFactory,
  SessionSpec,
} from '../../src/core/session/contract.ts';

type Failure = Omit<Extract<SessionEvent, { type: 'turn_failed' }>, 'type' | 'taskId'>;

/** A crewmate's session that the test answers for. */
export class CrewSession implements ModelSession {
  readonly controlProfile = PI_CONTROL_PROFILE;
  readonly sessionId: string;
  readonly spec: SessionSpec;
  readonly prompts: string[] = [];
  readonly steers: string[] = [];
  /** The last steers of the running turn that it doesn't take in. */
  unread = 0;
  abortFailure: Error | undefined;
  /** It never answers its end. */
  isSilent = false;
  readonly #listeners = new Set<(event: SessionEvent) => void>();
  readonly #closed = Promise.withResolvers<void>();
  #prompt: PromiseWithResolvers<void> | undefined;

  constructor(spec: SessionSpec, sessionId: string) {
    this.spec = spec;
    this.sessionId = sessionId;
  }

  emit(...events: readonly SessionEvent[]): void {
    for (const event of events) for (const listener of this.#listeners) listener(event);
  }

  /** Ends the running turn with its closing words or its failure, and lets what waits for it run. */
  async answer(answer: string | Failure): Promise<void> {
    const taskId = this.spec.owner;
    const said = typeof answer === 'string';
    // The events go out while the prompt is still open, so a listener that asks isStreaming here
    // hears true. An empty answer still sends a delta, but turn_closed then carries no text, as
    // after a failure.
    this.emit(
      said ? { type: 'assistant_delta', taskId, text: answer } : { type: 'turn_failed', taskId, ...answer },
      { type: 'turn_end', taskId },
      { type: 'turn_closed', ...(said && answer !== '' && { text: answer }) },
    );
    await this.settle();
  }

  /** Settles the prompt, or has it reject as when the client is gone. */
  async settle(error?: Error): Promise<void> {
    const prompt = this.#prompt;
    // Cleared before it settles, so the session no longer streams when the waiting code runs on,
    // and settling again without a new prompt changes nothing.
    this.#prompt = undefined;
    if (error) prompt?.reject(error);
    else prompt?.resolve();
    await settled();
  }

  prompt(text: string): Promise<void> {
    this.prompts.push(text);
    this.#prompt = Promise.withResolvers();
    return this.#prompt.promise;
  }

  async steer(text: string): Promise<void> {
    this.steers.push(text);
  }

  takeUndeliveredSteers(): readonly string[] {
    // slice(-0) would give the whole list, so zero is a case of its own. With steers a, b, c and
    // unread at 2, it gives b and c.
    const unread = this.unread === 0 ? [] : this.steers.slice(-this.unread);
    this.unread = 0;
    return unread;
  }

  async abort(): Promise<void> {
    // When the abort fails, the prompt stays open and the session goes on streaming.
    if (this.abortFailure) throw this.abortFailure;
    await this.settle();
  }

  isStreaming(): boolean {
    return this.#prompt !== undefined;
  }

  subscribe(listener: (event: SessionEvent) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  dispose(): void {
    // A silent session leaves both its prompt and closed() pending.
    if (this.isSilent) return;
    void this.settle();
    this.#closed.resolve();
  }

  closed(): Promise<void> {
    return this.#closed.promise;
  }

  resume(): ResumeHandle {
    return { backend: 'pi', sessionFile: `/sessions/${this.sessionId}.jsonl` };
  }

  recordPath = () => undefined;
  modelRef = () => this.spec.model;
  modelLabel = () => undefined;
}

export class CrewSessionFactory implements SessionFactory {
  readonly backend = 'pi';
  readonly controlProfile = PI_CONTROL_PROFILE;
  readonly opened: CrewSession[] = [];

  async open(spec: SessionSpec): Promise<ModelSession> {
    const resumed = spec.role === 'crewmate' ? spec.resumeToken : undefined;
    // A resumed session keeps the id in its token: /sessions/3.jsonl gives 3. Without one, the id
    // is its place in the order of opening, from 1.
    const id = /([^/]+)\.jsonl$/.exec(resumed ?? '')?.[1] ?? String(this.opened.length + 1);
    const session = new CrewSession(spec, id);
    this.opened.push(session);
    return session;
  }

  /** The session that was opened last. */
  get last(): CrewSession {
    const session = this.opened.at(-1);
    if (session === undefined) throw new Error('No session was opened.');
    return session;
  }
}

/** Lets whatever hangs on settled promises run. */
export async function settled(): Promise<void> {
  // Promise callbacks that are ready run between these turns of the event loop; five leave room
  // for chains that need some turns themselves.
  for (let turn = 0; turn < 5; turn += 1) await nextTurn();
}
