import type { SQLInputValue } from 'node:sqlite';
import type { z } from 'zod';
import type { AppDatabase } from '../appDatabase.ts';
import { optionalNumber, optionalText, type Row } from '../columns.ts';
import { prepared } from '../statements.ts';

export function textOrNull(row: Row, column: string): string | null {
  return optionalText(row, column) ?? null;
}

export function numberOrNull(row: Row, column: string): number | null {
  return optionalNumber(row, column) ?? null;
}

/** The saved word when it is one of those that this build knows. */
export function knownWord<Word extends string>(
  words: readonly Word[],
  row: Row,
  column: string,
): Word | undefined {
  const saved = row[column];
  return words.find((word) => word === saved);
}

/**
 * A saved record of optional fields. A field that can't be read is left off, so that it hides none of the others;
 * nothing is answered for a text that is no record.
 */
export function readFields<T>(row: Row, column: string, schema: z.ZodType<T>): T | null {
  const text = row[column];
  if (typeof text !== 'string') return null;
  let saved: unknown;
  try {
    saved = JSON.parse(text);
  } catch {
    return null;
  }
  const parsed = schema.safeParse(saved);
  if (parsed.success) return parsed.data;
  if (typeof saved !== 'object' || saved === null) return null;
  const unreadable = new Set(parsed.error.issues.map(({ path }) => path[0]));
  const readable = Object.entries(saved).filter(([field]) => !unreadable.has(field));
  return schema.safeParse(Object.fromEntries(readable)).data ?? null;
}

export type SavedValue = string | number | boolean | object | null | undefined;

/** A field's value as its column holds it: a record as JSON, a flag as 0 or 1. */
export function columnValue(value: SavedValue): SQLInputValue {
  if (value === undefined || value === null) return null;
  if (typeof value === 'boolean') return Number(value);
  return typeof value === 'object' ? JSON.stringify(value) : value;
}

/** Writes the fields that are given and have a column, into the one row that `key` names. */
export function updateRow(
  db: AppDatabase,
  table: string,
  key: { readonly column: string; readonly value: string },
  columns: Readonly<Record<string, string>>,
  fields: Readonly<Record<string, SavedValue>>,
): void {
  const given = Object.entries(fields).filter(
    ([field, value]) => value !== undefined && Object.hasOwn(columns, field),
  );
  if (given.length === 0) return;
  const assignments = given.map(([field]) => `${columns[field]} = ?`).join(', ');
  const values = given.map(([, value]) => columnValue(value));
  prepared(db, `UPDATE ${table} SET ${assignments} WHERE ${key.column} = ?`).run(...values, key.value);
}
