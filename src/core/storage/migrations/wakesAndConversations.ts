/*
 * Rewrites the stored inbox payloads into one envelope form, then adds the tables and columns for
 * wakes, messages, conversations and automations. Only version 48 works through stored values; the
 * later steps make room, and rows that exist already take the defaults of new columns, such as
 * `enabled` and revision 1 for a schedule. Several rules rest on the keys alone: `inbox_once`
 * holds a pair of `ref` and `once` a single time, and `inbox_acknowledged` has one row for each
 * recipient and matter.
 */
import type { AppDatabase } from '../appDatabase.ts';
import { OPEN_ASK } from '../predicates.ts';
import { addColumns, columnStep, type Migration, sqlStep } from './migration.ts';

/** 48 to 59: typed wakes, what became of a captain's message, conversations, and the runs of an automation. */
export const wakesAndConversations: readonly Migration[] = [
  { version: 48, name: 'lane rows hold a typed envelope', run: wrapPayloads },
  sqlStep(
    49,
    'wakes that go out once for each fact',
    `CREATE TABLE IF NOT EXISTS inbox_once (
      ref TEXT NOT NULL,
      once TEXT NOT NULL,
      at INTEGER NOT NULL,
      PRIMARY KEY (ref, once)
    ) WITHOUT ROWID`,
  ),
  sqlStep(
    50,
    'the newest wake that a lane acknowledged about each matter',
    `CREATE TABLE IF NOT EXISTS inbox_acknowledged (
      recipient TEXT NOT NULL,
      ref TEXT NOT NULL,
      inbox_id INTEGER NOT NULL,
      content_hash TEXT NOT NULL,
      at INTEGER NOT NULL,
      PRIMARY KEY (recipient, ref)
    ) WITHOUT ROWID`,
  ),
  {
    version: 51,
    name: "the turn that read a captain's message, and how the message found its task",
    // Written out rather than as a `columnStep`, because an index has to follow the columns in the
    // same version.
    run: (db) => {
      // SQLite adds a NOT NULL column only with a default that isn't NULL. Messages that are
      // already stored thus count as `closed`, while the other two columns stay NULL for them.
      addColumns(db, {
        captain_asks: {
          turn_state: "TEXT NOT NULL DEFAULT 'closed'",
          attached_via: 'TEXT',
          hint_task_id: 'TEXT',
        },
      });
      // SQLite uses a partial index only for queries whose own condition implies this one, which
      // is why the condition is shared. Changing `OPEN_ASK` later doesn't change an index that
      // exists, since `IF NOT EXISTS` looks at the name alone.
      db.exec(`CREATE INDEX IF NOT EXISTS captain_asks_open ON captain_asks (at) WHERE ${OPEN_ASK}`);
    },
  },
  columnStep(52, 'messages typed under a card, and files pasted with a message', {
    captain_asks: { typed_under_card: 'TEXT', typed_under_line: 'INTEGER', message_files_json: 'TEXT' },
  }),
  sqlStep(
    53,
    'the conversations a task had',
    `CREATE TABLE IF NOT EXISTS task_sessions (
      task_id TEXT NOT NULL,
      conversation TEXT NOT NULL,
      resume_token TEXT NOT NULL,
      file TEXT,
      computer TEXT,
      device_id TEXT,
      provider TEXT,
      model TEXT,
      account_id TEXT,
      opened_at INTEGER NOT NULL,
      last_at INTEGER NOT NULL,
      began TEXT,
      PRIMARY KEY (task_id, conversation)
    )`,
  ),
  sqlStep(
    54,
    'where and on what a conversation was seen to run',
    `CREATE TABLE IF NOT EXISTS task_session_observations (
      id TEXT PRIMARY KEY,
      task_id TEXT NOT NULL,
      seq INTEGER NOT NULL,
      conversation TEXT NOT NULL,
      file TEXT,
      computer TEXT,
      device_id TEXT,
      provider TEXT,
      model TEXT,
      account_id TEXT,
      began TEXT,
      observed_at INTEGER NOT NULL,
      UNIQUE (task_id, seq)
    )`,
  ),
  sqlStep(
    55,
    'answers put on a card and not sent yet',
    `CREATE TABLE IF NOT EXISTS card_drafts (
      card_id TEXT PRIMARY KEY,
      lifecycle_id TEXT,
      revision INTEGER NOT NULL,
      parts_json TEXT NOT NULL
    )`,
  ),
  columnStep(56, "an automation's name, state, project and last fire", {
    schedules: {
      name: 'TEXT',
      state: "TEXT NOT NULL DEFAULT 'enabled'",
      revision: 'INTEGER NOT NULL DEFAULT 1',
      project_id: 'TEXT',
      last_fired: 'INTEGER',
    },
  }),
  sqlStep(
    57,
    'the runs of an automation',
    `CREATE TABLE IF NOT EXISTS schedule_runs (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      schedule_id TEXT NOT NULL,
      planned_at INTEGER,
      fired_at INTEGER NOT NULL,
      catch_up INTEGER NOT NULL DEFAULT 0,
      delivery TEXT NOT NULL DEFAULT 'waiting',
      inbox_id INTEGER,
      handled_at INTEGER,
      details_json TEXT
    );
    CREATE INDEX IF NOT EXISTS schedule_runs_rule ON schedule_runs (schedule_id, id);
    CREATE INDEX IF NOT EXISTS schedule_runs_row ON schedule_runs (inbox_id) WHERE inbox_id IS NOT NULL`,
  ),
  sqlStep(
    58,
    'the page that a run of an automation leaves for the next',
    `CREATE TABLE IF NOT EXISTS schedule_notes (
      schedule_id TEXT NOT NULL,
      version INTEGER NOT NULL,
      text TEXT NOT NULL,
      author TEXT NOT NULL,
      at INTEGER NOT NULL,
      rule_revision INTEGER NOT NULL,
      PRIMARY KEY (schedule_id, version)
    )`,
  ),
  sqlStep(
    59,
    "what a person's own panels keep",
    `CREATE TABLE IF NOT EXISTS personal_store (
      panel TEXT NOT NULL,
      key TEXT NOT NULL,
      value_json TEXT NOT NULL,
      written_at INTEGER NOT NULL,
      PRIMARY KEY (panel, key)
    ) WITHOUT ROWID`,
  ),
];

/** Plain words become an envelope that holds them; what already reads as an envelope stays as it is. */
function wrapPayloads(db: AppDatabase): void {
  // `hello` becomes `{"v":1,"text":"hello"}`, and `{"v":2,"text":"a"}` is wrapped whole, as a
  // string. The CASE matters: `json_extract` raises an error on text that isn't JSON, so validity
  // must be settled first. `IS NOT 1` is also true when `v` is missing, where `<>` would give NULL
  // and skip the row. `json_type` gives NULL only for an absent path, so an envelope whose text is
  // JSON null still counts as one. What this writes passes the test, so a second run wraps nothing
  // twice.
  db.exec(`UPDATE inbox SET payload = json_object('v', 1, 'text', payload)
    WHERE CASE WHEN json_valid(payload) THEN
      json_extract(payload, '$.v') IS NOT 1
      OR coalesce(json_type(payload, '$.text'), json_type(payload, '$.facts')) IS NULL
    ELSE 1 END`);
}
