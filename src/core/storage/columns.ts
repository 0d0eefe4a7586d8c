import type { SQLOutputValue } from 'node:sqlite';
import type { z } from 'zod';
import { jsonIn } from '../../shared/common/jsonIn.ts';

/** One row as a statement answers it. */
export type Row = Record<string, SQLOutputValue>;

export function textColumn(row: Row, name: string): string {
  const value = row[name];
  if (typeof value !== 'string') throw wrongColumn(name, 'text', value);
  return value;
}

export function optionalText(row: Row, name: string): string | undefined {
  const value = row[name];
  return typeof value === 'string' ? value : undefined;
}

export function numberColumn(row: Row, name: string): number {
  const value = row[name];
  if (typeof value !== 'number') throw wrongColumn(name, 'a number', value);
  return value;
}

export function optionalNumber(row: Row, name: string): number | undefined {
  const value = row[name];
  return typeof value === 'number' ? value : undefined;
}

/** A 0 or 1 column; an empty one reads as off. */
export function flagColumn(row: Row, name: string): boolean {
  return row[name] === 1;
}

/** The record of a JSON column; nothing when it is empty or can't be read, and it is then left as saved. */
export function jsonColumn<T>(row: Row, name: string, schema: z.ZodType<T>): T | undefined {
  const value = row[name];
  return typeof value === 'string' ? parseJson(value, schema) : undefined;
}

/** The record that a saved JSON text holds, or nothing when it isn't one. */
export function parseJson<T>(text: string, schema: z.ZodType<T>): T | undefined {
  return schema.safeParse(jsonIn(text)).data;
}

function wrongColumn(name: string, expected: string, value: SQLOutputValue | undefined): TypeError {
  return new TypeError(
    `Column ${name} should hold ${expected} and holds ${value === null ? 'nothing' : typeof value}`,
  );
}
