import { addColumn, type Migration, sqlStep } from './migration.ts';

/**
 * From 115: a hold until a time, an allowance or a sign-in stands beside the gate, which a card may take over meanwhile;
 * and the cards that the captain put off.
 */
export const holds: readonly Migration[] = [
  {
    version: 115,
    name: 'what holds a task whatever its cards ask',
    run(db) {
      if (!addColumn(db, 'tasks', 'hold_json', 'TEXT')) return;
      db.exec(`UPDATE tasks SET hold_json = gate_json
        WHERE kind = 'work' AND status IN ('open', 'active') AND CASE WHEN json_valid(gate_json)
          THEN json_extract(gate_json, '$.kind') IS NOT 'captain' OR json_extract(gate_json, '$.ref') LIKE 'forge-sign-in:%'
          ELSE 0 END`);
    },
  },
  sqlStep(
    116,
    'the cards that the captain put off',
    `CREATE TABLE IF NOT EXISTS card_put_offs (card_id TEXT PRIMARY KEY, task_id TEXT, close_of TEXT, due_at INTEGER,
      kept_at INTEGER NOT NULL)`,
  ),
];
