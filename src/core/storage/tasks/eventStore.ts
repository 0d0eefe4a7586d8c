import type { AskAttachment } from '../../../shared/records/ask.ts';
import { TASK_ACTORS, type TaskActor } from '../../../shared/records/task.ts';
import {
  type ConcernedEvent,
  TASK_RELATIONS,
  type TaskConcern,
  type TaskEvent,
  type TaskEventData,
  type TaskEventKind,
} from '../../../shared/records/taskEvent.ts';
import type { AppDatabase } from '../appDatabase.ts';
import { flagColumn, jsonColumn, numberColumn, optionalText, type Row, textColumn } from '../columns.ts';
import { ASK_EVENT, COMPACTABLE, RESTART_EVENT } from '../predicates.ts';
import { prepared } from '../statements.ts';
import { recordSchema } from './executionStore.ts';
import { knownWord, textOrNull } from './savedFields.ts';

export type NewTaskEvent = Omit<TaskEvent, 'id' | 'kind'> & { readonly kind: TaskEventKind };

/** What became of a task at a restart, as its newest such line says. */
export interface RestartObservation {
  readonly id: number;
  readonly at: number;
  readonly text: string;
  readonly outcome: string;
}

/** How many of a long timeline's newest lines are never folded. */
const KEPT_WHOLE = 20;

const OF_TASK = 'SELECT * FROM task_events WHERE task_id = ?';

