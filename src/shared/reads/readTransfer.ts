import { isRecord } from '../common/isRecord.ts';
import { sameValue } from '../common/sameValue.ts';

/**
 * How a list of the value is put together from the one before: an index from 0 on takes that item of the old list, and -1,
 * -2 and so on the first, the second and so on of the items that come along in its place.
 */
export interface ReusedList {
  /** The field that holds the list; null where the value is one itself. */
  readonly key: string | null;
  readonly indices: readonly number[];
}

/** A value of a read as it crosses into a frame: only what the frame doesn't hold already. */
export interface ReadTransfer {
  readonly value: unknown;
  readonly reuse?: readonly ReusedList[];
}

export function transferReadValue(before: unknown, value: unknown): ReadTransfer {
  if (Array.isArray(value)) {
    const list = Array.isArray(before) ? reusedFrom(before, value) : undefined;
    return list ? { value: list.fresh, reuse: [{ key: null, indices: list.indices }] } : { value };
  }
  if (!isRecord(value) || !isRecord(before)) return { value };
  const sent: Record<string, unknown> = { ...value };
  const reuse: ReusedList[] = [];
  for (const [key, now] of Object.entries(value)) {
    const was = Object.hasOwn(before, key) ? before[key] : undefined;
    const list = Array.isArray(now) && Array.isArray(was) ? reusedFrom(was, now) : undefined;
    if (!list) continue;
    sent[key] = list.fresh;
    reuse.push({ key, indices: list.indices });
  }
  return reuse.length > 0 ? { value: sent, reuse } : { value };
}

/** The value that a message stands for, with the very items that the document held before. */
export function receiveReadValue(before: unknown, { value, reuse = [] }: ReadTransfer): unknown {
  let whole = value;
  for (const { key, indices } of reuse) {
    const [old, fresh] = key === null ? [before, value] : [fieldOf(before, key), fieldOf(value, key)];
    const list = indices.map((index) => (index < 0 ? itemOf(fresh, -1 - index) : itemOf(old, index)));
    if (key === null) return list;
    // As a field of its own, whatever its name.
    whole = Object.defineProperty({ ...(isRecord(whole) ? whole : {}) }, key, {
      value: list,
      enumerable: true,
      writable: true,
      configurable: true,
    });
  }
  return whole;
}

/** Nothing where no item is held already. */
function reusedFrom(before: readonly unknown[], now: readonly unknown[]) {
  const places = new Map(before.map((item, place) => [nameOf(item), place]));
  const fresh: unknown[] = [];
  const indices = now.map((item) => {
    const place = places.get(nameOf(item));
    if (place !== undefined && sameValue(before[place], item)) return place;
    fresh.push(item);
    return -fresh.length;
  });
  return fresh.length < now.length ? { fresh, indices } : undefined;
}

/** What finds an item again: its id, or all of it. */
function nameOf(item: unknown): unknown {
  if (typeof item !== 'object' || item === null) return item;
  return 'id' in item ? item.id : JSON.stringify(item);
}

function fieldOf(value: unknown, key: string): unknown {
  return isRecord(value) && Object.hasOwn(value, key) ? value[key] : undefined;
}

function itemOf(list: unknown, place: number): unknown {
  return Array.isArray(list) ? list[place] : undefined;
}
