/*
 * Puts a single question to a model through the session interface, without tools or a record. A
 * prompt starts one streamed request, whose text is passed on to the listeners as it grows,
 * followed by the events that end the turn. The request in flight is shared state: it blocks a
 * second prompt, and abort, dispose and closed work through it. Each prompt sends only its own
 * words, so nothing carries over from an earlier one.
 */
import type { Api, AssistantMessage, Model, UserMessage } from '@earendil-works/pi-ai';
import type { ModelSession, PromptPicture, QuestionSpec, SessionEvent } from '../session/contract.ts';
import { SessionListeners } from '../session/sessionListeners.ts';
import { PI_CONTROL_PROFILE } from './controlProfile.ts';
import type { ModelCalls } from './modelCalls.ts';
import { refuseUnreadablePictures } from './modelRuntime.ts';
import { imagesOf } from './promptImages.ts';
import { usageFromMessage } from './usage.ts';
import { wordsOf } from './wordsOf.ts';

export interface QuestionSessionParts {
  readonly spec: QuestionSpec;
  readonly sessionId: string;
  readonly model: Model<Api>;
  readonly calls: ModelCalls;
  /** The effort of the request; nothing for none. */
  readonly reasoning: NonNullable<Parameters<ModelCalls['runtime']['streamSimple']>[2]>['reasoning'];
}

/** One question in one request: the instruction as it is, no tools, and nothing recorded. */
export class PiQuestionSession implements ModelSession {
  readonly controlProfile = PI_CONTROL_PROFILE;
  readonly sessionId: string;
  readonly #parts: QuestionSessionParts;
  readonly #listeners = new SessionListeners();
  /**
   * Set while a request runs, undefined otherwise. Whoever must wait for the end awaits settled.
   */
  #asking: { readonly request: AbortController; readonly settled: Promise<unknown> } | undefined;
  /**
   * Never goes back to false: after dispose() every prompt is refused.
   */
  #givenUp = false;

  constructor(parts: QuestionSessionParts) {
    this.#parts = parts;
    this.sessionId = parts.sessionId;
  }

  async prompt(text: string, pictures?: readonly PromptPicture[]): Promise<void> {
    if (this.#givenUp) throw new Error('This conversation has ended.');
    if (this.#asking) throw new Error('The agent is still working on the last prompt.');
    // Checked before the request begins, so a refusal rejects the prompt without any event being
    // told.
    refuseUnreadablePictures(this.#parts.model, pictures);
    const request = new AbortController();
    const content = [{ type: 'text' as const, text }, ...imagesOf(pictures)];
    const settled = this.#ask(content, request.signal);
    this.#asking = { request, settled };
    try {
      await settled;
    } finally {
      // Cleared after a failure too, or the session would count as busy from then on.
      this.#asking = undefined;
    }
  }

  /** A question takes no words besides its own. */
  async steer(): Promise<void> {
    throw new Error('A question cannot be steered.');
  }

  /**
   * Always empty, since steer() accepts nothing.
   */
  takeUndeliveredSteers = () => [];

  /**
   * A reason given as words reaches #ask through the signal and is told as the turn's failure.
   * Without one the signal holds an error object instead, and the turn closes quietly with no
   * text. Either way this waits until the request has settled.
   */
  async abort(reason?: string): Promise<void> {
    this.#asking?.request.abort(reason);
    await this.#asking?.settled;
  }

  isStreaming = () => this.#asking !== undefined;

  subscribe(listener: (event: SessionEvent) => void): () => void {
    return this.#listeners.subscribe(listener);
  }

  /**
   * Doesn't wait for the request to end; closed() does.
   */
  dispose(): void {
    this.#givenUp = true;
    this.#asking?.request.abort();
  }

  async closed(): Promise<void> {
    await this.#asking?.settled;
  }

  /**
   * Nothing is recorded, so there is neither a token to resume from nor a path.
   */
  resume = () => undefined;
  recordPath = () => undefined;
  modelRef = () => ({ provider: this.#parts.model.provider, id: this.#parts.model.id });
  modelLabel = () => this.#parts.model.name;

  /**
   * Tells the events in a fixed order: request_started, the deltas, turn_failed if there is an
   * error, turn_end, then turn_closed.
   */
  async #ask(content: UserMessage['content'], signal: AbortSignal): Promise<void> {
    const { spec, model, calls, reasoning } = this.#parts;
    const { owner: taskId } = spec;
    this.#tell({ type: 'request_started' });
    const stream = calls.runtime.streamSimple(
      model,
      {
        systemPrompt: spec.instructions.base,
        messages: [{ role: 'user', content, timestamp: Date.now() }],
      },
      { signal, ...(reasoning === undefined ? {} : { reasoning }) },
    );
    for await (const event of stream) {
      // Only text is passed on; thinking is left untold.
      if (event.type === 'text_delta') this.#tell({ type: 'assistant_delta', taskId, text: event.delta });
    }
    const answer = await stream.result();
    // Words given to abort() come before whatever the model's answer says of its own end.
    const error = typeof signal.reason === 'string' ? signal.reason : failureOf(answer);
    if (error !== undefined) {
      const cutOff = calls.cutOff(error);
      this.#tell({ type: 'turn_failed', taskId, error, ...(cutOff && { cutOff }) });
    }
    const usage = usageFromMessage(answer);
    this.#tell({ type: 'turn_end', taskId, ...(usage && { usage }) });
    // After a failure or an abort the closing event carries no text, even if some had been
    // streamed.
    const words = error === undefined && !signal.aborted ? wordsOf(answer) : '';
    this.#tell({ type: 'turn_closed', ...(words === '' ? {} : { text: words }) });
  }

  #tell(event: SessionEvent): void {
    this.#listeners.tell(event);
  }
}

/**
 * An aborted answer is no failure here. The || also replaces an empty message, so a failure is
 * never told without words.
 */
function failureOf({ stopReason, errorMessage }: AssistantMessage): string | undefined {
  return stopReason === 'error' ? errorMessage || 'The model gave no answer.' : undefined;
}
