import { z } from 'zod';
import { type CardAction, cardActionSchema, mergeEffectOf } from '../../../shared/cards/actions.ts';
import type { Card } from '../../../shared/cards/card.ts';
import type { CardMessage } from '../../../shared/cards/thread.ts';
import type { AppDatabase } from '../appDatabase.ts';
import { jsonColumn, numberColumn, optionalNumber, optionalText, type Row, textColumn } from '../columns.ts';
import { OPEN_CARD, RESOLVED_CARD } from '../predicates.ts';
import { prepared } from '../statements.ts';
import { cardColumns, readCardRow, UPSERT_CARD } from './cardRow.ts';
import {
  type CardObservation,
  type NewCardObservation,
  observationColumns,
  readObservationRow,
} from './observation.ts';
import { messageColumns, type NewCardMessage, readMessageRow } from './threadRow.ts';

/** Cards were of several kinds once; the versions that are kept of them still name one. */
export const ONE_CARD_KIND = 'card';

/** A version that an open card had before it was revised in place. */
export interface CardRevision {
  readonly revision: number;
  readonly title: string;
  readonly body: string;
  readonly actions: readonly CardAction[];
  readonly createdAt: number;
  readonly replacedAt: number;
  readonly replacedBy: string;
}

/** An action that can't be read hides none of the others. */
const savedActionsSchema = z
  .array(z.unknown())
  .transform((actions) => actions.flatMap((action) => cardActionSchema.safeParse(action).data ?? []));

/** A card that left the stack. */
export interface ResolvedCard {
  readonly card: Card;
  readonly resolvedAt: number;
  /** The action that was chosen, "script:" and the action for a choice of the body's script, or why it closed. */
  readonly chosen: string | undefined;
}

/**
 * The saved side of the card stack: every card with its earlier versions, its thread, and what was recorded of
 * it. The card service decides what a card is and when it changes.
 */
export class CardStore {
  readonly #db: AppDatabase;
  readonly #now: () => number;

  constructor(db: AppDatabase, now: () => number = Date.now) {
    this.#db = db;
    this.#now = now;
  }

  /** Runs several writes as one change, so that a choice and its evidence are kept together or not at all. */
  transaction<T>(work: () => T): T {
    return this.#db.transaction(work);
  }

  /** Runs `then` once the change under way is kept; at once when there is none. */
  afterKept(then: () => void): void {
    this.#db.afterCommit(then);
  }

