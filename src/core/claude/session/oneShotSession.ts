/*
 * Puts a single question to a Claude client started for it, under a store lease that the session
 * holds from the beginning. A prompt checks the settings, starts the client through the launcher,
 * pushes the text and resolves at the result message, while listeners hear the events on the way.
 * One abort signal gives the question up at whichever step it has reached. The lease goes back
 * directly if nothing was asked or no client came to run, otherwise when the client exits.
 */
import { randomUUID } from 'node:crypto';
import { claudeSaysNothing } from '../../../shared/i18n/messages.ts';
import { orAborted } from '../../common/orAborted.ts';
import type { ModelSession, QuestionSpec, SessionEvent } from '../../session/contract.ts';
import { SessionListeners } from '../../session/sessionListeners.ts';
import type { ClaudeAccessSettings } from '../access/accessSettings.ts';
import type { ClientInput, RunningClient } from '../client/launch.ts';
import { CLAUDE_CONTROL_PROFILE } from '../controlProfile.ts';
import {
  type ClaudeRateLimit,
  createNormalizerState,
  type MessageOutcome,
  zwEventsFromClaudeMessage,
} from '../events/normaliser.ts';
import { MessageQueue } from '../messageQueue.ts';
import { claudeModelName, claudeModelRef } from '../models.ts';
import { FIRST_WORD_MS } from './attachment.ts';
import type { ClientLauncher, SessionLaunch } from './launcher.ts';

export interface OneShotSessionParts {
  readonly spec: QuestionSpec;
  readonly launcher: ClientLauncher;
  readonly executable: string;
  /** Gives the store back, which the session holds from its opening on. */
  readonly release: () => void;
  /** The person's own way to the models, as their settings had it when the session opened. */
  readonly access: ClaudeAccessSettings;
  readonly onRateLimit: (reading: ClaudeRateLimit) => void;
}

/** How long an answered client may take to exit by itself. */
const EXIT_GRACE_MS = 5_000;

/** One question to a cold client, in one request without tools, of which nothing is kept. */
export class ClaudeOneShotSession implements ModelSession {
  readonly controlProfile = CLAUDE_CONTROL_PROFILE;
  readonly sessionId = randomUUID();
  readonly #parts: OneShotSessionParts;
  readonly #listeners = new SessionListeners();
  readonly #givenUp = new AbortController();
  /**
   * Stays set after the question is over: that is how a second prompt is refused, and how #giveUp
   * knows that it no longer has to release the store.
   */
  #asked: Promise<void> | undefined;
  #isOpen = false;
  #client: RunningClient | undefined;

  constructor(parts: OneShotSessionParts) {
    this.#parts = parts;
  }

