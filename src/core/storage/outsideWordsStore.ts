import type { DueWords } from '../../shared/link/outsideWords.ts';
import { marksIn } from '../session/outsideWords/scrub.ts';
import type { AppDatabase } from './appDatabase.ts';
import { numberColumn, type Row, textColumn } from './columns.ts';
import { prepared } from './statements.ts';

const HOUR_MS = 60 * 60_000;
const DAY_MS = 24 * HOUR_MS;
/** Reads are counted in hours, so words go within the hour after they are due. */
export const READ_HOUR_MS = HOUR_MS;
/** Between a read's note and the mark on its words time passes, which may be the end of an hour. */
const MARKED_WITHIN_MS = 60_000;

/** How long words may be kept that stand behind a label. */
export interface KeptWords {
  readonly label: string;
  readonly keptDays: number;
}

/** What one reader has to lose. */
export interface DueReader {
  /** A task's id, or the steerwright's. */
  readonly reader: string;
  readonly due: DueWords;
}

/**
 * Who read words from outside that may be kept for some days only, by the hour, and which files came with them. What was
 * noted stays until the words are gone.
 */
export class OutsideWordsStore {
  readonly #db: AppDatabase;

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  noteRead(reader: string, { label, keptDays }: KeptWords, at: number): void {
    const hour = Math.floor(at / READ_HOUR_MS) * READ_HOUR_MS;
    const known =
      'SELECT 1 FROM outside_reads WHERE reader = ? AND label = ? AND hour = ? AND deleted_at = 0';
    if (prepared(this.#db, known).get(reader, label, hour)) return;
    prepared(
      this.#db,
      'INSERT INTO outside_reads (reader, label, hour, kept_days, due_at) VALUES (?, ?, ?, ?, ?)',
    ).run(reader, label, hour, keptDays, dueAt(hour, keptDays));
  }

  /** The same for whoever is told words that another reader hands on with their marks. */
  noteTold(reader: string, text: string): void {
    for (const { label, readAt } of marksIn(text)) {
      const known = 'SELECT kept_days FROM outside_reads WHERE label = ? LIMIT 1';
      const row = prepared(this.#db, known).get(label);
      if (row === undefined || Number.isNaN(readAt)) continue;
      this.noteRead(reader, { label, keptDays: numberColumn(row, 'kept_days') }, readAt);
    }
  }

  /** Lists a file of a reader's that came from outside; its name is no other file's. */
  noteFile(reader: string, name: string, keptDays: number, at: number): void {
    const hour = Math.floor(at / READ_HOUR_MS) * READ_HOUR_MS;
    prepared(
      this.#db,
      'INSERT OR REPLACE INTO outside_files (reader, name, saved_at, due_at) VALUES (?, ?, ?, ?)',
    ).run(reader, name, hour, dueAt(hour, keptDays));
  }

  /** Keeps the names of texts that are cleaned by now, for a conversation that still quotes them. */
  leaveNamed(reader: string, names: readonly string[], since: number): void {
    for (const name of names) {
      prepared(
        this.#db,
        'INSERT OR REPLACE INTO outside_files (reader, name, saved_at, due_at) VALUES (?, ?, ?, 0)',
      ).run(reader, name, since);
    }
  }

  /** Everything that was noted has to go, whatever its age. */
  deleteAll(at: number): void {
    this.#db.transaction(() => {
      prepared(
        this.#db,
        'UPDATE OR REPLACE outside_reads SET deleted_at = ?, due_at = 0 WHERE deleted_at = 0',
      ).run(at);
      prepared(this.#db, 'UPDATE outside_files SET due_at = 0').run();
    });
  }

  /** Who has something to lose at a time. */
  due(now: number): readonly DueReader[] {
    const reads = prepared(this.#db, 'SELECT * FROM outside_reads WHERE due_at <= ?').all(now);
    const files = prepared(this.#db, 'SELECT * FROM outside_files WHERE due_at <= ?').all(now);
    const readers = Map.groupBy([...reads, ...files], (row) => textColumn(row, 'reader'));
    return [...readers].map(([reader, rows]) => ({ reader, due: dueWords(rows, now) }));
  }

  /** What was due of the reader at that time is gone. */
  gone(reader: string, now: number): void {
    this.#db.transaction(() => {
      for (const table of ['outside_reads', 'outside_files']) {
        prepared(this.#db, `DELETE FROM ${table} WHERE reader = ? AND due_at <= ?`).run(reader, now);
      }
    });
  }
}

function dueAt(hour: number, keptDays: number): number {
  return hour + READ_HOUR_MS + keptDays * DAY_MS;
}

function dueWords(rows: readonly Row[], now: number): DueWords {
  const rules = new Map<string, DueWords['rules'][number]>();
  for (const row of rows) {
    if (row.label === undefined) continue;
    const label = textColumn(row, 'label');
    const deletedAt = numberColumn(row, 'deleted_at');
    const keptDays = deletedAt > 0 ? 0 : numberColumn(row, 'kept_days');
    const at = deletedAt > 0 ? deletedAt : now + MARKED_WITHIN_MS;
    rules.set(`${label} ${keptDays} ${at}`, { rule: { labels: [label], keptDays }, at });
  }
  return {
    since: Math.min(...rows.map((row) => numberColumn(row, row.label === undefined ? 'saved_at' : 'hour'))),
    // What was read of files goes also where no words are due.
    rules: rules.size > 0 ? [...rules.values()] : [{ rule: { labels: [], keptDays: 0 }, at: now }],
    files: rows.flatMap((row) => (row.label === undefined ? [textColumn(row, 'name')] : [])),
  };
}
