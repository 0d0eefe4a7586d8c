import { setImmediate as nextTurn } from 'node:timers/promises';
import { claudeSaysNothing } from '../../../shared/i18n/messages.ts';
import type { ClientEffort, ClientInput, RunningClient } from '../client/launch.ts';
import type { ClaudeCallUsage } from '../costs/callUsage.ts';
import { createNormalizerState, type NormalizerState } from '../events/normaliser.ts';
import type { MessageQueue } from '../messageQueue.ts';
import type { ClaudeSessionRecord } from '../record/sessionRecord.ts';

/** How long a client may take to say anything at all. */
export const FIRST_WORD_MS = 2 * 60_000;

/** How long a client may take for its last writes after its input ended. */
const LAST_WRITES_MS = 5_000;

export interface AttachmentParts {
  readonly client: RunningClient;
  readonly input: MessageQueue<ClientInput>;
  /** The conversation that the client was started on. */
  readonly record: ClaudeSessionRecord;
  /** What it was started to serve. */
  readonly instructions: string;
  readonly effort: ClientEffort;
  readonly charges: ClaudeCallUsage;
  readonly now: number;
  readonly reading: Parameters<typeof createNormalizerState>[0];
}

/** One client process and what belongs to it. */
export class Attachment {
  readonly client: RunningClient;
  readonly record: ClaudeSessionRecord;
  readonly instructions: string;
  readonly state: NormalizerState;
  readonly charges: ClaudeCallUsage;
  /** The level that it runs at. */
  effort: ClientEffort;
  /** Why it left a turn unfinished, once it has ended. */
  failure = new Error('Claude stopped before the turn finished.');
  /** Its conversation holds a prompt that nobody answered, which the next client leaves out. */
  holdsUnanswered = false;
  /** How many background tasks the client last told of. */
  backgroundTasks = 0;
  readonly #input: MessageQueue<ClientInput>;
  #endedAt: number | undefined;
  /** Set from its start until its first word. */
  #silentSince: number | undefined;
  #isGivenUp = false;

  constructor({ client, input, record, instructions, effort, charges, reading, now }: AttachmentParts) {
    this.client = client;
    this.#input = input;
    this.record = record;
    this.instructions = instructions;
    this.effort = effort;
    this.charges = charges;
    this.#silentSince = now;
    this.state = createNormalizerState(reading);
  }

  get isEnding(): boolean {
    return this.#endedAt !== undefined;
  }

  /** Resolves once the client was handed the words. */
  push(words: ClientInput): Promise<void> {
    return this.#input.push(words);
  }

  /** Ends the client's input: it exits by itself after its last writes. */
  end(now: number): void {
    this.#endedAt ??= now;
    this.#input.close();
  }

  /** Whether the process is gone by the end of this moment. */
  async hasExited(): Promise<boolean> {
    await nextTurn();
    return this.client.hasExited();
  }

  /** The client said something, and so it works. */
  heard(): void {
    this.#silentSince = undefined;
  }

  /** Its stream broke; one that was given up for its silence has a better reason. */
  fail(error: Error): void {
    if (!this.#isGivenUp) this.failure = error;
  }

  /** Stops a client that should have exited or answered by now. */
  tick(now: number): void {
    if (this.#silentSince !== undefined && now - this.#silentSince >= FIRST_WORD_MS) {
      this.fail(new Error(claudeSaysNothing()));
      this.#isGivenUp = true;
      this.client.stop();
    }
    if (this.#endedAt !== undefined && now - this.#endedAt >= LAST_WRITES_MS) this.client.stop();
  }
}