  async prompt(text: string): Promise<void> {
    if (this.#givenUp.signal.aborted) throw new Error('This conversation has ended.');
    if (this.#isOpen) throw new Error('The agent is still working on the last prompt.');
    if (this.#asked) throw new Error('This conversation has ended: it was for one question.');
    this.#isOpen = true;
    this.#asked = this.#ask(text).finally(() => {
      this.#isOpen = false;
    });
    await this.#asked;
  }

  /** A question takes no words besides its own. */
  async steer(): Promise<void> {
    throw new Error('A question cannot be steered.');
  }

  takeUndeliveredSteers = () => [];

  /** Gives the question up at once, and stops its client without waiting for it. */
  async abort(reason?: string): Promise<void> {
    if (!this.#isOpen) return;
    const { owner: taskId } = this.#parts.spec;
    if (reason !== undefined && !this.#givenUp.signal.aborted) {
      // Told before the signal aborts, and only with a reason. Without one, listeners get no
      // closing event, since #read drops session events after the abort.
      this.#tell(
        { type: 'turn_failed', taskId, error: reason },
        { type: 'turn_end', taskId },
        { type: 'turn_closed' },
      );
    }
    this.#giveUp();
    await this.#asked?.catch(() => {});
  }

  isStreaming = () => this.#isOpen;

  subscribe(listener: (event: SessionEvent) => void): () => void {
    return this.#listeners.subscribe(listener);
  }

  dispose(): void {
    this.#giveUp();
  }

  async closed(): Promise<void> {
    await this.#asked?.catch(() => {});
    await this.#client?.exited;
  }

  resume = () => undefined;
  recordPath = () => undefined;
  modelRef = () => this.#parts.spec.model && claudeModelRef(this.#parts.spec.model.id);
  modelLabel = () => this.#parts.spec.model && claudeModelName(this.#parts.spec.model.id);

  /** A question that was asked gives the store back by itself, once no client runs for it. */
  #giveUp(): void {
    // While the client is still being started, #client is undefined and stop reaches nothing here;
    // #ask then stops it once start returns. After an answer neither branch applies, as #read
    // already sees to the client's exit.
    this.#givenUp.abort();
    if (this.#asked === undefined) this.#parts.release();
    else if (this.#isOpen) this.#client?.stop();
  }

  async #ask(text: string): Promise<void> {
    const { launcher, executable, release } = this.#parts;
    const { signal } = this.#givenUp;
    const input = new MessageQueue<ClientInput>();
    try {
      await orAborted(launcher.admitWork(), signal);
      this.#client = await launcher.start(executable, this.#launch(input), release, signal);
    } catch (error) {
      // If admitWork rejects or is cut short, there is no client whose exit could release the
      // store. If start rejects, it has called release itself, so release must bear a second call.
      release();
      if (signal.aborted) return;
      throw error;
    }
    if (signal.aborted) this.#client.stop();
    void input.push({ uuid: randomUUID(), text });
    const answered = this.#read(this.#client, input);
    await orAborted(answered, signal).catch((error: unknown) => {
      if (!signal.aborted) throw error;
    });
  }

  #launch(input: MessageQueue<ClientInput>): SessionLaunch {
    const { spec, access } = this.#parts;
    const cap = spec.bounds?.request?.maxOutputTokens;
    return {
      owner: spec.owner,
      cwd: spec.cwd,
      model: spec.model?.id,
      conversation: 'unrecorded',
      instructions: spec.instructions.base,
      coding: false,
      effort: 'low',
      thinking: false,
      tools: [],
      plugins: [],
      settings: { autoMemoryEnabled: false },
      access,
      // The launcher applies this after the access variables, so the cap wins over a value set
      // there. A cap of 8192 becomes '8192'; without one the environment passes unchanged.
      over: (env) => ({
        ...env,
        ...(cap === undefined ? {} : { CLAUDE_CODE_MAX_OUTPUT_TOKENS: String(cap) }),
      }),
      input,
    };
  }

  /** Resolves at the answer; the client then exits by itself, and is heard until it has. */
  #read(client: RunningClient, input: MessageQueue<ClientInput>): Promise<void> {
    const answered = Promise.withResolvers<void>();
    const state = createNormalizerState();
    // The first message of whatever type, or the exit, disarms this timer. Rejecting before the
    // stop makes silence the error that prompt reports, because a promise settles only once.
    const silence = setTimeout(() => {
      answered.reject(new Error(claudeSaysNothing()));
      client.stop();
    }, FIRST_WORD_MS);
    void client.exited.then(() => clearTimeout(silence));
    const listen = async () => {
      for await (const message of client.messages) {
        clearTimeout(silence);
        const outcome = zwEventsFromClaudeMessage(message, this.#parts.spec.owner, state);
        if (outcome.rateLimit) this.#parts.onRateLimit(outcome.rateLimit);
        // The stream is read on after a give-up, so rate limits still get through while session
        // events do not.
        if (this.#givenUp.signal.aborted) continue;
        if (message.type !== 'result') this.#tell(...outcome.events);
        else {
          // Listeners hear turn_closed before prompt resolves.
          this.#tellAnswer(outcome);
          input.close();
          answered.resolve();
        }
      }
    };
    const stopped = new Error('Claude stopped before the turn finished.');
    // Matters only when the stream ends or fails without a result; after an answer the promise is
    // settled and this changes nothing.
    listen().then(() => answered.reject(stopped), answered.reject);
    const stopLate = () => this.#stopLate(client);
    // Both outcomes start the grace period, so a client that never answered is stopped as well.
    void answered.promise.then(stopLate, stopLate);
    return answered.promise;
  }

  #tellAnswer({ events, failure, finalText }: MessageOutcome): void {
    const { owner: taskId } = this.#parts.spec;
    // An answer of ' right\n' is told as 'right'; a failure or a blank answer leaves turn_closed
    // without text.
    const text = failure ? undefined : finalText?.trim();
    if (failure) this.#tell({ type: 'turn_failed', taskId, ...failure });
    this.#tell(...events, { type: 'turn_closed', ...(text ? { text } : {}) });
  }

  #stopLate(client: RunningClient): void {
    const late = setTimeout(client.stop, EXIT_GRACE_MS);
    void client.exited.then(() => clearTimeout(late));
  }

  #tell(...events: readonly SessionEvent[]): void {
    for (const event of events) this.#listeners.tell(event);
  }
}
