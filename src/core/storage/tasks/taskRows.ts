import type { AppDatabase } from '../appDatabase.ts';
import { EVERY_BELONGING } from './taskRemoval.ts';

/** One row as the record holds it: each column with its value. */
export type SavedRow = Readonly<Record<string, string | number | null>>;

/** Every table that a record of tasks is made of, in the order in which its rows are written. */
export const TASK_TABLES = [
  ...['projects', 'project_tags', 'tasks', 'task_events', 'captain_asks'],
  ...EVERY_BELONGING,
] as const;

/** Where a row is numbered by its table alone: another record has given these numbers to other rows. */
const NUMBERED: Readonly<Record<string, readonly (readonly [table: string, column: string])[]>> = {
  task_events: [['task_event_concerns', 'event_id']],
  task_specifications: [['tasks', 'specification_id']],
  task_card_clicks: [],
};

export function readTaskRows(db: AppDatabase, table: string): readonly SavedRow[] {
  const keys = columnsOf(db, table)
    .filter(({ key }) => key > 0)
    .sort((one, other) => one.key - other.key);
  const order = keys.map(({ name }) => `"${name}"`).join(', ');
  return db.prepare(`SELECT * FROM "${table}" ORDER BY ${order}`).all() as unknown as readonly SavedRow[];
}

/** Says what a column of the table can't take; nothing where the row fits. */
export function unfitColumn(db: AppDatabase, table: string, row: SavedRow): string | undefined {
  const known = new Set(columnsOf(db, table).map(({ name }) => name));
  return Object.keys(row).find((name) => !known.has(name));
}

/** Writes rows exactly as they are. A project that is there already stays, and goes on numbering where the later one stopped. */
export function writeTaskRows(db: AppDatabase, rows: ReadonlyMap<string, readonly SavedRow[]>): void {
  const shifts = new Map(Object.keys(NUMBERED).map((table) => [table, highest(db, table)]));
  const shifted = new Map<string, number>();
  for (const [table, references] of Object.entries(NUMBERED)) {
    for (const [to, column] of [[table, 'id'] as const, ...references]) {
      shifted.set(`${to}.${column}`, shifts.get(table) ?? 0);
    }
  }
  for (const table of TASK_TABLES) {
    for (const row of rows.get(table) ?? []) {
      const names = Object.keys(row);
      const values = names.map((name) => {
        const value = row[name] ?? null;
        return typeof value === 'number' ? value + (shifted.get(`${table}.${name}`) ?? 0) : value;
      });
      const columns = names.map((name) => `"${name}"`).join(', ');
      const places = names.map(() => '?').join(', ');
      const kept =
        table === 'projects'
          ? ' ON CONFLICT (id) DO UPDATE SET next_seq = max(next_seq, excluded.next_seq)'
          : '';
      const ignored = table === 'project_tags' ? 'OR IGNORE ' : '';
      db.prepare(`INSERT ${ignored}INTO "${table}" (${columns}) VALUES (${places})${kept}`).run(...values);
    }
  }
}

function highest(db: AppDatabase, table: string): number {
  return Number(db.prepare(`SELECT max(id) AS id FROM "${table}"`).get()?.id ?? 0);
}

function columnsOf(
  db: AppDatabase,
  table: string,
): readonly { readonly name: string; readonly key: number }[] {
  const columns = db.prepare('SELECT name, pk FROM pragma_table_info(?)').all(table);
  return columns.map(({ name, pk }) => ({ name: String(name), key: Number(pk) }));
}
