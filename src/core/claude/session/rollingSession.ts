import { setImmediate as nextTurn } from 'node:timers/promises';
import { CLAUDE_PROVIDER_ID } from '../../../shared/providers.ts';
import { orAborted } from '../../common/orAborted.ts';
import {
  type ContractStamp,
  type ModelRef,
  type ModelSession,
  type PromptPicture,
  type RenewalCause,
  type ResumeHandle,
  type ServedInstructions,
  type SessionEvent,
  StoppedBeforeStartError,
  type ThinkingLevel,
} from '../../session/contract.ts';
import { SessionListeners } from '../../session/sessionListeners.ts';
import type { ClientConversation } from '../client/launch.ts';
import type { ClientMessage, ClientMessageOf } from '../client/messages.ts';
import { CLAUDE_CONTROL_PROFILE } from '../controlProfile.ts';
import {
  type ClaudeRateLimit,
  type MessageOutcome,
  type TurnFailure,
  zwEventsFromClaudeMessage,
} from '../events/normaliser.ts';
import { claudeModelName } from '../models.ts';
import { GO_ON_WORDS, unkeptTurnWords } from '../modelWords.ts';
import { type ClaudeSessionRecord, pushed, type ServedState, type Words } from '../record/sessionRecord.ts';
import { LET_GO_LIMIT_MS } from '../storeLease.ts';
import type { Attachment } from './attachment.ts';
import { effortOf, instructionsOf } from './rollingLaunch.ts';
import { type AttachmentSource, startAttachment } from './startAttachment.ts';
import { Turn } from './turn.ts';

/** After this long an interrupt that the client left unanswered is given up, and so is its idle notice. */
const WEDGED_MS = 60_000;

/** How long a client may take to end once its session has. */
const END_LIMIT_MS = 10_000;

export interface Renewal {
  readonly from: string;
  readonly changed: readonly RenewalCause[];
}

/** The last prompt that was answered, and where the conversation holds the answer. */
interface AnsweredPrompt {
  readonly record: ClaudeSessionRecord;
  readonly entry: string;
  readonly asked: string;
  readonly answer: string;
}

type SafeStop = Parameters<NonNullable<ModelSession['stopSafely']>>[0];

/** A sign-in that waits for the client to let go of the store. */
interface StoreRequest {
  readonly withdrawn: AbortSignal;
  readonly since: number;
}

export interface RollingSessionParts extends AttachmentSource {
  /** The conversation to open; a seat gets a new one when its instructions change. */
  readonly record: ClaudeSessionRecord;
  readonly newRecord: () => ClaudeSessionRecord;
  readonly renewal?: Renewal | undefined;
  readonly onRateLimit: (reading: ClaudeRateLimit) => void;
  readonly onClosed: () => void;
}

/**
 * The steerwright's seat or a crewmate's coding session. It runs a client only from a prompt on until its owner
 * lets go of it, and every client goes on with the same conversation.
 */
export class ClaudeRollingSession implements ModelSession {
  readonly controlProfile = CLAUDE_CONTROL_PROFILE;
  readonly #parts: RollingSessionParts;
  readonly #listeners = new SessionListeners();
  readonly #closed = Promise.withResolvers<void>();
  #record: ClaudeSessionRecord;
  #served: ServedInstructions | undefined;
  /** The contract that the seat is served under. */
  #stamp: ContractStamp | undefined;
  #level: ThinkingLevel;
  #instructions: string;
  #model: string | undefined;
  /** What the client last said it serves. */
  #servedModel: string | undefined;
  #renewal: Renewal | undefined;
  #attachment: Attachment | undefined;
  /** Settles once the last client has exited and its writes are kept. */
  #gone: Promise<void> = Promise.resolve();
  #turn: Turn | undefined;
  #answered: AnsweredPrompt | undefined;
  /** Tells the next client of it, when the last one died before it had written it down. */
  #unkept: string | undefined;
  #undelivered: string[] = [];
  /** The ids of prompts that failed before any answer. */
  readonly #givenUp = new Set<string>();
  #storeRequest: StoreRequest | undefined;
  #disposed = false;

  constructor(parts: RollingSessionParts) {
    this.#parts = parts;
    const { spec, record, renewal } = parts;
    this.#record = record;
    this.#served = spec.instructions.served;
    this.#stamp = spec.role === 'seat' ? spec.stamp : undefined;
    this.#instructions = instructionsOf(spec, this.#served);
    this.#level = spec.thinking?.quick ? 'off' : (spec.thinking?.level ?? 'medium');
    this.#model = spec.model?.id;
    this.#renewal = renewal;
  }

