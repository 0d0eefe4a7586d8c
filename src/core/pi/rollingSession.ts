import type { AssistantMessage, ImageContent, UserMessage } from '@earendil-works/pi-ai';
import type { AgentSession, AgentSessionEvent } from '@earendil-works/pi-coding-agent';
import { errorWords } from '../../shared/common/errorWords.ts';
import { isCustomApiProvider } from '../../shared/providers.ts';
import { isProgressTool } from '../../shared/records/event.ts';
import { QueueOfOne } from '../common/queueOfOne.ts';
import { modelTurnsErrorMessage, outputCapErrorMessage } from '../session/boundWords.ts';
import { compactionCall, compactionNow } from '../session/compaction.ts';
import {
  type CrewmateSpec,
  type ModelRef,
  type ModelSession,
  type PromptPicture,
  type ResumeHandle,
  type RunningCall,
  type SeatSpec,
  type ServedInstructions,
  type SessionEvent,
  StoppedBeforeStartError,
  type ThinkingLevel,
} from '../session/contract.ts';
import { SessionListeners } from '../session/sessionListeners.ts';
import { systemText } from '../session/systemText.ts';
import { compactionBudget } from './compactionBudget.ts';
import { PI_CONTROL_PROFILE } from './controlProfile.ts';
import type { ConversationMessages, CountTokens } from './conversationSize.ts';
import { zwEventsFromPiEvent } from './events.ts';
import type { ModelCalls } from './modelCalls.ts';
import { refuseUnreadablePictures } from './modelRuntime.ts';
import { imagesOf } from './promptImages.ts';
import { leaveOut } from './record.ts';
import type { SessionResources } from './resources.ts';
import { shortenToFit } from './shortenToFit.ts';
import { usageFromMessage } from './usage.ts';
import { wordsOf } from './wordsOf.ts';

export interface RollingSessionParts {
  readonly spec: SeatSpec | CrewmateSpec;
  readonly session: AgentSession;
  readonly calls: ModelCalls;
  readonly resources: SessionResources;
  readonly count: CountTokens;
  /** Whether a failed answer says that the conversation is longer than the model takes. */
  readonly overflows: (answer: AssistantMessage) => boolean;
  /** A picture in a size that providers take. */
  readonly resized: (picture: PromptPicture) => Promise<ImageContent>;
}

type TurnFailure = Omit<Extract<SessionEvent, { type: 'turn_failed' }>, 'type' | 'taskId'>;
type TurnEnd = Extract<SessionEvent, { type: 'turn_end' }>;

/** A prompt under way. */
interface Turn {
  readonly settled: PromiseWithResolvers<void>;
  /** The requests that began to answer. */
  requests: number;
  /** A request with the prompt's words went out. */
  sent: boolean;
  /** A request is out. The runtime also notes as an answer why it sent none. */
  asking: boolean;
  /** The model has said something to the end, or called a tool. */
  answered: boolean;
  /** Nothing more is sent: the turn was interrupted, or a bound is reached. */
  ending: boolean;
  /** A safe stop waits for the running calls, and steers are kept back meanwhile. */
  stopping: boolean;
  /** Why the turn fails, told first: what ended it, else what its last answer failed with. */
  endedBy?: TurnFailure;
  answerFailure?: TurnFailure;
  /** The end of the last answer, told behind the failure that it may belong to. */
  heldEnd?: TurnEnd;
  /** The words of an answer that is complete, until more is asked. They stand whatever is cut behind them. */
  closingWords?: string;
  /** Steers that it took in. */
  readonly taken: Steer[];
}

interface Steer {
  readonly message: UserMessage;
  readonly text: string;
  handedOver: boolean;
  /** A request went out with it. */
  sent: boolean;
}

/** The steerwright's seat or a crewmate's coding session, on its own record. */
export class PiRollingSession implements ModelSession {
  readonly controlProfile = PI_CONTROL_PROFILE;
  readonly #parts: RollingSessionParts;
  readonly #session: AgentSession;
  readonly #listeners = new SessionListeners();
  readonly #steering = new QueueOfOne();
  readonly #openCalls = new Map<string, RunningCall>();
  readonly #closed = Promise.withResolvers<void>();
  readonly #openedAt: ThinkingLevel | undefined;
  /** What the running turn has yet to take in, in order. */
  #steers: Steer[] = [];
  /** What no turn took in. It is its owner's again: behind newer words it could mean something else. */
  #undelivered: string[] = [];
  #turn: Turn | undefined;
  #disposed = false;

