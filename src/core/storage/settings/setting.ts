import type { z } from 'zod';
import type { AppDatabase } from '../appDatabase.ts';
import { parseJson } from '../columns.ts';
import { prepared } from '../statements.ts';

/** One choice of the person, or one small lasting record: a row of its own, and what a reader gets without it. */
export interface Setting<T> {
  readonly key: string;
  readonly schema: z.ZodType<T>;
  readonly fallback: T;
}

/** The saved value, whatever the row holds; one that can't be read stays as it is. */
export function readSetting<T>(db: AppDatabase, { key, schema, fallback }: Setting<T>): T {
  const text = readRow(db, key);
  return text === undefined ? fallback : (parseJson(text, schema) ?? fallback);
}

export function writeSetting<T>(db: AppDatabase, setting: Setting<T>, value: T): void {
  writeRow(db, setting.key, JSON.stringify(value));
}

export function readRow(db: AppDatabase, key: string): string | undefined {
  const value = prepared(db, 'SELECT value FROM settings WHERE key = ?').get(key)?.value;
  return typeof value === 'string' ? value : undefined;
}

/** Writes nothing when the row already holds the text. */
export function writeRow(db: AppDatabase, key: string, text: string): void {
  prepared(
    db,
    `INSERT INTO settings (key, value) VALUES (?, ?)
     ON CONFLICT (key) DO UPDATE SET value = excluded.value WHERE value <> excluded.value`,
  ).run(key, text);
}

export function removeRow(db: AppDatabase, key: string): void {
  prepared(db, 'DELETE FROM settings WHERE key = ?').run(key);
}
