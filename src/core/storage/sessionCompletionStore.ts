import { type FileHandle, open } from 'node:fs/promises';
import { basename } from 'node:path';
import { z } from 'zod';
import { QueueOfOne } from '../common/queueOfOne.ts';
import { unlessMissing } from '../common/unlessMissing.ts';
import type { ToolObservation } from '../session/contract.ts';
import { callsIn, resultsIn } from '../session/records/completedCalls.ts';
import { completionDigest } from '../session/records/completionDigest.ts';
import { readSessionDelta, sessionCompleteOffset } from '../session/records/sessionDelta.ts';
import { parseEntry } from '../session/records/sessionFile.ts';
import { AppDatabase } from './appDatabase.ts';
import { numberColumn, parseJson, type Row, textColumn } from './columns.ts';
import { prepared } from './statements.ts';

/** The fact of a completed call as the journal hands it over; stream and sequence name it for good. */
export interface CompletedCall {
  readonly type: 'tool_observation';
  readonly stream: string;
  readonly sequence: number;
  /** Whose conversation it was. */
  readonly source: 'crewmate';
  readonly at: number;
  readonly fact: ToolObservation;
}

export type DeliverCall = (call: CompletedCall) => void;

/** What the journal has done since it was opened. */
export interface CompletionWork {
  readonly lines: number;
  readonly completions: number;
  readonly fingerprintBytes: number;
}

/** Up to where a conversation's file was processed. */
interface Cursor {
  readonly stream: string;
  readonly path: string;
  readonly inode: number;
  readonly offset: number;
  readonly sequence: number;
}

const TABLES = `
  CREATE TABLE IF NOT EXISTS cursors (
    stream TEXT PRIMARY KEY, path TEXT NOT NULL, inode REAL NOT NULL, offset INTEGER NOT NULL,
    sequence INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS pairs (
    stream TEXT NOT NULL, call_id TEXT NOT NULL, tool TEXT NOT NULL, operation TEXT NOT NULL,
    PRIMARY KEY (stream, call_id)
  );
  CREATE TABLE IF NOT EXISTS outbox (
    stream TEXT NOT NULL, sequence INTEGER NOT NULL, fact TEXT NOT NULL, PRIMARY KEY (stream, sequence)
  )`;

const factSchema = z.object({
  kind: z.literal('completed'),
  callId: z.string(),
  toolName: z.string(),
  operation: z.string(),
  result: z.string(),
  failed: z.boolean(),
});

/**
 * Follows conversations as their files grow and pairs each tool call with its result, across restarts. A fact is kept
 * until it was handed over; one whose delivery a stop cut short comes again under the same sequence.
 */
export class SessionCompletionStore {
  readonly #db: AppDatabase;
  readonly #now: () => number;
  readonly #queue = new QueueOfOne();
  #lines = 0;
  #completions = 0;
  #fingerprintBytes = 0;

  constructor(path: string, now: () => number = Date.now) {
    this.#db = new AppDatabase(path);
    this.#now = now;
    // What a power cut takes back is found again from the checkpoint that goes back with it.
    this.#db.exec(`PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; ${TABLES}`);
  }

  get work(): CompletionWork {
    return {
      lines: this.#lines,
      completions: this.#completions,
      fingerprintBytes: this.#fingerprintBytes,
    };
  }

