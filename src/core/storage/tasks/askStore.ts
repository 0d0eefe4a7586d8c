/*
 * Keeps the captain's messages as rows of `captain_asks` and turns those rows back into records. A
 * message is inserted once, with what is known when it is sent, and what happens to it afterwards
 * arrives as a patch of the columns mapped here. The reading methods differ only in the condition
 * they pass to one private query, which decodes its rows through a single function. A change to
 * how a column is saved therefore has to be matched there.
 */
import {
  ASK_DELIVERIES,
  ASK_TURN_STATES,
  type AskRecord,
  askDeliveryFactsSchema,
  askFileSchema,
  askReplySchema,
  NO_DELIVERY_FACTS,
} from '../../../shared/records/ask.ts';
import { THROUGH_THE_COMMAND } from '../../../shared/records/through.ts';
import type { AppDatabase } from '../appDatabase.ts';
import { jsonColumn, numberColumn, optionalNumber, optionalText, type Row, textColumn } from '../columns.ts';
import { OPEN_ASK, UNENDED_ASK } from '../predicates.ts';
import { prepared } from '../statements.ts';
import { knownWord, numberOrNull, type SavedValue, textOrNull, updateRow } from './savedFields.ts';

const filesSchema = askFileSchema.array();

/**
 * Pairs each field that may change after sending with its column, and gives `AskPatch` its keys. A
 * field left out, such as `text`, can't be patched without a type error. The compiler checks the
 * field names against the record, but not the column names.
 */
const ASK_COLUMNS = {
  taskId: 'task_id',
  attachedVia: 'attached_via',
  requestId: 'request_id',
  turnState: 'turn_state',
  delivery: 'delivery',
  deliveryFacts: 'delivery_facts_json',
  noticeCardId: 'notice_card_id',
  reply: 'reply_json',
  answerCardId: 'answer_card_id',
  acceptedAt: 'accepted_at',
  continues: 'continues',
  takenBackAt: 'taken_back_at',
} as const satisfies Partial<Record<keyof AskRecord, string>>;

/** What changes of a message after it was sent. */
export type AskPatch = Partial<Pick<AskRecord, keyof typeof ASK_COLUMNS>>;

/**
 * What the sender must supply. The turn state and the delivery are absent because `insert` writes
 * their first values itself.
 */
export type NewAsk = Pick<
  AskRecord,
  | 'id'
  | 'text'
  | 'captainText'
  | 'at'
  | 'through'
  | 'attachments'
  | 'messageFiles'
  | 'typedUnder'
  | 'hintTaskId'
  | 'correctionOf'
>;

/** As they arrived, whatever the computer's clock said then. The sign keeps SQLite from reading every row in its order. */
const IN_ORDER = 'ORDER BY +rowid';

/** The captain's messages. */
export class AskStore {
  readonly #db: AppDatabase;

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  /**
   * Starts the message as 'open' and 'pending'. The values are bound by position, so their order
   * must stay that of the column list. A message typed under no card leaves both `typed_under`
   * columns null.
   */
  insert(ask: NewAsk): void {
    const sql = `INSERT INTO captain_asks (id, text, captain_text, at, through, attachments_json, message_files_json,
        typed_under_card, typed_under_line, hint_task_id, correction_of, turn_state, delivery)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 'open', 'pending')`;
    prepared(this.#db, sql).run(
      ask.id,
      ask.text,
      ask.captainText,
      ask.at,
      ask.through,
      savedFiles(ask.attachments),
      savedFiles(ask.messageFiles),
      ask.typedUnder?.cardId ?? null,
      ask.typedUnder?.line ?? null,
      ask.hintTaskId,
      ask.correctionOf,
    );
  }

  patch(id: string, patch: AskPatch): void {
    const fields: Readonly<Record<string, SavedValue>> = patch;
    updateRow(this.#db, 'captain_asks', { column: 'id', value: id }, ASK_COLUMNS, fields);
  }

  get(id: string): AskRecord | undefined {
    return this.#read('WHERE id = ?', id)[0];
  }

  /** Those of these messages that are there, in order. */
  named(ids: readonly string[]): readonly AskRecord[] {
    // The ids travel as one JSON array, so the SQL text is the same for any number of them and one
    // prepared statement serves all. An id given twice still yields one record, and an empty list
    // yields none.
    return this.#read(`WHERE id IN (SELECT value FROM json_each(?)) ${IN_ORDER}`, JSON.stringify(ids));
  }

  list(): readonly AskRecord[] {
    return this.#read(IN_ORDER);
  }

  /** The messages whose turn has not ended. */
  listOpen(): readonly AskRecord[] {
    return this.#read(`WHERE ${OPEN_ASK} ${IN_ORDER}`);
  }

  /** The messages that have no accepted answer yet. */
  listUnended(): readonly AskRecord[] {
    return this.#read(`WHERE ${UNENDED_ASK} ${IN_ORDER}`);
  }

  /**
   * Newest first, unlike the other lists: with rows 1 to 5, a count of 2 gives 5, then 4.
   */
  newest(count: number): readonly AskRecord[] {
    return this.#read('ORDER BY rowid DESC LIMIT ?', count);
  }

  /**
   * The condition becomes part of the SQL text under which the statement is kept, so anything that
   * varies must be a `?` with its value passed beside it.
   */
  #read(condition: string, ...values: readonly (string | number)[]): readonly AskRecord[] {
    return prepared(this.#db, `SELECT * FROM captain_asks ${condition}`)
      .all(...values)
      .map(readAsk);
  }
}

/**
 * An empty list is saved as null, which `readAsk` reads as an empty list again.
 */
function savedFiles(files: AskRecord['attachments']): string | null {
  return files.length === 0 ? null : JSON.stringify(files);
}

function readAsk(row: Row): AskRecord {
  const cardId = optionalText(row, 'typed_under_card');
  return {
    id: textColumn(row, 'id'),
    text: textColumn(row, 'text'),
    captainText: textOrNull(row, 'captain_text'),
    at: numberColumn(row, 'at'),
    through: knownWord([THROUGH_THE_COMMAND], row, 'through') ?? null,
    attachments: jsonColumn(row, 'attachments_json', filesSchema) ?? [],
    messageFiles: jsonColumn(row, 'message_files_json', filesSchema) ?? [],
    typedUnder: cardId === undefined ? null : { cardId, line: optionalNumber(row, 'typed_under_line') ?? 0 },
    hintTaskId: textOrNull(row, 'hint_task_id'),
    taskId: textOrNull(row, 'task_id'),
    attachedVia: textOrNull(row, 'attached_via'),
    requestId: textOrNull(row, 'request_id'),
    turnState: knownWord(ASK_TURN_STATES, row, 'turn_state') ?? 'closed',
    delivery: knownWord(ASK_DELIVERIES, row, 'delivery') ?? 'legacy',
    deliveryFacts: jsonColumn(row, 'delivery_facts_json', askDeliveryFactsSchema) ?? NO_DELIVERY_FACTS,
    noticeCardId: textOrNull(row, 'notice_card_id'),
    reply: jsonColumn(row, 'reply_json', askReplySchema) ?? null,
    answerCardId: textOrNull(row, 'answer_card_id'),
    acceptedAt: numberOrNull(row, 'accepted_at'),
    continues: textOrNull(row, 'continues'),
    correctionOf: textOrNull(row, 'correction_of'),
    takenBackAt: numberOrNull(row, 'taken_back_at'),
  };
}
