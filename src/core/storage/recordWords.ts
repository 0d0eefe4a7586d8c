import { setImmediate as nextTurn } from 'node:timers/promises';
import type { DueWords } from '../../shared/link/outsideWords.ts';
import { cleaned } from '../session/outsideWords/cleanSavedWords.ts';
import { isDue, scrubSaved } from '../session/outsideWords/scrub.ts';
import { withoutEvents } from '../wakes/scheduled.ts';
import { factsOf } from '../wakes/wakeWords.ts';
import type { AppDatabase } from './appDatabase.ts';
import { numberColumn, textColumn } from './columns.ts';
import { readInboxRow } from './inbox/inboxRow.ts';

/** How many rows are looked at before others have the thread again. */
const ROWS_AT_ONCE = 2_000;

interface TextTable {
  readonly name: string;
  readonly texts: readonly string[];
  /** What names one row. */
  readonly key: readonly string[];
}

interface CleanedRecord {
  /** A copy, which nobody works with. */
  readonly isCopy?: true;
  /** Called in the same turn as rows changed: whoever holds any in memory reads them anew before they are written again. */
  readonly changed?: () => void;
}

/**
 * Takes what is due out of every text of the saved record. Rows of a lane that a turn holds stay as they are: they go with
 * its end, or are looked at again.
 */
export async function cleanRecord(
  db: AppDatabase,
  due: Pick<DueWords, 'rules'>,
  { isCopy, changed = () => {} }: CleanedRecord = {},
): Promise<void> {
  const free = isCopy ? '1' : 'delivered_at IS NULL';
  const clean = (table: TextTable, range: string) => {
    const rows = table.name === 'inbox' ? `${range} AND ${free}` : range;
    // One write for all of them: each would wait for the disk by itself.
    if (db.transaction(() => cleanRows(db, table, due, rows))) changed();
  };
  for (const table of textTables(db)) {
    const [key = ''] = table.key;
    if (key !== 'rowid') {
      clean(table, '1');
      continue;
    }
    const last = Number(db.prepare(`SELECT max(rowid) AS last FROM "${table.name}"`).get()?.last);
    for (let from = 0; from <= last; from += ROWS_AT_ONCE) {
      clean(table, `rowid > ${from - 1} AND rowid < ${from + ROWS_AT_ONCE}`);
      await nextTurn();
    }
  }
  forgetEvents(db, due, free);
}

function textTables(db: AppDatabase): readonly TextTable[] {
  const tables = db
    .prepare(
      `SELECT name, wr FROM pragma_table_list WHERE schema = 'main' AND type = 'table' AND name NOT LIKE 'sqlite_%'`,
    )
    .all();
  return tables.map((table) => {
    const name = textColumn(table, 'name');
    const columns = db.prepare('SELECT name, type, pk FROM pragma_table_info(?)').all(name);
    const named = (matches: (column: (typeof columns)[number]) => boolean) =>
      columns.filter(matches).map((column) => textColumn(column, 'name'));
    return {
      name,
      texts: named(({ type, pk }) => type === 'TEXT' && pk === 0),
      key: numberColumn(table, 'wr') === 1 ? named(({ pk }) => pk !== 0) : ['rowid'],
    };
  });
}

/** Finds and changes the rows in one go, so that nobody writes in between; answers whether any changed. */
function cleanRows(
  db: AppDatabase,
  { name, texts, key }: TextTable,
  due: Pick<DueWords, 'rules'>,
  range: string,
): boolean {
  if (texts.length === 0) return false;
  let isChanged = false;
  const isMarked = texts.map((text) => `instr("${text}", ' fence=')`).join(' OR ');
  const columns = [
    ...key.map((column) => `${column} AS "key ${column}"`),
    ...texts.map((text) => `"${text}"`),
  ];
  const rows = db.prepare(`SELECT ${columns} FROM "${name}" WHERE ${range} AND (${isMarked})`).all();
  for (const row of rows) {
    for (const text of texts) {
      const saved = row[text];
      const left = typeof saved === 'string' ? cleaned(saved, due, scrubSaved) : undefined;
      if (left === undefined) continue;
      isChanged = true;
      const isRow = key.map((column) => `${column} = ?`).join(' AND ');
      db.prepare(`UPDATE "${name}" SET "${text}" = ? WHERE ${isRow}`).run(
        left,
        ...key.map((column) => row[`key ${column}`] ?? null),
      );
    }
  }
  return isChanged;
}

/** Events that still wait on a lane get their mark only as a turn reads them. */
function forgetEvents(db: AppDatabase, { rules }: Pick<DueWords, 'rules'>, free: string): void {
  const sql = `SELECT * FROM inbox WHERE ${free} AND instr(payload, '"fenceLabel"')`;
  for (const { facts, text, ways, id } of db.prepare(sql).all().map(readInboxRow)) {
    const { events } = factsOf({ facts }, 'scheduled') ?? {};
    const { fenceLabel = '', readAt = 0 } = events ?? {};
    if (!events || !rules.some(({ rule, at }) => isDue(fenceLabel, readAt, rule, at))) continue;
    const left = { v: 1, text, facts: { ...facts, events: withoutEvents(events) }, ways };
    db.prepare('UPDATE inbox SET payload = ? WHERE id = ?').run(JSON.stringify(left), id);
  }
}
