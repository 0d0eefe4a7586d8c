/*
 * Asks SQLite's planner, through EXPLAIN QUERY PLAN, which index it would take for reads built
 * mostly from the shared conditions in predicates.ts. READS pairs each query with text that its
 * plan must contain, and the first test walks those pairs. The second test checks the opposite for
 * a join, which must stay off one index. No test adds rows, since only the plan counts and the
 * queries themselves are not run.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openInMemoryDatabase } from './database.ts';
import * as rows from './predicates.ts';

/** The reads that the app repeats, each with the index that keeps it off the closed history. */
const READS: readonly (readonly [sql: string, index: string])[] = [
  [`SELECT * FROM task_records WHERE ${rows.LIVE_TASK}`, 'tasks_live'],
  [`SELECT * FROM task_records WHERE parent_id = 'x' AND ${rows.LIVE_TASK}`, 'tasks_live_parts'],
  [
    `SELECT count(*) FROM tasks WHERE status = 'open' AND kind = 'work' AND ${rows.LIVE_TASK}`,
    'COVERING INDEX tasks_live',
  ],
  [`SELECT count(*) FROM tasks WHERE ${rows.MISSING_INVARIANTS}`, 'tasks_missing_invariants'],
  [`SELECT id, status FROM tasks WHERE ${rows.EVERY_STATUS}`, 'COVERING INDEX tasks_status_reads'],
  [
    `SELECT id, status, closed_at, device_id FROM tasks WHERE ${rows.EVERY_STATUS} AND status IN ('done', 'dropped')`,
    'COVERING INDEX tasks_status_reads',
  ],
  [`SELECT id FROM tasks WHERE ${rows.PINNED_TASK} ORDER BY pinned_at`, 'tasks_pinned'],
  [`SELECT task_id FROM task_executions WHERE ${rows.START_UNDER_WAY}`, 'task_executions_starting'],
  [`SELECT task_id FROM task_executions WHERE ${rows.WORKING_COPY_PRESENT}`, 'task_executions_present'],
  [
    `SELECT id FROM task_events WHERE task_id = 'x' AND ${rows.COMPACTABLE} ORDER BY at, id`,
    'task_events_compaction',
  ],
  [`SELECT task_id FROM task_events WHERE ref IN ('a', 'b') AND ${rows.ASK_EVENT}`, 'task_events_asks'],
  [`SELECT ref FROM task_events WHERE task_id = 'x' AND ${rows.ASK_EVENT} ORDER BY id`, 'task_events_asked'],
  [
    "SELECT task_id FROM task_references WHERE target_id IS NULL AND ref = 'x' AND kind = 'y' ORDER BY rowid",
    'task_references_named',
  ],
  [
    `SELECT id FROM task_events WHERE task_id = 'x' AND ${rows.RESTART_EVENT} ORDER BY id DESC LIMIT 1`,
    'task_events_restarts',
  ],
  [
    `SELECT text FROM task_events WHERE task_id = 'x' AND ${rows.CAPTAIN_STEER} ORDER BY id DESC LIMIT 1`,
    'task_events_captain_source',
  ],
  [`SELECT * FROM cards WHERE ${rows.OPEN_CARD} ORDER BY created_at`, 'cards_open'],
  [`SELECT * FROM cards WHERE resolved_at >= 5 AND ${rows.RESOLVED_CARD}`, 'cards_resolved'],
  [`SELECT * FROM captain_asks WHERE ${rows.OPEN_ASK}`, 'captain_asks_open'],
  [`SELECT * FROM captain_asks WHERE ${rows.UNENDED_ASK} ORDER BY at`, 'captain_asks_unended'],
  [`SELECT id FROM decisions WHERE wake = 'x' AND ${rows.CORRECTION}`, 'decisions_correction_source'],
  ["SELECT * FROM inbox WHERE recipient = 'x' ORDER BY id", 'inbox_lane'],
];

test('each repeated read takes the index that was made for it', () => {
  const db = openInMemoryDatabase();
  for (const [sql, index] of READS) {
    // The plan comes back as one row for each step, and `detail` is the readable text that names
    // the table and the index taken.
    const plan = db
      .prepare(`EXPLAIN QUERY PLAN ${sql}`)
      .all()
      .map((step) => String(step.detail));
    // One matching step is enough. A longer text asks for more: 'COVERING INDEX tasks_live' passes
    // only if the index alone answers the read, without going to the table's rows.
    assert.ok(
      plan.some((step) => step.includes(index)),
      `${sql}\n${plan.join('\n')}`,
    );
  }
});

// SQLite takes a partial index only where the query's own condition implies the index's. This join
// leaves out EVERY_STATUS, so it guards the reason for that odd condition: an index open to every
// query on status could draw joins into walking it.
test('a join on tasks never walks the index of every status', () => {
  const db = openInMemoryDatabase();
  const plan = db
    .prepare(
      "EXPLAIN QUERY PLAN SELECT e.id FROM task_events e JOIN tasks t ON t.id = e.task_id WHERE t.status = 'done'",
    )
    .all();
  // Here every step must pass, because a single step on that index would already be the walk.
  assert.ok(plan.every((step) => !String(step.detail).includes('tasks_status_reads')));
});
