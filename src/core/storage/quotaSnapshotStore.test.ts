/*
 * Checks on a database in a test folder that QuotaSnapshotStore serves the newest readable
 * snapshot and drops the oldest as new ones arrive.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import { openDatabase } from './database.ts';
import { QuotaSnapshotStore } from './quotaSnapshotStore.ts';

test('the last reading that can be read is served, and old ones go', (t) => {
  const db = openDatabase(testFolder(t));
  t.after(() => db.close());
  const store = new QuotaSnapshotStore(db);
  assert.equal(store.latest(), undefined);
  // Each record also trims the table, so after 30 of them the readings 21 to 30 remain.
  for (let at = 1; at <= 30; at += 1) store.record({ generatedAt: '', fetchedAt: at, providers: [] });
  assert.equal(store.latest()?.fetchedAt, 30);
  const rows = () => db.prepare('SELECT count(*) AS count FROM quota_snapshots').get()?.count;
  assert.equal(rows(), 10);
  // This text is no JSON, so `latest` passes over the row and answers with the one before it, 29.
  db.exec(`UPDATE quota_snapshots SET snapshot_json = 'torn' WHERE at = 30`);
  assert.equal(store.latest()?.fetchedAt, 29);
});
