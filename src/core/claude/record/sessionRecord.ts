import { randomUUID, type UUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { setTimeout as wait } from 'node:timers/promises';
import { z } from 'zod';
import type { SessionClock } from '../../clock/sessionClock.ts';
import type { ContractStamp, PromptPicture, RenewalCause } from '../../session/contract.ts';
import type { MirrorOutcome, SessionRecordStore } from '../../session/records/sessionRecordStore.ts';
import type { ClientConversation } from '../client/launch.ts';
import type { ClientTotals } from '../events/turnUsage.ts';
import { answeredEnd } from './answeredEnd.ts';
import {
  type ContractRecord,
  contractChanges,
  contractRecord,
  contractRecordSchema,
} from './contractChanges.ts';
import { chainTo, PrefixDigest, type PrefixFingerprint } from './prefixDigest.ts';
import type { ClaudeTranscriptLookup } from './transcripts.ts';

/** How long the client may take to write down what was said. */
const WRITE_LIMIT_MS = 1_000;
const LOOK_MS = 10;

export interface Words {
  readonly text: string;
  readonly pictures?: readonly PromptPicture[] | undefined;
}

/** Words pushed to the client in the running turn. */
export interface Pushed extends Words {
  readonly uuid: UUID;
  readonly kind: 'prompt' | 'steer';
  /** A turn took them in. */
  acked: boolean;
  /** The client gave them back unread. */
  givenBack?: boolean;
}

export function pushed(kind: Pushed['kind'], { text, pictures }: Words): Pushed {
  return { uuid: randomUUID(), kind, text, pictures, acked: false };
}

const figures = z.object({
  input: z.number(),
  output: z.number(),
  cacheRead: z.number(),
  cacheWrite: z.number(),
  cost: z.number(),
});
const servedMessage = z.object({ entryId: z.string() });
const servedRecord = z.object({
  kind: z.literal('served'),
  at: z.number(),
  prompt: servedMessage
    .extend({ prefix: z.object({ messageCount: z.number(), sha256: z.string() }) })
    .nullable(),
  steers: z.array(servedMessage),
  /** The client's running totals at the turn's end, from which a resumed client may count on. */
  totals: z.record(z.string(), figures).optional(),
});

/** Nothing of the conversation was answered, and it goes on as the one named. */
const leftRecord = z.object({ kind: z.literal('left'), for: z.string() });

export interface ServedMessage {
  /** The entry that the message became in the conversation's record. */
  readonly entryId: string;
}

/** What the last turn served the model. */
export interface ServedState {
  /** Nothing for a turn that the client began by itself. */
  readonly prompt: (ServedMessage & { readonly prefix: PrefixFingerprint }) | null;
  readonly steers: readonly ServedMessage[];
}

/** A turn as its record keeps it. */
export interface ServedTurn {
  readonly messages: readonly Pushed[];
  /** The entry of what the model said last. */
  readonly lastSaid?: string | undefined;
  readonly totals: ClientTotals;
  /** Of a seat. */
  readonly contract?: ContractStamp | undefined;
}

export interface TakenUp {
  /** Nothing when no prompt of it was ever answered. */
  readonly conversation?: ClientConversation;
  /** Whether the client wrote that entry down. */
  readonly holds: (entryId: string) => boolean;
}

export interface ClaudeSessionRecordParts {
  readonly sessionId: string;
  readonly cwd: string;
  readonly store: SessionRecordStore;
  readonly transcripts: ClaudeTranscriptLookup;
  readonly clock: Pick<SessionClock, 'now'>;
  readonly log: (line: string) => void;
}

/** The app's side of one Claude conversation: its copy, and the stamps of what served it. */
export class ClaudeSessionRecord {
  readonly #parts: ClaudeSessionRecordParts;
  readonly #prefixes = new PrefixDigest();
  #served: ServedState | undefined;
  #totals: ClientTotals | undefined;
  /** The conversation that goes on in this one's place. */
  leftFor: string | undefined;
  /** The last contract stamped. */
  #contract: ContractRecord | undefined;
  /** The client has taken a prompt of this conversation, whether or not it has written it down yet. */
  isBegun: boolean;

  constructor(parts: ClaudeSessionRecordParts) {
    this.#parts = parts;
    this.isBegun = this.isHeldByClient;
  }

  get sessionId(): string {
    return this.#parts.sessionId;
  }

  get path(): string {
    return this.#parts.store.transcriptPath(this.#parts.sessionId);
  }

  get servedState(): ServedState | undefined {
    return this.#served;
  }

  /** The totals that a client which resumes the conversation may count on from. */
  get totals(): ClientTotals | undefined {
    return this.#totals;
  }

  /** Whether the client still holds the conversation. */
  get isHeldByClient(): boolean {
    return this.#source() !== undefined;
  }

  /** Takes up what earlier sessions stamped. */
  async load(): Promise<void> {
    const { store, sessionId } = this.#parts;
    const stamps = await store.sidecar(sessionId);
    const last = stamps.flatMap((stamp) => servedRecord.safeParse(stamp).data ?? []).at(-1);
    this.#served = last && { prompt: last.prompt, steers: last.steers };
    this.#totals = last?.totals;
    this.leftFor = stamps.flatMap((stamp) => leftRecord.safeParse(stamp).data ?? []).at(-1)?.for;
    this.#contract = stamps.flatMap((stamp) => contractRecordSchema.safeParse(stamp).data ?? []).at(-1);
  }

  /**
   * How a client takes the conversation up: without the prompts at its end that nobody answered, since their owner sends
   * them again. `givenUp` names those that were interrupted because they failed.
   */
  async takenUp(givenUp: ReadonlySet<string>): Promise<TakenUp> {
    const { sessionId } = this.#parts;
    const source = this.#source();
    if (source === undefined) return { conversation: { startAs: sessionId }, holds: () => false };
    const transcript = await readFile(source, 'utf8');
    const holds = (entryId: string) => transcript.includes(entryId);
    const end = answeredEnd(transcript, givenUp);
    if (end === null) return { holds };
    return { conversation: { resume: sessionId, ...(end === undefined ? {} : { upTo: end }) }, holds };
  }

  /** The client takes no id twice, so a conversation that begins again does so under another. */
  async leaveFor(sessionId: string): Promise<void> {
    const { store, clock, log } = this.#parts;
    try {
      await store.stamp(this.sessionId, { kind: 'left', at: clock.now(), for: sessionId });
    } catch (error) {
      log(`session ${this.sessionId} could not name the one that goes on for it: ${String(error)}`);
    }
    this.release();
  }

  /** What changed since the conversation was last served; nothing for one that was never stamped. */
  changesUnder(stamp: ContractStamp): readonly RenewalCause[] {
    return this.#contract === undefined ? [] : contractChanges(this.#contract, stamp);
  }

  /** Takes in what the client wrote since, and stamps what the turn served. Nothing here fails a turn. */
  async keep(turn?: ServedTurn): Promise<void> {
    const { sessionId, log } = this.#parts;
    try {
      const copied = await this.#copyUpTo(turn?.lastSaid);
      if (copied.kind === 'diverged') {
        log(`the client's file of session ${sessionId} was rewritten; its copy stays as it is`);
      }
      if (turn?.contract && this.isBegun) await this.#stampContract(turn.contract);
      if (turn) await this.#stampServed(turn);
    } catch (error) {
      log(`the record of session ${sessionId} could not be kept: ${String(error)}`);
    }
  }

  /** A client can tell that it is idle before it has written down what was said last. */
  async #copyUpTo(lastSaid: string | undefined): Promise<MirrorOutcome> {
    const { store, sessionId } = this.#parts;
    const giveUpAt = performance.now() + WRITE_LIMIT_MS;
    for (;;) {
      const copied = await store.mirror(sessionId, this.#source() ?? null);
      const isWhole = lastSaid === undefined || (await store.index(sessionId)).byUuid.has(lastSaid);
      if (isWhole || copied.kind === 'diverged' || performance.now() >= giveUpAt) return copied;
      await wait(LOOK_MS);
    }
  }

  /** Lets go of what it holds in memory; the files stay. */
  release(): void {
    this.#parts.store.release(this.#parts.sessionId);
  }

  /** One line for each change, never one for each turn. */
  async #stampContract(stamp: ContractStamp): Promise<void> {
    const { store, sessionId, clock } = this.#parts;
    if (this.#contract !== undefined && this.changesUnder(stamp).length === 0) return;
    this.#contract = contractRecord(stamp, clock.now());
    await store.stamp(sessionId, this.#contract);
  }

  async #stampServed({ messages, totals }: ServedTurn): Promise<void> {
    const { store, sessionId, clock } = this.#parts;
    const { byUuid } = await store.index(sessionId);
    const taken = messages.filter((message) => message.acked && byUuid.has(message.uuid));
    const prompt = byUuid.get(taken.find((message) => message.kind === 'prompt')?.uuid ?? '');
    const parentId = typeof prompt?.parentUuid === 'string' ? prompt.parentUuid : null;
    this.#served = {
      prompt:
        typeof prompt?.uuid === 'string'
          ? { entryId: prompt.uuid, prefix: this.#prefixes.fingerprint(chainTo(byUuid, parentId)) }
          : null,
      steers: taken.filter(({ kind }) => kind === 'steer').map(({ uuid }) => ({ entryId: uuid })),
    };
    this.#totals = totals;
    await store.stamp(sessionId, { kind: 'served', at: clock.now(), ...this.#served, totals });
  }

  #source(): string | undefined {
    return this.#parts.transcripts.find(this.#parts.sessionId, this.#parts.cwd);
  }
}
