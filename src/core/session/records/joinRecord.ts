// Waits for work that moves to another computer.

import { randomUUID } from 'node:crypto';
import { appendFileSync, readFileSync } from 'node:fs';

/**
 * How two copies of one conversation were joined: the other copy's turns simply followed, or this record had
 * turns of its own since they parted, which follow once more after the other copy's.
 */
export const RECORD_JOINS = ['continued', 'rejoined'] as const;
export type RecordJoin = (typeof RECORD_JOINS)[number];

type RecordEntry = Readonly<Record<string, unknown>> & { readonly id: string };

/** The fields by which an entry names another one. */
const REFERENCES = ['firstKeptEntryId', 'targetId', 'fromId'] as const;

/**
 * Appends to the record at `path` the turns that only the other copy has; a copy with nothing new changes
 * nothing. No line that stands in the record is written again.
 */
export function joinRecord(path: string, otherPath: string): RecordJoin {
  const text = readFileSync(path, 'utf8');
  const own = entriesOf(text);
  const other = entriesOf(readFileSync(otherPath, 'utf8'));
  const ownIds = new Set(own.map((entry) => entry.id));
  const parting = other.findLast((entry) => ownIds.has(entry.id))?.id;
  const added = entriesAfter(other, parting);
  const last = added.at(-1);
  if (last === undefined) return 'continued';
  const again = chainedAfter(last, entriesAfter(own, parting));
  const lines = [...added, ...again].map((entry) => `${JSON.stringify(entry)}\n`);
  appendFileSync(path, `${text === '' || text.endsWith('\n') ? '' : '\n'}${lines.join('')}`);
  return again.length === 0 ? 'continued' : 'rejoined';
}

/** A torn or foreign line is no entry, and neither is the header, which nothing follows. */
function entriesOf(text: string): readonly RecordEntry[] {
  return text.split('\n').flatMap((line) => {
    const entry = parseEntry(line);
    return entry === undefined || entry.type === 'session' ? [] : [entry];
  });
}

function parseEntry(line: string): RecordEntry | undefined {
  try {
    const value: unknown = JSON.parse(line);
    if (typeof value !== 'object' || value === null || !('id' in value)) return undefined;
    return typeof value.id === 'string' ? { ...value, id: value.id } : undefined;
  } catch {
    return undefined;
  }
}

/** Everything when the copies share no entry. */
function entriesAfter(entries: readonly RecordEntry[], parting: string | undefined): readonly RecordEntry[] {
  return entries.slice(entries.findIndex((entry) => entry.id === parting) + 1);
}

/** The entries once more under ids of their own, one after the other, still naming each other. */
function chainedAfter(last: RecordEntry, entries: readonly RecordEntry[]): readonly RecordEntry[] {
  const fresh = new Map(entries.map((entry) => [entry.id, randomUUID()]));
  let parentId = last.id;
  return entries.map((entry) => {
    const id = fresh.get(entry.id) ?? randomUUID();
    const copy: Record<string, unknown> & { id: string } = { ...entry, id, parentId };
    for (const field of REFERENCES) {
      const named = copy[field];
      if (typeof named === 'string') copy[field] = fresh.get(named) ?? named;
    }
    parentId = id;
    return copy;
  });
}