  get sessionId(): string {
    return this.#record.sessionId;
  }

  async prompt(text: string, pictures?: readonly PromptPicture[]): Promise<void> {
    if (this.#disposed) throw new Error('This conversation has ended.');
    if (this.#turn) throw new Error('The agent is still working on the last prompt.');
    const turn = new Turn('prompt');
    this.#turn = turn;
    try {
      await this.#serve(turn, { text, pictures });
    } finally {
      this.#leave(turn);
      turn.settled.resolve();
    }
  }

  async steer(text: string, pictures?: readonly PromptPicture[]): Promise<void> {
    const turn = this.#turn;
    const isOpen = turn?.phase === 'sent' && !turn.isStopping;
    if (turn === undefined || (turn.cut && !turn.cut.parts)) this.#undelivered.push(text);
    else if (isOpen && !turn.cut) await this.#push(turn, 'steer', { text, pictures });
    else turn.heldSteers.push({ text, pictures });
  }

  takeUndeliveredSteers(): readonly string[] {
    return this.#undelivered.splice(0);
  }

  async abort(reason?: string): Promise<void> {
    const turn = this.#turn;
    if (turn === undefined) return;
    if (turn.phase === 'sent') await this.#cut(turn, { reason });
    else {
      turn.cut ??= { at: this.#parts.clock.now(), reason };
      turn.calledOff.abort();
    }
    await turn.settled.promise;
  }

  async stopSafely(options: SafeStop = {}): Promise<'stopped' | 'withdrawn'> {
    const { signal, waiting } = options;
    if (signal?.aborted) return 'withdrawn';
    const turn = this.#turn;
    if (turn === undefined) return 'stopped';
    if (turn.phase !== 'sent') {
      // A turn that only waits for its next client has been served already, and ends here.
      turn.calledOff.abort(turn.messages.length === 0 ? new StoppedBeforeStartError() : undefined);
      await turn.settled.promise;
      return 'stopped';
    }
    const outcome = this.#stoppedOrWithdrawn(turn, signal);
    // A call that has just begun is not heard of before this moment is over.
    await nextTurn();
    if (turn.isStopping && !turn.cut) {
      const calls = [...(this.#attachment?.state.calls ?? [])];
      waiting?.(calls.map(([callId, toolName]) => ({ callId, toolName })));
      if (calls.length === 0) await this.#cut(turn);
    }
    return outcome;
  }

  isStreaming(): boolean {
    return this.#turn !== undefined;
  }

  subscribe(listener: (event: SessionEvent) => void): () => void {
    return this.#listeners.subscribe(listener);
  }

  /** A turn that waits for the store holds nothing, and a task that asks for the store now goes before it. */
  async detach(): Promise<void> {
    for (let turn = this.#turn; turn && turn.phase !== 'waiting'; turn = this.#turn) {
      await turn.settled.promise;
    }
    this.#attachment?.end(this.#parts.clock.now());
    await this.#gone;
    this.#record.release();
  }

  dispose(): void {
    if (this.#disposed) return;
    this.#disposed = true;
    void this.#end();
  }

  closed(): Promise<void> {
    return this.#closed.promise;
  }

  resume(): ResumeHandle {
    return { backend: 'claude', sessionId: this.sessionId };
  }

  recordPath(): string {
    return this.#record.path;
  }

  modelRef(): ModelRef | undefined {
    return this.#model === undefined ? undefined : { provider: CLAUDE_PROVIDER_ID, id: this.#model };
  }

  modelLabel(): string | undefined {
    return this.#model === undefined ? undefined : claudeModelName(this.#model);
  }

  reasoning(): { readonly level: ThinkingLevel } {
    return { level: this.#level };
  }

  /** From the next prompt on; only the seat changes its level. */
  setThinkingLevel(level: ThinkingLevel): void {
    if (this.#parts.spec.role === 'seat') this.#level = level;
  }

  /** A conversation that the client has begun keeps its instructions, so changed ones begin another. */
  serveInstructions(instructions: ServedInstructions): void {
    if (instructions.sha === this.#served?.sha) return;
    this.#served = instructions;
    this.#instructions = instructionsOf(this.#parts.spec, instructions);
    this.#stamp &&= { ...this.#stamp, instructionsSha: instructions.sha };
    if (!this.#record.isBegun) return;
    this.#renewal = { from: this.sessionId, changed: ['instructions'] };
    this.#record.release();
    this.#record = this.#parts.newRecord();
    if (this.#turn === undefined) this.#attachment?.end(this.#parts.clock.now());
  }

  servedState(): ServedState | undefined {
    return this.#record.servedState;
  }

  takeRenewal(): Renewal | undefined {
    const renewal = this.#renewal;
    this.#renewal = undefined;
    return renewal;
  }

  /** Ends what should have ended by itself: a client after its last writes, a turn that no client answers for. */
  tick(now: number): void {
    this.#attachment?.tick(now);
    this.#makeWay();
    const turn = this.#turn;
    if (turn?.phase !== 'sent') return;
    const isWedged = turn.cut && now - turn.cut.at >= WEDGED_MS;
    const endedUnheard =
      turn.outcome && now - turn.heardAt >= WEDGED_MS && !this.#attachment?.backgroundTasks;
    if (isWedged || endedUnheard) this.#attachment?.client.stop();
  }

  /** Runs the prompt on one client after another, until its turn has settled. */
  async #serve(turn: Turn, prompt: Words): Promise<void> {
    for (;;) {
      const attachment = await this.#attached(turn);
      // Whatever calls a prompt off in the moment of its call comes before its words are sent.
      await nextTurn();
      if (attachment === undefined || turn.calledOff.signal.aborted) return this.#closeCalledOff(turn);
      if (attachment !== this.#attachment) throw attachment.failure;
      turn.phase = 'sent';
      turn.heardAt = this.#parts.clock.now();
      const end = turn.beginRound();
      // The next client goes on with the conversation, which holds no prompt that nobody answered.
      const isKnown = turn.isAnswered && this.#record.isHeldByClient;
      const { text, pictures } = isKnown ? { text: GO_ON_WORDS } : prompt;
      const unkept = this.#unkept;
      this.#unkept = undefined;
      await this.#push(turn, 'prompt', { text: unkept ? `${unkept}\n\n${text}` : text, pictures });
      for (const steer of turn.heldSteers.splice(0)) await this.#push(turn, 'steer', steer);
      if ((await end) === 'settled') return;
    }
  }

  /** The client that serves this conversation now, at the wanted level; nothing when the turn was called off. */
  async #attached(turn: Turn): Promise<Attachment | undefined> {
    const { signal } = turn.calledOff;
    try {
      const present = this.#attachment;
      const serves =
        present?.record === this.#record &&
        present.instructions === this.#instructions &&
        // What runs in its background counts for more than words that stand there twice.
        (!present.holdsUnanswered || present.backgroundTasks > 0);
      if (present && !present.isEnding && serves) {
        const effort = effortOf(this.#level);
        if (effort !== present.effort) await orAborted(present.client.setEffort(effort), signal);
        present.effort = effort;
        return present;
      }
      present?.end(this.#parts.clock.now());
      await this.#gone;
      signal.throwIfAborted();
      return await this.#attach(turn);
    } catch (error) {
      if (signal.aborted) return undefined;
      throw error;
    }
  }

  async #attach(turn: Turn): Promise<Attachment> {
    const { spec } = this.#parts;
    const conversation = await this.#takeUp();
    turn.phase = 'waiting';
    const attachment = await startAttachment(this.#parts, {
      record: this.#record,
      conversation,
      instructions: this.#instructions,
      level: this.#level,
      servedModel: this.#servedModel,
      afterCalls: () => this.#goesOn(),
      letGo: (withdrawn) => this.#letGo(withdrawn),
      onLease: () => {
        turn.phase = 'attaching';
      },
      onCharge: (usage) => this.#tell({ type: 'turn_end', taskId: spec.owner, usage }),
      signal: turn.calledOff.signal,
    });
    this.#attachment = attachment;
    this.#gone = this.#read(attachment);
    return attachment;
  }

  async #takeUp(): Promise<ClientConversation> {
    const { conversation, holds } = await this.#record.takenUp(this.#givenUp);
    const last = this.#answered;
    if (last?.record === this.#record && !holds(last.entry)) {
      this.#unkept = unkeptTurnWords(last.asked, last.answer);
    }
    if (conversation !== undefined) return conversation;
    const left = this.#record;
    this.#record = this.#parts.newRecord();
    await left.leaveFor(this.sessionId);
    return { startAs: this.sessionId };
  }

  /** A prompt that failed before any answer leaves the conversation with this client. */
  #giveUp(turn: Turn, attachment: Attachment | undefined): void {
    if (turn.isAnswered || turn.kind !== 'prompt') return;
    for (const { uuid } of turn.messages) this.#givenUp.add(uuid);
    if (attachment) attachment.holdsUnanswered = true;
  }

  async #push(turn: Turn, kind: 'prompt' | 'steer', words: Words): Promise<void> {
    const message = pushed(kind, words);
    turn.messages.push(message);
    const { uuid, text, pictures } = message;
    await this.#attachment?.push({ uuid, text, pictures, joinsTurn: kind === 'steer' });
  }

  /** Hears the client until its process is gone, and keeps what it wrote last. */
  async #read(attachment: Attachment): Promise<void> {
    try {
      for await (const message of attachment.client.messages) this.#hear(attachment, message);
    } catch (error) {
      if (error instanceof Error) attachment.fail(error);
    }
    attachment.end(this.#parts.clock.now());
    await attachment.client.exited;
    this.#attachment = undefined;
    this.#storeRequest = undefined;
    this.#tell({ type: 'background_work_changed' });
    await attachment.record.keep();
    await this.#lose(attachment);
  }

  async #lose(attachment: Attachment): Promise<void> {
    const turn = this.#turn;
    if (turn?.phase !== 'sent') return;
    if (turn.cut || turn.outcome) return this.#finish(turn, attachment);
    const { failure } = attachment;
    if (turn.kind === 'prompt') return turn.round.reject(failure);
    this.#tell({ type: 'continuation_ended', error: failure.message });
    turn.outcome = {};
    return this.#settle(turn, attachment);
  }

  #hear(attachment: Attachment, message: ClientMessage): void {
    attachment.heard();
    this.#acknowledge(attachment, message);
    if (beginsWork(message)) this.#beginWork();
    const outcome = zwEventsFromClaudeMessage(message, this.#parts.spec.owner, attachment.state);
    if (outcome.rateLimit) this.#parts.onRateLimit(outcome.rateLimit);
    attachment.charges.observe(message);
    if (message.type === 'result') {
      this.#answer({ ...outcome, events: attachment.charges.settle(outcome.events) });
    } else {
      for (const event of outcome.events) this.#pass(attachment, event);
    }
    if (isIdleNotice(message)) void this.#idle(attachment);
  }

  #acknowledge(attachment: Attachment, message: ClientMessage): void {
    const turn = this.#turn;
    if (turn === undefined) return;
    turn.heardAt = this.#parts.clock.now();
    if (isAnswer(message)) {
      turn.isAnswered = true;
      turn.lastSaid = message.uuid;
    }
    const replayed = message.type === 'user' && message.isReplay && message.uuid ? [message.uuid] : [];
    const taken = 'user_message_uuids' in message ? (message.user_message_uuids ?? []) : replayed;
    for (const pushedMessage of turn.messages) pushedMessage.acked ||= taken.includes(pushedMessage.uuid);
    attachment.record.isBegun ||= turn.isTaken;
  }

  /** The client begins a turn: the prompt's, one behind it for words it still held, or one of its own. */
  #beginWork(): void {
    const turn = this.#turn;
    if (turn === undefined) {
      const own = new Turn('continuation');
      own.phase = 'sent';
      this.#turn = own;
      this.#tell({ type: 'continuation_started' });
    } else if (turn.outcome && turn.phase === 'sent') {
      this.#tellClosed(turn);
      turn.outcome = undefined;
      if (turn.kind === 'continuation') this.#tell({ type: 'continuation_started' });
      if (turn.cut) turn.interrupted = this.#interrupt(turn).catch(() => {});
    }
  }

  #pass(attachment: Attachment, event: SessionEvent): void {
    const turn = this.#turn;
    if (event.type === 'model_served') {
      this.#servedModel = event.model;
      this.#model = event.model;
    } else if (event.type === 'background_work_changed') {
      attachment.backgroundTasks = event.count ?? 0;
    } else if (event.type === 'request_started' && turn?.isStopping && !turn.cut) {
      // A client that can't be held after its calls has gone on already.
      void this.#cut(turn).catch(() => {});
    }
    this.#tell(event);
  }

  #answer(outcome: MessageOutcome): void {
    const turn = this.#turn;
    const failure = failureOf(turn, outcome);
    const { owner: taskId } = this.#parts.spec;
    if (failure && turn) this.#giveUp(turn, this.#attachment);
    if (failure && turn?.kind !== 'continuation') this.#tell({ type: 'turn_failed', taskId, ...failure });
    for (const event of outcome.events) this.#tell(event);
    if (turn === undefined) return;
    if (turn.kind === 'continuation') {
      const { error, cutOff } = failure ?? {};
      this.#tell({ type: 'continuation_ended', ...(error && { error }), ...(cutOff && { cutOff }) });
    }
    turn.outcome = { text: failure ? undefined : outcome.finalText?.trim() };
  }

  async #idle(attachment: Attachment): Promise<void> {
    const turn = this.#turn;
    if (turn?.phase !== 'sent' || !(turn.isTaken || turn.cut)) return;
    await turn.interrupted;
    // Words that the client has after all are served before it is idle again.
    if (!(await this.#takeBackSteers(turn)) || turn.phase !== 'sent') return;
    await this.#finish(turn, attachment);
  }

  /** The client is done with the turn, which ends here or goes on with the next client. */
  async #finish(turn: Turn, attachment: Attachment): Promise<void> {
    if (turn.cut?.parts && !turn.isStopping) this.#part(turn, attachment);
    else await this.#settle(turn, attachment);
  }

  /** Lets the client go in the midst of the turn, which goes on with the next one. */
  #part(turn: Turn, attachment: Attachment): void {
    this.#giveUp(turn, attachment);
    turn.heldSteers.unshift(...turn.unreadSteers);
    turn.messages = turn.messages.filter(({ acked }) => acked);
    turn.cut = undefined;
    turn.outcome = undefined;
    turn.phase = 'attaching';
    attachment.end(this.#parts.clock.now());
    turn.round.resolve('parted');
  }

  async #settle(turn: Turn, { record, state }: Attachment): Promise<void> {
    this.#tellClosed(turn);
    this.#leave(turn);
    this.#answered = answeredPrompt(turn, record);
    const contract = record === this.#record ? this.#stamp : undefined;
    const { messages, lastSaid } = turn;
    await record.keep({ messages, lastSaid, totals: state.usage.totals, contract });
    this.#makeWay();
    turn.round.resolve('settled');
    turn.settled.resolve();
  }

  /** Tells the turn's close; one whose client never answered ends here as well. */
  #tellClosed(turn: Turn): void {
    const { owner: taskId } = this.#parts.spec;
    if (turn.outcome === undefined) {
      const error = turn.cut?.reason;
      if (error && turn.kind === 'prompt') {
        this.#giveUp(turn, this.#attachment);
        this.#tell({ type: 'turn_failed', taskId, error });
      }
      this.#tell({ type: 'turn_end', taskId });
      if (turn.kind === 'continuation') this.#tell({ type: 'continuation_ended' });
    }
    const text = turn.outcome?.text;
    this.#tell({ type: 'turn_closed', ...(text ? { text } : {}) });
  }

