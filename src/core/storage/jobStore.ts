/*
 * Keeps a row in jobs from add until remove, so that the rows left over tell the next start what
 * was interrupted. markStoppedByQuit only flags a row, and takeInterrupted hands that flag back
 * with the job. add writes directly, while the other changes go through writeSoon.
 */
import type { InterruptedJob, JobRow, JobRows } from '../jobs/jobRows.ts';
import type { AppDatabase } from './appDatabase.ts';
import { flagColumn, textColumn } from './columns.ts';
import { prepared } from './statements.ts';

/** The background jobs that run, as the saved record keeps them for the next start. */
export class JobStore implements JobRows {
  readonly #db: AppDatabase;

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  add({ id, ownerId, command, startedAt }: JobRow): void {
    // stopped_by_quit is left out, so a new row gets the column's default of 0.
    const sql = 'INSERT INTO jobs (id, owner_id, command, started_at) VALUES (?, ?, ?, ?)';
    prepared(this.#db, sql).run(id, ownerId, command, startedAt);
  }

  remove(jobId: string): void {
    this.#db.writeSoon(() => void prepared(this.#db, 'DELETE FROM jobs WHERE id = ?').run(jobId));
  }

  markStoppedByQuit(jobId: string): void {
    const sql = 'UPDATE jobs SET stopped_by_quit = 1 WHERE id = ?';
    this.#db.writeSoon(() => void prepared(this.#db, sql).run(jobId));
  }

  takeInterrupted(running: ReadonlySet<string>): readonly InterruptedJob[] {
    return this.#db.transaction(() => {
      const rows = prepared(this.#db, 'SELECT * FROM jobs ORDER BY started_at, rowid').all();
      // With rows a, b and c and only b in running, a and c are returned and removed, while b
      // keeps its row.
      const left = rows.filter((row) => !running.has(textColumn(row, 'id')));
      for (const row of left) this.remove(textColumn(row, 'id'));
      return left.map((row) => ({
        id: textColumn(row, 'id'),
        ownerId: textColumn(row, 'owner_id'),
        command: textColumn(row, 'command'),
        stoppedByQuit: flagColumn(row, 'stopped_by_quit'),
      }));
    });
  }
}
