/*
 * Moves what a task kept in one wide row, partly as JSON text, into tables with one owner each,
 * then rebuilds `tasks` without the columns that were moved. Versions 87 to 91 make the places, 92
 * copies the data, 93 and 94 reshape the copies, and 97 drops the originals, so the order must
 * hold or data is lost. `SHAPE_TABLES` and `DELIVERY_TABLES` drive both the making of the tables
 * and the writers that fill them. Text that can't be read as a JSON object is kept word for word
 * in `task_unread_texts`.
 */
import { DELIVERY_FIELDS_BY_GROUP, type DeliveryGroup } from '../../../shared/records/taskDelivery.ts';
import {
  REFERENCE_KIND_OF,
  SHAPE_FIELDS_BY_OWNER,
  type ShapeOwner,
} from '../../../shared/records/workShape.ts';
import type { AppDatabase } from '../appDatabase.ts';
import { START_UNDER_WAY } from '../predicates.ts';
import { addColumns, columnStep, columnsOf, type Migration, sqlStep } from './migration.ts';

/** From here on a task's brief, execution, shape and delivery are records of their own beside its row. */
export const SUB_RECORDS_VERSION = 92;
/** From here on what a task's own policies ask is a record apart from its shape. */
export const TASK_POLICIES_VERSION = 93;
/** From here on the task's row no longer has the columns that its sub-records took over. */
export const TASK_RECORD_RETIREMENT_VERSION = 97;

/** Where each owner of shape fields keeps them as one JSON object for a task. */
export const SHAPE_TABLES = {
  contract: 'task_contracts',
  placement: 'task_placements',
  program: 'task_programs',
  routing: 'task_routing_requests',
  workspace: 'task_workspaces',
} as const satisfies Partial<Record<ShapeOwner, string>>;

/** Where each group of delivery facts is kept as one JSON object for a task. */
export const DELIVERY_TABLES = {
  evidence: 'task_delivery_evidence',
  checks: 'task_delivery_checks',
  permissions: 'task_permissions',
  stories: 'task_delivery_stories',
  course: 'task_delivery_course',
} as const satisfies Record<DeliveryGroup, string>;

/** What of a task's row is kept with its execution. */
export const EXECUTION_COLUMNS = [
  'repo_dir',
  'worktree_dir',
  'branch',
  'workspace_state',
  'assignee',
  'model',
  'account_id',
  'session_file',
  'placement_json',
  'start_notice',
  'idle_since',
  'recovery_rung',
  'recovery_count',
  'recovery_at',
] as const;

/** What of a task's row is kept with its specification. */
export const SPECIFICATION_COLUMNS = ['goal', 'prompt', 'intent_json'] as const;

/** Every column of the wide row that a sub-record took over. */
export const RETIRED_COLUMNS: readonly string[] = [
  ...SPECIFICATION_COLUMNS,
  ...EXECUTION_COLUMNS,
  'shape_json',
  'delivery_json',
];

/**
 * Called while `subRecords` is being built, so this constant must stand above it. The check lets
 * in objects only: `[1]` is valid JSON but fails the pattern, and so does an object with a space
 * before its brace.
 */
const jsonTable = (table: string): string =>
  `CREATE TABLE IF NOT EXISTS ${table} (
    task_id TEXT PRIMARY KEY,
    value_json TEXT NOT NULL CHECK (json_valid(value_json) AND value_json GLOB '{*}')
  ) WITHOUT ROWID;`;

