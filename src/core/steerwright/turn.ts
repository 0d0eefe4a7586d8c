import { randomUUID } from 'node:crypto';
import { errorWords } from '../../shared/common/errorWords.ts';
import type { AskRecord } from '../../shared/records/ask.ts';
import { type CutOffClass, isProgressTool, type ZwEventOf } from '../../shared/records/event.ts';
import type { ServedWakeOrigin } from '../../shared/servedInput.ts';
import type { SessionEvent } from '../session/contract.ts';
import type { InboxRow } from '../storage/inbox/inboxRow.ts';
import { renderWake } from '../wakes/renderWake.ts';
import { factsOf } from '../wakes/wakeWords.ts';
import { takenBackRefusal } from './answers/askEnding.ts';
import { askIdOf } from './lane.ts';
import { EMOTE_TOOL_NAME } from './tools/emoteToolName.ts';

/** Why a turn runs: for the captain, or for the first of the wakes that it serves. */
export type TurnOrigin = 'captain-turn' | ServedWakeOrigin;
export type TurnTrigger = 'captain' | ServedWakeOrigin;

export const STEERWRIGHT_CAPTAIN_THINKING_LEVEL = 'medium';
export const STEERWRIGHT_OPERATIONAL_THINKING_LEVEL = 'low';

export type TurnFailure = Pick<ZwEventOf<'turn_failed'>, 'error' | 'cutOff' | 'contextOverflow'> & {
  /** The session itself failed, in a sentence of its own, and not the provider behind it. */
  readonly thrown?: true;
};

/** What a typed cut-off is called where problems are told by their words. */
const CUT_OFF_WORDS: Readonly<Record<CutOffClass, string>> = {
  no_headroom: 'allowance is used up',
  signed_out: 'not signed in',
  refused: 'forbidden',
};

/** The failure as the words for people know it: what a provider typed counts more than what it says. */
export function problemOf({ error, cutOff }: TurnFailure): string {
  return cutOff ? CUT_OFF_WORDS[cutOff.class] : error;
}

export function thrownFailure(error: unknown): TurnFailure {
  return { error: errorWords(error), thrown: true };
}

/** The captain's words that the running turn was handed. */
interface Steer {
  readonly askId: string;
  readonly words: string;
  /** As it was handed over: a session gives unread ones back by their words. */
  readonly text: string;
  /** The first answer that can speak of it: the one under way was asked without it. */
  readonly from: number;
}

/** A card that the turn showed. */
interface ShownCard {
  readonly id: string;
  readonly title: string;
  readonly during: number;
}

/** A message that the turn read, with the first of its answers that could speak of it. */
interface ReadMessage {
  readonly askId: string;
  readonly from: number;
  /** The words of a message that none of the turn's rows holds. */
  readonly words?: string;
}

/** The turn that is running: what it serves, what it has read, and what came of it so far. */
export class SteerwrightTurn {
  readonly rows: readonly InboxRow[];
  readonly startedAt: number;
  /** What the turn's tools called, in order. */
  readonly tools: string[] = [];
  /** Something reached a crewmate or a task. */
  delivered = false;
  /** The decision that the turn's actions go back to. */
  readonly decision = randomUUID();
  /** What the record could not take when it was done; it is written with the turn's end. */
  readonly unkept: (() => void)[] = [];
  failure: TurnFailure | undefined;
  folding = false;
  /** The message whose answer the turn owes: it may show that, and do nothing else. */
  retryOf: string | undefined;
  /** The messages whose question to a crewmate was answered by what the turn serves. */
  readonly answered: string[] = [];
  /** The messages that the captain took back while the turn worked for them. */
  readonly takenBack = new Set<string>();
  readonly #read: ReadMessage[] = [];
  readonly #steers: Steer[] = [];
  readonly #cards: ShownCard[] = [];
  /** What the app did for the turn, a line each. */
  readonly #done: { readonly line: string; readonly during: number }[] = [];
  /** The words of each answer; none for one that went on with a tool, unless that only showed an emote. */
  readonly #answers: string[] = [];
  #words = '';
  #called = false;
  #closing = '';
  /** The answer that the closing words stand in. */
  #closingDuring = 0;

