import type { Migration } from './migration.ts';

export { addColumn } from './migration.ts';

/** Every step in order; a step's number is its place in the list, from 1, and never changes. */
export const MIGRATIONS: readonly Migration[] = [
  {
    name: 'settings',
    run: (db) => db.exec('CREATE TABLE IF NOT EXISTS settings (key TEXT PRIMARY KEY, value TEXT NOT NULL)'),
  },
];

/** The number of the newest step, which is what a file this build wrote holds last in its ledger. */
export const DATABASE_VERSION = MIGRATIONS.length;