/** 87 to 97: each part of a task's record gets an owner and a table, and the wide row is retired. */
export const subRecords: readonly Migration[] = [
  {
    version: 87,
    name: "a task's specifications, of which the task names the current one",
    run: (db) => {
      // AUTOINCREMENT never gives out an id again, so a task's `specification_id` can't come to
      // mean a later row after a delete.
      db.exec(`
        CREATE TABLE IF NOT EXISTS task_specifications (
          id INTEGER PRIMARY KEY AUTOINCREMENT,
          task_id TEXT NOT NULL,
          goal TEXT,
          prompt TEXT NOT NULL,
          intent_json TEXT,
          created_at INTEGER NOT NULL
        );
        CREATE INDEX IF NOT EXISTS task_specifications_task ON task_specifications (task_id, id)`);
      // The column starts as NULL, which `moveToSubRecords` reads as "not moved yet".
      addColumns(db, { tasks: { specification_id: 'INTEGER' } });
    },
  },
  sqlStep(
    88,
    "the facts of a task's execution",
    `CREATE TABLE IF NOT EXISTS task_executions (
      task_id TEXT PRIMARY KEY,
      repo_dir TEXT NOT NULL DEFAULT '',
      worktree_dir TEXT NOT NULL DEFAULT '',
      branch TEXT NOT NULL DEFAULT '',
      workspace_state TEXT NOT NULL DEFAULT 'none',
      assignee TEXT,
      model TEXT,
      account_id TEXT,
      session_file TEXT,
      placement_json TEXT,
      built_on_json TEXT,
      start_attempt TEXT,
      start_notice TEXT,
      idle_since INTEGER,
      recovery_rung INTEGER NOT NULL DEFAULT 0,
      recovery_count INTEGER NOT NULL DEFAULT 0,
      recovery_at INTEGER
    );
    CREATE INDEX IF NOT EXISTS task_executions_starting ON task_executions (task_id) WHERE ${START_UNDER_WAY}`,
  ),
  sqlStep(89, "a task's work shape, by owner", Object.values(SHAPE_TABLES).map(jsonTable).join('\n')),
  sqlStep(
    90,
    "the facts of a task's delivery, by group",
    Object.values(DELIVERY_TABLES).map(jsonTable).join('\n'),
  ),
  sqlStep(
    91,
    'saved texts that no reader can read, kept as they were',
    `CREATE TABLE IF NOT EXISTS task_unread_texts (
      task_id TEXT NOT NULL,
      field TEXT NOT NULL,
      text TEXT NOT NULL,
      PRIMARY KEY (task_id, field)
    )`,
  ),
  { version: SUB_RECORDS_VERSION, name: 'the wide row moves into its sub-records', run: moveToSubRecords },
  {
    version: TASK_POLICIES_VERSION,
    name: "what a task's own policies ask",
    run: (db) => {
      db.exec(`CREATE TABLE IF NOT EXISTS task_policies (
        task_id TEXT PRIMARY KEY,
        autonomy_ask INTEGER,
        delivery_ask TEXT,
        rigor_ask TEXT,
        revision INTEGER NOT NULL DEFAULT 0
      )`);
      // Comes after the table is made, because `movePolicyAsks` prepares its insert before it
      // reads any row.
      movePolicyAsks(db);
    },
  },
  { version: 94, name: 'teaching became ongoing work', run: keepOngoingWork },
  columnStep(
    95,
    'what must outlast a folded timeline: the current wait, the last plan, the stop, a settle asked for',
    {
      tasks: {
        waiting_on: 'TEXT',
        waiting_since: 'INTEGER',
        plan_json: 'TEXT',
        stopped_at: 'INTEGER',
        pending_settle_json: 'TEXT',
      },
    },
  ),
  sqlStep(
    96,
    'numbers that only rise',
    `CREATE TABLE IF NOT EXISTS sequences (
      name TEXT PRIMARY KEY,
      value INTEGER NOT NULL
    ) WITHOUT ROWID`,
  ),
  {
    version: TASK_RECORD_RETIREMENT_VERSION,
    name: 'the wide row loses the columns that its sub-records took over',
    run: retireWideRow,
  },
];

