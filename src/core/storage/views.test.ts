/*
 * Checks the saved views from outside the app: it files tasks through the test helpers, then
 * compares what the sqlite3 command line reads from the database file with what the app's own
 * connection reads.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import type { WorkShape } from '../../shared/records/workShape.ts';
import { DATABASE_FILE, openDatabase } from './database.ts';

test("the person's own SQLite program reads every view, a task's parts in their order", (t) => {
  if (spawnSync('sqlite3', ['--version']).error) return t.skip('sqlite3 is not installed');
  const folder = testFolder(t);
  const db = openDatabase(folder);
  t.after(() => db.close());
  const tasks = new TestTasks({ db });
  // The merge needs are deliberately out of alphabetical order, so a view that sorted them would
  // fail the comparison.
  const shape: WorkShape = { intelligence: 'high', needs_merge: ['z', 'a', 'm'], autonomy_ask: false };
  tasks.file('t1', { shape });
  tasks.file('t2');
  const [first, second] = db.prepare('SELECT shape_json FROM task_records ORDER BY id').all();
  assert.deepEqual(JSON.parse(String(first?.shape_json)), shape);
  // A task filed without a shape reads as null, not as an empty object.
  assert.equal(second?.shape_json, null);
  for (const { name } of db.prepare("SELECT name FROM sqlite_schema WHERE type = 'view'").all()) {
    const sql = `SELECT * FROM ${name}`;
    const words = ['-json', join(folder, DATABASE_FILE), sql];
    const { stdout, stderr } = spawnSync('sqlite3', words, { encoding: 'utf8' });
    assert.equal(stderr, '', sql);
    const rows = db.prepare(sql).all();
    // The program prints nothing for a view without rows, hence the '[]'. Comparing as text also
    // holds the order of the columns.
    assert.equal(JSON.stringify(JSON.parse(stdout || '[]')), JSON.stringify(rows));
  }
});
