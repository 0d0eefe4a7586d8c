import type { Card } from '../../shared/cards/card.ts';
import type { CardMessage } from '../../shared/cards/thread.ts';
import type { NewCardMessage } from '../storage/cards/threadRow.ts';
import { SIGNED_OFF_ACTION_ID } from './cardEvidence.ts';
import type { CardExits } from './cardExits.ts';
import type { CardServiceHost } from './cardHost.ts';
import { type CardMutation, type DoneMutation, refused } from './cardMutation.ts';
import type { CardStack } from './cardStack.ts';
import {
  authorKey,
  authorOf,
  type CardWriter,
  contributorOf,
  respondentOf,
  STEERWRIGHT_WRITER,
} from './cardWriter.ts';
import {
  CLOSED_CARD_ANSWERS_NOTHING,
  cardMutationText,
  NO_WORDS,
  noCaptainMessage,
  notOpen,
  notYoursToSignOff,
  REPLY_NEEDS_CARD,
  signedOff,
  unknownCard,
} from './writerWords.ts';

/** An agent's line under a card. */
export interface WrittenLine {
  readonly cardId: string;
  readonly text: string;
  /** The captain's message that it answers. */
  readonly answersMessage?: number | undefined;
}

export interface ThreadActivity {
  readonly card: Card;
  /** How many lines came since then. */
  readonly count: number;
  readonly messages: readonly CardMessage[];
  readonly last: CardMessage;
  /** Who has to write next, if anybody. */
  readonly owed?: 'author';
}

type LineDetails = Omit<NewCardMessage, 'cardId' | 'who' | 'text' | 'at' | 'revision'>;

/**
 * The words under cards, and whose turn it is there. That stands on the card as its hold: "answer" once the captain
 * wrote, "close-out" once somebody answered, and nothing when that writer's turn is over.
 */
export class CardThreads {
  readonly #host: CardServiceHost;
  readonly #stack: CardStack;
  readonly #exits: CardExits;

  constructor(host: CardServiceHost, stack: CardStack, exits: CardExits) {
    this.#host = host;
    this.#stack = stack;
    this.#exits = exits;
  }

  /**
   * Adds a line, together with what `also` writes for it or not at all. After the captain's, the card waits for an
   * answer, and the windows know it before this returns.
   */
  addMessage(
    cardId: string,
    who: CardMessage['who'],
    text: string,
    details: LineDetails = {},
    also?: (line: CardMessage) => void,
  ): CardMessage {
    const at = this.#host.now();
    const isCaptain = who === 'captain';
    const hold = isCaptain ? ({ awaiting: 'answer', sentBackAt: at } as const) : undefined;
    const line = this.#append({ cardId, who, text, at, ...details }, hold, also);
    if (isCaptain) this.#stack.broadcastSnapshot();
    return line;
  }

  /** A crewmate's line, from its reply tool; answers the tool's words, a refusal among them. */
  replyFromCrewmate(
    taskId: string,
    line: WrittenLine,
    alongside: (answer: string) => void = () => {},
  ): string {
    const cardId = line.cardId.trim();
    if (cardId === '') return REPLY_NEEDS_CARD;
    const written = this.replyAs({ actor: 'crewmate', taskId }, { ...line, cardId }, (_, done) =>
      alongside(cardMutationText(cardId, done)),
    );
    return cardMutationText(cardId, written);
  }

