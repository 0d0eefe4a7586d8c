import { join } from 'node:path';
import { z } from 'zod';
import {
  type DeclaredJob,
  type DeclaredStop,
  declaredJobSchema,
  declaredStopSchema,
} from '../../shared/records/leftBehind.ts';
import { pathSegment } from '../common/pathSegment.ts';
import { RecordFile } from '../common/recordFile.ts';
import { folderMade } from './taskCommand.ts';

export const DECLARED_FILE = 'declared-running.json';

const schema = z.object({
  count: z.int(),
  stops: z.array(declaredStopSchema),
  jobs: z.array(declaredJobSchema),
});
type Declared = Readonly<z.infer<typeof schema>>;

/** What a task's crewmate says that it set up on this computer, and how that ends. */
export class DeclaredRunning {
  readonly #file: RecordFile<Declared>;
  readonly #taskId: string;
  readonly #keptRoot: string;

  /** `keptRoot` holds the folders of jobs that outlive their tasks. */
  constructor(taskId: string, taskFolder: string, keptRoot: string) {
    this.#taskId = taskId;
    this.#file = new RecordFile(join(taskFolder, DECLARED_FILE), schema, { count: 0, stops: [], jobs: [] });
    this.#keptRoot = keptRoot;
  }

  read(): Declared {
    return this.#file.read();
  }

  declareStop(stop: Omit<DeclaredStop, 'id'>): DeclaredStop {
    const declared = { id: this.#nextId(), ...stop };
    const { stops, jobs, count } = this.read();
    this.#file.write({ count: count + 1, jobs, stops: [...stops, declared] });
    return declared;
  }

  /** The job's folder is there at once, so that paths in units and timers hold after the close. */
  declareJob(job: Omit<DeclaredJob, 'id' | 'folder'>): DeclaredJob {
    const id = this.#nextId();
    const folder = folderMade(join(this.#keptRoot, `${pathSegment(this.#taskId)}-${id}`));
    const declared = { id, ...job, folder };
    const { stops, jobs, count } = this.read();
    this.#file.write({ count: count + 1, stops, jobs: [...jobs, declared] });
    return declared;
  }

  /** Takes up what an earlier attempt at the same work declared. */
  takeOver({ stops, jobs }: Pick<Declared, 'jobs' | 'stops'>): void {
    const own = this.read();
    const isNew = (one: { readonly label: string }) =>
      ![...own.stops, ...own.jobs].some(({ label }) => label === one.label);
    let { count } = own;
    const numbered = <One extends { readonly id: string; readonly label: string }>(all: readonly One[]) =>
      all.filter(isNew).map((one) => {
        count += 1;
        return { ...one, id: `s${count}` };
      });
    const taken = { stops: numbered(stops), jobs: numbered(jobs) };
    this.#file.write({ count, stops: [...own.stops, ...taken.stops], jobs: [...own.jobs, ...taken.jobs] });
  }

  #nextId(): string {
    return `s${this.read().count + 1}`;
  }
}
