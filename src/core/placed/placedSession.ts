import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import type { PlacedEvent, PlacedEventRecord, PlacedState } from '../../shared/link/placedSession.ts';
import type { WorkOrderChannel, WorkOrderRequest, WorkOrderResponse } from '../../shared/link/workOrders.ts';
import { Listeners } from '../common/listeners.ts';
import {
  type ControlProfile,
  type HandedOrder,
  type HeldElsewhere,
  type ModelRef,
  type ModelSession,
  type PromptPicture,
  type ResumeHandle,
  type SessionBackend,
  type SessionEvent,
  StoppedBeforeStartError,
  TurnCutError,
} from '../session/contract.ts';
import type { PlacedStore } from '../storage/placedStore.ts';

type Order<Channel extends WorkOrderChannel> = Omit<WorkOrderRequest<Channel>[0], 'task'>;

/** How one task's orders reach its computer. */
export interface PlacedLink {
  /** Asks once; rejects with `DeviceOutOfReachError`, and then the order may have arrived. */
  ask<Channel extends WorkOrderChannel>(
    channel: Channel,
    order: Order<Channel>,
  ): Promise<WorkOrderResponse<Channel>>;
  /** Asks again at each contact until there is an answer, or the signal ends that. */
  askUntilAnswered<Channel extends WorkOrderChannel>(
    channel: Channel,
    order: Order<Channel>,
    signal: AbortSignal,
  ): Promise<WorkOrderResponse<Channel>>;
}

export interface PlacedSessionOptions {
  readonly taskId: string;
  readonly deviceId: string;
  readonly backend: SessionBackend;
  readonly controlProfile: ControlProfile;
  readonly link: PlacedLink;
  readonly store: Pick<PlacedStore, 'of' | 'keep' | 'keepOrders'>;
  /** Where the home's copies of its records lie. */
  readonly sessionsDir: string;
  readonly state: PlacedState;
  /** The last event that was told here, where that is more than the record has. */
  readonly through?: number | undefined;
  /** The client there goes on by itself. */
  readonly isContinuing?: boolean;
  /** Nobody owns it here any more. */
  readonly retired: (session: PlacedSession) => void;
}

/** The longest id that an order may have. */
const ID_CHARACTERS = 4_000;

interface Prompt extends PromiseWithResolvers<void> {
  /** Ends the asking. */
  readonly asking: AbortController;
}

/**
 * A crewmate's conversation that another computer holds, behind the same contract as one that is held here. Orders that got no answer are
 * asked again with their ids, and each event counts once, whichever side was restarted meanwhile.
 */
export class PlacedSession implements ModelSession {
  readonly controlProfile: ControlProfile;
  readonly #options: PlacedSessionOptions;
  readonly #listeners = new Listeners<[event: SessionEvent]>();
  readonly #prompts = new Map<string, Prompt>();
  /** The orders that were made here, and no earlier run's. */
  readonly #own = new Set<string>();
  /** The words of the steers of the running turn, by their orders. */
  readonly #steers = new Map<string, string>();
  readonly #undelivered: string[] = [];
  readonly #isHeard = Promise.withResolvers<void>();
  readonly #end = new AbortController();
  readonly #closed = Promise.withResolvers<void>();
  /** Turns that nobody here began, such as those of an earlier run. */
  #running: string | undefined;
  #isContinuing = false;
  #state: PlacedState;
  /** The last event that was told. */
  #through: number;
  /** What that computer had numbered when it was found without the conversation. */
  #lostAt: number | undefined;

  constructor(options: PlacedSessionOptions) {
    const { controlProfile, state, store, taskId, deviceId, through = 0, isContinuing = false } = options;
    this.#options = options;
    this.controlProfile = controlProfile;
    this.#state = state;
    this.#through = Math.max(through, store.of(taskId, deviceId).kept);
    this.#isContinuing = isContinuing;
  }

  get sessionId(): string {
    return this.#state.sessionId;
  }

