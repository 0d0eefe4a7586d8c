/*
 * Keeps JSON values by panel and key in one table, and tells subscribers which panel and key
 * changed. A write has to pass two limits, one for the value and one for the panel's total, before
 * it reaches the table. The bulk removals look up keys and go through `delete`, so subscribers
 * hear of each key by itself. Values are checked against the schema again when they are read.
 */
import { utf8ByteLength } from '../../shared/common/utf8.ts';
import {
  PERSONAL_STORE_MAX_BYTES,
  PERSONAL_STORE_VALUE_MAX_BYTES,
  type StoreValue,
  storeValueSchema,
} from '../../shared/panels/panelStore.ts';
import { Listeners } from '../common/listeners.ts';
import type { AppDatabase } from '../storage/appDatabase.ts';
import { jsonColumn } from '../storage/columns.ts';
import { prepared } from '../storage/statements.ts';

export interface PersonalStoreOptions {
  readonly db: AppDatabase;
  /**
   * Stamps each write. forgetBefore compares with these stamps, so its bound has to come from the
   * same clock.
   */
  readonly now: () => number;
  /** The most bytes that a panel's values may take together, where that is less than usual. */
  readonly capOf?: (panel: string) => number | undefined;
}

/** A write that the panel's store doesn't take; the panel reads the words. */
export class PersonalStoreError extends Error {
  override readonly name = 'PersonalStoreError';
}

/** What panels keep: a few values each, by their own keys. */
export class PersonalStore {
  readonly #options: PersonalStoreOptions;
  readonly #changes = new Listeners<[panel: string, key: string]>();

  constructor(options: PersonalStoreOptions) {
    this.#options = options;
  }

  get subscribe() {
    return this.#changes.subscribe;
  }

  get(panel: string, key: string): StoreValue | undefined {
    const row = prepared(
      this.#options.db,
      'SELECT value_json FROM personal_store WHERE panel = ? AND key = ?',
    ).get(panel, key);
    return row && jsonColumn(row, 'value_json', storeValueSchema);
  }

  set(panel: string, key: string, value: StoreValue): void {
    const { db, now, capOf } = this.#options;
    const text = JSON.stringify(value);
    // Measured in bytes of the JSON text, as octet_length does for the stored rows, so the two can
    // be added. A string "é" counts 4: two for the letter and two for its quotes.
    const size = utf8ByteLength(text);
    if (size > PERSONAL_STORE_VALUE_MAX_BYTES) {
      throw new PersonalStoreError(
        `writing "${key}" would keep a value of ${size} bytes, and one may have ${PERSONAL_STORE_VALUE_MAX_BYTES}`,
      );
    }
    // Only a missing cap falls back to the usual one; a cap of 0 stays and refuses every write.
    const cap = capOf?.(panel) ?? PERSONAL_STORE_MAX_BYTES;
    db.transaction(() => {
      // The key being written is left out, since its old value is about to be replaced. With 42
      // bytes under other keys and a cap of 64, a value of 22 bytes still fits and one of 23
      // doesn't. A panel without other keys would sum to null, hence the coalesce.
      const others = prepared(
        db,
        'SELECT coalesce(sum(octet_length(value_json)), 0) AS bytes FROM personal_store WHERE panel = ? AND key <> ?',
      ).get(panel, key);
      // Thrown before the insert, so a refused write leaves the key's old value in place.
      if (Number(others?.bytes) + size > cap) {
        throw new PersonalStoreError(`writing "${key}" would take the store past ${cap} bytes`);
      }
      prepared(
        db,
        `INSERT INTO personal_store (panel, key, value_json, written_at) VALUES (?, ?, ?, ?)
          ON CONFLICT (panel, key) DO UPDATE SET value_json = excluded.value_json, written_at = excluded.written_at`,
      ).run(panel, key, text, now());
    });
    // Told after the transaction, so a listener that reads the key finds the new value. A refused
    // write has thrown by now and tells nobody.
    this.#changes.tell(panel, key);
  }

  delete(panel: string, key: string): void {
    const { changes } = prepared(
      this.#options.db,
      'DELETE FROM personal_store WHERE panel = ? AND key = ?',
    ).run(panel, key);
    // Deleting a key that isn't there is no error and no change.
    if (changes > 0) this.#changes.tell(panel, key);
  }

  /** Deletes the values that were written by then; answers whether there were any. */
  forgetBefore(panel: string, writtenAt: number): boolean {
    // The bound is inclusive: a value written at exactly `writtenAt` goes too.
    const sql = 'SELECT key FROM personal_store WHERE panel = ? AND written_at <= ?';
    const old = prepared(this.#options.db, sql).all(panel, writtenAt);
    for (const { key } of old) this.delete(panel, String(key));
    return old.length > 0;
  }

  /** Those that keep anything. */
  panels(): readonly string[] {
    const rows = prepared(this.#options.db, 'SELECT DISTINCT panel FROM personal_store').all();
    return rows.map(({ panel }) => String(panel));
  }

  /** Forgets all that a panel kept. */
  empty(panel: string): void {
    const rows = prepared(this.#options.db, 'SELECT key FROM personal_store WHERE panel = ?').all(panel);
    for (const { key } of rows) this.delete(panel, String(key));
  }
}
