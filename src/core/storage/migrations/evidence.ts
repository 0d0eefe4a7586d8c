/*
 * Lists steps 35 to 47, which create the tables for card observations, supervision outcomes and
 * quota snapshots and widen tables that are already there. Order matters: step 41 adds columns to
 * the table that step 40 creates. Plain steps go through `sqlStep` or `columnStep`; steps 42 and
 * 47 write out their own `run`, because each must add columns first and then run SQL that names
 * them. Tables and indexes are created only if absent and `addColumns` skips a column that exists,
 * so running over a schema that has them adds nothing.
 */
import { addColumns, columnStep, type Migration, sqlStep } from './migration.ts';

/** 35 to 47: what a card showed and what came of it, and the records beside tasks. */
export const evidence: readonly Migration[] = [
  sqlStep(
    35,
    'what a card offered, who looked, what was chosen and how it left',
    `CREATE TABLE IF NOT EXISTS card_observations (
      seq INTEGER PRIMARY KEY AUTOINCREMENT,
      id TEXT NOT NULL UNIQUE,
      card_id TEXT NOT NULL,
      task_id TEXT,
      lifecycle_id TEXT,
      offer_id TEXT,
      kind TEXT NOT NULL,
      schema_version INTEGER NOT NULL DEFAULT 1,
      capture_version INTEGER NOT NULL DEFAULT 1,
      recorded_at INTEGER NOT NULL,
      actor TEXT NOT NULL,
      source TEXT NOT NULL,
      payload_json TEXT NOT NULL DEFAULT '{}'
    );
    CREATE INDEX IF NOT EXISTS card_observations_card ON card_observations (card_id, seq);
    CREATE INDEX IF NOT EXISTS card_observations_task ON card_observations (task_id, seq)`,
  ),
  columnStep(36, "a card's author, its opening and the version it offers", {
    cards: { author: 'TEXT', lifecycle_id: 'TEXT', offer_id: 'TEXT' },
  }),
  columnStep(37, 'a live browser or page on a card', { cards: { attachment_json: 'TEXT' } }),
  columnStep(38, "the author's word on a card's risk", { cards: { risk_json: 'TEXT' } }),
  columnStep(39, 'how often a provider refused a lane row with the same words', {
    inbox: { refusal: 'TEXT', refusals: 'INTEGER' },
  }),
  sqlStep(
    40,
    'how reports were sorted, and what was done about idle crewmates',
    `CREATE TABLE IF NOT EXISTS supervision_outcomes (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      at INTEGER NOT NULL,
      task_id TEXT NOT NULL,
      rule TEXT NOT NULL,
      verdict TEXT,
      words TEXT,
      facts_json TEXT,
      summary TEXT,
      wake_kind TEXT
    );
    CREATE INDEX IF NOT EXISTS supervision_outcomes_task ON supervision_outcomes (task_id, id)`,
  ),
  columnStep(41, 'what the captain should have heard of; empty means nobody said', {
    supervision_outcomes: { missed_escalation: 'INTEGER', missed_note: 'TEXT', missed_at: 'INTEGER' },
  }),
  {
    version: 42,
    name: 'the project a repository belongs to, and how it was added',
    // `kind` can be NOT NULL on a table with rows only because it has a default: SQLite refuses
    // such a column without one. Repositories already saved read as 'project'.
    run: (db) => {
      addColumns(db, {
        repos: { kind: "TEXT NOT NULL DEFAULT 'project'", setup_kind: 'TEXT', project_id: 'TEXT' },
      });
      // Needs the column added above. A repository 'r1' gets 'proj-r1'; one that already names a
      // project keeps it.
      db.exec("UPDATE repos SET project_id = 'proj-' || id WHERE project_id IS NULL");
    },
  },
  columnStep(43, 'the code host of a repository', { repos: { forge_kind: 'TEXT', forge_host: 'TEXT' } }),
  columnStep(44, "where a repository's tasks run, and what belongs to it", {
    repos: { runs_on: 'TEXT', scope: 'TEXT' },
  }),
  columnStep(45, 'automations on an outside event', {
    schedules: { integration: 'TEXT', event: 'TEXT', filter_json: 'TEXT', waits_for: 'TEXT' },
  }),
  sqlStep(
    46,
    'readings of the allowances',
    `CREATE TABLE IF NOT EXISTS quota_snapshots (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      at INTEGER NOT NULL,
      snapshot_json TEXT NOT NULL
    )`,
  ),
  {
    version: 47,
    name: 'usage by account, with cached and reasoning tokens and where a price comes from',
    // None of these columns has a default, so usage saved earlier reads NULL in them, which stays
    // distinct from a counted 0.
    run: (db) => {
      addColumns(db, {
        usage_records: {
          account_id: 'TEXT',
          cache_read: 'INTEGER',
          cache_write: 'INTEGER',
          reasoning: 'INTEGER',
          cost_source: 'TEXT',
        },
      });
      // Must follow `addColumns`, since `account_id` may not exist before it. With `at` second,
      // the index also serves one account's records over a span of time.
      db.exec('CREATE INDEX IF NOT EXISTS usage_records_account ON usage_records (account_id, at)');
    },
  },
];