/** The timelines of tasks, and whom each line concerns besides its own task. */
export class TaskEventStore {
  readonly #db: AppDatabase;

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  add(event: NewTaskEvent, concerns: Iterable<TaskConcern> = []): TaskEvent {
    const { taskId, at, actor, kind, text, data, ref, feed, captainText } = event;
    const sql = `INSERT INTO task_events (task_id, at, actor, kind, text, data_json, ref, feed, captain_text)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`;
    const saved = prepared(this.#db, sql).run(
      taskId,
      at,
      actor,
      kind,
      text,
      data && JSON.stringify(data),
      ref,
      Number(feed),
      captainText ?? null,
    );
    const id = Number(saved.lastInsertRowid);
    for (const { taskId: reader, relation, viaTaskId } of concerns) {
      const concern = `INSERT OR IGNORE INTO task_event_concerns (event_id, task_id, relation, via_task_id)
        VALUES (?, ?, ?, ?)`;
      prepared(this.#db, concern).run(id, reader, relation, viaTaskId);
    }
    return { ...event, id };
  }

  timeline(taskId: string): readonly TaskEvent[] {
    return prepared(this.#db, `${OF_TASK} ORDER BY at, id`).all(taskId).map(readEvent);
  }

  /** The lines of other tasks that concern this one. */
  concerning(taskId: string): readonly ConcernedEvent[] {
    const sql = `SELECT event.*, concern.relation, concern.via_task_id
      FROM task_event_concerns concern JOIN task_events event ON event.id = concern.event_id
      WHERE concern.task_id = ? ORDER BY event.at, event.id`;
    return prepared(this.#db, sql)
      .all(taskId)
      .map((row) => ({
        ...readEvent(row),
        relation: knownWord(TASK_RELATIONS, row, 'relation') ?? 'related',
        viaTaskId: textColumn(row, 'via_task_id'),
      }));
  }

  /**
   * Folds the oldest lines that may be folded into one, so that the timeline holds no more than `cap`. What was
   * said and decided, and what another task reads, stays word for word, however long that makes it.
   */
  fold(taskId: string, cap: number): void {
    const past = prepared(this.#db, 'SELECT 1 FROM task_events WHERE task_id = ? LIMIT 1 OFFSET ?');
    if (past.get(taskId, cap) === undefined) return;
    const count = prepared(this.#db, 'SELECT count(*) AS count FROM task_events WHERE task_id = ?').get(
      taskId,
    );
    const needed = Number(count?.count) - cap + 1;
    const sql = `SELECT id, at, kind, data_json FROM task_events WHERE task_id = ? AND ${COMPACTABLE}
      ORDER BY at, id LIMIT ?`;
    const oldest = prepared(this.#db, sql).all(taskId, needed + KEPT_WHOLE);
    const folded = oldest.slice(0, Math.max(0, Math.min(needed, oldest.length - KEPT_WHOLE)));
    const first = folded[0];
    const last = folded.at(-1);
    if (first === undefined || last === undefined || first === last) return;
    for (const row of folded) {
      if (row !== last)
        prepared(this.#db, 'DELETE FROM task_events WHERE id = ?').run(numberColumn(row, 'id'));
    }
    const lines = folded.reduce((sum, row) => sum + linesIn(row), 0);
    const earlier = jsonColumn(first, 'data_json', recordSchema)?.since;
    const since = first.kind === 'compacted' && typeof earlier === 'number' ? earlier : first.at;
    const rewrite = `UPDATE task_events SET kind = 'compacted', actor = 'host', text = ?, data_json = ?, ref = NULL,
      feed = 0, captain_text = NULL WHERE id = ?`;
    prepared(this.#db, rewrite).run(
      `${lines} earlier lines`,
      JSON.stringify({ lines, since }),
      numberColumn(last, 'id'),
    );
  }

  /** How the captain's messages are tied to tasks, in the order in which they were. */
  attachmentsOf(askIds: readonly string[]): readonly AskAttachment[] {
    const sql = `SELECT ref, task_id, at, data_json FROM task_events
      WHERE ref IN (SELECT value FROM json_each(?)) AND ${ASK_EVENT} ORDER BY id`;
    return prepared(this.#db, sql).all(JSON.stringify(askIds)).map(readAttachment);
  }

  /** The captain's messages that reached a task. */
  attachmentsTo(taskId: string): readonly AskAttachment[] {
    const sql = `SELECT ref, task_id, at, data_json FROM task_events WHERE task_id = ? AND ${ASK_EVENT} ORDER BY id`;
    return prepared(this.#db, sql).all(taskId).map(readAttachment);
  }

  /** Replaces what the line of a message on a task says of their tie. */
  changeAttachment(askId: string, taskId: string, data: TaskEventData): void {
    const sql = `UPDATE task_events SET data_json = ? WHERE ref = ? AND task_id = ? AND ${ASK_EVENT}`;
    prepared(this.#db, sql).run(JSON.stringify(data), askId, taskId);
  }

  /** The newest typed result that a report of the task carried. */
  latestResult(taskId: string): { readonly at: number; readonly value: unknown } | undefined {
    const sql = `${OF_TASK} AND kind = 'report' AND json_type(data_json, '$.result') IS NOT NULL
      ORDER BY at DESC, id DESC LIMIT 1`;
    const row = prepared(this.#db, sql).get(taskId);
    return row && { at: numberColumn(row, 'at'), value: jsonColumn(row, 'data_json', recordSchema)?.result };
  }

  /** The task's newest line of a kind, of those that are not older than `since`. */
  newest(taskId: string, kind: TaskEventKind, since = 0): TaskEvent | undefined {
    const sql = `${OF_TASK} AND at >= ? AND kind = ? ORDER BY at DESC, id DESC LIMIT 1`;
    const row = prepared(this.#db, sql).get(taskId, since, kind);
    return row && readEvent(row);
  }

  /** When somebody last did something on the task after that time. That a message named it is no such thing. */
  lastActAt(taskId: string, actor: TaskActor, after: number): number | undefined {
    const sql = `SELECT at FROM task_events WHERE task_id = ? AND at > ? AND actor = ? AND kind != 'ask'
      ORDER BY at DESC LIMIT 1`;
    const row = prepared(this.#db, sql).get(taskId, after, actor);
    return row && numberColumn(row, 'at');
  }

  restartObservation(taskId: string): RestartObservation | undefined {
    const sql = `SELECT id, at, text, json_extract(data_json, '$.restartOutcome') AS outcome FROM task_events
      WHERE task_id = ? AND ${RESTART_EVENT} ORDER BY id DESC LIMIT 1`;
    const row = prepared(this.#db, sql).get(taskId);
    return (
      row && {
        id: numberColumn(row, 'id'),
        at: numberColumn(row, 'at'),
        text: textColumn(row, 'text'),
        outcome: String(row.outcome),
      }
    );
  }
}

function linesIn(row: Row): number {
  const lines = row.kind === 'compacted' ? jsonColumn(row, 'data_json', recordSchema)?.lines : undefined;
  return typeof lines === 'number' ? lines : 1;
}

function readEvent(row: Row): TaskEvent {
  const captainText = optionalText(row, 'captain_text');
  return {
    id: numberColumn(row, 'id'),
    taskId: textColumn(row, 'task_id'),
    at: numberColumn(row, 'at'),
    actor: knownWord(TASK_ACTORS, row, 'actor') ?? 'host',
    kind: textColumn(row, 'kind'),
    text: textColumn(row, 'text'),
    ref: textOrNull(row, 'ref'),
    data: jsonColumn(row, 'data_json', recordSchema) ?? null,
    feed: flagColumn(row, 'feed'),
    ...(captainText !== undefined && { captainText }),
  };
}

function readAttachment(row: Row): AskAttachment {
  const data = jsonColumn(row, 'data_json', recordSchema) ?? {};
  return {
    askId: textColumn(row, 'ref'),
    taskId: textColumn(row, 'task_id'),
    at: numberColumn(row, 'at'),
    via: typeof data.via === 'string' ? data.via : '',
    started: data.started === true,
    tie: data.tie === true,
  };
}
