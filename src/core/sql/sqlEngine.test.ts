/*
 * Runs the SQL engine on a real database file and checks what a query gets back: rows, a refusal
 * or a thrown error. Each test fills its own folder through one connection while the engine works
 * on the same file by its path. The cases cover granted views, forbidden reads and writes, the row
 * limit, and records at an older schema version.
 */
import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import type { SqlAnswer } from '../../shared/records/sql.ts';
import { SQL_VIEWS } from '../../shared/sql.ts';
import { DATABASE_FILE, openDatabase } from '../storage/database.ts';
import { SQL_ROWS_MAX, SqlEngine } from './sqlEngine.ts';

/**
 * A distinct text, so that a leak shows up wherever it appears in an answer.
 */
const SECRET = 'the body of a card';

/**
 * The version goes to openDatabase, so a test can have a record at an older schema; the same rows
 * are inserted either way. The connection is returned as well, for writes made while the engine is
 * open.
 */
function savedRecord(t: TestContext, version?: number) {
  const folder = testFolder(t);
  const db = openDatabase(folder, version);
  t.after(() => db.close());
  db.exec(`
    INSERT INTO tasks (id, key, title, project_id, status, priority, created_at) VALUES
      ('t1', 'SCR-1', 'Mend the cart', 'scratch', 'open', 2, 10), ('t2', 'SCR-2', 'Second', 'scratch', 'done', 1, 20);
    INSERT INTO usage_records (task_id, at, provider, model, input, cost) VALUES ('t1', 11, 'xai', 'grok-5', 40, 0.5);
    INSERT INTO cards (id, body, created_at) VALUES ('c1', '${SECRET}', 1)`);
  const engine = new SqlEngine(join(folder, DATABASE_FILE));
  t.after(() => engine.close());
  return { engine, db, folder };
}

/**
 * Reduces an answer to its refusal code or its rows, so one comparison covers both.
 */
const outcome = (answer: SqlAnswer) => ('refused' in answer ? answer.refused : answer.rows);

test('honest queries over granted views are answered', (t) => {
  const { engine, db } = savedRecord(t);
  // The last cases fix how values travel: a blob comes back as hex text, an infinite number as
  // null, and an integer beyond what a JavaScript number holds exactly, here 2^53 + 1, as a
  // string.
  const cases: readonly (readonly [sql: string, rows: unknown, ...params: (string | number | null)[]])[] = [
    ['SELECT key FROM v_tasks_v1 ORDER BY key DESC', [['SCR-2'], ['SCR-1']]],
    ['select count(*), 1 from V_TASKS_V1', [[2, 1]]],
    ['SELECT title FROM v_tasks_v1 WHERE key = ?', [['Second']], 'SCR-2'],
    [
      `WITH spent AS (SELECT key, sum(cost) AS cost FROM v_usage_v1 GROUP BY key)
      SELECT task.title, spent.cost FROM v_tasks_v1 task LEFT JOIN spent USING (key) ORDER BY task.key`,
      [
        ['Mend the cart', 0.5],
        ['Second', null],
      ],
    ],
    [
      'WITH RECURSIVE n(x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM n LIMIT 3) SELECT x FROM n',
      [[1], [2], [3]],
    ],
    ['WITH two AS (SELECT 1 UNION SELECT 2) SELECT count(*) FROM two, v_usage_v1', [[2]]],
    ["SELECT value FROM json_each('[7]')", [[7]]],
    ["SELECT x'00ff', 9e999, ''", [['00ff', null, '']]],
    ['SELECT 9007199254740993, -7 FROM v_usage_v1', [['9007199254740993', -7]]],
  ];
  for (const [sql, rows, ...params] of cases) {
    assert.deepEqual(outcome(engine.query({ sql, params, views: [...SQL_VIEWS] })), rows, sql);
  }
  // Written by the other connection after the engine has answered queries. The count of 3 below
  // shows that it doesn't keep reading an old state.
  db.exec("INSERT INTO tasks (id, key, status, created_at) VALUES ('t3', 'SCR-3', 'open', 30)");
  // The empty default makes a refusal fail the comparison below. Asking for key twice must give
  // two columns, which rows keyed by name couldn't hold.
  const { columns } = {
    columns: [],
    ...engine.query({ sql: 'SELECT key, key FROM v_tasks_v1', views: [...SQL_VIEWS] }),
  };
  assert.deepEqual(columns, ['key', 'key']);
  assert.deepEqual(outcome(engine.query({ sql: 'SELECT count(*) FROM v_tasks_v1', views: [...SQL_VIEWS] })), [
    [3],
  ]);
});

