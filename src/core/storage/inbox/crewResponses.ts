/*
 * Keeps the questions put to crewmates and the answers to them, and queues each as a row on an
 * inbox lane. A request puts a question on the task's lane; a submitted answer is checked against
 * that request, then queued for the steerwright. Row and record are written in one transaction,
 * and the record holds the row's inbox id. Whether an answer is awaited is worked out from the
 * saved rows on each call, not stored as a state.
 */
import { randomUUID } from 'node:crypto';
import type { AppDatabase } from '../appDatabase.ts';
import { optionalNumber, optionalText, textColumn } from '../columns.ts';
import { prepared } from '../statements.ts';
import type { InboxStore } from './inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from './recipients.ts';

/** Where a question comes from, and the crewmate's conversation that it is put to. */
export interface RequestOrigin {
  readonly session?: string | undefined;
  readonly message?: string | undefined;
  readonly targetSession?: string | undefined;
}

export interface CrewRequest extends RequestOrigin {
  readonly id: string;
  readonly taskId: string;
  readonly question: string;
}

/** One answer's identity: an answer that changes takes another response id, or another status. */
export interface CrewResponse {
  readonly requestId: string;
  readonly responseId: string;
  readonly status: string;
}

/** The line of a card's thread in which an answer was given. */
export interface CardLine {
  readonly cardId: string;
  readonly messageId: number;
}

export interface SavedCrewResponse extends CrewResponse {
  readonly text: string;
  readonly cardId: string | undefined;
  readonly cardMessageId: number | undefined;
}

/** What the steerwright asks crewmates and what they answer; both travel on the lanes. */
export class CrewResponses {
  readonly #db: AppDatabase;
  /**
   * Only `enqueue` is needed here, so this class can't read or clear a lane.
   */
  readonly #lanes: Pick<InboxStore, 'enqueue'>;
  readonly #now: () => number;

  constructor(db: AppDatabase, lanes: Pick<InboxStore, 'enqueue'>, now: () => number) {
    this.#db = db;
    this.#lanes = lanes;
    this.#now = now;
  }

  request(
    taskId: string,
    question: string,
    origin: RequestOrigin,
  ): { readonly request: CrewRequest; readonly inboxId: number } {
    // The id, task and question come after the spread, so nothing in `origin` can replace them.
    const request = { ...origin, id: randomUUID(), taskId, question };
    return this.#db.transaction(() => {
      const facts = { kind: 'steerwright-question', request: request.id, question } as const;
      // Enqueued first, because the request's own row stores the inbox id that this returns.
      const inboxId = this.#lanes.enqueue(taskId, { facts }, taskId);
      prepared(
        this.#db,
        `INSERT INTO crew_requests
          (id, task_id, question, session, message, target_session, inbox_id, created_at)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      ).run(
        request.id,
        taskId,
        question,
        origin.session ?? null,
        origin.message ?? null,
        origin.targetSession ?? null,
        inboxId,
        this.#now(),
      );
      return { request, inboxId };
    });
  }

  /** The steerwright's row is about the request, so that it outlives the task's end: somebody waits for the answer. */
  submit(response: CrewResponse, taskId: string, text: string, line?: CardLine): SavedCrewResponse {
    const { requestId, responseId, status } = response;
    return this.#db.transaction(() => {
      const asked = prepared(this.#db, 'SELECT * FROM crew_requests WHERE id = ?').get(requestId);
      // An unknown id leaves `asked` undefined, which also differs from `taskId`, so one check
      // covers both a missing request and another task's. The message is the same for both.
      if (asked?.task_id !== taskId) {
        throw new Error(
          `No question with the request_id "${requestId}" was put to you, so nothing was saved. Take the id from the question.`,
        );
      }
      // A repeat is looked up before anything is queued, so sending the same answer twice gives
      // the steerwright one row. The saved text is returned even if the new text differs.
      const saved = this.#saved(response);
      if (saved !== undefined) {
        // A repeat without a line is accepted wherever the first was given. One that names a line
        // must match it: saved on message 7, sent again with 9, it throws.
        if (line !== undefined && !isOn(saved, line)) {
          throw new Error(
            'This response was given on another card line. Another answer needs a new response identity.',
          );
        }
        return saved;
      }
      const facts = {
        kind: 'requested-response',
        request: {
          id: requestId,
          taskId,
          question: textColumn(asked, 'question'),
          message: optionalText(asked, 'message'),
        },
        status,
        text,
        line,
      } as const;
      // The row is keyed by the request id where a question's row has the task id, so purging the
      // task doesn't take it along.
      const inboxId = this.#lanes.enqueue(STEERWRIGHT_RECIPIENT, { facts }, requestId, 'crewmate-report');
      prepared(
        this.#db,
        `INSERT INTO crew_responses
          (request_id, response_id, status, text, card_id, card_message_id, inbox_id, at)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      ).run(
        requestId,
        responseId,
        status,
        text,
        line?.cardId ?? null,
        line?.messageId ?? null,
        inboxId,
        this.#now(),
      );
      return { ...response, text, cardId: line?.cardId, cardMessageId: line?.messageId };
    });
  }

  /**
   * The first cancellation keeps its time; a second, or an unknown id, changes nothing. This only
   * ends the waiting: `submit` doesn't look at `cancelled_at`, so a late answer is still saved and
   * queued.
   */
  cancel(requestId: string): void {
    const sql = 'UPDATE crew_requests SET cancelled_at = ? WHERE id = ? AND cancelled_at IS NULL';
    prepared(this.#db, sql).run(this.#now(), requestId);
  }

  /** The questions put to a task's crewmate whose answers are still to come, each with the row that carries it. */
  awaitedFrom(taskId: string): readonly { readonly id: string; readonly inboxId: number }[] {
    const sql = 'SELECT id, inbox_id FROM crew_requests WHERE task_id = ? ORDER BY created_at';
    return prepared(this.#db, sql)
      .all(taskId)
      .map((row) => ({ id: textColumn(row, 'id'), inboxId: Number(row.inbox_id) }))
      .filter(({ id }) => this.awaits(id));
  }

  /** Whether the answer is still to come: "not-yet-answered" is none. */
  awaits(requestId: string): boolean {
    // Any other status settles the request for good. After "answered", a later "not-yet-answered"
    // doesn't make it awaited again. An unknown id isn't awaited either.
    const sql = `SELECT 1 FROM crew_requests WHERE id = ? AND cancelled_at IS NULL AND NOT EXISTS (
      SELECT 1 FROM crew_responses WHERE request_id = crew_requests.id AND status <> 'not-yet-answered')`;
    return prepared(this.#db, sql).get(requestId) !== undefined;
  }

  /**
   * Request id, response id and status together identify an answer, so "r1" can be saved once as
   * "not-yet-answered" and once more as "answered".
   */
  #saved(response: CrewResponse): SavedCrewResponse | undefined {
    const { requestId, responseId, status } = response;
    const sql = 'SELECT * FROM crew_responses WHERE request_id = ? AND response_id = ? AND status = ?';
    const row = prepared(this.#db, sql).get(requestId, responseId, status);
    return (
      row && {
        requestId,
        responseId,
        status,
        text: textColumn(row, 'text'),
        cardId: optionalText(row, 'card_id'),
        cardMessageId: optionalNumber(row, 'card_message_id'),
      }
    );
  }
}

/**
 * An answer saved without a card line has both fields undefined, so it matches no line.
 */
function isOn({ cardId, cardMessageId }: SavedCrewResponse, line: CardLine): boolean {
  return cardId === line.cardId && cardMessageId === line.messageId;
}