  upsert(card: Card): void {
    prepared(this.#db, UPSERT_CARD).run(cardColumns(card));
  }

  /** Writes the card, and first keeps the version it replaces where what the author wrote is another. */
  revise(card: Card): void {
    this.#db.transaction(() => {
      prepared(
        this.#db,
        `INSERT INTO card_revisions
          (card_id, revision, kind, title, body, actions_json, created_at, replaced_at, replaced_by)
        SELECT id, 1 + coalesce((SELECT max(revision) FROM card_revisions WHERE card_id = cards.id), 0),
          '${ONE_CARD_KIND}', title, body, actions_json, created_at, :now, :id
        FROM cards WHERE id = :id AND ${OPEN_CARD}
          AND (title <> :title OR body <> :body OR actions_json <> :actions)`,
      ).run({
        id: card.id,
        title: card.title,
        body: card.body,
        actions: JSON.stringify(card.actions),
        now: this.#now(),
      });
      this.upsert(card);
    });
  }

  get(cardId: string): Card | undefined {
    const row = prepared(this.#db, 'SELECT * FROM cards WHERE id = ?').get(cardId);
    return row && readCardRow(row);
  }

  /** The cards on the stack, the oldest first. */
  listOpen(): readonly Card[] {
    return readCards(
      prepared(this.#db, `SELECT * FROM cards WHERE ${OPEN_CARD} ORDER BY created_at, rowid`).all(),
    );
  }

  /**
   * Takes the card off the stack with what was chosen, or why it closed, if there is either. What the captain had put on it
   * and never sent goes with that.
   */
  resolve(cardId: string, chosen?: string): void {
    this.#db.transaction(() => {
      prepared(this.#db, 'UPDATE cards SET resolved_at = ?, chosen_action = ? WHERE id = ?').run(
        this.#now(),
        chosen ?? null,
        cardId,
      );
      prepared(this.#db, 'DELETE FROM card_drafts WHERE card_id = ?').run(cardId);
    });
  }

  /** Keeps that a card repeated an earlier one; answers whether there is such a card. */
  flagDuplicate(cardId: string, { of, note }: { readonly of: string; readonly note: string }): boolean {
    const { changes } = prepared(
      this.#db,
      'UPDATE cards SET duplicate_of = ?, duplicate_note = ?, duplicate_at = ? WHERE id = ?',
    ).run(of, note, this.#now(), cardId);
    return changes > 0;
  }

  reopen(cardId: string): void {
    prepared(this.#db, 'UPDATE cards SET resolved_at = NULL, chosen_action = NULL WHERE id = ?').run(cardId);
  }

  /** The card as it left the stack; nothing for one that is open or was never there. */
  resolved(cardId: string): ResolvedCard | undefined {
    const row = prepared(this.#db, `SELECT * FROM cards WHERE id = ? AND ${RESOLVED_CARD}`).get(cardId);
    return row && readResolved(row);
  }

  /** When the last card left that asked about the task, but for the named ones. */
  lastAskedUntil(taskId: string, except: readonly string[]): number | undefined {
    const row = prepared(
      this.#db,
      `SELECT max(resolved_at) AS at FROM cards WHERE task_id = ? AND ${RESOLVED_CARD} AND actions_json <> '[]'
        AND id NOT IN (SELECT value FROM json_each(?))`,
    ).get(taskId, JSON.stringify(except));
    return row && optionalNumber(row, 'at');
  }

  /** The card's replaced versions, the oldest first. */
  history(cardId: string): readonly CardRevision[] {
    const rows = prepared(this.#db, 'SELECT * FROM card_revisions WHERE card_id = ? ORDER BY revision').all(
      cardId,
    );
    return rows.map((row) => ({
      revision: numberColumn(row, 'revision'),
      title: textColumn(row, 'title'),
      body: textColumn(row, 'body'),
      actions: jsonColumn(row, 'actions_json', savedActionsSchema) ?? [],
      createdAt: numberColumn(row, 'created_at'),
      replacedAt: numberColumn(row, 'replaced_at'),
      replacedBy: textColumn(row, 'replaced_by'),
    }));
  }

  /** The task's cards, the oldest first, with those of the named ones that exist. */
  forTask(taskId: string, cardIds: readonly string[] = []): readonly Card[] {
    const rows = prepared(
      this.#db,
      `SELECT * FROM cards WHERE rowid IN (
        SELECT rowid FROM cards WHERE task_id = ?
        UNION SELECT rowid FROM cards WHERE id IN (SELECT value FROM json_each(?))
      ) ORDER BY created_at, rowid`,
    ).all(taskId, JSON.stringify(cardIds));
    return readCards(rows);
  }

  newestForTask(taskId: string): Card | undefined {
    return this.forTask(taskId).at(-1);
  }

  /** The newest card that asked something beside a merge; the newest of all when the task has only merge cards. */
  newestAnswerForTask(taskId: string): Card | undefined {
    const cards = this.forTask(taskId);
    return cards.findLast(({ actions }) => !actions.some(mergeEffectOf)) ?? cards.at(-1);
  }

  /** The newest of the cards that left the stack since then and pass, at most `limit`, the latest last. */
  resolvedSince(
    since: number,
    limit: number,
    passes: (resolved: ResolvedCard) => boolean,
    taskId?: string,
  ): readonly ResolvedCard[] {
    const found: ResolvedCard[] = [];
    // A statement of its own: what decides may ask for resolved cards itself, which would start a shared one over.
    const rows = this.#db
      .prepare(
        `SELECT * FROM cards WHERE ${RESOLVED_CARD} AND resolved_at >= ? ${taskId === undefined ? '' : 'AND task_id = ?'}
        ORDER BY resolved_at DESC, rowid DESC`,
      )
      .iterate(since, ...(taskId === undefined ? [] : [taskId]));
    for (const row of rows) {
      if (found.length >= limit) break;
      const resolved = readResolved(row);
      if (resolved !== undefined && passes(resolved)) found.push(resolved);
    }
    return found.reverse();
  }

  /** Removes the task's cards with their threads and earlier versions; what was recorded of them stays. */
  deleteForTask(taskId: string): void {
    this.#db.transaction(() => {
      for (const table of ['card_messages', 'card_revisions', 'card_drafts', 'card_effect_backfill']) {
        const sql = `DELETE FROM ${table} WHERE card_id IN (SELECT id FROM cards WHERE task_id = ?)`;
        prepared(this.#db, sql).run(taskId);
      }
      prepared(this.#db, 'DELETE FROM cards WHERE task_id = ?').run(taskId);
    });
  }

  appendMessage(line: NewCardMessage): CardMessage {
    const row = prepared(
      this.#db,
      `INSERT INTO card_messages (card_id, who, text, at, captain_text, revision_json, details_json)
      VALUES (:card_id, :who, :text, :at, :captain_text, :revision_json, :details_json) RETURNING *`,
    ).get(messageColumns(line, this.#now()));
    if (row === undefined) throw new Error(`The line under card ${line.cardId} was not kept`);
    return readMessageRow(row);
  }

  /** The card's thread in the order written. */
  messages(cardId: string): readonly CardMessage[] {
    return prepared(this.#db, 'SELECT * FROM card_messages WHERE card_id = ? ORDER BY id')
      .all(cardId)
      .map(readMessageRow);
  }

  /** The threads under a task's cards, or with null under those of no task; cards without a line have none. */
  threadsOf(taskId: string | null) {
    const rows = prepared(
      this.#db,
      `SELECT m.id, m.card_id, m.who, m.text, m.at, c.title FROM card_messages m JOIN cards c ON c.id = m.card_id
      WHERE c.task_id IS ? ORDER BY m.id`,
    ).all(taskId);
    return [...Map.groupBy(rows, (row) => textColumn(row, 'card_id'))].map(([cardId, lines]) => ({
      cardId,
      title: lines[0] ? textColumn(lines[0], 'title') : '',
      messages: lines.map((row) => ({
        id: numberColumn(row, 'id'),
        cardId,
        who: textColumn(row, 'who'),
        text: textColumn(row, 'text'),
        at: numberColumn(row, 'at'),
      })),
    }));
  }

  /** The lines written since then under any card, in the order written. */
  messagesSince(at: number): readonly CardMessage[] {
    const lines: CardMessage[] = [];
    for (const row of this.#db.prepare('SELECT * FROM card_messages ORDER BY id DESC').iterate()) {
      const line = readMessageRow(row);
      if (line.at < at) break;
      lines.push(line);
    }
    return lines.reverse();
  }

  /** The words that the captain typed under a card, without the files pasted with them. */
  captainInput(messageId: number): { readonly cardId: string; readonly text: string } | undefined {
    const row = prepared(
      this.#db,
      `SELECT card_id, coalesce(captain_text, text) AS typed FROM card_messages WHERE id = ? AND who = 'captain'`,
    ).get(messageId);
    return row && { cardId: textColumn(row, 'card_id'), text: textColumn(row, 'typed') };
  }

  /** Records one thing about a card and answers it as kept. */
  observe(observed: NewCardObservation): CardObservation {
    const row = prepared(
      this.#db,
      `INSERT INTO card_observations
        (id, card_id, task_id, lifecycle_id, offer_id, kind, recorded_at, actor, source, payload_json)
      VALUES
        (:id, :card_id, :task_id, :lifecycle_id, :offer_id, :kind, :recorded_at, :actor, :source, :payload_json)
      RETURNING *`,
    ).get(observationColumns(observed, this.#now()));
    if (row === undefined) throw new Error(`What was seen of card ${observed.cardId} was not kept`);
    return readObservationRow(row);
  }

  observation(id: string): CardObservation | undefined {
    const row = prepared(this.#db, 'SELECT * FROM card_observations WHERE id = ?').get(id);
    return row && readObservationRow(row);
  }

  /** What was recorded of the card, in that order. */
  observations(cardId: string): readonly CardObservation[] {
    return prepared(this.#db, 'SELECT * FROM card_observations WHERE card_id = ? ORDER BY seq')
      .all(cardId)
      .map(readObservationRow);
  }

  /** Forgets what was recorded of the named cards. An open one keeps what belongs to its present opening. */
  purgeEvidence(cardIds: readonly string[]): void {
    prepared(
      this.#db,
      `DELETE FROM card_observations WHERE card_id IN (SELECT value FROM json_each(?)) AND ${NOT_SHOWN}`,
    ).run(JSON.stringify(cardIds));
  }

  /** The same for every card that the task ever had. */
  purgeTaskEvidence(taskId: string): void {
    prepared(this.#db, `DELETE FROM card_observations WHERE task_id = ? AND ${NOT_SHOWN}`).run(taskId);
  }
}

const NOT_SHOWN = `NOT EXISTS (SELECT 1 FROM cards WHERE id = card_observations.card_id
  AND lifecycle_id IS card_observations.lifecycle_id AND ${OPEN_CARD})`;

function readCards(rows: readonly Row[]): readonly Card[] {
  return rows.flatMap((row) => readCardRow(row) ?? []);
}

function readResolved(row: Row): ResolvedCard | undefined {
  const card = readCardRow(row);
  const resolvedAt = optionalNumber(row, 'resolved_at');
  if (card === undefined || resolvedAt === undefined) return undefined;
  return { card, resolvedAt, chosen: optionalText(row, 'chosen_action') };
}
