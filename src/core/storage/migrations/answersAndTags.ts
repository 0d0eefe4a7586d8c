import type { AppDatabase } from '../appDatabase.ts';
import { PINNED_TASK, UNENDED_ASK } from '../predicates.ts';
import { addColumns, columnStep, type Migration, sqlStep } from './migration.ts';

/** Whose turn a card's thread is stands on the card from here on; before, its last line told. */
export const INTERIM_ANSWERS_VERSION = 62;
/** From here on a card tells which reads and views its body uses. */
export const CARD_CONTRIBUTIONS_VERSION = 64;
/** From here on the captain can pin a task. */
export const TASK_PIN_VERSION = 67;
/** From here on identical tool calls of a task are counted across restarts. */
export const TOOL_REPETITION_VERSION = 70;
/** From here on a crewmate's answers to the steerwright's questions are kept. */
export const CREW_RESPONSE_VERSION = 73;

/** 60 to 73: who asked for what, whether it was answered, tags and pins. */
export const answersAndTags: readonly Migration[] = [
  columnStep(60, 'whether the captain asked for an automation', {
    schedules: { captain_requested: 'INTEGER NOT NULL DEFAULT 0' },
  }),
  columnStep(61, "whether a captain's message was answered; earlier ones are never judged", {
    captain_asks: {
      delivery: "TEXT NOT NULL DEFAULT 'legacy'",
      delivery_facts_json: 'TEXT',
      notice_card_id: 'TEXT',
    },
  }),
  {
    version: INTERIM_ANSWERS_VERSION,
    name: 'whose turn a thread is stands on the card',
    run: keepThreadHolds,
  },
  {
    version: 63,
    name: "the card that ended a captain's message",
    run: (db) => {
      addColumns(db, { captain_asks: { answer_card_id: 'TEXT', accepted_at: 'INTEGER', continues: 'TEXT' } });
      db.exec(`CREATE INDEX IF NOT EXISTS captain_asks_unended ON captain_asks (at) WHERE ${UNENDED_ASK}`);
    },
  },
  columnStep(CARD_CONTRIBUTIONS_VERSION, "the reads and views that a card's body uses", {
    cards: { reads_json: 'TEXT', sql_json: 'TEXT' },
  }),
  sqlStep(
    65,
    "a project's tags",
    `CREATE TABLE IF NOT EXISTS project_tags (
      id TEXT PRIMARY KEY,
      project_id TEXT NOT NULL,
      name TEXT NOT NULL,
      description TEXT NOT NULL DEFAULT '',
      revision INTEGER NOT NULL DEFAULT 1
    );
    CREATE INDEX IF NOT EXISTS project_tags_project ON project_tags (project_id)`,
  ),
  sqlStep(
    66,
    'the tags that tasks carry',
    `CREATE TABLE IF NOT EXISTS task_tags (
      task_id TEXT NOT NULL,
      tag_id TEXT NOT NULL,
      state TEXT NOT NULL,
      set_by TEXT NOT NULL,
      revision INTEGER,
      at INTEGER NOT NULL,
      PRIMARY KEY (task_id, tag_id)
    ) WITHOUT ROWID;
    CREATE INDEX IF NOT EXISTS task_tags_tag ON task_tags (tag_id, state)`,
  ),
  {
    version: TASK_PIN_VERSION,
    name: 'pinned tasks',
    run: (db) => {
      addColumns(db, { tasks: { pinned_at: 'INTEGER' } });
      db.exec(`CREATE INDEX IF NOT EXISTS tasks_pinned ON tasks (pinned_at) WHERE ${PINNED_TASK}`);
    },
  },
  columnStep(68, 'where an automation reads its events on, and since when looking fails', {
    schedules: { cursor: 'TEXT', failing_json: 'TEXT' },
  }),
  { version: 69, name: "a new profile's keys", run: startOnVimKeys },
  sqlStep(
    TOOL_REPETITION_VERSION,
    'identical tool calls with identical results',
    `CREATE TABLE IF NOT EXISTS tool_repetitions (
      task_id TEXT NOT NULL,
      tool TEXT NOT NULL,
      operation TEXT NOT NULL,
      result TEXT NOT NULL,
      completions INTEGER NOT NULL,
      failures INTEGER NOT NULL,
      unknown INTEGER NOT NULL,
      last_at INTEGER NOT NULL,
      noticed_at INTEGER,
      PRIMARY KEY (task_id, operation, result)
    ) WITHOUT ROWID`,
  ),
  columnStep(71, 'messages taken back or replaced', {
    captain_asks: { correction_of: 'TEXT', taken_back_at: 'INTEGER' },
  }),
  columnStep(72, 'the reply to a message, and where the message came through', {
    captain_asks: { reply_json: 'TEXT', through: 'TEXT' },
  }),
  {
    version: CREW_RESPONSE_VERSION,
    name: "the steerwright's questions to crewmates and their answers",
    run: (db) => {
      db.exec(`
        CREATE TABLE IF NOT EXISTS crew_requests (
          id TEXT PRIMARY KEY,
          task_id TEXT NOT NULL,
          question TEXT NOT NULL,
          session TEXT,
          message TEXT,
          target_session TEXT,
          inbox_id INTEGER,
          created_at INTEGER NOT NULL,
          cancelled_at INTEGER
        );
        CREATE INDEX IF NOT EXISTS crew_requests_task ON crew_requests (task_id, created_at);
        CREATE TABLE IF NOT EXISTS crew_responses (
          id INTEGER PRIMARY KEY AUTOINCREMENT,
          request_id TEXT NOT NULL,
          response_id TEXT NOT NULL,
          status TEXT NOT NULL,
          text TEXT NOT NULL,
          card_id TEXT,
          card_message_id INTEGER,
          inbox_id INTEGER,
          at INTEGER NOT NULL,
          UNIQUE (request_id, response_id, status)
        )`);
      addColumns(db, { captain_asks: { request_id: 'TEXT' } });
    },
  },
];

/** An open card whose thread ended in the captain's words still owes an answer to them. */
function keepThreadHolds(db: AppDatabase): void {
  addColumns(db, { cards: { awaiting: 'TEXT' } });
  db.exec(`UPDATE cards SET awaiting = 'answer' WHERE resolved_at IS NULL AND awaiting IS NULL AND (
    SELECT who FROM card_messages WHERE card_id = cards.id AND who <> 'host' ORDER BY id DESC LIMIT 1
  ) = 'captain'`);
}

/** Somebody who used the app before keeps the keys they know. */
function startOnVimKeys(db: AppDatabase): void {
  db.exec(`INSERT OR IGNORE INTO settings (key, value)
    SELECT 'keyboard', '{"version":2,"preset":"vim","keys":{}}'
    WHERE NOT EXISTS (SELECT 1 FROM settings) AND NOT EXISTS (SELECT 1 FROM tasks)
      AND NOT EXISTS (SELECT 1 FROM captain_asks)`);
}
