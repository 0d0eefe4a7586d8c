import { z } from 'zod';
import type { Card } from '../../shared/cards/card.ts';
import { labelOf, titleOf } from '../../shared/cards/words.ts';
import { type AskRecord, ownWordsOf } from '../../shared/records/ask.ts';
import type { ConversationPage, ConversationRound } from '../../shared/records/conversation.ts';
import { footerActions } from '../cards/drawnCard.ts';
import type { AppDatabase } from '../storage/appDatabase.ts';
import { jsonColumn, numberColumn, optionalText, textColumn } from '../storage/columns.ts';
import { prepared } from '../storage/statements.ts';

export interface ConversationThreadOptions {
  readonly db: AppDatabase;
  readonly getAsk: (askId: string) => AskRecord | undefined;
  /** The saved card, open or not. */
  readonly getCard: (cardId: string) => Card | undefined;
}

export interface PageAsked {
  readonly limit: number;
  /** The oldest round that the reader has. */
  readonly before?: string | undefined;
}

type Round<Kind extends ConversationRound['kind']> = Extract<ConversationRound, { kind: Kind }>;

const CHOICE = 'choice:';
const REPLY = 'reply:';
/** How many rounds are looked up at a time. */
const STRETCH = 100;

/** What is pressed on the app's own cards is said to nobody. */
const CHOICES = `SELECT act.recorded_at AS at, act.card_id, act.payload_json
  FROM card_observations AS act JOIN cards ON cards.id = act.card_id
  WHERE act.id = ? AND cards.author IN ('steerwright', 'crewmate')`;
/** Under the other cards the captain's words are messages to the steerwright. */
const REPLIES = `SELECT line.at, line.card_id, coalesce(line.captain_text, line.text) AS words,
    (SELECT text FROM card_messages WHERE card_id = line.card_id AND id > line.id AND who = 'crewmate'
      ORDER BY id LIMIT 1) AS answer
  FROM card_messages AS line JOIN cards ON cards.id = line.card_id
  WHERE line.id = ? AND cards.author = 'crewmate'`;

const choiceSchema = z.object({ actionId: z.string() });

/** The whole conversation, read page by page from its newest end. */
export class ConversationThread {
  readonly #options: ConversationThreadOptions;

  constructor(options: ConversationThreadOptions) {
    this.#options = options;
  }

  /** The newest rounds, or those before the one that is named; the oldest first. */
  page({ limit, before }: PageAsked): ConversationPage {
    const from = before === undefined ? Number.MAX_SAFE_INTEGER : this.#placeOf(before);
    // One more than the page holds tells whether there are older ones.
    const rounds = this.#before(from)
      .take(limit + 1)
      .toArray();
    return { rounds: rounds.slice(0, limit).toReversed(), more: rounds.length > limit };
  }

  /** The rounds before a place, the newest first. One that can't be read hides none before it. */
  *#before(from: number): Generator<ConversationRound, undefined> {
    const sql = 'SELECT place, id FROM conversation_rounds WHERE place < ? ORDER BY place DESC LIMIT ?';
    for (let place = from; ; ) {
      const rows = prepared(this.#options.db, sql).all(place, STRETCH);
      const oldest = rows.at(-1);
      if (oldest === undefined) return;
      for (const row of rows) {
        const round = this.#round(textColumn(row, 'id'));
        if (round) yield round;
      }
      place = numberColumn(oldest, 'place');
    }
  }

  /** Nothing stands before a round that isn't there. */
  #placeOf(id: string): number {
    const row = prepared(this.#options.db, 'SELECT place FROM conversation_rounds WHERE id = ?').get(id);
    return row ? numberColumn(row, 'place') : 0;
  }

  #round(id: string): ConversationRound | undefined {
    if (id.startsWith(CHOICE)) return this.#choice(id);
    return id.startsWith(REPLY) ? this.#reply(id) : this.#message(id);
  }

  #message(id: string): Round<'message'> | undefined {
    const ask = this.#options.getAsk(id);
    if (ask === undefined) return undefined;
    const { at, through, reply, delivery, typedUnder, correctionOf, takenBackAt } = ask;
    const under = typedUnder && this.#options.getCard(typedUnder.cardId);
    const replaced = correctionOf === null ? undefined : this.#options.getAsk(correctionOf);
    return {
      kind: 'message',
      id,
      at,
      askId: id,
      sentAt: at,
      you: ownWordsOf(ask),
      reply,
      ...(through && { through }),
      ...(takenBackAt !== null && { takenBack: true }),
      ...((delivery === 'pending' || delivery === 'retrying') && { waiting: true }),
      ...(under && { card: titled(under) }),
      ...(replaced && { replaced: ownWordsOf(replaced) }),
    };
  }

  #choice(id: string): Round<'choice'> | undefined {
    const { db, getCard } = this.#options;
    const row = prepared(db, CHOICES).get(id.slice(CHOICE.length));
    if (row === undefined) return undefined;
    const card = getCard(textColumn(row, 'card_id'));
    const actionId = jsonColumn(row, 'payload_json', choiceSchema)?.actionId;
    if (card === undefined || actionId === undefined) return undefined;
    const action = footerActions(card).find((each) => each.id === actionId);
    const label = action ? labelOf(action) : actionId;
    return { kind: 'choice', id, at: numberColumn(row, 'at'), card: titled(card), label };
  }

  #reply(id: string): Round<'reply'> | undefined {
    const { db, getCard } = this.#options;
    const row = prepared(db, REPLIES).get(id.slice(REPLY.length));
    if (row === undefined) return undefined;
    const card = getCard(textColumn(row, 'card_id'));
    if (card === undefined) return undefined;
    const answer = optionalText(row, 'answer');
    return {
      kind: 'reply',
      id,
      at: numberColumn(row, 'at'),
      card: titled(card),
      you: textColumn(row, 'words'),
      reply: answer === undefined ? null : { text: answer },
    };
  }
}

function titled(card: Card): { readonly id: string; readonly title: string } {
  return { id: card.id, title: titleOf(card) };
}