function moveToSubRecords(db: AppDatabase): void {
  // The insert must run before the update: both pick tasks whose `specification_id` is NULL, and
  // the update looks up the id that the insert has just made. Once the ids are set, running this
  // again adds no second specification. The execution columns are joined from one list for both
  // sides, so each value lands under its own name.
  db.exec(`
    INSERT INTO task_specifications (task_id, goal, prompt, intent_json, created_at)
      SELECT id, goal, prompt, intent_json, created_at FROM tasks WHERE specification_id IS NULL ORDER BY rowid;
    UPDATE tasks SET specification_id = (SELECT id FROM task_specifications WHERE task_id = tasks.id)
      WHERE specification_id IS NULL;
    INSERT OR IGNORE INTO task_executions (task_id, ${EXECUTION_COLUMNS.join(', ')})
      SELECT id, ${EXECUTION_COLUMNS.join(', ')} FROM tasks`);
  const keepUnread = db.prepare(
    'INSERT OR IGNORE INTO task_unread_texts (task_id, field, text) VALUES (?, ?, ?)',
  );
  // Reads one JSON column of each task and hands the parsed object to `move`. Text that `objectIn`
  // refuses, such as `[1]` or a cut-off object, is saved under the column's name instead, since
  // version 97 drops the column itself.
  const moveObject = (
    column: 'shape_json' | 'delivery_json',
    move: (taskId: string, fields: Record<string, unknown>) => void,
  ) => {
    for (const row of db
      .prepare(`SELECT id, ${column} AS text FROM tasks WHERE ${column} IS NOT NULL`)
      .all()) {
      const fields = objectIn(String(row.text));
      if (fields) move(String(row.id), fields);
      else keepUnread.run(String(row.id), column, String(row.text));
    }
  };
  // A shape owner without a table in `SHAPE_TABLES` has its fields written to the contract, just
  // like fields that nobody owns.
  const shapes = groupWriter(db, SHAPE_TABLES, SHAPE_FIELDS_BY_OWNER, 'contract');
  const references = referenceWriter(db);
  // References are taken out first, so a field saved as a reference isn't also written into a
  // shape table.
  moveObject('shape_json', (taskId, fields) => shapes(taskId, references(taskId, fields)));
  moveObject('delivery_json', groupWriter(db, DELIVERY_TABLES, DELIVERY_FIELDS_BY_GROUP, 'evidence'));
}

/** Writes each field into its group's table; a field that no group names goes with the rest. */
function groupWriter(
  db: AppDatabase,
  tables: Readonly<Record<string, string>>,
  fieldsOf: Readonly<Record<string, readonly string[]>>,
  rest: string,
): (taskId: string, fields: Record<string, unknown>) => void {
  const groups = Object.entries(tables).map(([group, table]) => ({
    group,
    insert: db.prepare(`INSERT OR IGNORE INTO ${table} (task_id, value_json) VALUES (?, ?)`),
  }));
  // Built from the groups that have a table, not from all of `fieldsOf`; this is what sends the
  // fields of other groups to `rest`.
  const groupOf = new Map(
    groups.flatMap(({ group }) => (fieldsOf[group] ?? []).map((field) => [field, group] as const)),
  );
  return (taskId, fields) => {
    // With `a` owned by `routing`, `b` by nobody and `contract` as the rest, `{a: 1, b: 2}`
    // becomes `{a: 1}` for routing and `{b: 2}` for the contract.
    const parts = Object.groupBy(Object.entries(fields), ([field]) => groupOf.get(field) ?? rest);
    for (const { group, insert } of groups) {
      const part = parts[group];
      // A group without fields gets no row, so a missing row means that nothing was saved for it,
      // and an empty object writes nothing at all.
      if (part) insert.run(taskId, JSON.stringify(Object.fromEntries(part)));
    }
  };
}