  /**
   * An agent's line under any card on the record. Under a closed one it stands as a later clarification. What it came to is
   * kept with the line or not at all.
   */
  replyAs(
    writer: CardWriter,
    { cardId, text, answersMessage }: WrittenLine,
    keep: (card: Card, mutation: DoneMutation) => void = () => {},
  ): CardMutation {
    const { cardStore } = this.#host;
    const open = this.#stack.cards.get(cardId);
    const card = open ?? cardStore.get(cardId);
    if (card === undefined) return refused(unknownCard(cardId));
    if (text.trim() === '') return refused(NO_WORDS);
    if (answersMessage !== undefined) {
      if (open === undefined) return refused(CLOSED_CARD_ANSWERS_NOTHING);
      if (cardStore.captainInput(answersMessage)?.cardId !== cardId) {
        return refused(noCaptainMessage(answersMessage, cardId));
      }
    }
    const contributor = contributorOf(card, writer);
    const line = this.#append(
      {
        cardId,
        who: writer.actor,
        text,
        ...(contributor && { contributor }),
        ...(answersMessage !== undefined && { answersMessage }),
        ...(open === undefined && { clarification: true }),
      },
      open && this.#catchesUp(open, answersMessage) ? { awaiting: 'close-out' } : undefined,
      (written) => {
        this.#noteReply(writer, card, text);
        keep(card, repliedBy(written));
      },
    );
    return repliedBy(line);
  }

  /**
   * The closing words of the steerwright's turn, as its line under a card that the captain wrote under in this opening;
   * answers whether there is one. The card stays held until the turn is closed out.
   */
  recordSteerwrightThreadAnswer(cardId: string, words: string): boolean {
    const text = words.trim();
    const open = this.#stack.cards.get(cardId);
    const card = open ?? this.#host.cardStore.get(cardId);
    if (text === '' || card?.sentBackAt === undefined) return false;
    const contributor = contributorOf(card, STEERWRIGHT_WRITER);
    this.addMessage(cardId, 'steerwright', text, {
      ...(contributor && { contributor }),
      ...(open === undefined && { clarification: true }),
    });
    return true;
  }

  /**
   * Nobody answers that line of the captain's any more, so the card waits for it no longer. What they wrote under it since
   * goes on being awaited.
   */
  giveUpAnswer({ cardId, line }: { readonly cardId: string; readonly line: number }): void {
    const card = this.#stack.cards.get(cardId);
    if (card === undefined || !this.#catchesUp(card, line)) return;
    const { awaiting: _, ...returned } = card;
    this.#stack.save(returned, () => {});
    this.#stack.placed(returned);
  }

  /** Ends one of the steerwright's cards with its last words in the thread; answers its tool's text. */
  signOffFromSteerwright(
    cardId: string,
    words: string,
  ): { readonly text: string; readonly mutation?: CardMutation } {
    const card = this.#stack.cards.get(cardId);
    if (card === undefined) return { text: notOpen(cardId) };
    if (card.author !== 'steerwright') return { text: notYoursToSignOff(cardId) };
    const mutation = this.replyAs(STEERWRIGHT_WRITER, { cardId, text: words });
    if (mutation.effect === 'refused') return { text: mutation.refusal };
    const ended = this.#stack.cards.get(cardId) ?? card;
    const staysUp = this.#exits.closeByAuthor(ended, 'steerwright', {
      note: SIGNED_OFF_ACTION_ID,
      shownReason: '',
    });
    return { text: signedOff(cardId, staysUp), mutation };
  }

  /** The cards whose threads have lines from since then, the oldest line first. */
  threadActivitySince(since: number): readonly ThreadActivity[] {
    const lines = Map.groupBy(this.#host.cardStore.messagesSince(since), ({ cardId }) => cardId);
    return [...lines].flatMap(([cardId, messages]) => {
      const open = this.#stack.cards.get(cardId);
      const card = open ?? this.#host.cardStore.get(cardId);
      const last = messages.at(-1);
      if (card === undefined || last === undefined) return [];
      const owed = open?.awaiting === 'answer' && { owed: 'author' as const };
      return { card, count: messages.length, messages, last, ...owed };
    });
  }

  /** The thread's last word between the captain and the agents, where an agent has it. */
  lastAnswer(cardId: string): CardMessage | undefined {
    const said = this.#host.cardStore.messages(cardId).findLast(({ who }) => who !== 'host');
    return said?.who === 'captain' ? undefined : said;
  }

  /** Whose turn has to end before the card returns to the captain; nothing while it waits for nobody's. */
  awaitedWriter(card: Card): string | undefined {
    if (card.awaiting === undefined) return undefined;
    const answer = this.lastAnswer(card.id);
    if (card.awaiting === 'close-out') {
      const by = card.offerId === undefined ? undefined : answer?.contributor;
      return by ? authorKey(by) : authorOf(card);
    }
    if (answer === undefined) return undefined;
    // The steerwright's closing words name no message: the end of their turn ends the wait for them.
    const isAnswered = answer.who === 'steerwright' && respondentOf(card).actor === 'steerwright';
    return isAnswered ? 'steerwright' : undefined;
  }

  /** Writes a line together with what it changes on an open card. */
  #append(
    line: NewCardMessage,
    change: Partial<Card> | undefined,
    also: (line: CardMessage) => void = () => {},
  ): CardMessage {
    const { cardStore } = this.#host;
    const card = this.#stack.cards.get(line.cardId);
    const write = () => {
      const written = cardStore.appendMessage(line);
      also(written);
      return written;
    };
    const written =
      card && change ? this.#stack.save({ ...card, ...change }, write) : cardStore.transaction(write);
    if (card && change) this.#stack.placed(card);
    this.#stack.tellThread(line.cardId);
    return written;
  }

  /** The crewmate's own words stand on the card's task as well; the captain's never do. */
  #noteReply(writer: CardWriter, { id, taskId, title }: Card, text: string): void {
    if (writer.actor !== 'crewmate' || taskId === undefined) return;
    const { capture } = this.#host.tasks;
    capture.recordCardEvent(taskId, {
      kind: 'replied',
      actor: 'crewmate',
      text,
      cardId: id,
      data: { title },
    });
  }

  /** Whether the card waits for an answer to this very line: while the captain wrote a newer one, it waits for that. */
  #catchesUp(card: Card, answersMessage: number | undefined): boolean {
    if (card.awaiting !== 'answer' || answersMessage === undefined) return false;
    const newest = this.#host.cardStore.messages(card.id).findLast(({ who }) => who === 'captain');
    return newest?.id === answersMessage;
  }
}

function repliedBy({ id }: CardMessage): DoneMutation {
  return { effect: 'reply-only', messageId: id };
}
