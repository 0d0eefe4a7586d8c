/*
 * Checks both task searches on a real database file with six tasks. The rows are written through
 * the app's own way of opening the database and read through a second, read-only connection, much
 * as the reader's process does it. The expected ids rest on the order in which the tasks were made
 * and on their closing times, two of which are missing.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { type TestContext, test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import { DATABASE_FILE, openDatabase } from '../storage/database.ts';
import { registerTaskSearch, selectClosedTasks, selectTasks } from './taskSearch.ts';

/** Tasks as [id, kind, status, title, goal, closed]; each was made after the one before. */
const TASKS = [
  ['t1', 'work', 'open', 'Mend the cart', 'The “total” is wrong', null],
  ['t2', 'work', 'done', 'The captain’s report', '', 100],
  ['t3', 'question', 'done', "What is the captain's plan?", '', 900],
  ['t4', 'work', 'dropped', 'Captain’s log', '', 200],
  ['t5', 'work', 'done', 'Captain’s newest', '', 950],
  ['t6', 'work', 'done', 'An undated close', '', null],
] as const;

/**
 * Gives each task a specification of its own, whose id is the task's place in the list. The same
 * place serves as the creation time, so t6 is the newest.
 */
function reader(t: TestContext): DatabaseSync {
  const folder = testFolder(t);
  const record = openDatabase(folder);
  for (const [index, [id, kind, status, title, goal, closed]] of TASKS.entries()) {
    record
      .prepare(
        'INSERT INTO task_specifications (id, task_id, goal, prompt, created_at) VALUES (?, ?, ?, ?, 1)',
      )
      .run(index, id, goal, '');
    record
      .prepare(
        `INSERT INTO tasks (id, kind, key, status, title, specification_id, closed_at, created_at)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(id, kind, `SCR-${index + 1}`, status, title, index, closed, index);
  }
  record.close();
  const db = new DatabaseSync(join(folder, DATABASE_FILE), { readOnly: true });
  t.after(() => db.close());
  // The SQL of both searches calls `fold_for_search`, which belongs to a connection and not to the
  // file, so each connection needs it registered.
  registerTaskSearch(db);
  return db;
}

test('tasks are selected by status and words, a page at a time, the newest first', (t) => {
  const db = reader(t);
  // The total counts every match and not the page: t2, t3 and t5 are done and have "captain's" in
  // their title, and a limit of 1 leaves t5. Straight and curly quotes match each other, as do
  // upper and lower case.
  const cases: readonly (readonly [input: object, ids: string[], total: number])[] = [
    [{}, ['t6', 't5', 't4', 't3', 't2', 't1'], 6],
    [{ limit: 2, skip: 2 }, ['t4', 't3'], 6],
    [{ status: 'open' }, ['t1'], 1],
    [{ text: '"TOTAL"' }, ['t1'], 1],
    [{ text: "captain's", status: 'done', limit: 1 }, ['t5'], 3],
    [{ projectId: 'elsewhere' }, [], 0],
  ];
  for (const [input, ids, total] of cases) assert.deepEqual(selectTasks(db, input), { ids, total });
});

test('the search finds closed work that the board no longer lists, and answered questions', (t) => {
  const db = reader(t);
  // With a board that starts at 500, t5 closed at 950 and is left to the board, while t3 closed at
  // 900 and is found because it is a question.
  const search = (text: string, limit = 50) => selectClosedTasks(db, { text, boardSince: 500, limit }).ids;
  // By closing time: 900, 200, 100.
  assert.deepEqual(search("captain's"), ['t3', 't4', 't2']);
  assert.deepEqual(search('captain’s', 1), ['t3']);
  // Keys are searched too, so SCR-4 finds t4. SCR-5 is still on the board, the cart belongs to an
  // open task, and t6 has no closing time, which counts as 0 and so as older than the board.
  assert.deepEqual(
    [search('scr-4'), search('scr-5'), search('cart'), search('undated')],
    [['t4'], [], [], ['t6']],
  );
});
