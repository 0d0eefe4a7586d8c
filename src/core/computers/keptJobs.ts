import { join } from 'node:path';
import { z } from 'zod';
import { keptJobsUnread } from '../../shared/i18n/messages.ts';
import { keptJobCheckSchema, removeFailedSchema } from '../../shared/records/keptJob.ts';
import { type DeclaredJob, declaredJobSchema } from '../../shared/records/leftBehind.ts';
import type { CloseReason } from '../../shared/records/task.ts';
import { RecordFile } from '../common/recordFile.ts';

const keptJobSchema = declaredJobSchema.extend({
  /** The system account that it runs under. */
  account: z.string(),
  /** Null for the computer of the home. */
  computer: z.string().nullable(),
  task: z.string(),
  key: z.string(),
  at: z.number(),
  checked: keptJobCheckSchema.optional(),
  removeFailed: removeFailedSchema.optional(),
});
export type KeptJob = Readonly<z.infer<typeof keptJobSchema>>;

/** Closes that stand for work that was wanted; all others take its jobs along. */
const KEEPING_CLOSES: ReadonlySet<CloseReason> = new Set([
  ...(['merged', 'landed', 'finished', 'released', 'answered', 'settled'] as const),
]);

export function keepsAtClose(reason: CloseReason | null): boolean {
  return reason !== null && KEEPING_CLOSES.has(reason);
}

/** The home's record of jobs that outlived their tasks, wherever they run. */
export class KeptJobs {
  readonly #file: RecordFile<{ readonly jobs: readonly KeptJob[] }>;

  constructor(keptRoot: string) {
    const schema = z.object({ jobs: z.array(keptJobSchema) });
    this.#file = new RecordFile(join(keptRoot, 'jobs.json'), schema, { jobs: [] });
  }

  /** Throws in words when the record can't be read: that is no empty list. */
  list(): readonly KeptJob[] {
    try {
      return this.#file.readSaved().jobs;
    } catch (error) {
      throw new Error(keptJobsUnread(), { cause: error });
    }
  }

  /** Keeps what a task of the home's computer leaves; a close that is repeated keeps nothing twice. */
  recordHere(jobs: readonly DeclaredJob[], of: Pick<KeptJob, 'account' | 'at' | 'key' | 'task'>): void {
    const known = new Set(this.list().flatMap(({ folder, computer }) => (computer === null ? folder : [])));
    const kept = jobs.flatMap((job) => (known.has(job.folder) ? [] : { ...job, ...of, computer: null }));
    if (kept.length > 0) this.#file.write({ jobs: [...this.list(), ...kept] });
  }

  /** Reads the record anew, since a job may have been kept while a command ran. Undefined takes the job off. */
  change(job: KeptJob, to: (job: KeptJob) => KeptJob | undefined): KeptJob | undefined {
    let changed: KeptJob | undefined;
    const jobs = this.list().flatMap((one) => {
      if (one.folder !== job.folder || one.computer !== job.computer) return one;
      changed = to(one);
      return changed ?? [];
    });
    this.#file.write({ jobs });
    return changed;
  }
}
