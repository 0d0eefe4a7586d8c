import { addColumn, type Migration } from './migration.ts';

/** 115: a hold until a time, an allowance or a sign-in stands beside the gate, which a card may take over meanwhile. */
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
];
