/*
 * Turns a task's single state word into a status, an activity and a reason for closing, then sorts
 * tasks into projects and numbers them there. Version 17 adds the columns that the later steps
 * fill, 18 makes the projects before it builds keys from them, and 19 puts a unique index on the
 * finished keys. The numbering ends by setting each project's `next_seq` just past its highest
 * number.
 */
import type { AppDatabase } from '../appDatabase.ts';
import { projectIdOfRepo, projectKeyFrom, SCRATCH_PROJECT } from '../projectKey.ts';
import { addColumns, type Migration, sqlStep } from './migration.ts';

/** From here on the view `task_records` is what readers of a task read. */
export const TASK_RECORD_VERSION = 19;

/** 17 to 19: a task gets a key, a project, a parent, and a status apart from what its crewmate does. */
export const taskRecord: readonly Migration[] = [
  {
    version: 17,
    name: "the task record's own columns, and its status out of the one state word",
    run: (db) => {
      addColumns(db, {
        tasks: {
          key: 'TEXT',
          seq: 'INTEGER',
          project_id: 'TEXT',
          parent_id: 'TEXT',
          activity: 'TEXT',
          closed_reason: 'TEXT',
          priority: 'INTEGER NOT NULL DEFAULT 2',
          goal: 'TEXT',
          intent_json: 'TEXT',
          outcome: 'TEXT',
          outcome_summary: 'TEXT',
          delivery_json: 'TEXT',
          shape_json: 'TEXT',
          assignee: 'TEXT',
          model: 'TEXT',
          start_policy: "TEXT NOT NULL DEFAULT 'when-ready'",
          workspace_state: "TEXT NOT NULL DEFAULT 'none'",
          updated_at: 'INTEGER',
          started_at: 'INTEGER',
          closed_at: 'INTEGER',
        },
      });
      // Needs the new `activity` and `closed_reason` columns.
      splitStateWords(db);
      // The time of creation stands in where no update is known. A `worktree_dir` that is empty or
      // NULL fails the test and leaves the default `none`.
      db.exec(`
        UPDATE tasks SET updated_at = created_at WHERE updated_at IS NULL;
        UPDATE tasks SET workspace_state = 'present' WHERE worktree_dir <> ''`);
    },
  },
  {
    version: 18,
    name: 'projects, and a key for each task',
    run: (db, now) => {
      db.exec(`
        CREATE TABLE IF NOT EXISTS projects (
          id TEXT PRIMARY KEY,
          key TEXT NOT NULL,
          name TEXT NOT NULL,
          archived_at INTEGER,
          next_seq INTEGER NOT NULL DEFAULT 1,
          created_at INTEGER NOT NULL
        );
        CREATE UNIQUE INDEX IF NOT EXISTS projects_key ON projects (key)`);
      makeProjects(db, now);
      // Must follow `makeProjects`: a key begins with its project's key, and a task whose project
      // has no row gets none.
      giveTaskKeys(db);
    },
  },
  sqlStep(
    TASK_RECORD_VERSION,
    'finding a task by its key, and the parts of a task',
    `CREATE UNIQUE INDEX IF NOT EXISTS tasks_key ON tasks (key);
    CREATE INDEX IF NOT EXISTS tasks_parent ON tasks (parent_id) WHERE parent_id IS NOT NULL`,
  ),
];

/** What each word of the one state that a task used to have says in the record's terms. */
const STATE_WORDS: Readonly<
  Record<string, readonly [status: string, activity: string | null, reason: string | null]>
> = {
  queued: ['open', null, null],
  starting: ['active', 'starting', null],
  running: ['active', 'running', null],
  idle: ['active', 'idle', null],
  interrupted: ['active', 'interrupted', null],
  merged: ['done', null, 'merged'],
  landed: ['done', null, 'landed'],
  finished: ['done', null, 'finished'],
  answered: ['done', null, 'answered'],
  settled: ['done', null, 'settled'],
  cancelled: ['dropped', null, 'cancelled'],
  discarded: ['dropped', null, 'discarded'],
  superseded: ['dropped', null, 'superseded'],
  failed: ['dropped', null, 'failed'],
};

/** A word that isn't listed stays as the status, with nothing beside it. */
function splitStateWords(db: AppDatabase): void {
  const split = db.prepare('UPDATE tasks SET status = ?, activity = ?, closed_reason = ? WHERE status = ?');
  // The statuses written here (`open`, `active`, `done`, `dropped`) aren't words of the list, so
  // no row is split twice and a second run changes nothing. `merged`, for one, becomes `done` with
  // the reason `merged`. A new word that equals one of those statuses would break this.
  for (const [word, [status, activity, reason]] of Object.entries(STATE_WORDS)) {
    split.run(status, activity, reason, word);
  }
}

function makeProjects(db: AppDatabase, now: number): void {
  // Holds the keys given out in this run. A repeated key would break the unique index, and `OR
  // IGNORE` would then leave that project out without an error.
  const taken = new Set<string>();
  const insert = db.prepare('INSERT OR IGNORE INTO projects (id, key, name, created_at) VALUES (?, ?, ?, ?)');
  const make = (id: string, key: string, name: string) => {
    taken.add(key);
    insert.run(id, key, name, now);
  };
  // Scratch comes first, so that its key is in `taken` before any repository asks for one.
  make(SCRATCH_PROJECT.id, SCRATCH_PROJECT.key, SCRATCH_PROJECT.name);
  // The oldest repository chooses its key first, and the rowid settles equal times, so the outcome
  // doesn't depend on how the rows happen to be read.
  for (const repo of db.prepare('SELECT id, name FROM repos ORDER BY created_at, rowid').all()) {
    const name = String(repo.name);
    make(projectIdOfRepo(String(repo.id)), projectKeyFrom(name, taken), name);
  }
}

/** Tasks are numbered within their project, oldest first; one of a repository nobody knows is Scratch's. */
function giveTaskKeys(db: AppDatabase): void {
  // The prefix `proj-` has to agree with the ids from `projectIdOfRepo`, or the task falls to
  // Scratch. So does a task without a repository, since joining text to NULL gives NULL.
  db.prepare(
    `UPDATE tasks SET project_id = coalesce((SELECT id FROM projects WHERE id = 'proj-' || tasks.repo_id), ?)
     WHERE project_id IS NULL`,
  ).run(SCRATCH_PROJECT.id);
  // In a project with the key `AB`, tasks made at 5 and 9 become `AB-1` and `AB-2`, and `next_seq`
  // becomes 3; a project without tasks gets 1. Equal times are settled by rowid. A task that has a
  // key keeps it.
  db.exec(`
    UPDATE tasks SET seq = numbered.seq, key = numbered.key
    FROM (
      SELECT task.id, row_number() OVER own AS seq, project.key || '-' || row_number() OVER own AS key
      FROM tasks task JOIN projects project ON project.id = task.project_id
      WINDOW own AS (PARTITION BY task.project_id ORDER BY task.created_at, task.rowid)
    ) numbered
    WHERE tasks.id = numbered.id AND tasks.key IS NULL;
    UPDATE projects SET next_seq = 1 + coalesce((SELECT max(seq) FROM tasks WHERE project_id = projects.id), 0)`);
}
