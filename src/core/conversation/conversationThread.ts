import { z } from 'zod';
import type { Card } from '../../shared/cards/card.ts';
import { labelOf, titleOf } from '../../shared/cards/words.ts';
import { type AskRecord, ownWordsOf } from '../../shared/records/ask.ts';
import type { ConversationPage, ConversationRound } from '../../shared/records/conversation.ts';
import { footerActions } from '../cards/drawnCard.ts';
import type { AppDatabase } from '../storage/appDatabase.ts';
import { jsonColumn, numberColumn, optionalText, type Row, textColumn } from '../storage/columns.ts';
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

/** Where a round stands: by its time, and within one moment by its id. */
interface Place {
  readonly id: string;
  readonly at: number;
}

type Round<Kind extends ConversationRound['kind']> = Extract<ConversationRound, { kind: Kind }>;

const END: Place = { id: '', at: Number.MAX_SAFE_INTEGER };
const CHOICE = 'choice:';
const REPLY = 'reply:';

/** What the captain said and did, each kind by itself, and where it stands. */
const MESSAGES = 'SELECT id, at FROM captain_asks';
/** What is pressed on the app's own cards is said to nobody. */
const CHOICES = `SELECT '${CHOICE}' || act.id AS id, act.recorded_at AS at, act.card_id, act.payload_json
  FROM card_observations AS act JOIN cards ON cards.id = act.card_id
  WHERE act.kind = 'action' AND act.actor = 'captain' AND cards.author IN ('steerwright', 'crewmate')`;
/** Under the other cards the captain's words are messages to the steerwright. */
const REPLIES = `SELECT '${REPLY}' || line.id AS id, line.at, line.card_id,
    coalesce(line.captain_text, line.text) AS words,
    (SELECT text FROM card_messages WHERE card_id = line.card_id AND id > line.id AND who = 'crewmate'
      ORDER BY id LIMIT 1) AS answer
  FROM card_messages AS line JOIN cards ON cards.id = line.card_id
  WHERE line.who = 'captain' AND cards.author = 'crewmate'`;

const choiceSchema = z.object({ actionId: z.string() });

/** The whole conversation, read page by page from its newest end. */
export class ConversationThread {
  readonly #options: ConversationThreadOptions;

  constructor(options: ConversationThreadOptions) {
    this.#options = options;
  }

  /** The newest rounds, or those before the one that is named; the oldest first. */
  page({ limit, before }: PageAsked): ConversationPage {
    const from = before === undefined ? END : this.#placeOf(before);
    if (from === undefined) return { rounds: [], more: false };
    const messages = this.#rows(MESSAGES, from, limit);
    const choices = this.#rows(CHOICES, from, limit);
    const replies = this.#rows(REPLIES, from, limit);
    const rounds = [
      ...messages.flatMap((row) => this.#message(row) ?? []),
      ...choices.flatMap((row) => this.#choice(row) ?? []),
      ...replies.flatMap((row) => this.#reply(row) ?? []),
    ].toSorted((one, other) => one.at - other.at || (one.id < other.id ? -1 : 1));
    // One that can't be read must not hide those before it.
    const found = messages.length + choices.length + replies.length;
    return { rounds: rounds.slice(-limit), more: found > limit };
  }

  /** One row more than the page holds tells whether there are older ones. */
  #rows(source: string, { id, at }: Place, limit: number): readonly Row[] {
    const sql = `SELECT * FROM (${source}) WHERE at < :at OR (at = :at AND id < :id)
      ORDER BY at DESC, id DESC LIMIT :limit`;
    return prepared(this.#options.db, sql).all({ at, id, limit: limit + 1 });
  }

  #placeOf(id: string): Place | undefined {
    const source = id.startsWith(CHOICE) ? CHOICES : id.startsWith(REPLY) ? REPLIES : MESSAGES;
    const row = prepared(this.#options.db, `SELECT at FROM (${source}) WHERE id = ?`).get(id);
    return row && { id, at: numberColumn(row, 'at') };
  }

  #message(row: Row): Round<'message'> | undefined {
    const ask = this.#options.getAsk(textColumn(row, 'id'));
    if (ask === undefined) return undefined;
    const { id, at, through, reply, delivery, typedUnder, correctionOf, takenBackAt } = ask;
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

  #choice(row: Row): Round<'choice'> | undefined {
    const card = this.#options.getCard(textColumn(row, 'card_id'));
    const actionId = jsonColumn(row, 'payload_json', choiceSchema)?.actionId;
    if (card === undefined || actionId === undefined) return undefined;
    const action = footerActions(card).find(({ id }) => id === actionId);
    const label = action ? labelOf(action) : actionId;
    return { kind: 'choice', ...placeIn(row), card: titled(card), label };
  }

  #reply(row: Row): Round<'reply'> | undefined {
    const card = this.#options.getCard(textColumn(row, 'card_id'));
    const answer = optionalText(row, 'answer');
    return (
      card && {
        kind: 'reply',
        ...placeIn(row),
        card: titled(card),
        you: textColumn(row, 'words'),
        reply: answer === undefined ? null : { text: answer },
      }
    );
  }
}

function placeIn(row: Row): Place {
  return { id: textColumn(row, 'id'), at: numberColumn(row, 'at') };
}

function titled(card: Card): { readonly id: string; readonly title: string } {
  return { id: card.id, title: titleOf(card) };
}
