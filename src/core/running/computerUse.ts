import {
  type ComputerResourceReading,
  RESOURCE_REFRESH_MS,
  type TaskUse,
} from '../../shared/records/resources.ts';
import type { ProcessReading } from '../processes/processReadings.ts';
import { ProcessAttribution, processResources } from '../processes/taskUse.ts';

/** What this computer does now, and for whom. */
export interface ComputerLook {
  /** When its processes were read, in milliseconds that never go back. */
  readonly at: number;
  readonly reading: ComputerResourceReading;
  /** Null where they can't be read. */
  readonly processes: readonly ProcessReading[] | null;
  readonly tasks?: readonly TaskUse[];
}

export interface ComputerUseOptions {
  readonly sampler: { readonly read: () => Promise<ComputerResourceReading> };
  readonly readProcesses: () => Promise<readonly ProcessReading[] | null>;
  /** Whose a program with this mark is. */
  readonly ownerOfMark: (mark: string) => string | undefined;
  readonly now: () => number;
  readonly wallClock: () => number;
}

interface ReadProcesses {
  readonly at: number;
  readonly wallAt: number;
  readonly processes: readonly ProcessReading[];
}

/** Looks at this computer while somebody asks, and shares a look that is new. */
export class ComputerUse {
  readonly #options: ComputerUseOptions;
  readonly #attribution = new ProcessAttribution();
  #last: ComputerLook | undefined;
  #before: ReadProcesses | undefined;
  #pending: Promise<ComputerLook> | undefined;

  constructor(options: ComputerUseOptions) {
    this.#options = options;
  }

  look(): Promise<ComputerLook> {
    const last = this.#last;
    if (last && this.#options.now() - last.at < RESOURCE_REFRESH_MS) return Promise.resolve(last);
    this.#pending ??= this.#look().finally(() => {
      this.#pending = undefined;
    });
    return this.#pending;
  }

  async #look(): Promise<ComputerLook> {
    const { sampler, readProcesses, now, wallClock } = this.#options;
    const reading = await sampler.read();
    const [at, wallAt] = [now(), wallClock()];
    const processes = await readProcesses();
    const tasks = processes === null ? undefined : this.#tasksIn({ at, wallAt, processes });
    this.#last = { at, reading, processes, ...(tasks && { tasks }) };
    return this.#last;
  }

  #tasksIn(read: ReadProcesses): readonly TaskUse[] {
    const { processes } = read;
    const roots = processes.flatMap(({ pid, agent }) => {
      const owner = agent === undefined ? undefined : this.#options.ownerOfMark(agent);
      return owner === undefined ? [] : [[pid, owner] as const];
    });
    const owners = this.#attribution.owners(processes, new Map(roots));
    const before = this.#before;
    this.#before = read;
    // What was used over a long pause tells nothing of now.
    const isNear = before !== undefined && read.at - before.at <= 3 * RESOURCE_REFRESH_MS;
    const spanMs = isNear ? read.at - before.at : 0;
    return processResources(
      ...([isNear ? before.processes : [], processes, owners, spanMs] as const),
      isNear ? before.wallAt : read.wallAt,
    ).tasks;
  }
}