/** Saves the fields that name other tasks as references, and answers the fields that are left. */
function referenceWriter(
  db: AppDatabase,
): (taskId: string, fields: Record<string, unknown>) => Record<string, unknown> {
  // The select from `tasks` takes the time from the task's own `created_at` and writes nothing if
  // the task is gone. A ref may be an id or a key; when it matches neither, `target_id` is NULL
  // and the ref is still kept as it was written.
  const insert = db.prepare(
    `INSERT OR IGNORE INTO task_references (task_id, kind, ref, target_id, actor, recorded_at)
     SELECT id, ?, ?, (SELECT id FROM tasks WHERE id = ? OR key = ? LIMIT 1), 'host', created_at FROM tasks WHERE id = ?`,
  );
  return (taskId, fields) => {
    // Works on a copy, so the caller's object keeps all its fields.
    const left = { ...fields };
    for (const [field, kind] of Object.entries(REFERENCE_KIND_OF)) {
      // `needs_merge` is the one field read as a list; each other one must be a single string. An
      // absent field gives undefined and is skipped.
      const refs = referencesIn(fields[field], field === 'needs_merge');
      if (!refs) continue;
      // The ref is passed three times: once to be stored, once to match an id and once to match a
      // key.
      for (const ref of refs) insert.run(kind, ref, ref, ref, taskId);
      delete left[field];
    }
    return left;
  };
}

/** The saved value as references, or nothing when it has another form and stays as it is. */
function referencesIn(value: unknown, many: boolean): readonly string[] | undefined {
  if (!many) return typeof value === 'string' ? [value] : undefined;
  // An empty list names no task, so it stays in the shape, where it can still be told from an
  // absent field.
  if (!Array.isArray(value) || value.length === 0) return undefined;
  const refs = value.filter((ref) => typeof ref === 'string');
  // All or nothing: `['t1', 4]` leaves one string of two values, and `['t1', 't1']` has one
  // distinct value of two, so both stay whole in the shape rather than lose a part.
  return refs.length === value.length && new Set(refs).size === refs.length ? refs : undefined;
}

function objectIn(text: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(text);
    // JSON `null` parses without an error and has the type `object`, so it needs a test of its
    // own.
    return typeof value === 'object' && value !== null && !Array.isArray(value) ? { ...value } : undefined;
  } catch {
    return undefined;
  }
}

/** An ask of a form that its column can't hold stays with the contract, where readers still find it. */
function movePolicyAsks(db: AppDatabase): void {
  const insert = db.prepare(
    'INSERT OR IGNORE INTO task_policies (task_id, autonomy_ask, delivery_ask, rigor_ask) VALUES (?, ?, ?, ?)',
  );
  const update = db.prepare('UPDATE task_contracts SET value_json = ? WHERE task_id = ?');
  const remove = db.prepare('DELETE FROM task_contracts WHERE task_id = ?');
  // `.all()` reads every row before the loop starts, so changing and deleting rows of the same
  // table can't disturb the reading.
  for (const row of db.prepare('SELECT task_id, value_json FROM task_contracts').all()) {
    const taskId = String(row.task_id);
    // A text that isn't an object gives no asks here, and its row is then skipped unchanged.
    const { autonomy_ask, delivery_ask, rigor_ask, ...rest } = objectIn(String(row.value_json)) ?? {};
    // True becomes 1 and false becomes 0; NULL is kept for "not asked in a form that fits", so
    // false isn't lost.
    const autonomy = typeof autonomy_ask === 'boolean' ? Number(autonomy_ask) : null;
    const delivery = typeof delivery_ask === 'string' ? delivery_ask : null;
    const rigor = typeof rigor_ask === 'string' ? rigor_ask : null;
    if (autonomy === null && delivery === null && rigor === null) continue;
    insert.run(taskId, autonomy, delivery, rigor);
    // Puts back what didn't fit. From `{"autonomy_ask": true, "delivery_ask": 7}` the policy row
    // gets 1, NULL and NULL, and the contract keeps `{"delivery_ask": 7}`.
    if (autonomy === null && autonomy_ask !== undefined) rest.autonomy_ask = autonomy_ask;
    if (delivery === null && delivery_ask !== undefined) rest.delivery_ask = delivery_ask;
    if (rigor === null && rigor_ask !== undefined) rest.rigor_ask = rigor_ask;
    // A contract that held nothing but moved asks loses its row, in keeping with the rule that an
    // empty group has none.
    if (Object.keys(rest).length > 0) update.run(JSON.stringify(rest), taskId);
    else remove.run(taskId);
  }
}

