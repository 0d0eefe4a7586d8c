/*
 * Keeps two records of a task's conversations: one row for each conversation, overwritten with its
 * latest use, and a numbered list of observations that is only added to here. `record` feeds both:
 * it writes the conversation's row first, then compares the use with the task's newest observation
 * and calls `observe` if a fact differs. `observe` can also be called directly, without that
 * comparison. Both kinds of row are read through one helper for the columns they share.
 */
import { randomUUID } from 'node:crypto';
import type {
  TaskSession,
  TaskSessionObservation,
  TaskSessionObservationRecord,
} from '../../../shared/records/taskSession.ts';
import type { AppDatabase } from '../appDatabase.ts';
import { numberColumn, type Row, textColumn } from '../columns.ts';
import { prepared } from '../statements.ts';
import { textOrNull } from './savedFields.ts';

type UseOfSession = Omit<TaskSession, 'opened_at' | 'last_at'>;

/**
 * What `record` compares to decide on a new observation. `began` and `resume_token` are not among
 * them, so a change in those alone updates the session row and adds no observation.
 */
const FACTS = ['conversation', 'file', 'computer', 'device_id', 'provider', 'model', 'account_id'] as const;

/** The conversations that tasks had, whichever of them a task's resume pointer names now. */
export class TaskSessionStore {
  readonly #db: AppDatabase;

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  list(taskId: string): readonly TaskSession[] {
    const sql = 'SELECT * FROM task_sessions WHERE task_id = ? ORDER BY opened_at, rowid';
    return prepared(this.#db, sql)
      .all(taskId)
      .map((row) => ({
        ...factsOf(row),
        resume_token: textColumn(row, 'resume_token'),
        opened_at: numberColumn(row, 'opened_at'),
        last_at: numberColumn(row, 'last_at'),
      }));
  }

  observations(taskId: string): readonly TaskSessionObservationRecord[] {
    const sql = 'SELECT * FROM task_session_observations WHERE task_id = ? ORDER BY seq';
    return prepared(this.#db, sql).all(taskId).map(readObservation);
  }

  /** Keeps one use of a conversation, and what is seen of it where that differs from what was seen last. */
  record(taskId: string, use: UseOfSession, at: number): void {
    // `?10` fills both times on insert, but the update leaves `opened_at` alone: uses at 100 and
    // 250 give an `opened_at` of 100 and a `last_at` of 250.
    const sql = `INSERT INTO task_sessions (task_id, conversation, resume_token, file, computer, device_id, provider,
        model, account_id, opened_at, last_at, began)
      VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?10, ?11)
      ON CONFLICT (task_id, conversation) DO UPDATE SET resume_token = ?3, file = ?4, computer = ?5, device_id = ?6,
        provider = ?7, model = ?8, account_id = ?9, last_at = ?10, began = ?11`;
    prepared(this.#db, sql).run(
      taskId,
      use.conversation,
      use.resume_token,
      use.file,
      use.computer,
      use.device_id,
      use.provider,
      use.model,
      use.account_id,
      at,
      use.began,
    );
    // Only the task's newest observation counts, whichever conversation it was of: going from one
    // conversation to another and back gives three observations, not two.
    const newest = 'SELECT * FROM task_session_observations WHERE task_id = ? ORDER BY seq DESC LIMIT 1';
    const last = prepared(this.#db, newest).get(taskId);
    if (last !== undefined && FACTS.every((fact) => last[fact] === use[fact])) return;
    const { resume_token: _, ...seen } = use;
    this.observe(taskId, { ...seen, observed_at: at }, randomUUID());
  }

  /** Adds an observation exactly as given, also one like the last. */
  observe(taskId: string, seen: TaskSessionObservation, id: string): void {
    // `max` without grouping yields one row even when the task has no observations, so the first
    // gets seq 1; after a highest seq of 4 comes 5.
    const sql = `INSERT INTO task_session_observations (id, task_id, seq, conversation, file, computer, device_id,
        provider, model, account_id, began, observed_at)
      SELECT ?1, ?2, 1 + coalesce(max(seq), 0), ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?11
      FROM task_session_observations WHERE task_id = ?2`;
    prepared(this.#db, sql).run(
      id,
      taskId,
      seen.conversation,
      seen.file,
      seen.computer,
      seen.device_id,
      seen.provider,
      seen.model,
      seen.account_id,
      seen.began,
      seen.observed_at,
    );
  }
}

function factsOf(row: Row) {
  return {
    conversation: textColumn(row, 'conversation'),
    file: textOrNull(row, 'file'),
    computer: textOrNull(row, 'computer'),
    device_id: textOrNull(row, 'device_id'),
    provider: textOrNull(row, 'provider'),
    model: textOrNull(row, 'model'),
    account_id: textOrNull(row, 'account_id'),
    began: textOrNull(row, 'began'),
  };
}

function readObservation(row: Row): TaskSessionObservationRecord {
  return {
    ...factsOf(row),
    id: textColumn(row, 'id'),
    taskId: textColumn(row, 'task_id'),
    seq: numberColumn(row, 'seq'),
    observed_at: numberColumn(row, 'observed_at'),
  };
}