  constructor(parts: RollingSessionParts) {
    this.#parts = parts;
    this.#session = parts.session;
    this.#openedAt = levelOf(parts.session);
    this.#closed.promise.catch(() => {
      // Whoever asks `closed` hears of it.
    });
    this.#session.subscribe((event) => this.#hear(event));
    this.#guardRequests();
  }

  get sessionId(): string {
    return this.#session.sessionId;
  }

  async prompt(text: string, pictures?: readonly PromptPicture[]): Promise<void> {
    if (this.#disposed) throw new Error('This conversation has ended.');
    if (this.#turn) throw new Error('The agent is still working on the last prompt.');
    refuseUnreadablePictures(this.#session.model, pictures);
    const turn: Turn = {
      settled: Promise.withResolvers(),
      requests: 0,
      sent: false,
      asking: false,
      answered: false,
      ending: false,
      stopping: false,
      taken: [],
    };
    this.#turn = turn;
    try {
      await this.#run(turn, text, pictures);
    } finally {
      this.#turn = undefined;
      this.#openCalls.clear();
      this.#session.agent.clearSteeringQueue();
      this.#undelivered.push(...this.#steers.splice(0).map((steer) => steer.text));
      turn.settled.resolve();
    }
  }

  async steer(text: string, pictures: readonly PromptPicture[] = []): Promise<void> {
    refuseUnreadablePictures(this.#session.model, pictures);
    const turn = this.#turn;
    await this.#steering.run(async () => {
      const images = await Promise.all(pictures.map(this.#parts.resized));
      if (turn === undefined || turn !== this.#turn) {
        this.#undelivered.push(text);
        return;
      }
      const content = [{ type: 'text' as const, text }, ...images];
      this.#steers.push({
        message: { role: 'user', content, timestamp: Date.now() },
        text,
        handedOver: false,
        sent: false,
      });
    });
  }

  takeUndeliveredSteers(): readonly string[] {
    return this.#undelivered.splice(0);
  }

  async abort(reason?: string): Promise<void> {
    const turn = this.#turn;
    if (turn === undefined) return;
    if (reason !== undefined && turn.closingWords === undefined) turn.endedBy ??= { error: reason };
    await this.#end(turn);
  }

  isStreaming(): boolean {
    return this.#turn !== undefined;
  }

  subscribe(listener: (event: SessionEvent) => void): () => void {
    return this.#listeners.subscribe(listener);
  }

  dispose(): void {
    if (this.#disposed) return;
    this.#disposed = true;
    this.#release().then(this.#closed.resolve, this.#closed.reject);
  }

  closed(): Promise<void> {
    return this.#closed.promise;
  }

  resume(): ResumeHandle | undefined {
    const sessionFile = this.recordPath();
    return sessionFile === undefined ? undefined : { backend: 'pi', sessionFile };
  }

  recordPath(): string | undefined {
    return this.#session.sessionFile;
  }

  modelRef(): ModelRef | undefined {
    const { model } = this.#session;
    return model && { provider: model.provider, id: model.id };
  }

  modelLabel(): string | undefined {
    return this.#session.model?.name;
  }

  reasoning(): { readonly level: ThinkingLevel } | undefined {
    return this.#openedAt && { level: this.#openedAt };
  }

  /** From the next request on. */
  setThinkingLevel(level: ThinkingLevel): void {
    this.#session.setThinkingLevel(level);
  }

  /** The conversation goes on under the changed instructions, which every request carries anew. */
  serveInstructions(instructions: ServedInstructions): void {
    this.#parts.resources.instructions = systemText(this.#parts.spec, instructions);
    this.#session.setActiveToolsByName(this.#session.getActiveToolNames());
  }

  async stopSafely(
    options: {
      readonly signal?: AbortSignal;
      readonly waiting?: (calls: readonly RunningCall[]) => void;
    } = {},
  ): Promise<'stopped' | 'withdrawn'> {
    const { signal, waiting } = options;
    if (signal?.aborted) return 'withdrawn';
    const turn = this.#turn;
    if (turn === undefined) return 'stopped';
    turn.stopping = true;
    const calls = [...this.#openCalls.values()].filter((call) => !isProgressTool(call.toolName));
    waiting?.(calls);
    if (calls.length === 0) {
      await this.#end(turn);
      return 'stopped';
    }
    const withdrawn = Promise.withResolvers<'withdrawn'>();
    const withdraw = () => {
      if (turn.ending) return;
      turn.stopping = false;
      withdrawn.resolve('withdrawn');
    };
    signal?.addEventListener('abort', withdraw);
    const stopped = turn.settled.promise.then(() => 'stopped' as const);
    const outcome = await Promise.race([stopped, withdrawn.promise]);
    signal?.removeEventListener('abort', withdraw);
    return outcome;
  }

  /** Whether a prompt of these words and pictures, added to the conversation, fits the model's window. */
  fits(text: string, pictures?: readonly PromptPicture[]): boolean {
    const content = [{ type: 'text' as const, text }, ...imagesOf(pictures)];
    return this.#fitsWindow([...this.#session.messages, { role: 'user', content, timestamp: Date.now() }]);
  }

  async #run(turn: Turn, text: string, pictures: readonly PromptPicture[] | undefined): Promise<void> {
    const { model, settingsManager } = this.#session;
    if (model) {
      const rule = compactionNow(this.#parts.spec);
      settingsManager.applyOverrides({ compaction: compactionBudget(model, rule) });
      if (!(await this.#signedIn(model.provider))) {
        turn.endedBy ??= { error: `No API key found for ${model.provider}.` };
        turn.ending = true;
      }
    }
    const before = this.#session.sessionManager.getLeafId();
    if (!turn.ending) {
      await this.#session.prompt(text, { expandPromptTemplates: false, images: imagesOf(pictures) });
    }
    const unsent = turn.stopping && !turn.sent;
    const failed = (turn.endedBy ?? turn.answerFailure) !== undefined;
    const unanswered = unsent || (failed && !turn.answered && turn.requests <= 1);
    this.#takeBackWords(turn, unanswered ? this.#wordsAfter(before) : undefined);
    if (unsent) throw new StoppedBeforeStartError();
    this.#close(turn);
  }

  async #signedIn(provider: string): Promise<boolean> {
    const { runtime } = this.#parts.calls;
    return runtime.hasConfiguredAuth(provider) || (await runtime.checkAuth(provider)) !== undefined;
  }

  /** The first that was said since that entry. */
  #wordsAfter(before: string | null): UserMessage | undefined {
    const branch = this.#session.sessionManager.getBranch();
    const added = branch.slice(branch.findIndex((entry) => entry.id === before) + 1);
    return added
      .flatMap((entry) => (entry.type === 'message' && entry.message.role === 'user' ? [entry.message] : []))
      .at(0);
  }

  /**
   * A prompt that no model answered leaves the conversation, and its owner sends it again. So does a steer that went out
   * with no request; both give back the steers behind them.
   */
  #takeBackWords(turn: Turn, prompt: UserMessage | undefined): void {
    const steers = turn.taken.filter((steer) => prompt !== undefined || !steer.sent);
    this.#steers.unshift(...steers);
    const first = prompt ?? steers[0]?.message;
    const { sessionManager } = this.#session;
    const words = sessionManager
      .getBranch()
      .find((entry) => entry.type === 'message' && entry.message === first);
    if (words === undefined) return;
    leaveOut(sessionManager, words);
    this.#session.refreshContext();
  }

  #close(turn: Turn): void {
    const { owner: taskId } = this.#parts.spec;
    const failure = turn.endedBy ?? turn.answerFailure;
    if (failure) this.#tell({ type: 'turn_failed', taskId, ...failure });
    const end = turn.heldEnd ?? { type: 'turn_end', taskId };
    if (end === turn.heldEnd || failure || turn.requests === 0) this.#tell(end);
    const { closingWords: text } = turn;
    this.#tell({ type: 'turn_closed', ...(failure || !text ? {} : { text }) });
  }

  async #end(turn: Turn): Promise<void> {
    turn.ending = true;
    await this.#session.abort();
    await turn.settled.promise;
  }

  /** Ends the turn from within its own work, which must not wait for itself. */
  #endFromWithin(turn: Turn): void {
    turn.ending = true;
    this.#session.abort().catch(() => {});
  }

  async #release(): Promise<void> {
    if (this.#turn) await this.#end(this.#turn);
    else await this.#session.abort();
    this.#session.dispose();
  }

  #tell(event: SessionEvent): void {
    this.#listeners.tell(event);
  }

  #hear(event: AgentSessionEvent): void {
    const turn = this.#turn;
    if (turn === undefined) return;
    if (event.type === 'agent_start') {
      if (turn.ending) this.#endFromWithin(turn);
      else this.#handOverSteers(turn);
    } else if (event.type === 'message_start' && event.message.role === 'user') {
      this.#steerTakenIn(turn, event.message);
    } else if (event.type === 'message_end' && event.message.role === 'assistant') {
      this.#noteAnswer(turn, event.message);
    }
    const { owner } = this.#parts.spec;
    for (const told of zwEventsFromPiEvent(event, owner, this.#session.model?.provider))
      this.#pass(turn, told);
  }

  /** Hands an event on, and keeps back what a recovery may yet turn around. */
  #pass(turn: Turn, event: SessionEvent): void {
    if (event.type === 'turn_failed') {
      turn.answerFailure ??= { error: event.error };
      return;
    }
    if (event.type === 'turn_end') {
      if (!turn.asking) return;
      turn.asking = false;
      this.#tellHeldEnd(turn);
      if (turn.answerFailure || turn.ending) turn.heldEnd = event;
      else this.#tell(event);
      return;
    }
    if (event.type === 'request_started') {
      if (!turn.asking) return;
      turn.requests += 1;
      delete turn.answerFailure;
      this.#tellHeldEnd(turn);
    } else if (event.type === 'tool_start') {
      this.#openCalls.set(event.callId, event);
    } else if (event.type === 'tool_end' && !this.#openCalls.delete(event.callId)) {
      return;
    }
    this.#tell(event);
  }

  #tellHeldEnd(turn: Turn): void {
    if (turn.heldEnd) this.#tell(turn.heldEnd);
    delete turn.heldEnd;
  }

  #noteAnswer(turn: Turn, answer: AssistantMessage): void {
    const { stopReason, content } = answer;
    turn.answered ||= stopReason === 'stop' || stopReason === 'toolUse';
    const isLast = content.every((part) => part.type !== 'toolCall');
    if (isLast && (stopReason === 'stop' || stopReason === 'length')) turn.closingWords = wordsOf(answer);
    this.#noteFailure(turn, answer);
  }

  /** Types what an answer failed with, as far as it can be told. */
  #noteFailure(turn: Turn, answer: AssistantMessage): void {
    const { spec, calls, overflows } = this.#parts;
    const cap = spec.bounds?.request?.maxOutputTokens;
    // A model whose own answers are shorter never reaches the cap.
    const isCapped = cap !== undefined && cap === this.#session.model?.maxTokens;
    if (answer.stopReason === 'length' && isCapped) {
      turn.answerFailure = { error: outputCapErrorMessage(cap), outputCapped: true };
    } else if (answer.stopReason === 'error' && answer.errorMessage) {
      const error = answer.errorMessage;
      const cutOff = calls.cutOff(error);
      if (cutOff) turn.answerFailure = { error, cutOff };
      else if (overflows(answer)) turn.answerFailure = this.#tooLong(error);
    }
  }

  #tooLong(reason: string): TurnFailure {
    const custom = isCustomApiProvider(this.#session.model?.provider ?? '');
    const error = `The conversation is too long for the model, and the app could not shorten it: ${reason}`;
    return { error: custom ? reason : error, contextOverflow: true };
  }

  #steerTakenIn(turn: Turn, message: UserMessage): void {
    const steer = this.#steers.find((waiting) => waiting.message === message);
    if (steer === undefined) return;
    this.#steers.splice(this.#steers.indexOf(steer), 1);
    turn.taken.push(steer);
  }

  /** Into the running turn, whose next request reads them. */
  #handOverSteers(turn: Turn): void {
    if (turn.stopping || turn.ending) return;
    for (const steer of this.#steers) {
      if (!steer.handedOver) this.#session.agent.steer(steer.message);
      steer.handedOver = true;
    }
  }

  /** Decides before every request whether it may be sent. */
  #guardRequests(): void {
    const { agent } = this.#session;
    const { finishTurn, prepareNextTurnWithContext, prepareRequest } = agent;
    agent.finishTurn = async (finished, signal) => {
      const decision = await finishTurn?.(finished, signal);
      return this.#mayGoOn(finished.toolResults.length > 0) ? (decision ?? undefined) : { action: 'end' };
    };
    agent.prepareNextTurnWithContext = async (finished, signal) => {
      const next = await prepareNextTurnWithContext?.(finished, signal);
      if (this.#turn) this.#handOverSteers(this.#turn);
      return next;
    };
    agent.prepareRequest = async (request, signal) => {
      const prepared = await prepareRequest?.(request, signal);
      signal?.throwIfAborted();
      const { messages } = prepared?.context ?? request.context;
      const fitting = this.#fitsWindow(messages) || (await this.#shorten(signal));
      signal?.throwIfAborted();
      const turn = this.#turn;
      if (turn) {
        turn.sent = true;
        turn.asking = true;
        delete turn.closingWords;
        for (const steer of turn.taken) steer.sent = true;
      }
      return (fitting === true ? prepared : await prepareRequest?.(request, signal)) ?? undefined;
    };
  }

  /** After an answer and its calls: hands over what came meanwhile, unless the turn ends here. */
  #mayGoOn(called: boolean): boolean {
    const turn = this.#turn;
    if (turn === undefined) return true;
    const cap = this.#parts.spec.bounds?.request?.maxModelTurns;
    const capped = cap !== undefined && turn.requests >= cap;
    if (capped && called) turn.endedBy ??= { error: modelTurnsErrorMessage(cap) };
    if (called && (capped || turn.stopping)) {
      this.#endFromWithin(turn);
      return false;
    }
    if (!capped) this.#handOverSteers(turn);
    return true;
  }

  /** A server of the person's own decides itself what fits; an unknown window takes everything. */
  #fitsWindow(messages: ConversationMessages): boolean {
    const { model } = this.#session;
    if (!model || model.contextWindow <= 0 || isCustomApiProvider(model.provider)) return true;
    return this.#parts.count(messages) <= model.contextWindow;
  }

  /** Shortens the conversation in the middle of a turn; the turn fails when that is not enough. */
  async #shorten(signal: AbortSignal | undefined): Promise<'shortened'> {
    const { owner: taskId } = this.#parts.spec;
    const provider = this.#session.model?.provider ?? '';
    this.#tell({ type: 'tool_start', ...compactionCall(taskId) });
    try {
      const counts = await shortenToFit(this.#session, this.#parts.count, signal);
      if (!this.#fitsWindow(this.#session.sessionManager.buildSessionProjection().messages)) {
        throw new Error('it is still too long');
      }
      const usage = usageFromMessage({ provider, stopReason: 'stop', usage: counts });
      this.#tell({ type: 'tool_end', ...compactionCall(taskId), isError: false, ...(usage && { usage }) });
      this.#tell({ type: 'context_compacted', turn: 'goes-on' });
      return 'shortened';
    } catch (error) {
      this.#tell({ type: 'tool_end', ...compactionCall(taskId), isError: true });
      const turn = this.#turn;
      if (turn && !turn.ending) {
        const reason = errorWords(error);
        turn.endedBy = this.#tooLong(reason);
        this.#endFromWithin(turn);
      }
      throw error;
    }
  }
}

/** The level that the model takes, which may be another than was asked for; nothing for one that does not reason. */
function levelOf({ model, thinkingLevel }: AgentSession): ThinkingLevel | undefined {
  if (!model?.reasoning) return undefined;
  if (thinkingLevel === 'minimal') return 'low';
  return thinkingLevel === 'max' ? 'xhigh' : thinkingLevel;
}