  constructor(rows: readonly InboxRow[], startedAt: number) {
    this.rows = rows;
    this.startedAt = startedAt;
  }

  get rowIds(): readonly number[] {
    return this.rows.map(({ id }) => id);
  }

  /** The rows without a message's record behind them: the turn holds them until it ends. */
  get wakeIds(): readonly number[] {
    return this.rows.flatMap((row) => (askIdOf(row) === undefined ? row.id : []));
  }

  get origin(): TurnOrigin {
    const origins = this.rows.map(({ origin }) => origin);
    const [first = 'agent'] = origins;
    return first === 'captain' || origins.includes('captain') ? 'captain-turn' : first;
  }

  get trigger(): TurnTrigger {
    return this.origin === 'captain-turn' ? 'captain' : this.origin;
  }

  /** What the app did for it last, in one line. */
  get didLast(): string {
    return this.#done.at(-1)?.line ?? '';
  }

  /** The messages that it has read, in that order. */
  get askIds(): readonly string[] {
    return this.#read.map(({ askId }) => askId);
  }

  /** Why a call that names no message may do nothing: the captain took one back that the turn had read. */
  stoppedFor(): string | undefined {
    const [takenBack] = this.takenBack;
    if (takenBack === undefined) return undefined;
    const others = this.readByNow.filter((askId) => !this.takenBack.has(askId));
    const next =
      others.length === 0 ? '' : ` What you do for another message names it: ask_id "${others.at(-1)}".`;
    return takenBackRefusal(takenBack) + next;
  }

  /** What it has read so far: a message that came meanwhile is read by the next answer. */
  get readByNow(): readonly string[] {
    const steered = this.#steers.flatMap(({ askId, from }) => (from <= this.#answers.length ? askId : []));
    return [...this.owed, ...steered];
  }

  /** The messages that its end is judged by: those that it read, and those whose answer fell to it. */
  get owed(): readonly string[] {
    const retried = this.retryOf === undefined ? [] : [this.retryOf];
    return [...new Set([...this.askIds, ...retried, ...this.answered])];
  }

  /** The title of the last card that it showed. */
  get shownCard(): string | undefined {
    return this.#cards.at(-1)?.title;
  }

