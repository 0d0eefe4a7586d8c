/*
 * Files tasks, changes them and reads them back from SQLite. A write splits a task up: the columns
 * of its own row go to `tasks`, its wording to the specification store and the facts of its run to
 * the execution store; the other sub-records have public stores of their own. Full reads go
 * through `#read`, which takes rows from `task_records`, turns each into a record with `readTask`
 * and works out whether its basis is answered. Lighter queries serve callers that need ids, counts
 * or a few fields. All the stores share the one database handed to the constructor.
 */
import {
  builtOnSchema,
  CLOSE_REASONS,
  type CloseReason,
  pendingSettleSchema,
  START_POLICIES,
  startNoticeSchema,
  TASK_ACTIVITIES,
  TASK_KINDS,
  TASK_STATUSES,
  type TaskKind,
  type TaskRecord,
  type TaskStatus,
  taskClosingSchema,
  taskGateSchema,
  taskPlanSchema,
  WORKSPACE_STATES,
} from '../../../shared/records/task.ts';
import { taskDeliverySchema } from '../../../shared/records/taskDelivery.ts';
import { REFERENCE_KIND_OF, workShapeSchema } from '../../../shared/records/workShape.ts';
import type { AppDatabase } from '../appDatabase.ts';
import { jsonColumn, numberColumn, optionalNumber, optionalText, type Row, textColumn } from '../columns.ts';
import { EVERY_STATUS, LIVE_TASK, MISSING_INVARIANTS } from '../predicates.ts';
import { prepared } from '../statements.ts';
import { ChangeStore } from './changeStore.ts';
import { TaskDeliveryStore } from './deliveryStore.ts';
import { type ExecutionFields, recordSchema, TaskExecutionStore } from './executionStore.ts';
import { TaskPolicyStore } from './policyStore.ts';
import { TaskReferenceStore } from './referenceStore.ts';
import {
  knownWord,
  numberOrNull,
  readFields,
  type SavedValue,
  textOrNull,
  updateRow,
} from './savedFields.ts';
import { TaskOwnedShapeStore } from './shapeStore.ts';
import { savedIntentOf, type TaskSpecification, TaskSpecificationStore } from './specificationStore.ts';
import { TaskTagStore } from './tagStore.ts';

/** The columns of a task's own row that change after it was filed. */
const CORE_COLUMNS = {
  title: 'title',
  status: 'status',
  activity: 'activity',
  closedReason: 'closed_reason',
  closing: 'closing_json',
  key: 'key',
  seq: 'seq',
  projectId: 'project_id',
  repoId: 'repo_id',
  parentId: 'parent_id',
  priority: 'priority',
  difficulty: 'difficulty',
  startPolicy: 'start_policy',
  gate: 'gate_json',
  hold: 'hold_json',
  deviceId: 'device_id',
  outcome: 'outcome',
  outcomeSummary: 'outcome_summary',
  pendingSettle: 'pending_settle_json',
  plan: 'plan_json',
  waitingOn: 'waiting_on',
  waitingSince: 'waiting_since',
  stoppedAt: 'stopped_at',
  backlogSince: 'backlog_since',
  pinnedAt: 'pinned_at',
  updatedAt: 'updated_at',
  startedAt: 'started_at',
  closedAt: 'closed_at',
} as const satisfies Partial<Record<keyof TaskRecord, string>>;

/**
 * A field added to the map can be patched in type and in SQL at once, since `patch` hands the same
 * map to `updateRow`.
 */
type CoreField = keyof typeof CORE_COLUMNS;

/** What one write changes of a task beside its shape and its delivery. */
export type TaskPatch = Partial<Pick<TaskRecord, CoreField> & ExecutionFields & TaskSpecification>;

/**
 * What a caller must bring to file a task. Key and sequence number come ready made: `insert` saves
 * both as they are and assigns neither.
 */
