import { z } from 'zod';
import { RecordFile } from '../common/recordFile.ts';
import type { InterruptedJob, JobRow, JobRows } from './jobRows.ts';

const rowSchema = z.object({
  id: z.string(),
  ownerId: z.string(),
  command: z.string(),
  startedAt: z.number(),
  stoppedByQuit: z.literal(true).optional(),
});

/** The background jobs that run on a computer without a saved record, in a file of their own. */
export class FileJobRows implements JobRows {
  readonly #file: RecordFile<readonly z.infer<typeof rowSchema>[]>;

  constructor(path: string) {
    this.#file = new RecordFile(path, z.array(rowSchema).readonly(), []);
  }

  /** Whether a job runs, or an earlier run left one behind. */
  any(): boolean {
    return this.#file.read().length > 0;
  }

  add(row: JobRow): void {
    this.#file.write([...this.#file.read(), row]);
  }

  remove(jobId: string): void {
    this.#file.write(this.#file.read().filter(({ id }) => id !== jobId));
  }

  markStoppedByQuit(jobId: string): void {
    this.#file.write(
      this.#file.read().map((row) => (row.id === jobId ? { ...row, stoppedByQuit: true } : row)),
    );
  }

  takeInterrupted(running: ReadonlySet<string>): readonly InterruptedJob[] {
    const left = Map.groupBy(this.#file.read(), ({ id }) => running.has(id));
    if (left.has(false)) this.#file.write(left.get(true) ?? []);
    return (left.get(false) ?? []).map(({ id, ownerId, command, stoppedByQuit = false }) => ({
      ...{ id, ownerId, command, stoppedByQuit },
    }));
  }
}