  /** The ids of all that it showed. */
  get cardIds(): readonly string[] {
    return [...new Set(this.#cards.map(({ id }) => id))];
  }

  /** What the captain said and chose of what the turn read, but for what they took back. */
  get asked(): readonly string[] {
    const standing = this.rows.filter((row) => !this.takenBack.has(askIdOf(row) ?? ''));
    const steered = this.#read.filter(({ askId }) => !this.takenBack.has(askId));
    return [...captainWordsOf(standing), ...steered.flatMap(({ words }) => words ?? [])];
  }

  /** The same by now, with what the captain said meanwhile and an answer has read. */
  get heardByNow(): readonly string[] {
    const read = this.#steers.filter(
      ({ askId, from }) => from <= this.#answers.length && !this.takenBack.has(askId),
    );
    return [...this.asked, ...read.map(({ words }) => words)];
  }

  /** The messages that the captain typed, that it has read by now and that still stand. */
  get typedByNow(): readonly string[] {
    const { messages, takenBack } = this;
    return this.readByNow.filter((askId) => messages.includes(askId) && !takenBack.has(askId));
  }

  /** Those that it read or was handed. */
  get messages(): readonly string[] {
    return [...this.askIds, ...this.#steers.map(({ askId }) => askId)];
  }

  /** Whether the answer under way has words already. */
  get isSpeaking(): boolean {
    return this.#words.trim() !== '';
  }

  /** The words that the turn closed with; empty for one that failed or said nothing. */
  get closing(): string {
    return this.#closing;
  }

  /** The turn serves this message. */
  reads(askId: string): void {
    this.#read.push({ askId, from: 0 });
  }

  /** The session took the words of a message that came while it worked. */
  steered({ id: askId, text: words }: Pick<AskRecord, 'id' | 'text'>, text: string): void {
    this.#steers.push({ askId, words, text, from: this.#answers.length + 1 });
  }

  /** Forgets what came of the turn so far, and answers the words that were handed to it until now. */
  startAnew(): readonly string[] {
    this.failure = undefined;
    this.#answers.length = 0;
    this.#words = '';
    this.#called = false;
    this.#closing = '';
    return this.#steers.map(({ text }) => text);
  }

  /** Tells apart what was handed over and read from what was not, and answers the messages of the latter. */
  settleSteers(unread: readonly string[]): readonly string[] {
    const left = [...unread];
    const returned: string[] = [];
    for (const { askId, words, text, from } of this.#steers.splice(0)) {
      const place = left.indexOf(text);
      if (place < 0) this.#read.push({ askId, words, from });
      else {
        left.splice(place, 1);
        returned.push(askId);
      }
    }
    return returned;
  }

  did(line: string): void {
    this.#done.push({ line, during: this.#answers.length });
  }

  showsCard({ id, title }: Pick<ShownCard, 'id' | 'title'>): void {
    this.#cards.push({ id, title, during: this.#answers.length });
  }

  hear(event: SessionEvent): void {
    switch (event.type) {
      case 'assistant_delta':
        this.#words += event.text;
        break;
      case 'tool_start':
        if (isProgressTool(event.toolName)) break;
        if (event.toolName !== EMOTE_TOOL_NAME) this.#called = true;
        this.tools.push(event.toolName);
        break;
      case 'turn_failed':
        this.failure = event;
        break;
      case 'turn_end':
        this.#hearAnswer(this.#called ? '' : this.#words.trim());
        this.#words = '';
        this.#called = false;
        break;
      case 'turn_closed':
        if (event.text) this.#closesWith(event.text, this.#answers.length - 1);
        else if (this.failure) this.#closing = '';
        // Else it closed with what it said last, which an emote may have followed.
        break;
    }
  }

  #hearAnswer(words: string): void {
    if (words !== '' || this.#called) this.#closesWith(words, this.#answers.length);
    this.#answers.push(words);
  }

  #closesWith(words: string, during: number): void {
    this.#closing = words;
    this.#closingDuring = during;
  }

  /**
   * What answers each message, in the order read: the last card shown after it, else the words that the turn closed
   * with, and for a message that further ones followed, what was said before those were read. Where nothing was said, it
   * is what the app did.
   */
  replies(): readonly { readonly askId: string; readonly words: string | undefined }[] {
    return this.#read.map(({ askId, from }, place) => {
      const next = this.#read.slice(place + 1);
      const until = next[0]?.from ?? Number.POSITIVE_INFINITY;
      if (until === from) return { askId, words: undefined };
      const isAfter = ({ during }: { readonly during: number }) => during >= from && during < until;
      const card = this.#cards.findLast(isAfter);
      const said =
        next.length === 0
          ? this.#closingDuring >= from && this.#closing
          : this.#answers.slice(from, until).findLast((words) => words !== '');
      return { askId, words: card?.title ?? (said || this.#done.findLast(isAfter)?.line) };
    });
  }
}

/** What the captain said and chose in these rows, the oldest first. */
export function captainWordsOf(rows: readonly InboxRow[]): readonly string[] {
  return rows.flatMap((row) => {
    if (row.origin !== 'captain') return [];
    const choice = factsOf(row, 'card-choice');
    return factsOf(row, 'captain-turn')?.words ?? choice?.choice.label ?? renderWake(row);
  });
}
