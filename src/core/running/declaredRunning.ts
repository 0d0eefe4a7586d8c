import { renameSync, rmSync } from 'node:fs';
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
  readonly #path: string;
  readonly #file: RecordFile<Declared>;
  readonly #taskId: string;
  readonly #keptRoot: string;

  /** `keptRoot` holds the folders of jobs that outlive their tasks. */
  constructor(taskId: string, taskFolder: string, keptRoot: string) {
    this.#taskId = taskId;
    this.#path = join(taskFolder, DECLARED_FILE);
    this.#file = new RecordFile(this.#path, schema, { count: 0, stops: [], jobs: [] });
    this.#keptRoot = keptRoot;
  }

  /** Throws when it can't be read: then nobody knows what is to be stopped. */
  read(): Declared {
    return this.#file.readSaved();
  }

  /** Takes off a stop, or a job that ends with its task. */
  takeOff(id: string): void {
    const { count, stops, jobs } = this.read();
    const isOther = (one: { readonly id: string }) => one.id !== id;
    this.#file.write({ count, stops: stops.filter(isOther), jobs: jobs.filter(isOther) });
  }

  /** Where the file goes if it can't be read. */
  get asidePath(): string {
    return `${this.#path}.unreadable`;
  }

  /** Nothing of it is due any more. A file that can't be read stays, out of the way. */
  end(): void {
    if (this.#file.isReadable()) rmSync(this.#path, { force: true });
    else renameSync(this.#path, this.asidePath);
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
    // A takeover that was cut short begins anew.
    const known = new Set([...own.stops, ...own.jobs].map(deedOf));
    const isNew = (one: DeclaredJob | DeclaredStop) => !known.has(deedOf(one));
    let { count } = own;
    const numbered = <One extends DeclaredJob | DeclaredStop>(all: readonly One[]) =>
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

/** What ends it, and where. */
function deedOf(one: DeclaredJob | DeclaredStop): string {
  return JSON.stringify('command' in one ? [one.command, one.cwd] : [one.remove, one.folder]);
}
