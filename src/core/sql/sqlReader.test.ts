/*
 * Runs SQL through a SqlReader and the query process that the test host supplies, and once through
 * the core's dispatch. A reader is built on a folder's database file, and what it answers or
 * rejects with is compared, so that one bad query is seen not to spoil the next.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { testCore, testFolder, testHost } from '../../../test/standins/testCore.ts';
import { DATABASE_FILE, openDatabase } from '../storage/database.ts';
import { SqlReader } from './sqlReader.ts';

/** An honest query is answered in time, also on a busy computer. */
const TIMEOUTS = { openMs: 60_000, answerMs: 5_000 };
/**
 * The recursion has no end condition, so the count never comes and only answerMs, 5 seconds here,
 * ends it.
 */
const ENDLESS = 'WITH RECURSIVE n(x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM n) SELECT count(*) FROM n';

test('an endless query is ended with its process, and the honest one behind it is answered', async (t) => {
  const folder = testFolder(t);
  // The engine opens the file read-only and can't create it, so it has to be there first.
  openDatabase(folder).close();
  const { queryProcess } = testHost(folder);
  assert(queryProcess);
  const sql = new SqlReader(queryProcess, join(folder, DATABASE_FILE), TIMEOUTS);
  t.after(() => sql.dispose());
  const honest = { sql: 'SELECT count(*) FROM v_tasks_v1', views: ['v_tasks_v1'] };
  // Not awaited yet, so that the honest query is already waiting when this one runs out of time.
  const endless = assert.rejects(sql.query({ sql: ENDLESS, views: [] }), /did not answer in time/);
  const behind = sql.query(honest);
  await endless;
  const answer = { columns: ['count(*)'], rows: [[0]], truncated: false };
  assert.deepEqual(await behind, answer);
  await assert.rejects(sql.query({ sql: 'SELECT nope', views: [] }), /no such column: nope/);
  assert.deepEqual(await sql.query(honest), answer);
});

test("a panel's query is answered through the core's door, over the views it was granted", async (t) => {
  const core = await testCore(t);
  const sql = 'SELECT key FROM v_tasks_v1';
  const answer = await core.dispatch('amx:plugins:sql', [{ sql, views: ['v_tasks_v1'] }]);
  assert.deepEqual(answer, { columns: ['key'], rows: [], truncated: false });
  // A missing grant is an answer with a reason, not a rejection.
  const refused = await core.dispatch('amx:plugins:sql', [{ sql, views: [] }]);
  assert.equal('refused' in refused && refused.refused, 'sql_view_not_declared');
});

test('a file that is no record fails the queries that wait for it, and each time anew', async (t) => {
  const folder = testFolder(t);
  const { queryProcess } = testHost(folder);
  assert(queryProcess);
  const sql = new SqlReader(queryProcess, join(folder, 'missing.db'), TIMEOUTS);
  t.after(() => sql.dispose());
  // The second round shows that a failed opening is not final for the reader.
  for (let time = 1; time <= 2; time += 1) {
    await assert.rejects(sql.query({ sql: 'SELECT 1', views: [] }), /unable to open/);
  }
});