function keepOngoingWork(db: AppDatabase): void {
  const taught =
    "SELECT task_id FROM task_routing_requests WHERE json_extract(value_json, '$.kind') = 'teach'";
  // The routing rows must change last, because `taught` finds its tasks by the kind `teach` and
  // would find none afterwards. The first statement marks contracts that exist, and the insert
  // adds one where there was none. `json('true')` stores a JSON boolean; a bare `'true'` would
  // become a string.
  db.exec(`
    UPDATE task_contracts SET value_json = json_set(value_json, '$.ongoing', json('true')) WHERE task_id IN (${taught});
    INSERT OR IGNORE INTO task_contracts (task_id, value_json)
      SELECT task_id, '{"ongoing":true}' FROM (${taught});
    UPDATE task_routing_requests SET value_json = json_set(value_json, '$.kind', 'unclear', '$.intelligence', 'high')
      WHERE json_extract(value_json, '$.kind') = 'teach'`);
}

/** The core of a task's record, which is what is left of its row. */
const CORE_COLUMNS = {
  id: 'TEXT PRIMARY KEY',
  kind: "TEXT NOT NULL DEFAULT 'work'",
  title: "TEXT NOT NULL DEFAULT ''",
  status: 'TEXT NOT NULL',
  activity: 'TEXT',
  closed_reason: 'TEXT',
  key: 'TEXT',
  seq: 'INTEGER',
  project_id: 'TEXT',
  repo_id: 'TEXT',
  parent_id: 'TEXT',
  priority: 'INTEGER NOT NULL DEFAULT 2',
  difficulty: 'TEXT',
  start_policy: "TEXT NOT NULL DEFAULT 'when-ready'",
  gate_json: 'TEXT',
  device_id: 'TEXT',
  specification_id: 'INTEGER',
  outcome: 'TEXT',
  outcome_summary: 'TEXT',
  pending_settle_json: 'TEXT',
  plan_json: 'TEXT',
  waiting_on: 'TEXT',
  waiting_since: 'INTEGER',
  stopped_at: 'INTEGER',
  backlog_since: 'INTEGER',
  pinned_at: 'INTEGER',
  created_at: 'INTEGER NOT NULL',
  updated_at: 'INTEGER',
  started_at: 'INTEGER',
  closed_at: 'INTEGER',
} as const;

/** Makes the table anew: dropping twenty columns one by one would write every row twenty times. */
function retireWideRow(db: AppDatabase): void {
  // A table without any retired column has nothing to lose, so a second run ends here.
  if (!columnsOf(db, 'tasks').some((column) => RETIRED_COLUMNS.includes(column))) return;
  // Dropping the table drops its indexes too, so their SQL is read beforehand. Indexes that SQLite
  // makes itself for a key have no SQL and come back with the table's definition.
  const indexes = db
    .prepare("SELECT sql FROM sqlite_schema WHERE type = 'index' AND tbl_name = 'tasks' AND sql IS NOT NULL")
    .all();
  const names = Object.keys(CORE_COLUMNS).join(', ');
  const columns = Object.entries(CORE_COLUMNS).map(([name, type]) => `${name} ${type}`);
  // Copies by name, so each column of `CORE_COLUMNS` must already be in the old table, and a
  // column in neither list is gone after the drop. The rowid is copied as well, because the id is
  // text and the old row order would otherwise not be sure to survive.
  db.exec(`
    CREATE TABLE tasks_core (${columns.join(', ')});
    INSERT INTO tasks_core (rowid, ${names}) SELECT rowid, ${names} FROM tasks;
    DROP TABLE tasks;
    ALTER TABLE tasks_core RENAME TO tasks`);
  // Runs after the rename, since the saved SQL names `tasks`. An index on a column that the new
  // table lacks would fail here.
  for (const index of indexes) db.exec(String(index.sql));
}
