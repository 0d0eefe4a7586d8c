/*
 * Lists schema steps in ascending version order for migrate, which runs each pending one and then
 * records its version in the ledger. Pending steps are picked by their position in the whole list,
 * so one that is inserted, dropped or moved here shifts those behind it. Tables and indexes are
 * created only if they don't exist yet. Steps that only add columns or run fixed SQL use the
 * helpers; the others have a run of their own, because an index or a backfill there depends on a
 * column added just before.
 */
import { addColumn, addColumns, columnStep, type Migration, sqlStep } from './migration.ts';

/** 74 to 86: where work came from, what a project's changes wait for, and the rest of a card. */
export const besideTasks: readonly Migration[] = [
  sqlStep(
    74,
    'where a task came from; the first origin saved stands',
    `CREATE TABLE IF NOT EXISTS task_origins (
      task_id TEXT PRIMARY KEY,
      origin_json TEXT NOT NULL,
      at INTEGER NOT NULL
    )`,
  ),
  sqlStep(
    75,
    'the other tasks that read an event, and how the two are joined',
    `CREATE TABLE IF NOT EXISTS task_event_concerns (
      event_id INTEGER NOT NULL,
      task_id TEXT NOT NULL,
      relation TEXT NOT NULL,
      via_task_id TEXT NOT NULL,
      PRIMARY KEY (event_id, task_id)
    ) WITHOUT ROWID;
    CREATE INDEX IF NOT EXISTS task_event_concerns_task ON task_event_concerns (task_id, event_id)`,
  ),
  sqlStep(
    76,
    'typed references from a task to another task or thing',
    `CREATE TABLE IF NOT EXISTS task_references (
      task_id TEXT NOT NULL,
      kind TEXT NOT NULL,
      ref TEXT NOT NULL,
      target_id TEXT,
      actor TEXT NOT NULL,
      recorded_at INTEGER NOT NULL,
      PRIMARY KEY (task_id, kind, ref)
    );
    CREATE INDEX IF NOT EXISTS task_references_target ON task_references (target_id, kind)
      WHERE target_id IS NOT NULL`,
  ),
  columnStep(77, 'contributing through a fork, and checks switched off', {
    repos: { contribution_json: 'TEXT', no_checks_at: 'INTEGER' },
  }),
  columnStep(78, 'approved changes that go in together', {
    repos: { batch_gap: 'INTEGER', batch_json: 'TEXT' },
  }),
  {
    version: 79,
    name: 'Activity lines as facts that any language can word, and runs that rewrite their one line',
    // The column has to exist before the index that names it. The index allows one line for each
    // run_id, so a second plain insert with the same id fails, while lines without a run stay out
    // of it and can be many. An upsert on run_id must repeat the index's WHERE in its conflict
    // target, or SQLite doesn't match this partial index.
    run: (db) => {
      addColumns(db, { activity_lines: { said_json: 'TEXT', run_id: 'TEXT' } });
      db.exec(
        'CREATE UNIQUE INDEX IF NOT EXISTS activity_lines_run ON activity_lines (run_id) WHERE run_id IS NOT NULL',
      );
    },
  },
  sqlStep(
    80,
    "the captain's clicks that moved a task",
    `CREATE TABLE IF NOT EXISTS task_card_clicks (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      task_id TEXT NOT NULL,
      operation TEXT NOT NULL,
      card_id TEXT,
      at INTEGER NOT NULL
    );
    CREATE INDEX IF NOT EXISTS task_card_clicks_time ON task_card_clicks (at)`,
  ),
  sqlStep(
    81,
    'cost limits, and the tasks that passed theirs',
    `CREATE TABLE IF NOT EXISTS cost_limits (
      scope TEXT NOT NULL,
      id TEXT NOT NULL,
      limit_json TEXT NOT NULL,
      PRIMARY KEY (scope, id)
    ) WITHOUT ROWID;
    CREATE TABLE IF NOT EXISTS cost_holds (
      task_id TEXT PRIMARY KEY,
      spent_usd REAL NOT NULL,
      limit_usd REAL NOT NULL,
      at INTEGER NOT NULL
    )`,
  ),
  {
    version: 82,
    name: "a reviewer's own cards",
    // Not unique, so one review task can have several cards. Cards without one take no room in the
    // index, and a lookup by equality on review_task_id can still use it.
    run: (db) => {
      addColumns(db, { cards: { review_task_id: 'TEXT' } });
      db.exec(
        'CREATE INDEX IF NOT EXISTS cards_review ON cards (review_task_id) WHERE review_task_id IS NOT NULL',
      );
    },
  },
  columnStep(83, 'every other field of a card and of a thread line', {
    cards: { details_json: 'TEXT' },
    card_messages: { revision_json: 'TEXT', details_json: 'TEXT' },
  }),
  columnStep(84, 'cards that repeat another; empty means nobody said', {
    cards: { duplicate_of: 'TEXT', duplicate_note: 'TEXT', duplicate_at: 'INTEGER' },
  }),
  {
    version: 85,
    name: "waits that also hold the waiter's merge and close, as every wait did until now",
    run: (db) => {
      // The default gives every link that is already saved a 0, which alone would end the hold
      // that older waits had.
      const added = addColumn(db, 'task_links', 'holds_merge', 'INTEGER NOT NULL DEFAULT 0');
      // Runs only when the column is new: an old 'blocks' link goes from 0 to 1 and other types
      // stay at 0. If the column was there already, a 0 may have been chosen for a link, and this
      // update would overwrite it.
      if (added) db.exec("UPDATE task_links SET holds_merge = 1 WHERE type = 'blocks'");
    },
  },
  sqlStep(
    86,
    'panels that were stopped',
    `CREATE TABLE IF NOT EXISTS panel_stops (
      panel TEXT NOT NULL,
      incident_id TEXT NOT NULL,
      reason TEXT NOT NULL,
      at INTEGER NOT NULL,
      silent_ms INTEGER,
      termination TEXT,
      version TEXT,
      PRIMARY KEY (panel, incident_id)
    )`,
  ),
];