test('nothing but the granted views can be read, and nothing written', (t) => {
  const { engine, folder } = savedRecord(t);
  const other = join(folder, 'other.db');
  // Besides plain reads, these hide a table behind a subquery, a query part that bears a granted
  // view's name, or a count that uses no column. v_tasks_v1 is a published view, but not among
  // those granted below.
  const notDeclared = [
    'SELECT body FROM cards',
    'SELECT 1 FROM cards',
    'SELECT key FROM v_usage_v1 UNION SELECT body FROM cards',
    'SELECT key FROM v_tasks_v1',
    'SELECT (SELECT body FROM main.cards) FROM v_usage_v1',
    'WITH v_usage_v1 AS (SELECT body AS key FROM cards) SELECT key FROM v_usage_v1',
    'WITH cards AS (SELECT 1 AS body) SELECT body FROM main.cards',
    'SELECT goal FROM task_records',
    'SELECT sql FROM sqlite_master',
    'SELECT name FROM main.SQLITE_SCHEMA',
    'SELECT name FROM sqlite_temp_schema',
    "SELECT name FROM pragma_table_info('cards')",
    'SELECT name FROM pragma_table_list',
    'SELECT name FROM dbstat',
    'SELECT count(*) FROM dbstat',
    'SELECT count(*) FROM sqlite_schema',
    'SELECT count(*) FROM pragma_table_list',
    'EXPLAIN SELECT body FROM cards',
  ];
  // Not only writes: statements that attach or create files, change settings or open a transaction
  // are refused as well.
  const notReadonly = [
    'DELETE FROM v_usage_v1',
    'UPDATE v_usage_v1 SET cost = 0',
    'DELETE FROM cards',
    "INSERT INTO cards (id, created_at) VALUES ('c2', 1)",
    `ATTACH '${other}' AS other`,
    `VACUUM INTO '${other}'`,
    'PRAGMA query_only = OFF',
    'PRAGMA table_list',
    'CREATE TEMP TABLE mine (x)',
    'CREATE TEMP VIEW mine AS SELECT body FROM cards',
    'DROP VIEW v_usage_v1',
    'BEGIN',
  ];
  // Three of these are no published views. Naming them in the grant must not open them, as the
  // cases on cards show.
  const views = ['v_usage_v1', 'cards', 'task_records', 'sqlite_master'];
  for (const sql of notDeclared) {
    const answer = engine.query({ sql, views });
    assert.equal(outcome(answer), 'sql_view_not_declared', sql);
    // The refusal's message must not carry the content either.
    assert(!JSON.stringify(answer).includes(SECRET));
  }
  for (const sql of notReadonly) assert.equal(outcome(engine.query({ sql, views })), 'sql_not_readonly', sql);
  assert.equal(
    outcome(engine.query({ sql: 'SELECT key FROM v_usage_v1', views: [] })),
    'sql_view_not_declared',
  );
  // Neither ATTACH nor VACUUM INTO may have left a file behind.
  assert.equal(existsSync(other), false);
  // Mistakes in a statement throw instead of giving a refusal: an unknown column, bad syntax, an
  // empty text, and a function that can't be used here.
  for (const sql of ['SELECT nope FROM v_usage_v1', 'SELEKT 1', '', "SELECT load_extension('x')"]) {
    assert.throws(() => engine.query({ sql, views }), Error, sql);
  }
  // After all those refusals and errors the same engine still answers, and the row that the
  // statements tried to delete is there.
  assert.deepEqual(outcome(engine.query({ sql: 'SELECT key FROM v_usage_v1', views })), [['SCR-1']]);
});

test('an answer is cut at its row limit and says so', (t) => {
  const { engine } = savedRecord(t);
  // Makes exactly count rows without reading a table, so no view needs to be granted.
  const numbers = (count: number) =>
    `WITH RECURSIVE n(x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM n LIMIT ${count}) SELECT x FROM n`;
  // Exactly the limit is a whole answer; one row more gives the same number of rows, but marked as
  // truncated.
  for (const [count, truncated] of [
    [SQL_ROWS_MAX, false],
    [SQL_ROWS_MAX + 1, true],
  ] as const) {
    const answer = engine.query({ sql: numbers(count), views: [] });
    assert('rows' in answer);
    assert.deepEqual([answer.rows.length, answer.truncated], [SQL_ROWS_MAX, truncated]);
  }
});

test('a published view reads the same on a record from before its tables changed', (t) => {
  // Each call builds a separate record, at the given schema version or at openDatabase's default,
  // and reads every published view whole.
  const read = (version?: number) => {
    const { engine } = savedRecord(t, version);
    return SQL_VIEWS.map((view) => engine.query({ sql: `SELECT * FROM ${view}`, views: [view] }));
  };
  // Compares entire answers, so a column that is missing, renamed or moved on the older schema
  // fails as much as a different value.
  assert.deepEqual(read(96), read());
});
