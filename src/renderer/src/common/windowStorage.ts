import type { z } from 'zod';

/** The window's own storage, which outlives a restart. */
export type WindowStorage = Pick<Storage, 'getItem' | 'key' | 'length' | 'removeItem' | 'setItem'>;

/** What was kept under a key; undefined where there is nothing that still reads. */
export function readKept<Value>(
  storage: WindowStorage,
  key: string,
  schema: z.ZodType<Value>,
): Value | undefined {
  try {
    return schema.safeParse(JSON.parse(storage.getItem(key) ?? 'null')).data;
  } catch {
    return undefined;
  }
}

/** Keeps a value for the next start. A full storage costs that start, and nothing now. */
export function keep(storage: WindowStorage, key: string, value: unknown): void {
  try {
    storage.setItem(key, JSON.stringify(value));
  } catch (error) {
    console.error(`[window] ${key} was not kept:`, error);
  }
}
