/*
 * Makes tables whose keys allow one row for each task and device, and one for each task and call.
 */
import { addColumn, type Migration } from './migration.ts';

/** 122: what the home keeps of work on other computers, so that nothing from there counts twice. */
export const placedWork: readonly Migration[] = [
  {
    version: 122,
    name: 'what was heard of work on other computers, and what it was asked',
    run: (db) => {
      db.exec(`CREATE TABLE IF NOT EXISTS placed_work (
        task_id TEXT NOT NULL,
        device_id TEXT NOT NULL,
        kept INTEGER NOT NULL DEFAULT 0,
        orders_json TEXT NOT NULL DEFAULT '[]',
        PRIMARY KEY (task_id, device_id)
      );
      CREATE TABLE IF NOT EXISTS placed_answers (
        task_id TEXT NOT NULL,
        call_id TEXT NOT NULL,
        answer TEXT NOT NULL,
        PRIMARY KEY (task_id, call_id)
      )`);
      addColumn(db, 'usage_records', 'placed_event', 'TEXT');
      // Needs the column added just above. Rows with NULL there stay out of the index, so any
      // number may lack an event, while one event can stand in one row only.
      db.exec(`CREATE UNIQUE INDEX IF NOT EXISTS usage_records_placed_event
        ON usage_records (placed_event) WHERE placed_event IS NOT NULL`);
    },
  },
];
