import type { AppDatabase } from '../appDatabase.ts';
import {
  ASK_EVENT,
  CAPTAIN_STEER,
  COMPACTION_CANDIDATE,
  CORRECTION,
  EVERY_STATUS,
  LIVE_TASK,
  MISSING_INVARIANTS,
  OPEN_CARD,
  RESOLVED_CARD,
  RESTART_EVENT,
  WORKING_COPY_PRESENT,
} from '../predicates.ts';
import { addColumns, columnStep, type Migration, sqlStep } from './migration.ts';
import { DELIVERY_TABLES } from './subRecords.ts';

/** From here on the change that a task delivers is a record of its own. */
export const CHANGES_VERSION = 99;
/** From here on the captain's own words stay apart from the files folded into a message. */
export const CAPTAIN_TEXT_VERSION = 100;
/** From here on the clock's housekeeping reads only the rows it acts on. */
export const HOUSEKEEPING_INDEXES_MIGRATION_VERSION = 104;
/** From here on a review that the host raised holds its builder by its verdict, not by a link. */
export const REVIEW_EDGES_VERSION = 107;

/** 98 to 107: changes, the captain's own words, and indexes that keep repeated reads off the closed history. */
export const changesAndIndexes: readonly Migration[] = [
  columnStep(98, 'jobs that the quit stopped', { jobs: { stopped_by_quit: 'INTEGER NOT NULL DEFAULT 0' } }),
  {
    version: CHANGES_VERSION,
    name: 'the change that a task carries, with each version named of it',
    run: (db) => {
      db.exec(`
        CREATE TABLE IF NOT EXISTS changes (
          task_id TEXT PRIMARY KEY,
          repo_id TEXT,
          branch TEXT,
          pr_number INTEGER,
          pr_url TEXT,
          label TEXT,
          created_at INTEGER NOT NULL,
          updated_at INTEGER NOT NULL
        );
        CREATE INDEX IF NOT EXISTS changes_pull ON changes (repo_id, pr_number) WHERE pr_number IS NOT NULL;
        CREATE TABLE IF NOT EXISTS change_versions (
          task_id TEXT NOT NULL,
          fact TEXT NOT NULL,
          head_sha TEXT NOT NULL,
          pr_number INTEGER,
          PRIMARY KEY (task_id, fact)
        ) WITHOUT ROWID`);
      projectChanges(db);
    },
  },
  {
    version: CAPTAIN_TEXT_VERSION,
    name: "the captain's own words",
    run: (db) => {
      addColumns(db, {
        card_messages: { captain_text: 'TEXT' },
        captain_asks: { captain_text: 'TEXT' },
        task_events: { captain_text: 'TEXT' },
      });
      db.exec(`
        CREATE INDEX IF NOT EXISTS task_events_captain_source ON task_events (task_id, id DESC)
          WHERE ${CAPTAIN_STEER};
        CREATE UNIQUE INDEX IF NOT EXISTS decisions_correction_source ON decisions (wake) WHERE ${CORRECTION}`);
    },
  },
  sqlStep(
    101,
    "every task's status and close without its record, and rows that lack what they must have",
    `CREATE INDEX IF NOT EXISTS tasks_missing_invariants ON tasks (id) WHERE ${MISSING_INVARIANTS};
    CREATE INDEX IF NOT EXISTS tasks_status_reads ON tasks (status, closed_at, id, device_id)
      WHERE ${EVERY_STATUS}`,
  ),
  sqlStep(
    102,
    'live work, and the live parts of a task',
    `CREATE INDEX IF NOT EXISTS tasks_live ON tasks (status, kind, created_at) WHERE ${LIVE_TASK};
    CREATE INDEX IF NOT EXISTS tasks_live_parts ON tasks (parent_id) WHERE ${LIVE_TASK}`,
  ),
  sqlStep(
    103,
    'events that a long timeline may fold',
    `CREATE INDEX IF NOT EXISTS task_events_compaction ON task_events (task_id, at, id)
      WHERE ${COMPACTION_CANDIDATE}`,
  ),
  sqlStep(
    HOUSEKEEPING_INDEXES_MIGRATION_VERSION,
    'working copies that are left, open cards, and cards by when they left',
    `CREATE INDEX IF NOT EXISTS task_executions_present ON task_executions (task_id)
      WHERE ${WORKING_COPY_PRESENT};
    CREATE INDEX IF NOT EXISTS cards_open ON cards (created_at) WHERE ${OPEN_CARD};
    CREATE INDEX IF NOT EXISTS cards_resolved ON cards (resolved_at) WHERE ${RESOLVED_CARD}`,
  ),
  sqlStep(
    105,
    "the tasks that a captain's message reached",
    `CREATE INDEX IF NOT EXISTS task_events_asks ON task_events (ref, task_id) WHERE ${ASK_EVENT}`,
  ),
  sqlStep(
    106,
    'what became of a task at a restart',
    `CREATE INDEX IF NOT EXISTS task_events_restarts ON task_events (task_id, id DESC) WHERE ${RESTART_EVENT}`,
  ),
  {
    version: REVIEW_EDGES_VERSION,
    name: 'no wait of a builder on the review that the host raised on it',
    run: (db) =>
      db.exec(`DELETE FROM task_links WHERE type = 'blocks' AND actor = 'host'
        AND to_id = (SELECT parent_id FROM tasks WHERE id = task_links.from_id)
        AND 'host:review' = (
          SELECT json_extract(value_json, '$.kind_source') FROM task_routing_requests
          WHERE task_id = task_links.from_id
        )`),
  },
];

/** Where the delivery facts name a version of the change. */
const VERSION_FACTS = [
  ['checks', '$.headSha', 'delivered'],
  ['checks', '$.ciWatch.head', 'watched'],
  ['evidence', '$.validationHead', 'validated'],
  ['evidence', '$.reviewSha', 'reviewed'],
  ['evidence', '$.reviewCarrySha', 'review-carried'],
] as const;

/**
 * One change for each live task with a pull request or a branch; the delivery facts stay where they are. A
 * saved version doesn't say which pull request it was read on, so none is put beside it.
 */
function projectChanges(db: AppDatabase): void {
  db.exec(`INSERT OR IGNORE INTO changes
      (task_id, repo_id, branch, pr_number, pr_url, label, created_at, updated_at)
    SELECT * FROM (
      SELECT task.id, task.repo_id, nullif(execution.branch, '') AS branch,
        json_extract(evidence.value_json, '$.prNumber') AS pr_number,
        json_extract(evidence.value_json, '$.prUrl'), json_extract(evidence.value_json, '$.changeLabel'),
        task.created_at, coalesce(task.updated_at, task.created_at)
      FROM tasks task
      LEFT JOIN task_executions execution ON execution.task_id = task.id
      LEFT JOIN ${DELIVERY_TABLES.evidence} evidence ON evidence.task_id = task.id
      WHERE task.${LIVE_TASK}
    ) WHERE branch IS NOT NULL OR pr_number IS NOT NULL`);
  for (const [group, path, fact] of VERSION_FACTS) {
    db.exec(`INSERT OR IGNORE INTO change_versions (task_id, fact, head_sha)
      SELECT change.task_id, '${fact}', json_extract(facts.value_json, '${path}')
      FROM changes change JOIN ${DELIVERY_TABLES[group]} facts ON facts.task_id = change.task_id
      WHERE json_type(facts.value_json, '${path}') = 'text'`);
  }
}