  /** Hands over what the conversation gained since its checkpoint. */
  scan(path: string, deliver: DeliverCall): Promise<void> {
    return this.#onFile(path, async (file) => {
      let cursor = await this.#cursorOf(path, file);
      this.#deliver(cursor.stream, deliver);
      for (;;) {
        const { lines, offset } = await readSessionDelta(file, cursor.offset);
        if (offset === cursor.offset) return;
        cursor = this.#process({ ...cursor, offset }, lines);
        this.#deliver(cursor.stream, deliver);
      }
    });
  }

  // Waits for crewmates on other computers, whose conversations come with a history.
  /**
   * Follows the conversation from now on: from its beginning, or, where the journal follows its first one, from the end
   * of the `size` bytes that it held, whose history nobody counted.
   */
  activate(path: string, size: number): Promise<void> {
    return this.#onFile(path, async (file) => {
      await this.#cursorOf(path, file, size);
    });
  }

  // Waits for crewmates on other computers, whose facts are sent on.
  /** After a restart: hands over what every followed conversation gained or still had to tell. */
  async recover(deliver: DeliverCall): Promise<void> {
    for (const row of prepared(this.#db, 'SELECT stream, path FROM cursors ORDER BY rowid').all()) {
      this.#deliver(textColumn(row, 'stream'), deliver);
      await this.scan(textColumn(row, 'path'), deliver);
    }
  }

  close(): void {
    this.#db.close();
  }

  /** One file at a time; a file that is gone has nothing to tell. */
  #onFile(path: string, work: (file: FileHandle) => Promise<void>): Promise<void> {
    return this.#queue.run(async () => {
      const file = await unlessMissing(open(path, 'r'));
      if (file === undefined) return;
      try {
        await work(file);
      } finally {
        await file.close();
      }
    });
  }

  /** The stream's checkpoint in this very file. What another file in its place held before isn't told again. */
  async #cursorOf(path: string, file: FileHandle, known?: number): Promise<Cursor> {
    const stream = basename(path);
    const { ino: inode, size } = await file.stat();
    const row = prepared(this.#db, 'SELECT * FROM cursors WHERE stream = ?').get(stream);
    const saved = row && readCursor(row);
    const goesOn = saved?.inode === inode && saved.offset <= size;
    if (goesOn && saved.path === path) return saved;
    const isFirst = prepared(this.#db, 'SELECT 1 FROM cursors LIMIT 1').get() === undefined;
    const skips = saved !== undefined || isFirst;
    const start = skips ? await sessionCompleteOffset(file, Math.min(size, known ?? size)) : 0;
    const offset = goesOn ? saved.offset : start;
    const cursor = { stream, path, inode, offset, sequence: saved?.sequence ?? 0 };
    this.#save(cursor);
    return cursor;
  }

  /** Takes the lines up to the cursor's offset in, all or none of them. */
  #process(cursor: Cursor, lines: readonly string[]): Cursor {
    const { stream } = cursor;
    return this.#db.transaction(() => {
      let { sequence } = cursor;
      for (const line of lines) {
        const entry = parseEntry(line);
        if (entry === undefined) continue;
        for (const call of callsIn(entry)) this.#begin(stream, call.callId, call.tool, call.input);
        for (const result of resultsIn(entry)) {
          const fact = this.#complete(stream, result.callId, result.content, result.failed);
          if (fact === undefined) continue;
          sequence += 1;
          prepared(this.#db, 'INSERT INTO outbox (stream, sequence, fact) VALUES (?, ?, ?)').run(
            stream,
            sequence,
            JSON.stringify(fact),
          );
        }
      }
      this.#lines += lines.length;
      const after = { ...cursor, sequence };
      this.#save(after);
      return after;
    });
  }

  #begin(stream: string, callId: string, tool: string, input: unknown): void {
    const held = prepared(this.#db, 'SELECT 1 FROM pairs WHERE stream = ? AND call_id = ?').get(
      stream,
      callId,
    );
    if (held !== undefined) return;
    prepared(this.#db, 'INSERT INTO pairs (stream, call_id, tool, operation) VALUES (?, ?, ?, ?)').run(
      stream,
      callId,
      tool,
      this.#fingerprint({ tool, input }),
    );
  }

  /** The fact of a call and its result; without the call's half there is no evidence. */
  #complete(stream: string, callId: string, content: unknown, failed: boolean): ToolObservation | undefined {
    const pair = prepared(
      this.#db,
      'DELETE FROM pairs WHERE stream = ? AND call_id = ? RETURNING tool, operation',
    ).get(stream, callId);
    if (pair === undefined) return undefined;
    this.#completions += 1;
    return {
      kind: 'completed',
      callId,
      toolName: textColumn(pair, 'tool'),
      operation: textColumn(pair, 'operation'),
      result: this.#fingerprint({ content, failed }),
      failed,
    };
  }

  #deliver(stream: string, deliver: DeliverCall): void {
    const sql = 'SELECT sequence, fact FROM outbox WHERE stream = ? ORDER BY sequence';
    for (const row of prepared(this.#db, sql).all(stream)) {
      const sequence = numberColumn(row, 'sequence');
      const fact = parseJson(textColumn(row, 'fact'), factSchema);
      if (fact)
        deliver({ type: 'tool_observation', stream, sequence, source: 'crewmate', at: this.#now(), fact });
      prepared(this.#db, 'DELETE FROM outbox WHERE stream = ? AND sequence = ?').run(stream, sequence);
    }
  }

  #save({ stream, path, inode, offset, sequence }: Cursor): void {
    prepared(
      this.#db,
      'INSERT OR REPLACE INTO cursors (stream, path, inode, offset, sequence) VALUES (?, ?, ?, ?, ?)',
    ).run(stream, path, inode, offset, sequence);
  }

  #fingerprint(value: unknown): string {
    return completionDigest(value, (bytes) => {
      this.#fingerprintBytes += bytes;
    });
  }
}

function readCursor(row: Row): Cursor {
  return {
    stream: textColumn(row, 'stream'),
    path: textColumn(row, 'path'),
    inode: numberColumn(row, 'inode'),
    offset: numberColumn(row, 'offset'),
    sequence: numberColumn(row, 'sequence'),
  };
}
