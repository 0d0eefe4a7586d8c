import { DatabaseSync, type StatementSync } from 'node:sqlite';
import { makeOwnerOnlyFile } from '../common/ownerOnlyFile.ts';
import { throwLater } from '../common/throwLater.ts';
import { canWriteLater } from './recordFaults.ts';

const IN_MEMORY = ':memory:';
/** While it is opened or closed nobody is served, so another program's writing is waited for. */
const PATIENCE_MS = 5_000;
/** A write holds up everybody: it waits for another program only as long as nobody notices. */
const WRITE_PATIENCE_MS = 250;

/**
 * The one open handle of the saved record: synchronous, and handed to every store, none of which opens
 * another. Commits are on the disk before `transaction` returns.
 */
export class AppDatabase {
  readonly #sqlite: DatabaseSync;
  readonly #afterCommit: (() => void)[] = [];
  /** What could not be written yet, the oldest first. */
  readonly #waiting: (() => void)[] = [];
  #writesWaiting = false;
  #depth = 0;
  #lost: { readonly cause: unknown } | undefined;

  /** An `image` that another handle gave is what a handle in memory starts from. */
  constructor(location: string, image?: Uint8Array) {
    // The files that SQLite keeps beside it are as open to others as it is itself.
    if (location !== IN_MEMORY) makeOwnerOnlyFile(location);
    this.#sqlite = new DatabaseSync(location, { enableForeignKeyConstraints: false, timeout: PATIENCE_MS });
    if (image) this.#sqlite.deserialize(image);
    // What is deleted must not stay readable in the file.
    this.#sqlite.exec('PRAGMA synchronous = FULL; PRAGMA fullfsync = ON; PRAGMA secure_delete = ON');
  }

  /** A new statement. Stores take theirs through `prepared`, which keeps one for each text. */
  prepare(sql: string): StatementSync {
    return this.#sqlite.prepare(sql);
  }

  exec(sql: string): void {
    this.#sqlite.exec(sql);
  }

  /**
   * Runs `work` as one change: all of it is kept, or nothing when it throws. A call inside another joins
   * it, and a throw that is caught in between undoes the inner call alone. `work` must not be
   * asynchronous: what it writes after an `await` would lie outside.
   */
  transaction<T>(work: () => T): T {
    const depth = this.#depth;
    const listeners = this.#afterCommit.length;
    this.#sqlite.exec(depth === 0 ? 'BEGIN IMMEDIATE' : `SAVEPOINT nested_${depth}`);
    this.#depth += 1;
    let result: T;
    try {
      result = work();
      if (result instanceof Promise) throw new TypeError('A transaction cannot wait for a promise');
      if (this.#lost) throw this.#lost.cause;
      this.#sqlite.exec(depth === 0 ? 'COMMIT' : `RELEASE nested_${depth}`);
    } catch (error) {
      this.#afterCommit.length = listeners;
      this.#undo(depth, error);
      throw error;
    } finally {
      this.#depth = depth;
    }
    if (depth > 0) return result;
    this.#runAfterCommit();
    // What this write went into takes the others as well.
    this.writeWaiting();
    return result;
  }

  /**
   * Runs `listener` once the outermost transaction is kept, in the order of the calls, and never when it
   * is undone; at once when none is open.
   */
  afterCommit(listener: () => void): void {
    this.#afterCommit.push(listener);
    if (this.#depth === 0) this.#runAfterCommit();
  }

  /**
   * Makes a write that nobody waits for, such as what a turn has cost. Where the record can't take it now, since the disk
   * is full or another program writes in it, it is made later, after those that wait already.
   */
  writeSoon(work: () => void): void {
    if (this.#depth > 0) {
      work();
      return;
    }
    this.#waiting.push(work);
    this.writeWaiting();
  }

  /** Makes the writes that wait, up to the first that still can't be made. */
  writeWaiting(): void {
    if (this.#depth > 0 || this.#writesWaiting) return;
    this.#writesWaiting = true;
    for (let work = this.#waiting[0]; work; work = this.#waiting[0]) {
      try {
        this.transaction(work);
      } catch (error) {
        if (canWriteLater(error)) break;
        console.error('[storage] A note could not be saved:', error);
      }
      this.#waiting.shift();
    }
    this.#writesWaiting = false;
  }

  /** From now on others are served, and no write holds them up for long. */
  serve(): void {
    this.#waitFor(WRITE_PATIENCE_MS);
  }

  /** Leaves nothing in the journal of what rows held before; false while a reader still needs it. */
  emptyJournal(): boolean {
    return this.#sqlite.prepare('PRAGMA wal_checkpoint(TRUNCATE)').get()?.busy === 0;
  }

  /** The whole database as bytes. */
  image(): Uint8Array {
    return this.#sqlite.serialize();
  }

  close(): void {
    if (!this.#sqlite.isOpen) return;
    this.#waitFor(PATIENCE_MS);
    this.writeWaiting();
    const lost = this.#waiting.length;
    if (lost > 0) console.error(`[storage] ${lost} notes could not be saved before the end.`);
    this.#sqlite.close();
  }

  #waitFor(patienceMs: number): void {
    this.#sqlite.exec(`PRAGMA busy_timeout = ${patienceMs}`);
  }

  /**
   * A full disk makes SQLite itself undo the whole transaction. A caller that carries on after catching
   * that must not write outside of one, so an empty one takes its place and the outermost call fails.
   */
  #undo(depth: number, cause: unknown): void {
    if (depth === 0) {
      this.#lost = undefined;
      if (this.#sqlite.isTransaction) this.#sqlite.exec('ROLLBACK');
    } else if (this.#sqlite.isTransaction && !this.#lost) {
      this.#sqlite.exec(`ROLLBACK TO nested_${depth}; RELEASE nested_${depth}`);
    } else {
      this.#lost ??= { cause };
      if (!this.#sqlite.isTransaction) this.#sqlite.exec('BEGIN IMMEDIATE');
    }
  }

  #runAfterCommit(): void {
    for (const listener of this.#afterCommit.splice(0)) {
      try {
        listener();
      } catch (error) {
        throwLater(error);
      }
    }
  }
}