  /** Nothing of the prompt reached the client. */
  #closeCalledOff(turn: Turn): void {
    const { reason } = turn.calledOff.signal;
    if (reason instanceof StoppedBeforeStartError) throw reason;
    this.#tellClosed(turn);
  }

  /** Gives back what no turn took in. */
  #leave(turn: Turn): void {
    if (turn.phase === 'over') return;
    turn.phase = 'over';
    this.#undelivered.push(...[...turn.unreadSteers, ...turn.heldSteers].map(({ text }) => text));
    if (this.#turn === turn) this.#turn = undefined;
  }

  async #cut(turn: Turn, how: Pick<NonNullable<Turn['cut']>, 'reason' | 'parts'> = {}): Promise<void> {
    const attachment = this.#attachment;
    const before = turn.cut;
    turn.cut = { ...how, at: this.#parts.clock.now(), reason: how.reason ?? before?.reason };
    const interrupt = this.#interrupt(turn);
    turn.interrupted = interrupt.catch(() => {});
    try {
      await Promise.race([interrupt, turn.settled.promise]);
    } catch (error) {
      // A client that died over it has ended the turn as well.
      if (await attachment?.hasExited()) return;
      turn.cut = before;
      throw error;
    }
  }

  async #interrupt(turn: Turn): Promise<void> {
    const givenBack = await this.#attachment?.client.interrupt();
    for (const message of turn.messages) message.givenBack ||= givenBack?.includes(message.uuid) ?? false;
  }

  /** Whether the client has none of the steers any more that no turn took in. */
  async #takeBackSteers(turn: Turn): Promise<boolean> {
    const held = turn.unreadSteers.filter(({ givenBack }) => !givenBack);
    const given = held.map(async (steer) => {
      steer.givenBack = (await this.#attachment?.client.takeBack(steer.uuid).catch(() => true)) ?? true;
      return steer.givenBack;
    });
    return !(await Promise.all(given)).includes(false);
  }

  /** Asked between the calls of a turn and its next request. */
  async #goesOn(): Promise<boolean> {
    const turn = this.#turn;
    if (turn?.phase !== 'sent') return true;
    const mayPart = turn.kind === 'prompt' && !this.#attachment?.backgroundTasks;
    if (!turn.isStopping && !(mayPart && this.#isStoreWanted())) return true;
    turn.cut ??= { at: this.#parts.clock.now(), parts: !turn.isStopping };
    await this.#takeBackSteers(turn);
    return false;
  }

  #letGo(withdrawn: AbortSignal): void {
    this.#storeRequest = { withdrawn, since: this.#parts.clock.now() };
    this.#makeWay();
  }

  #isStoreWanted(): boolean {
    return this.#storeRequest?.withdrawn.aborted === false;
  }

  /**
   * Lets a sign-in have the store. A turn, and what runs in the client's background, would break off by it: they have
   * until the limit.
   */
  #makeWay(): void {
    if (this.#storeRequest === undefined || !this.#isStoreWanted()) return;
    const now = this.#parts.clock.now();
    const isOverdue = now - this.#storeRequest.since >= LET_GO_LIMIT_MS;
    const turn = this.#turn;
    if (turn === undefined) {
      if (isOverdue || !this.#attachment?.backgroundTasks) this.#attachment?.end(now);
    } else if (isOverdue && turn.phase === 'sent' && !turn.cut) {
      void this.#cut(turn, { parts: turn.kind === 'prompt' }).catch(() => {});
    }
  }

  async #stoppedOrWithdrawn(turn: Turn, signal: AbortSignal | undefined): Promise<'stopped' | 'withdrawn'> {
    turn.isStopping = true;
    const withdrawn = Promise.withResolvers<'withdrawn'>();
    const withdraw = () => {
      if (turn.cut) return;
      turn.isStopping = false;
      for (const steer of turn.heldSteers.splice(0)) void this.#push(turn, 'steer', steer);
      withdrawn.resolve('withdrawn');
    };
    signal?.addEventListener('abort', withdraw);
    const stopped = turn.settled.promise.then(() => 'stopped' as const);
    const outcome = await Promise.race([stopped, withdrawn.promise]);
    signal?.removeEventListener('abort', withdraw);
    return outcome;
  }

  /** The clock has stopped when the app quits, so a client that leaves its end unanswered is stopped without it. */
  async #end(): Promise<void> {
    const late = setTimeout(() => this.#attachment?.client.stop(), END_LIMIT_MS);
    await this.abort().catch(() => {});
    this.#attachment?.end(this.#parts.clock.now());
    await this.#gone;
    clearTimeout(late);
    this.#record.release();
    this.#parts.onClosed();
    this.#closed.resolve();
  }

  #tell(event: SessionEvent): void {
    this.#listeners.tell(event);
  }
}