export type NewTask = TaskSpecification &
  Pick<
    TaskRecord,
    | 'id'
    | 'kind'
    | 'key'
    | 'seq'
    | 'projectId'
    | 'repoId'
    | 'parentId'
    | 'title'
    | 'priority'
    | 'difficulty'
    | 'status'
    | 'gate'
    | 'hold'
    | 'startPolicy'
    | 'createdAt'
  >;

/** What the passes over closed tasks' files read of each. */
export type TaskRetentionFields = Pick<TaskRecord, 'id' | 'status' | 'closedAt' | 'deviceId'>;

/** What the threads of the captain's messages read of a task. */
export type TaskCoverageFields = Pick<
  TaskRecord,
  'id' | 'key' | 'title' | 'status' | 'closedReason' | 'createdAt' | 'startedAt'
>;

/**
 * `seq` settles the order of tasks that were created in the same millisecond.
 */
const IN_ORDER = 'ORDER BY created_at, seq';
/**
 * The column stands without a table name, so a join that uses this may hold just one table with a
 * `status`.
 */
const CLOSED = "status IN ('done', 'dropped')";

/** The tasks' rows, read whole through `task_records`, with a store for each of their sub-records. */
export class TaskStore {
  readonly tags: TaskTagStore;
  readonly specifications: TaskSpecificationStore;
  readonly shapes: TaskOwnedShapeStore;
  readonly references: TaskReferenceStore;
  readonly execution: TaskExecutionStore;
  readonly policies: TaskPolicyStore;
  readonly delivery: TaskDeliveryStore;
  readonly changes: ChangeStore;
  readonly #db: AppDatabase;

  constructor(db: AppDatabase) {
    this.#db = db;
    this.tags = new TaskTagStore(db);
    this.specifications = new TaskSpecificationStore(db);
    this.shapes = new TaskOwnedShapeStore(db);
    this.references = new TaskReferenceStore(db);
    this.execution = new TaskExecutionStore(db);
    this.policies = new TaskPolicyStore(db);
    this.delivery = new TaskDeliveryStore(db);
    this.changes = new ChangeStore(db);
  }

  /**
   * The specification is saved first because the task's row needs the id that `save` returns.
   * Columns that aren't named here, such as `started_at` and `closed_at`, get the defaults of the
   * table.
   */
  insert(task: NewTask): void {
    const specification = this.specifications.save(task.id, task, task.createdAt);
    const sql = `INSERT INTO tasks (id, kind, key, seq, project_id, repo_id, parent_id, title, priority, difficulty,
        status, gate_json, hold_json, start_policy, specification_id, created_at, updated_at)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`;
    // Values are bound by position, so their order has to follow the column list above: 17
    // columns, 17 values. A missing gate or hold stays null through `&&` and is saved as NULL;
    // without that, `JSON.stringify` would save the text `null`. The creation time is bound twice,
    // so a new task counts as updated when it was created.
    prepared(this.#db, sql).run(
      task.id,
      task.kind,
      task.key,
      task.seq,
      task.projectId,
      task.repoId,
      task.parentId,
      task.title,
      task.priority,
      task.difficulty,
      task.status,
      task.gate && JSON.stringify(task.gate),
      task.hold && JSON.stringify(task.hold),
      task.startPolicy,
      specification,
      task.createdAt,
      task.createdAt,
    );
  }

