import { columnStep, type Migration, sqlStep } from './migration.ts';

/** 1 to 16: what the app keeps from its first day, with a task as one wide row. */
export const firstRecord: readonly Migration[] = [
  sqlStep(
    1,
    'settings, one row for each choice',
    'CREATE TABLE IF NOT EXISTS settings (key TEXT PRIMARY KEY, value TEXT NOT NULL) WITHOUT ROWID',
  ),
  sqlStep(
    2,
    'tasks',
    `CREATE TABLE IF NOT EXISTS tasks (
      id TEXT PRIMARY KEY,
      kind TEXT NOT NULL DEFAULT 'work',
      title TEXT NOT NULL DEFAULT '',
      prompt TEXT NOT NULL DEFAULT '',
      repo_id TEXT,
      repo_dir TEXT NOT NULL DEFAULT '',
      worktree_dir TEXT NOT NULL DEFAULT '',
      branch TEXT NOT NULL DEFAULT '',
      status TEXT NOT NULL,
      created_at INTEGER NOT NULL
    )`,
  ),
  sqlStep(
    3,
    "a task's timeline",
    `CREATE TABLE IF NOT EXISTS task_events (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      task_id TEXT NOT NULL,
      at INTEGER NOT NULL,
      actor TEXT NOT NULL,
      kind TEXT NOT NULL,
      text TEXT NOT NULL DEFAULT '',
      data_json TEXT
    );
    CREATE INDEX IF NOT EXISTS task_events_timeline ON task_events (task_id, at, id)`,
  ),
  sqlStep(
    4,
    'cards',
    `CREATE TABLE IF NOT EXISTS cards (
      id TEXT PRIMARY KEY,
      task_id TEXT,
      kind TEXT,
      priority INTEGER NOT NULL DEFAULT 0,
      title TEXT NOT NULL DEFAULT '',
      meta TEXT NOT NULL DEFAULT '',
      body TEXT NOT NULL DEFAULT '',
      actions_json TEXT NOT NULL DEFAULT '[]',
      status TEXT NOT NULL DEFAULT 'ready',
      created_at INTEGER NOT NULL,
      resolved_at INTEGER,
      chosen_action TEXT
    );
    CREATE INDEX IF NOT EXISTS cards_task ON cards (task_id, created_at)`,
  ),
  sqlStep(
    5,
    "a card's thread",
    `CREATE TABLE IF NOT EXISTS card_messages (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      card_id TEXT NOT NULL,
      who TEXT NOT NULL,
      text TEXT NOT NULL,
      at INTEGER NOT NULL
    );
    CREATE INDEX IF NOT EXISTS card_messages_card ON card_messages (card_id, id)`,
  ),
  sqlStep(
    6,
    'lanes of wakes and steers',
    `CREATE TABLE IF NOT EXISTS inbox (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      recipient TEXT NOT NULL,
      payload TEXT NOT NULL,
      created_at INTEGER NOT NULL,
      delivered_at INTEGER,
      attempts INTEGER NOT NULL DEFAULT 0
    );
    CREATE INDEX IF NOT EXISTS inbox_lane ON inbox (recipient, id)`,
  ),
  sqlStep(
    7,
    'repositories',
    `CREATE TABLE IF NOT EXISTS repos (
      id TEXT PRIMARY KEY,
      name TEXT NOT NULL,
      path TEXT NOT NULL,
      origin TEXT,
      created_at INTEGER NOT NULL DEFAULT 0
    )`,
  ),
  columnStep(8, 'how finished work of a repository is handled', {
    repos: {
      delivery: "TEXT NOT NULL DEFAULT 'local-only'",
      autonomy: 'INTEGER NOT NULL DEFAULT 0',
      rigor: "TEXT NOT NULL DEFAULT 'standard'",
    },
  }),
  sqlStep(
    9,
    'automations',
    `CREATE TABLE IF NOT EXISTS schedules (
      id TEXT PRIMARY KEY,
      spec_kind TEXT NOT NULL,
      interval_minutes INTEGER,
      hour INTEGER,
      minute INTEGER,
      prompt TEXT NOT NULL,
      next_fire INTEGER,
      created_at INTEGER NOT NULL
    )`,
  ),
  sqlStep(
    10,
    'the usage ledger',
    `CREATE TABLE IF NOT EXISTS usage_records (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      task_id TEXT NOT NULL,
      at INTEGER NOT NULL,
      provider TEXT,
      model TEXT,
      input INTEGER,
      output INTEGER,
      cost REAL
    );
    CREATE INDEX IF NOT EXISTS usage_records_task ON usage_records (task_id, id);
    CREATE INDEX IF NOT EXISTS usage_records_time ON usage_records (at)`,
  ),
  sqlStep(
    11,
    'background jobs that run',
    `CREATE TABLE IF NOT EXISTS jobs (
      id TEXT PRIMARY KEY,
      owner_id TEXT NOT NULL,
      command TEXT NOT NULL,
      started_at INTEGER NOT NULL
    )`,
  ),
  sqlStep(
    12,
    'lines of the Activity feed',
    `CREATE TABLE IF NOT EXISTS activity_lines (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      at INTEGER NOT NULL,
      kind TEXT NOT NULL,
      text TEXT NOT NULL,
      task_key TEXT
    )`,
  ),
  sqlStep(
    13,
    'decisions',
    `CREATE TABLE IF NOT EXISTS decisions (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      at INTEGER NOT NULL,
      kind TEXT NOT NULL,
      task_id TEXT,
      wake TEXT,
      facts_json TEXT
    );
    CREATE INDEX IF NOT EXISTS decisions_task ON decisions (task_id, id)`,
  ),
  sqlStep(
    14,
    'which model a task runs on, and why',
    `CREATE TABLE IF NOT EXISTS routing_decisions (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      at INTEGER NOT NULL,
      task_id TEXT NOT NULL,
      provider TEXT,
      model TEXT,
      bucket TEXT,
      served TEXT,
      rule TEXT,
      reasons_json TEXT NOT NULL DEFAULT '[]',
      facts_json TEXT
    );
    CREATE INDEX IF NOT EXISTS routing_decisions_task ON routing_decisions (task_id, id)`,
  ),
  sqlStep(
    15,
    "the captain's messages",
    `CREATE TABLE IF NOT EXISTS captain_asks (
      id TEXT PRIMARY KEY,
      text TEXT NOT NULL,
      at INTEGER NOT NULL,
      task_id TEXT,
      attachments_json TEXT
    );
    CREATE INDEX IF NOT EXISTS captain_asks_time ON captain_asks (at);
    CREATE INDEX IF NOT EXISTS captain_asks_task ON captain_asks (task_id, at)`,
  ),
  columnStep(16, "a task's conversation and the account it runs on", {
    tasks: { session_file: 'TEXT', account_id: 'TEXT' },
  }),
];
