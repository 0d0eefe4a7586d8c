import { fieldNames } from '../../../shared/common/fieldNames.ts';
import type { AppDatabase } from '../appDatabase.ts';
import { type Fields, ObjectTable } from './objectTable.ts';

/** A record of many fields, saved by groups in one table each, so that a write touches its own group alone. */
export class GroupedFields<Group extends string> {
  readonly #tables = new Map<Group, ObjectTable>();
  readonly #groupOf = new Map<string, Group>();
  readonly #rest: Group | undefined;

  /** A field that no group names is saved with `rest`, or else is another store's. */
  constructor(
    db: AppDatabase,
    tables: Readonly<Record<Group, string>>,
    fieldsOf: Readonly<Record<Group, readonly string[]>>,
    rest?: Group,
  ) {
    this.#rest = rest;
    for (const group of fieldNames(tables)) {
      this.#tables.set(group, new ObjectTable(db, tables[group]));
      for (const field of fieldsOf[group]) this.#groupOf.set(field, group);
    }
  }

  /** Writes the given fields; one given as undefined is taken away. Answers whether anything changed. */
  patch(taskId: string, fields: Fields): boolean {
    const given = Map.groupBy(Object.entries(fields), ([field]) => this.#groupOf.get(field) ?? this.#rest);
    let changed = false;
    for (const [group, entries] of given) {
      const table = group && this.#tables.get(group);
      if (table?.patch(taskId, Object.fromEntries(entries))) changed = true;
    }
    return changed;
  }
}
