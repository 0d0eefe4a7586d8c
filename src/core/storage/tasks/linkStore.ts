/*
 * Keeps directed, typed links between tasks as rows of `task_links`, where the two ends and the
 * type together identify a link. Lookups and listings pass a condition to one shared reader, which
 * turns rows into links and drops those whose type isn't known. Adding and removing write straight
 * to the table, and nothing is cached here, so each read asks the database again.
 */
import { TASK_ACTORS } from '../../../shared/records/task.ts';
import { TASK_LINK_TYPES, type TaskLink, type TaskLinkType } from '../../../shared/records/taskLink.ts';
import type { AppDatabase } from '../appDatabase.ts';
import { flagColumn, numberColumn, type Row, textColumn } from '../columns.ts';
import { prepared } from '../statements.ts';
import { knownWord } from './savedFields.ts';

type LinkEnds = Pick<TaskLink, 'fromId' | 'toId' | 'type'>;

const LINK = 'from_id = ? AND to_id = ? AND type = ?';

/** The typed links between tasks. */
export class TaskLinkStore {
  readonly #db: AppDatabase;

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  get({ fromId, toId, type }: LinkEnds): TaskLink | undefined {
    return this.#read(`WHERE ${LINK}`, fromId, toId, type)[0];
  }

  listFrom(fromId: string): readonly TaskLink[] {
    return this.#read('WHERE from_id = ? ORDER BY created_at, rowid', fromId);
  }

  listTo(toId: string, type: TaskLinkType): readonly TaskLink[] {
    return this.#read('WHERE to_id = ? AND type = ? ORDER BY created_at, rowid', toId, type);
  }

  /** Every link that the task is an end of. */
  around(id: string): readonly TaskLink[] {
    // Outgoing links come first, then incoming ones, each part oldest first. A link from a task to
    // itself matches both ends, so the second query leaves it out and it is listed once.
    return [
      ...this.listFrom(id),
      ...this.#read('WHERE to_id = ? AND from_id <> ? ORDER BY created_at, rowid', id, id),
    ];
  }

  all(): readonly TaskLink[] {
    return this.#read('ORDER BY created_at, rowid');
  }

  /** Adds the link; one that is there keeps its maker and time, and takes over whether it holds a merge. */
  put({ fromId, toId, type, actor, createdAt, holdsMerge }: TaskLink): void {
    const sql = `INSERT INTO task_links (from_id, to_id, type, actor, created_at, holds_merge)
      VALUES (?, ?, ?, ?, ?, ?)
      ON CONFLICT (from_id, to_id, type) DO UPDATE SET holds_merge = excluded.holds_merge`;
    prepared(this.#db, sql).run(fromId, toId, type, actor, createdAt, Number(holdsMerge));
  }

  remove({ fromId, toId, type }: LinkEnds): boolean {
    return prepared(this.#db, `DELETE FROM task_links WHERE ${LINK}`).run(fromId, toId, type).changes > 0;
  }

  /**
   * `condition` becomes part of the SQL text, so it must be fixed text from this class; ids and
   * types go in as bound values, in the order of the question marks.
   */
  #read(condition: string, ...values: readonly string[]): readonly TaskLink[] {
    return prepared(this.#db, `SELECT * FROM task_links ${condition}`)
      .all(...values)
      .flatMap(readLink);
  }
}

/** A link of a type that this build doesn't know joins nothing here. */
function readLink(row: Row): readonly TaskLink[] {
  const type = knownWord(TASK_LINK_TYPES, row, 'type');
  if (type === undefined) return [];
  // An unknown actor doesn't drop the link as an unknown type does: it reads as `host`.
  return [
    {
      fromId: textColumn(row, 'from_id'),
      toId: textColumn(row, 'to_id'),
      type,
      actor: knownWord(TASK_ACTORS, row, 'actor') ?? 'host',
      createdAt: numberColumn(row, 'created_at'),
      holdsMerge: flagColumn(row, 'holds_merge'),
    },
  ];
}
