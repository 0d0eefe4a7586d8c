import { type Migration, sqlStep } from './migration.ts';

/** 120: what the captain added of others, and apart from it what waits for their yes. */
export const plugins: readonly Migration[] = [
  sqlStep(
    120,
    'what others made',
    `CREATE TABLE IF NOT EXISTS plugins (
      id TEXT NOT NULL,
      staged INTEGER NOT NULL,
      kind TEXT NOT NULL,
      name TEXT NOT NULL,
      source TEXT NOT NULL,
      spec TEXT NOT NULL,
      max_bytes INTEGER,
      at INTEGER NOT NULL,
      PRIMARY KEY (id, staged)
    )`,
  ),
];