function beginsWork(message: ClientMessage): boolean {
  if (message.type !== 'system') return false;
  if (message.subtype === 'session_state_changed') return message.state === 'running';
  return message.subtype === 'init';
}

function answeredPrompt(turn: Turn, record: ClaudeSessionRecord): AnsweredPrompt | undefined {
  const { messages, lastSaid: entry, outcome } = turn;
  if (entry === undefined || !outcome?.text || messages.length === 0) return undefined;
  return { record, entry, asked: messages.map(({ text }) => text).join('\n'), answer: outcome.text };
}

/** Of the main conversation; the client also notes why there was none, in the model's name. */
function isAnswer(message: ClientMessage): message is ClientMessageOf<'assistant'> {
  return message.type === 'assistant' && message.error === undefined && !message.parent_tool_use_id;
}

function isIdleNotice(message: ClientMessage): boolean {
  return message.type === 'system' && message.subtype === 'session_state_changed' && message.state === 'idle';
}

/** A cut turn fails only with the reason it was cut for, or with a cut-off behind it. */
function failureOf(turn: Turn | undefined, { failure, finalText }: MessageOutcome): TurnFailure | undefined {
  if (!turn?.cut) return failure;
  const { reason } = turn.cut;
  if (failure?.cutOff) return reason === undefined ? failure : { ...failure, error: reason };
  const answered = failure === undefined && Boolean(finalText);
  return reason === undefined || answered ? undefined : { error: reason };
}
