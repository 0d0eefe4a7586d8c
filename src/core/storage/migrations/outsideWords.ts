import type { Migration } from './migration.ts';

/** 123: who read words from outside that may be kept for some days only, and the files that came with them. */
export const outsideWords: readonly Migration[] = [
  {
    version: 123,
    name: 'who read words that may be kept for some days only',
    run: (db) => {
      db.exec(`CREATE TABLE IF NOT EXISTS outside_reads (
        reader TEXT NOT NULL,
        label TEXT NOT NULL,
        hour INTEGER NOT NULL,
        kept_days INTEGER NOT NULL,
        deleted_at INTEGER NOT NULL DEFAULT 0,
        due_at INTEGER NOT NULL,
        PRIMARY KEY (reader, label, hour, deleted_at)
      ) WITHOUT ROWID;
      CREATE INDEX IF NOT EXISTS outside_reads_due ON outside_reads (due_at);
      CREATE TABLE IF NOT EXISTS outside_files (
        reader TEXT NOT NULL,
        name TEXT NOT NULL,
        saved_at INTEGER NOT NULL,
        due_at INTEGER NOT NULL,
        PRIMARY KEY (reader, name)
      ) WITHOUT ROWID;
      CREATE INDEX IF NOT EXISTS outside_files_due ON outside_files (due_at)`);
    },
  },
];