  /**
   * One patch is shared out over three places: the task's own row through `CORE_COLUMNS`, the
   * execution store, and, if the wording changes, the specification store.
   */
  patch(id: string, patch: TaskPatch): void {
    const fields: Readonly<Record<string, SavedValue>> = patch;
    updateRow(this.#db, 'tasks', { column: 'id', value: id }, CORE_COLUMNS, fields);
    this.execution.patch(id, patch);
    // The test is for undefined and not for null, so a goal that is set to null still counts as a
    // change and goes on to a save.
    if (patch.goal === undefined && patch.prompt === undefined && patch.intent === undefined) return;
    const current = this.specifications.get(id);
    // Fields that the patch leaves out come from the current wording: `{ prompt: 'b' }` over a
    // goal 'g' and a prompt 'a' saves 'g' with 'b'. The order of the spreads matters, for the
    // later one wins. Leave a key out rather than set it to undefined, which would replace the
    // current value.
    const next = this.specifications.save(id, { ...current, ...patch }, patch.updatedAt ?? 0);
    // The row has to point at the id that `save` returned, or the next read through the row would
    // not find the new wording.
    prepared(this.#db, 'UPDATE tasks SET specification_id = ? WHERE id = ?').run(next, id);
  }

  get(id: string): TaskRecord | undefined {
    return this.#read('WHERE id = ?', id)[0];
  }

  /** Keys are found whatever the case of their letters. */
  byKey(key: string): TaskRecord | undefined {
    // The letters of the argument are raised, not those of the column, so this relies on keys
    // being saved in capitals; `insert` saves them as given. A search for 'ab-1' looks for 'AB-1'.
    return this.#read('WHERE key = ?', key.toUpperCase())[0];
  }

  /** By id first, then by key. A blank text names no task. */
  resolve(idOrKey: string): TaskRecord | undefined {
    const reference = idOrKey.trim();
    // Ids are compared as typed and keys in capitals: ' ab-1 ' is tried as the id 'ab-1', then as
    // the key 'AB-1'. An id therefore wins over another task's key with the same text.
    return reference === '' ? undefined : (this.get(reference) ?? this.byKey(reference));
  }

  /**
   * Asks for a constant instead of a record, which spares parsing the JSON columns and looking up
   * the basis.
   */
  has(id: string): boolean {
    return prepared(this.#db, 'SELECT 1 FROM tasks WHERE id = ?').get(id) !== undefined;
  }

  list(): readonly TaskRecord[] {
    return this.#read(IN_ORDER);
  }

  listLive(): readonly TaskRecord[] {
    return this.#read(`WHERE ${LIVE_TASK} ${IN_ORDER}`);
  }

  listWithStatus(status: 'open' | 'active'): readonly TaskRecord[] {
    return this.#read(`WHERE status = ? AND ${LIVE_TASK} ${IN_ORDER}`, status);
  }

  /** Open work that starts by itself; the backlog beside it can be long. */
  listQueued(): readonly TaskRecord[] {
    // Differs from the condition in `listSetAside` by the start policy, so no task is in both
    // lists. Both compare the saved word: a policy that this build doesn't know is in neither,
    // though `readTask` shows it as 'on-request'.
    const queued = "status = 'open' AND kind = 'work' AND start_policy = 'when-ready'";
    return this.#read(`WHERE ${queued} AND ${LIVE_TASK} ${IN_ORDER}`);
  }

  /** Open work that waits for a word although it has begun, or is a part of other work. */
  listSetAside(): readonly TaskRecord[] {
    const waiting = "status = 'open' AND kind = 'work' AND start_policy = 'on-request'";
    // Either fact is enough. A task on request with no parent that never started is left out,
    // which keeps the plain backlog from this list.
    const begun = '(parent_id IS NOT NULL OR started_at IS NOT NULL)';
    return this.#read(`WHERE ${waiting} AND ${begun} AND ${LIVE_TASK} ${IN_ORDER}`);
  }

  /**
   * Direct children only; the parts of a part aren't followed.
   */
  listLiveChildren(parentId: string): readonly TaskRecord[] {
    return this.#read(`WHERE parent_id = ? AND ${LIVE_TASK} ${IN_ORDER}`, parentId);
  }

  /** The open tasks of these kinds that a card holds. */
  listHeldByCard(cardId: string, kinds: readonly TaskKind[]): readonly TaskRecord[] {
    // The kinds travel as one JSON array that `json_each` unfolds, so the SQL text is the same for
    // any number of them, and an empty list matches nothing. A task without a gate drops out too,
    // since `json_extract` gives NULL there and NULL equals no card. The values are bound in the
    // order of the question marks: kinds, then card.
    return this.#read(
      `WHERE status = 'open' AND ${LIVE_TASK} AND kind IN (SELECT value FROM json_each(?))
        AND json_extract(gate_json, '$.ref') = ? ${IN_ORDER}`,
      JSON.stringify(kinds),
      cardId,
    );
  }

  /** The open rows that stand for a card. */
  listCardRows(): readonly TaskRecord[] {
    return this.#read(
      `WHERE status = 'open' AND kind IN ('decision', 'operation') AND ${LIVE_TASK} ${IN_ORDER}`,
    );
  }

  liveChildIds(parentId: string): readonly string[] {
    const sql = `SELECT id FROM tasks WHERE parent_id = ? AND ${LIVE_TASK} ${IN_ORDER}`;
    return this.#ids(sql, parentId);
  }

  /**
   * Unlike `liveChildIds` this adds no condition on the state of the children, so closed ones are
   * included.
   */
  childIds(parentId: string): readonly string[] {
    return this.#ids(`SELECT id FROM tasks WHERE parent_id = ? ${IN_ORDER}`, parentId);
  }

  /** What the walks along parents and links read of a task. */
  standing(id: string): (Pick<TaskRecord, 'parentId'> & TaskCoverageFields) | undefined {
    // `COVERAGE` ends before its FROM, which lets this query add one more column to the same list.
    const row = prepared(this.#db, `${COVERAGE}, parent_id FROM tasks WHERE id = ?`).get(id);
    return row && { ...coverageOf(row), parentId: textOrNull(row, 'parent_id') };
  }

  coverageFields(id: string): TaskCoverageFields | undefined {
    const row = prepared(this.#db, `${COVERAGE} FROM tasks WHERE id = ?`).get(id);
    return row && coverageOf(row);
  }

  /** Whether a task came to something that other work can build on. */
  answered(id: string | null): boolean {
    // `IS NOT` also holds for a task that is done without any reason; with `<>` the comparison
    // would give NULL and lose that row. A null id equals nothing in SQL, so the answer for it is
    // false.
    const sql = "SELECT 1 FROM tasks WHERE id = ? AND status = 'done' AND closed_reason IS NOT 'superseded'";
    return prepared(this.#db, sql).get(id) !== undefined;
  }

  /** What closed at that time or later. */
  listClosedSince(at: number): readonly TaskRecord[] {
    // Runs one query for each status and joins the results: all the done tasks come before the
    // dropped ones. Neither query sorts, so a caller that needs them by time must do it. A row
    // without a closing time fails the comparison and is left out.
    return ['done', 'dropped'].flatMap((status) =>
      this.#read(`WHERE ${EVERY_STATUS} AND status = ? AND closed_at >= ?`, status, at),
    );
  }

  /** The closed parts of a task, in the order in which they closed. */
  closedChildIds(parentId: string): readonly string[] {
    return this.#ids(
      `SELECT id FROM tasks WHERE parent_id = ? AND ${CLOSED} ORDER BY closed_at, seq`,
      parentId,
    );
  }

  /** How many parts a task has, and how many of them are done, without dropped ones and reviews. */
  programParts(parentId: string): { readonly done: number; readonly total: number } {
    // A comparison is 1 or 0 in SQLite, so its sum counts the done parts. Over no rows that sum is
    // NULL, hence the `coalesce`. With one part done, one active, one dropped and a finished
    // review, the result is 1 of 2.
    const sql = `SELECT count(*) AS total, coalesce(sum(status = 'done'), 0) AS done FROM tasks
      WHERE parent_id = ? AND status <> 'dropped' AND NOT EXISTS
        (SELECT 1 FROM task_references WHERE task_id = tasks.id AND kind = '${REFERENCE_KIND_OF.review_of}')`;
    const row = prepared(this.#db, sql).get(parentId);
    return { done: Number(row?.done), total: Number(row?.total) };
  }

  countLive(status: 'open' | 'active', kind: TaskKind): number {
    const sql = `SELECT count(*) AS count FROM tasks WHERE status = ? AND kind = ? AND ${LIVE_TASK}`;
    return Number(prepared(this.#db, sql).get(status, kind)?.count);
  }

  countMissingInvariants(): number {
    const sql = `SELECT count(*) AS count FROM tasks WHERE ${MISSING_INVARIANTS}`;
    return Number(prepared(this.#db, sql).get()?.count);
  }

  statuses(): readonly Pick<TaskRecord, 'id' | 'status'>[] {
    const rows = prepared(this.#db, `SELECT id, status FROM tasks WHERE ${EVERY_STATUS}`).all();
    return rows.map((row) => ({ id: textColumn(row, 'id'), status: statusOf(row) }));
  }

  listClosedRetentionFields(): readonly TaskRetentionFields[] {
    // The filter looks at the saved word. A row whose status this build doesn't know is thus not
    // handed out as closed, although `statusOf` would read it as 'dropped'.
    const sql = `SELECT id, status, closed_at, device_id FROM tasks WHERE ${EVERY_STATUS} AND ${CLOSED}`;
    return prepared(this.#db, sql)
      .all()
      .map((row) => ({
        id: textColumn(row, 'id'),
        status: statusOf(row),
        closedAt: numberOrNull(row, 'closed_at'),
        deviceId: textOrNull(row, 'device_id'),
      }));
  }

  closedWithWorkspace(): readonly string[] {
    // A workspace counts here if it is still present and its task names no device; tasks with a
    // device are left out.
    const sql = `SELECT task.id FROM task_executions execution JOIN tasks task ON task.id = execution.task_id
      WHERE execution.workspace_state = 'present' AND task.device_id IS NULL AND ${CLOSED}`;
    return prepared(this.#db, sql)
      .all()
      .map((row) => textColumn(row, 'id'));
  }

  /**
   * The condition is pasted into the SQL as text, so it may hold only fixed fragments; whatever
   * comes from a caller belongs in `values`. A basis costs extra lookups for each row that has
   * one, which matters for long lists.
   */
  #read(condition: string, ...values: readonly (string | number)[]): readonly TaskRecord[] {
    return prepared(this.#db, `SELECT * FROM task_records ${condition}`)
      .all(...values)
      .map((row) => this.#withBasis(readTask(row)));
  }

  /** Whether a task's basis answered is read from the basis, never saved. */
  #withBasis(task: TaskRecord): TaskRecord {
    if (task.shape?.basis === undefined) return task;
    // Only the first basis reference is looked at. If there is none, null goes to `answered` and
    // the basis reads as not verified.
    const [basis] = this.references.ofKind(task.id, 'basis');
    // Builds new objects and sets `basis_verified` last, so the fresh answer replaces one that
    // came with the saved shape.
    return { ...task, shape: { ...task.shape, basis_verified: this.answered(basis?.targetId ?? null) } };
  }

  /**
   * The statement must take exactly one value and select a column named `id`.
   */
  #ids(sql: string, value: string): readonly string[] {
    return prepared(this.#db, sql)
      .all(value)
      .map((row) => textColumn(row, 'id'));
  }
}

/**
 * Declared below the class that uses it, which works because the methods read it when they are
 * called, after the module has loaded.
 */
const COVERAGE = 'SELECT id, key, title, status, closed_reason, created_at, started_at';

function coverageOf(row: Row): TaskCoverageFields {
  return {
    id: textColumn(row, 'id'),
    key: optionalText(row, 'key') ?? '',
    title: textColumn(row, 'title'),
    status: statusOf(row),
    closedReason: closeReasonOf(row),
    createdAt: numberColumn(row, 'created_at'),
    startedAt: numberOrNull(row, 'started_at'),
  };
}

/** A status that this build doesn't know stays as saved, and nothing is done with such a task. */
function statusOf(row: Row): TaskStatus {
  return knownWord(TASK_STATUSES, row, 'status') ?? 'dropped';
}

/**
 * A missing reason and one that this build doesn't know both become null, so null doesn't prove
 * that nothing was saved.
 */
function closeReasonOf(row: Row): CloseReason | null {
  return knownWord(CLOSE_REASONS, row, 'closed_reason') ?? null;
}

/**
 * Turns a joined row into a full record and picks a fallback where a word is missing or unknown:
 * kind 'work', workspace 'none', and start policy 'on-request', the one that doesn't read as ready
 * to start by itself.
 */
function readTask(row: Row): TaskRecord {
  // Read ahead of the rest because `updatedAt` falls back to it in a row without an update time.
  const createdAt = numberColumn(row, 'created_at');
  return {
    ...coverageOf(row),
    kind: knownWord(TASK_KINDS, row, 'kind') ?? 'work',
    seq: optionalNumber(row, 'seq') ?? 0,
    projectId: optionalText(row, 'project_id') ?? '',
    repoId: textOrNull(row, 'repo_id'),
    parentId: textOrNull(row, 'parent_id'),
    goal: textOrNull(row, 'goal'),
    prompt: textColumn(row, 'prompt'),
    intent: savedIntentOf(row),
    priority: numberColumn(row, 'priority'),
    difficulty: textOrNull(row, 'difficulty'),
    activity: knownWord(TASK_ACTIVITIES, row, 'activity') ?? null,
    closing: readFields(row, 'closing_json', taskClosingSchema),
    outcome: textOrNull(row, 'outcome'),
    outcomeSummary: textOrNull(row, 'outcome_summary'),
    gate: jsonColumn(row, 'gate_json', taskGateSchema) ?? null,
    hold: jsonColumn(row, 'hold_json', taskGateSchema) ?? null,
    startPolicy: knownWord(START_POLICIES, row, 'start_policy') ?? 'on-request',
    waitingOn: textOrNull(row, 'waiting_on'),
    waitingSince: numberOrNull(row, 'waiting_since'),
    stoppedAt: numberOrNull(row, 'stopped_at'),
    backlogSince: numberOrNull(row, 'backlog_since'),
    workspaceState: knownWord(WORKSPACE_STATES, row, 'workspace_state') ?? 'none',
    repoDir: textColumn(row, 'repo_dir'),
    worktreeDir: textColumn(row, 'worktree_dir'),
    branch: textColumn(row, 'branch'),
    assignee: textOrNull(row, 'assignee'),
    model: textOrNull(row, 'model'),
    accountId: textOrNull(row, 'account_id'),
    deviceId: textOrNull(row, 'device_id'),
    placement: jsonColumn(row, 'placement_json', recordSchema) ?? null,
    builtOn: jsonColumn(row, 'built_on_json', builtOnSchema) ?? null,
    sessionFile: textOrNull(row, 'session_file'),
    idleSince: numberOrNull(row, 'idle_since'),
    recoveryRung: numberColumn(row, 'recovery_rung'),
    recoveryCount: numberColumn(row, 'recovery_count'),
    recoveryAt: numberOrNull(row, 'recovery_at'),
    startNotice: jsonColumn(row, 'start_notice', startNoticeSchema) ?? null,
    plan: jsonColumn(row, 'plan_json', taskPlanSchema) ?? null,
    shape: readFields(row, 'shape_json', workShapeSchema),
    delivery: readFields(row, 'delivery_json', taskDeliverySchema),
    pendingSettle: jsonColumn(row, 'pending_settle_json', pendingSettleSchema) ?? null,
    pinnedAt: numberOrNull(row, 'pinned_at'),
    updatedAt: optionalNumber(row, 'updated_at') ?? createdAt,
    closedAt: numberOrNull(row, 'closed_at'),
  };
}
