import type { AppDatabase } from './appDatabase.ts';
import { assertKnownLedger } from './compatibility.ts';
import { DATABASE_VERSION, MIGRATIONS } from './migrations/index.ts';
import { dropViews, refreshViews } from './views.ts';

/**
 * Brings the record up to `target`. Steps, ledger and views change in one transaction, so a stopped upgrade
 * leaves the file as it was. The views are away meanwhile: a step reads the tables themselves, and changes
 * what a view reads.
 */
export function migrate(db: AppDatabase, target = DATABASE_VERSION): void {
  db.transaction(() => {
    const newest = assertKnownLedger(db);
    db.exec('CREATE TABLE IF NOT EXISTS schema_migrations (version INTEGER PRIMARY KEY)');
    const pending = MIGRATIONS.slice(newest, target);
    if (pending.length > 0) {
      dropViews(db);
      const now = Date.now();
      const record = db.prepare('INSERT INTO schema_migrations (version) VALUES (?)');
      for (const migration of pending) {
        migration.run(db, now);
        record.run(migration.version);
      }
    }
    refreshViews(db, Math.max(newest, target));
  });
}
