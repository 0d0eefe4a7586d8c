/*
 * Sums what was reported for each session, and for each model within one. `totals` keeps running
 * sums in memory and asks the database for newer rows only, while `byModel` reads afresh on each
 * call. Both keep a value that nobody reported absent instead of zero.
 */
import type { ObservedModelUsage, ObservedUsage } from '../../../shared/records/observe.ts';
import type { AppDatabase } from '../appDatabase.ts';
import { numberColumn, optionalNumber, optionalText, type Row, textColumn } from '../columns.ts';
import { prepared } from '../statements.ts';

/**
 * `sum` gives NULL if no row has a value, which `usageIn` relies on; `total` would give 0.
 */
const SUMS = `sum(input) AS input, sum(output) AS output, sum(cache_read) AS cache_read,
  sum(cache_write) AS cache_write, sum(cost) AS cost`;

/** What sessions used. The sums of all are kept, and a new look adds only the rows that came since. */
export class SessionUsage {
  readonly #db: AppDatabase;
  readonly #totals = new Map<string, ObservedUsage>();
  /**
   * The highest row id that the kept sums already include.
   */
  #upTo = 0;

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  totals(): ReadonlyMap<string, ObservedUsage> {
    const { newest } = prepared(this.#db, 'SELECT max(id) AS newest FROM usage_records').get() ?? {};
    // An empty table has no newest id and counts as 0, which is what triggers the reset below
    // after rows were kept.
    const upTo = Number(newest ?? 0);
    if (upTo < this.#upTo) {
      // Rows are only taken away with everything else.
      this.#totals.clear();
      this.#upTo = 0;
    }
    const added = prepared(
      this.#db,
      `SELECT task_id, ${SUMS} FROM usage_records WHERE id > ? AND id <= ? GROUP BY task_id`,
    ).all(this.#upTo, upTo);
    for (const row of added) {
      const taskId = textColumn(row, 'task_id');
      this.#totals.set(taskId, sumOf(this.#totals.get(taskId) ?? {}, usageIn(row)));
    }
    this.#upTo = upTo;
    // This is the kept map itself, so a later call changes what an earlier caller holds.
    return this.#totals;
  }

  byModel(sessionId: string): readonly ObservedModelUsage[] {
    // One row with that cost source makes the whole group 'served'. Groups without any cost come
    // last, as NULL sorts lowest.
    return prepared(
      this.#db,
      `SELECT provider, model, max(cost_source = 'claude') AS served, ${SUMS} FROM usage_records
      WHERE task_id = ? GROUP BY provider, model ORDER BY sum(cost) DESC`,
    )
      .all(sessionId)
      .map((row): ObservedModelUsage => {
        const model = optionalText(row, 'model') ?? null;
        const isServed = optionalNumber(row, 'served') === 1;
        return {
          provider: optionalText(row, 'provider') ?? null,
          model,
          attribution: model === null ? null : isServed ? 'served' : 'requested',
          ...usageIn(row),
        };
      });
  }
}

function usageIn(row: Row): ObservedUsage {
  const told = (name: string, column: string) =>
    optionalNumber(row, column) === undefined ? {} : { [name]: numberColumn(row, column) };
  return {
    ...told('input', 'input'),
    ...told('output', 'output'),
    ...told('cacheRead', 'cache_read'),
    ...told('cacheWrite', 'cache_write'),
    ...told('cost', 'cost'),
  };
}

/**
 * `{ input: 10 }` and `{ input: 2, cost: 1 }` give `{ input: 12, cost: 1 }`; output stays absent.
 */
function sumOf(one: ObservedUsage, other: ObservedUsage): ObservedUsage {
  const names = ['input', 'output', 'cacheRead', 'cacheWrite', 'cost'] as const;
  return Object.fromEntries(
    names.flatMap((name) =>
      one[name] === undefined && other[name] === undefined
        ? []
        : [[name, (one[name] ?? 0) + (other[name] ?? 0)]],
    ),
  );
}