  readonly elsewhere: HeldElsewhere = {
    order: (kind, rows) => this.#order(kind, rows),
    orders: () => this.#options.store.of(this.#options.taskId, this.#options.deviceId).orders,
    heard: () => {
      const { deviceId, taskId } = this.#options;
      return { through: this.#through, event: `${deviceId}/${taskId}/${this.#through}` };
    },
    keep: (through) => {
      const { store, taskId, deviceId } = this.#options;
      store.keep(taskId, deviceId, through);
    },
    isLost: () => this.#lostAt !== undefined,
    leave: () => this.#retire(),
  };

  async prompt(
    text: string,
    pictures: readonly PromptPicture[] = [],
    orderId: string = randomUUID(),
  ): Promise<void> {
    this.#refuseEnded();
    const isAgain = this.elsewhere.orders().some(({ id }) => id === orderId) && !this.#own.has(orderId);
    if (!isAgain && this.isStreaming()) throw new Error('The crewmate is still working.');
    const prompt: Prompt = { ...Promise.withResolvers<void>(), asking: new AbortController() };
    this.#prompts.set(orderId, prompt);
    const signal = AbortSignal.any([this.#end.signal, prompt.asking.signal]);
    const images = pictures.length > 0 ? { images: [...pictures] } : {};
    const { link } = this.#options;
    // The events tell its end, which can come before this answer.
    link
      .askUntilAnswered('amx:session:prompt', { orderId, text, ...images }, signal)
      .catch((error: unknown) => {
        // Without a conversation there, it never began.
        this.#settle(orderId, this.#lostAt === undefined ? error : new StoppedBeforeStartError());
      });
    await prompt.promise;
  }

  async steer(
    text: string,
    pictures: readonly PromptPicture[] = [],
    orderId: string = randomUUID(),
  ): Promise<void> {
    this.#refuseEnded();
    const images = pictures.length > 0 ? { images: [...pictures] } : {};
    this.#steers.set(orderId, text);
    const { link } = this.#options;
    const { delivered } = await link.askUntilAnswered(
      'amx:session:steer',
      { orderId, text, ...images },
      this.#end.signal,
    );
    if (delivered || !this.#steers.delete(orderId)) return;
    this.#undelivered.push(text);
  }

  takeUndeliveredSteers(): readonly string[] {
    return this.#undelivered.splice(0);
  }

  async abort(reason?: string): Promise<void> {
    if (!this.isStreaming()) return;
    const running = [...this.#prompts.values()].map(({ promise }) => promise);
    const asked = { orderId: randomUUID(), ...(reason !== undefined && { reason }) };
    await this.#options.link.ask('amx:session:interrupt', asked);
    await Promise.allSettled(running);
  }

  isStreaming(): boolean {
    return this.#prompts.size > 0 || this.#running !== undefined || this.#isContinuing;
  }

  readonly subscribe = (listener: (event: SessionEvent) => void): (() => void) => {
    const stop = this.#listeners.subscribe(listener);
    this.#isHeard.resolve();
    return stop;
  };

  /** Has that computer let go of the conversation; the next one goes on with it. */
  dispose(): void {
    if (this.#end.signal.aborted) return;
    const { link } = this.#options;
    const isHeld = this.#lostAt === undefined;
    this.#retire();
    const gone = isHeld ? link.ask('amx:session:let-go', { orderId: randomUUID() }) : Promise.resolve();
    // Whoever is out of reach lets go when the task is opened again or closed.
    gone.then(
      () => this.#closed.resolve(),
      () => this.#closed.resolve(),
    );
  }

  closed(): Promise<void> {
    return this.#closed.promise;
  }

  resume(): ResumeHandle {
    const { backend, sessionsDir } = this.#options;
    const { sessionId, record } = this.#state;
    if (backend === 'claude') return { backend, sessionId };
    return { backend, sessionFile: join(sessionsDir, record ?? `${sessionId}.jsonl`) };
  }

  recordPath(): string | undefined {
    const { record } = this.#state;
    return record === undefined ? undefined : join(this.#options.sessionsDir, record);
  }

  modelRef(): ModelRef | undefined {
    return this.#state.model;
  }

  modelLabel(): string | undefined {
    return this.#state.label;
  }

  reasoning() {
    const { thinking } = this.#state;
    return thinking && { level: thinking };
  }

  /** That computer holds no conversation for the task any more: a prompt that isn't in its events never arrived. */
  lost(lastEvent: number): void {
    this.#lostAt = lastEvent;
    this.#settleLost();
  }

  /**
   * Tells its owner what is new among these, each once and in order, and answers the number of the last event that was told. An event
   * behind a gap waits until the gap is filled.
   */
  async take(records: readonly PlacedEventRecord[]): Promise<number> {
    await Promise.race([this.#isHeard.promise, this.#closed.promise]);
    for (const { seq, event } of records) {
      if (this.#end.signal.aborted) break;
      if (seq !== this.#through + 1) continue;
      this.#through = seq;
      this.#hear(event);
      // What belongs to the next turn is told once the owner has heard of this one's end.
      if (event.type === 'turn_ended' || event.type === 'turn_closed') await setImmediate();
    }
    this.#settleLost();
    return this.#through;
  }

  #hear(event: PlacedEvent): void {
    switch (event.type) {
      case 'turn_started':
        if (!this.#prompts.has(event.orderId)) this.#running = event.orderId;
        break;
      case 'turn_ended': {
        if (event.state) this.#state = event.state;
        this.#steersEnded(event);
        if (this.#running === event.orderId) this.#running = undefined;
        this.#settle(event.orderId, endOf(event));
        break;
      }
      case 'continuation_started':
        this.#isContinuing = true;
        this.#listeners.tell(event);
        break;
      case 'continuation_ended':
        this.#isContinuing = false;
        this.#listeners.tell(event as SessionEvent);
        break;
      case 'model_served':
        this.#state = { ...this.#state, label: event.model };
        this.#listeners.tell(event as SessionEvent);
        break;
      default:
        // What another task's events would do is not that computer's to say.
        this.#listeners.tell(
          ('taskId' in event ? { ...event, taskId: this.#options.taskId } : event) as SessionEvent,
        );
    }
  }

  /** The turn has everything that it was handed, but for what it says that it didn't read. */
  #steersEnded({ unread = [] }: Extract<PlacedEvent, { type: 'turn_ended' }>): void {
    for (const { orderId, text } of unread) {
      this.#undelivered.push(this.#steers.get(orderId) ?? text);
      this.#steers.delete(orderId);
    }
  }

  #settle(orderId: string, error: unknown): void {
    const prompt = this.#prompts.get(orderId);
    this.#prompts.delete(orderId);
    // Asked again behind its end, it could begin once more.
    prompt?.asking.abort(new Error('The turn has ended.'));
    if (error === undefined) prompt?.resolve();
    else prompt?.reject(error);
  }

  #settleLost(): void {
    if (this.#lostAt === undefined || this.#through < this.#lostAt) return;
    this.#isContinuing = false;
    this.#running = undefined;
    for (const orderId of [...this.#prompts.keys()]) this.#settle(orderId, new StoppedBeforeStartError());
  }

  #order(kind: HandedOrder['kind'], rows: readonly number[]): string {
    const { store, taskId, deviceId } = this.#options;
    const id = `${randomUUID()}:${rows.join('.')}`.slice(0, ID_CHARACTERS);
    this.#own.add(id);
    const before = kind === 'prompt' ? [] : store.of(taskId, deviceId).orders;
    store.keepOrders(taskId, deviceId, [...before, { id, kind, rows }]);
    return id;
  }

  #refuseEnded(): void {
    if (this.#end.signal.aborted) throw new Error('The conversation has ended.');
  }

  #retire(): void {
    if (this.#end.signal.aborted) return;
    this.#end.abort(new Error('The conversation has ended.'));
    this.#isHeard.resolve();
    for (const orderId of [...this.#prompts.keys()]) this.#settle(orderId, undefined);
    this.#options.retired(this);
  }
}

function endOf({ outcome, error }: Extract<PlacedEvent, { type: 'turn_ended' }>): Error | undefined {
  if (outcome === 'cut') return new TurnCutError();
  if (outcome === 'not-started') return new StoppedBeforeStartError();
  return outcome === 'failed' ? new Error(error ?? 'The turn failed.') : undefined;
}
