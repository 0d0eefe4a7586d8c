import { setImmediate as nextTurn } from 'node:timers/promises';
import { PI_CONTROL_PROFILE } from '../../src/core/pi/controlProfile.ts';
import type {
  ModelSession,
  PromptPicture,
  SeatSpec,
  ServedInstructions,
  SessionBackend,
  SessionEvent,
  SessionFactory,
  SessionSpec,
  ThinkingLevel,
} from '../../src/core/session/contract.ts';
import { PATIENCE_MS } from './patience.ts';

type Failure = Omit<Extract<SessionEvent, { type: 'turn_failed' }>, 'type' | 'taskId'>;

interface Served {
  readonly text: string;
  readonly pictures: number;
}

/** A seat's session that the test answers for. */
export class SeatSession implements ModelSession {
  readonly controlProfile = PI_CONTROL_PROFILE;
  readonly spec: SeatSpec;
  sessionId: string;
  readonly prompts: Served[] = [];
  readonly steers: Served[] = [];
  readonly levels: ThinkingLevel[] = [];
  readonly guidance: string[] = [];
  detached = 0;
  disposed = false;
  refusesSteers = false;
  /** The last steers of a turn that no answer takes in. */
  unread = 0;
  readonly #listeners = new Set<(event: SessionEvent) => void>();
  #prompt: PromiseWithResolvers<void> | undefined;

  constructor(spec: SeatSpec, sessionId: string) {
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
    this.emit(
      said ? { type: 'assistant_delta', taskId, text: answer } : { type: 'turn_failed', taskId, ...answer },
      { type: 'turn_end', taskId },
      { type: 'turn_closed', ...(said && answer !== '' && { text: answer }) },
    );
    this.#prompt?.resolve();
    this.#prompt = undefined;
    await settled();
  }

  prompt(text: string, pictures: readonly PromptPicture[] = []): Promise<void> {
    this.prompts.push({ text, pictures: pictures.length });
    this.#prompt = Promise.withResolvers();
    return this.#prompt.promise;
  }

  async steer(text: string, pictures: readonly PromptPicture[] = []): Promise<void> {
    if (this.refusesSteers) throw new Error('steer rejected');
    this.steers.push({ text, pictures: pictures.length });
  }

  takeUndeliveredSteers(): readonly string[] {
    const unread = this.unread === 0 ? [] : this.steers.slice(-this.unread);
    this.unread = 0;
    return unread.map(({ text }) => text);
  }

  async abort(): Promise<void> {
    this.#prompt?.resolve();
    this.#prompt = undefined;
  }

  isStreaming(): boolean {
    return this.#prompt !== undefined;
  }

  subscribe(listener: (event: SessionEvent) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  dispose(): void {
    this.disposed = true;
    void this.abort();
  }

  async closed(): Promise<void> {}

  async detach(): Promise<void> {
    this.detached += 1;
  }

  resume() {
    const { backend } = this.spec.binding;
    return backend === 'pi'
      ? { backend, sessionFile: this.sessionId }
      : { backend, sessionId: this.sessionId };
  }

  recordPath(): string {
    return this.sessionId;
  }

  modelRef() {
    return this.spec.model;
  }

  modelLabel(): string | undefined {
    return this.spec.model?.id;
  }

  setThinkingLevel(level: ThinkingLevel): void {
    this.levels.push(level);
  }

  /** Claude's client keeps what a conversation began with, so it begins another. */
  serveInstructions({ text }: ServedInstructions): void {
    this.guidance.push(text);
    if (this.spec.binding.backend === 'claude') this.sessionId += '-anew';
  }
}

/** Opens such sessions and keeps them; a conversation that is resumed keeps its id. */
export class SeatSessions implements SessionFactory {
  readonly backend: SessionBackend;
  readonly controlProfile = PI_CONTROL_PROFILE;
  readonly opened: SeatSession[] = [];
  /** What each open waits for, and may fail with. */
  opening: () => Promise<void> = async () => {};

  constructor(backend: SessionBackend = 'pi') {
    this.backend = backend;
  }

  get newest(): SeatSession {
    const session = this.opened.at(-1);
    if (session === undefined) throw new Error('No session was opened.');
    return session;
  }

  async open(spec: SessionSpec): Promise<SeatSession> {
    await this.opening();
    if (spec.role !== 'seat') throw new Error('Only a seat is served here.');
    const { resume } = spec;
    const resumed = resume?.backend === 'pi' ? resume.sessionFile : resume?.sessionId;
    const session = new SeatSession(spec, resumed ?? `${this.backend}-${this.opened.length + 1}`);
    this.opened.push(session);
    return session;
  }
}

/** Lets everything that was set off run to its next wait. */
export async function settled(): Promise<void> {
  for (let turn = 0; turn < 5; turn += 1) await nextTurn();
}

/** Resolves once it holds; for what waits for a file, which takes as long as the disk does. */
export async function until(holds: () => boolean): Promise<void> {
  const deadline = performance.now() + PATIENCE_MS;
  while (!holds()) {
    if (performance.now() > deadline) throw new Error('It never came to hold.');
    await nextTurn();
  }
}
