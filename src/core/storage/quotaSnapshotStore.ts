import { type QuotaSnapshotView, quotaSnapshotViewSchema } from '../../shared/records/quota.ts';
import type { AppDatabase } from './appDatabase.ts';
import { jsonColumn } from './columns.ts';
import { prepared } from './statements.ts';

/** Only the last is served; the ones before it stand in where it can't be read. */
const KEPT = 10;

/** The last readings of what the accounts have left. */
export class QuotaSnapshotStore {
  readonly #db: AppDatabase;

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  latest(): QuotaSnapshotView | undefined {
    const rows = prepared(this.#db, 'SELECT snapshot_json FROM quota_snapshots ORDER BY id DESC').all();
    for (const row of rows) {
      const snapshot = jsonColumn(row, 'snapshot_json', quotaSnapshotViewSchema);
      if (snapshot) return snapshot;
    }
    return undefined;
  }

  record(snapshot: QuotaSnapshotView): void {
    this.#db.transaction(() => {
      prepared(this.#db, 'INSERT INTO quota_snapshots (at, snapshot_json) VALUES (?, ?)').run(
        snapshot.fetchedAt,
        JSON.stringify(snapshot),
      );
      prepared(
        this.#db,
        'DELETE FROM quota_snapshots WHERE id NOT IN (SELECT id FROM quota_snapshots ORDER BY id DESC LIMIT ?)',
      ).run(KEPT);
    });
  }
}
