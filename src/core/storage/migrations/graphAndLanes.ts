/*
 * Lists steps 20 to 34, which link tasks, keep replaced card versions and widen the tables for
 * lanes, tasks, cards and schedules. Most only create tables or add columns. Step 29 also reads
 * saved rows: it goes through the open cards, parses their actions and records the ids of actions
 * that declare no effect, leaving the cards themselves unchanged. Parsing never throws on bad
 * text, so one unreadable card can't stop the upgrade.
 */
import type { AppDatabase } from '../appDatabase.ts';
import { columnStep, type Migration, sqlStep } from './migration.ts';

/** 20 to 34: links between tasks, replaced cards, the retries of a lane, and what a started task waits on. */
export const graphAndLanes: readonly Migration[] = [
  sqlStep(
    20,
    'links between tasks',
    `CREATE TABLE IF NOT EXISTS task_links (
      from_id TEXT NOT NULL,
      to_id TEXT NOT NULL,
      type TEXT NOT NULL,
      actor TEXT NOT NULL,
      created_at INTEGER NOT NULL,
      PRIMARY KEY (from_id, to_id, type)
    );
    CREATE INDEX IF NOT EXISTS task_links_to ON task_links (to_id, type)`,
  ),
  columnStep(21, 'what a timeline event is about, and whether the feed tells it', {
    task_events: { ref: 'TEXT', feed: 'INTEGER NOT NULL DEFAULT 0' },
  }),
  sqlStep(
    22,
    'the versions that an open card had before',
    `CREATE TABLE IF NOT EXISTS card_revisions (
      card_id TEXT NOT NULL,
      revision INTEGER NOT NULL,
      kind TEXT,
      title TEXT NOT NULL,
      body TEXT NOT NULL,
      actions_json TEXT NOT NULL,
      created_at INTEGER NOT NULL,
      replaced_at INTEGER NOT NULL,
      replaced_by TEXT NOT NULL,
      PRIMARY KEY (card_id, revision)
    )`,
  ),
  {
    version: 23,
    name: 'what a lane row is about, who it comes from, and its digest for repeats',
    run: (db) => {
      // Borrows the `run` of a column step built on the spot. That `run` uses neither the version,
      // the name nor the time, so the empty name and the 0 reach nothing.
      columnStep(23, '', { inbox: { ref: 'TEXT', origin: 'TEXT', content_hash: 'TEXT' } }).run(db, 0);
      // Comes after `ref` is added. Rows without a `ref` stay out of the index, so it serves only
      // queries that rule out NULL, such as `ref = ?`.
      db.exec('CREATE INDEX IF NOT EXISTS inbox_ref ON inbox (ref) WHERE ref IS NOT NULL');
    },
  },
  columnStep(24, 'the retry ladder of a lane row', {
    inbox: {
      failures: 'INTEGER NOT NULL DEFAULT 0',
      failing_since: 'INTEGER',
      next_attempt_at: 'INTEGER',
    },
  }),
  columnStep(25, 'rows that a restart cut, and rows set aside', {
    inbox: { cuts: 'INTEGER NOT NULL DEFAULT 0', escalated_at: 'INTEGER' },
  }),
  sqlStep(
    26,
    'which account serves a task, and why',
    `CREATE TABLE IF NOT EXISTS account_decisions (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      at INTEGER NOT NULL,
      task_id TEXT NOT NULL,
      provider TEXT NOT NULL,
      account_id TEXT,
      reasons_json TEXT NOT NULL DEFAULT '[]'
    );
    CREATE INDEX IF NOT EXISTS account_decisions_task ON account_decisions (task_id, id)`,
  ),
  columnStep(27, 'automations on one day of the week or at one moment, in a time zone', {
    schedules: { moment: 'INTEGER', days: 'TEXT', time_zone: 'TEXT' },
  }),
  columnStep(28, 'who answers a card', { cards: { answered_by: 'TEXT' } }),
  {
    version: 29,
    name: "open cards from before actions declared an effect: a click on them only tells the card's author",
    run: (db, now) => {
      db.exec(`CREATE TABLE IF NOT EXISTS card_effect_backfill (
        card_id TEXT PRIMARY KEY,
        action_ids_json TEXT NOT NULL,
        at INTEGER NOT NULL
      )`);
      // The table has to exist by now, because the function prepares an INSERT into it before it
      // looks at a card.
      noteCardsWithoutEffects(db, now);
    },
  },
  columnStep(30, 'what holds a task', { tasks: { gate_json: 'TEXT' } }),
  columnStep(31, 'how long a crewmate has been idle, and what was done about it', {
    tasks: {
      idle_since: 'INTEGER',
      recovery_rung: 'INTEGER NOT NULL DEFAULT 0',
      recovery_count: 'INTEGER NOT NULL DEFAULT 0',
      recovery_at: 'INTEGER',
    },
  }),
  columnStep(32, 'starts that could not begin, and work moved back to the backlog', {
    tasks: { start_notice: 'TEXT', backlog_since: 'INTEGER' },
  }),
  columnStep(33, 'work on another computer', { tasks: { device_id: 'TEXT', placement_json: 'TEXT' } }),
  columnStep(34, 'the level that routing chose', { tasks: { difficulty: 'TEXT' } }),
];

/** Cards whose actions don't read as a list keep their text and get no row. */
function noteCardsWithoutEffects(db: AppDatabase, now: number): void {
  // `card_id` is the primary key, so a card noted before keeps its first row and time instead of
  // failing the step.
  const insert = db.prepare(
    'INSERT OR IGNORE INTO card_effect_backfill (card_id, action_ids_json, at) VALUES (?, ?, ?)',
  );
  for (const card of db.prepare('SELECT id, actions_json FROM cards WHERE resolved_at IS NULL').all()) {
    // '[{"id":"merge-pr"},{"id":"later"}]' gives both ids, stored as '["merge-pr","later"]'. A
    // card whose actions all declare an effect gives an empty list and gets no row.
    const ids = actionsWithoutEffect(String(card.actions_json));
    if (ids.length > 0) insert.run(String(card.id), JSON.stringify(ids), now);
  }
}

/**
 * Returns the ids in the order of the list, repeats included, and an empty list for text it can't
 * use.
 */
function actionsWithoutEffect(actionsJson: string): string[] {
  let actions: unknown;
  try {
    actions = JSON.parse(actionsJson);
  } catch {
    // Text cut short, such as '[{"id":"merge-pr"', ends here; throwing would fail the whole
    // upgrade.
    return [];
  }
  // Valid JSON can still be no list, such as '{"id":"merge-pr"}'.
  if (!Array.isArray(actions)) return [];
  // Returning one id or none filters and maps in one pass. Only the presence of the key counts, so
  // an action with `"effect":null` has declared one. Entries without a text `id` are dropped, as
  // nothing could name them.
  return actions.flatMap((action: unknown) =>
    typeof action === 'object' &&
    action !== null &&
    'id' in action &&
    typeof action.id === 'string' &&
    !('effect' in action)
      ? [action.id]
      : [],
  );
}
