import { REFERENCE_KIND_OF } from '../../shared/records/workShape.ts';
import type { AppDatabase } from './appDatabase.ts';
import { SUB_RECORDS_VERSION, TASK_POLICIES_VERSION, TASK_RECORD_VERSION } from './migrations/index.ts';
import { columnsOf } from './migrations/migration.ts';
import { DELIVERY_TABLES, RETIRED_COLUMNS, SHAPE_TABLES } from './migrations/subRecords.ts';
import { STEERWRIGHT_USAGE } from './usage/amountColumns.ts';

/** Drops every view: a step reads the tables themselves, and changes what a view reads. */
export function dropViews(db: AppDatabase): void {
  for (const { name } of db.prepare("SELECT name FROM sqlite_schema WHERE type = 'view'").all()) {
    db.exec(`DROP VIEW "${name}"`);
  }
}

/**
 * Makes the views of a record at this version, unless they stand as they should. A program of the person's that doesn't
 * know a word of one calls the whole record malformed, so they keep to what SQLite 3.40 knows.
 */
export function refreshViews(db: AppDatabase, version: number): void {
  const wanted = viewsAt(db, version);
  const held = db.prepare("SELECT sql FROM sqlite_schema WHERE type = 'view' ORDER BY rowid").all();
  if (held.length === wanted.length && held.every((view, index) => view.sql === wanted[index])) return;
  dropViews(db);
  for (const view of wanted) db.exec(view);
}

function viewsAt(db: AppDatabase, version: number): string[] {
  if (version < TASK_RECORD_VERSION) return [];
  if (version < SUB_RECORDS_VERSION) return ['CREATE VIEW task_records AS SELECT * FROM tasks'];
  return [taskRecords(db, version), TASKS_V1, USAGE_V1];
}

/**
 * A task read back whole out of its row and its sub-records. A reader pays only for the columns it names:
 * each JSON column is put together by itself, and a joined table nobody asks for isn't read.
 */
function taskRecords(db: AppDatabase, version: number): string {
  const own = columnsOf(db, 'tasks').filter((column) => !RETIRED_COLUMNS.includes(column));
  const shape = Object.values(SHAPE_TABLES).map(membersOf);
  if (version >= TASK_POLICIES_VERSION) shape.push(POLICY_MEMBERS);
  return `CREATE VIEW task_records AS SELECT
  ${own.map((column) => `task.${column}`).join(', ')},
  specification.goal, coalesce(specification.prompt, '') AS prompt, specification.intent_json,
  coalesce(execution.repo_dir, '') AS repo_dir, coalesce(execution.worktree_dir, '') AS worktree_dir,
  coalesce(execution.branch, '') AS branch, coalesce(execution.workspace_state, 'none') AS workspace_state,
  execution.assignee, execution.model, execution.account_id, execution.session_file, execution.placement_json,
  execution.built_on_json, execution.start_attempt, execution.start_notice, execution.idle_since,
  coalesce(execution.recovery_rung, 0) AS recovery_rung, coalesce(execution.recovery_count, 0) AS recovery_count,
  execution.recovery_at,
  ${objectOf([...shape, ...REFERENCE_MEMBERS])} AS shape_json,
  ${objectOf(Object.values(DELIVERY_TABLES).map(membersOf))} AS delivery_json
FROM tasks task
LEFT JOIN task_specifications specification ON specification.id = task.specification_id
LEFT JOIN task_executions execution ON execution.task_id = task.id`;
}

/** One JSON object out of the members of several; nothing when none has any. */
function objectOf(members: readonly string[]): string {
  return `nullif('{' || ${joined(members)} || '}', '{}')`;
}

/** What there is of these texts, with commas between. */
function joined(texts: readonly string[]): string {
  return `substr(${texts.map((text) => `coalesce(',' || ${text}, '')`).join('\n    || ')}, 2)`;
}

/** The members of a table's saved object. Its text begins and ends with the braces, as the table checks. */
function membersOf(table: string): string {
  return `(SELECT nullif(substr(value_json, 2, length(value_json) - 2), '') FROM ${table} WHERE task_id = task.id)`;
}

const POLICY_MEMBERS = `(SELECT nullif(${joined([
  `'"autonomy_ask":' || CASE autonomy_ask WHEN 1 THEN 'true' WHEN 0 THEN 'false' END`,
  `'"delivery_ask":' || CASE WHEN delivery_ask IS NOT NULL THEN json_quote(delivery_ask) END`,
  `'"rigor_ask":' || CASE WHEN rigor_ask IS NOT NULL THEN json_quote(rigor_ask) END`,
])}, '') FROM task_policies WHERE task_id = task.id)`;

const REFERENCE_MEMBERS = Object.entries(REFERENCE_KIND_OF).map(([field, kind]) => {
  const named = `FROM task_references WHERE task_id = task.id AND kind = '${kind}'`;
  return field === 'needs_merge'
    ? `(SELECT '"${field}":' || json_group_array(ref) FROM (SELECT ref ${named} ORDER BY rowid) HAVING count(*) > 0)`
    : `(SELECT '"${field}":' || json_quote(ref) ${named})`;
});

/*
 * The published views: panels are written against their names and columns, which never change. A new need is
 * a new view with the next number.
 */

const TASKS_V1 = `CREATE VIEW v_tasks_v1 AS SELECT
  task.key, task.title, task.kind, task.status, task.closed_reason AS reason, project.key AS project,
  parent.key AS parent, task.priority, task.outcome_summary AS outcome, task.created_at, task.updated_at,
  task.started_at, task.closed_at
FROM tasks task
LEFT JOIN projects project ON project.id = task.project_id
LEFT JOIN tasks parent ON parent.id = task.parent_id`;

const USAGE_V1 = `CREATE VIEW v_usage_v1 AS SELECT
  usage.at, CASE WHEN task.id IS NOT NULL THEN 'task' WHEN usage.task_id = '${STEERWRIGHT_USAGE}' THEN 'steerwright'
    ELSE 'other' END AS place,
  task.key, task.title, project.key AS project, usage.provider, usage.model, usage.input, usage.output,
  usage.cache_read, usage.cache_write, usage.reasoning, usage.cost, usage.cost_source
FROM usage_records usage
LEFT JOIN tasks task ON task.id = usage.task_id
LEFT JOIN projects project ON project.id = task.project_id`;
