import { randomUUID } from 'node:crypto';
import { type CpuInfo, cpus, totalmem } from 'node:os';
import { setTimeout as wait } from 'node:timers/promises';
import {
  type ComputerResourceReading,
  type MemoryPressure,
  RESOURCE_REFRESH_MS,
  type ResourceObservation,
  servedReading,
} from '../../shared/records/resources.ts';
import { memoryMarginBytes } from './resourceCapacity.ts';

/** Two looks at the processors lie at least this far apart. */
const LEAST_SAMPLE_MS = 1_000;

export interface SystemLooks {
  readonly cpus: () => readonly Pick<CpuInfo, 'times'>[];
  readonly totalBytes: () => number;
  readonly availableBytes: () => number;
  /** Milliseconds that never go back. */
  readonly now: () => number;
  readonly wait: (ms: number) => Promise<unknown>;
}

interface CpuLook {
  readonly at: number;
  readonly logicalCpus: number;
  readonly idleMs: number;
  readonly allMs: number;
}

/** What this computer's processors and memory do now. It looks only when it is asked, and shares a look that is new. */
export class ComputerSampler {
  readonly #system: SystemLooks;
  readonly #epoch = randomUUID();
  #sequence = 0;
  #last: { readonly look: CpuLook; readonly observation?: ResourceObservation } | undefined;
  #pending: Promise<ComputerResourceReading> | undefined;

  constructor(system: SystemLooks = SYSTEM) {
    this.#system = system;
  }

  read(): Promise<ComputerResourceReading> {
    const { look, observation } = this.#last ?? {};
    const age = look === undefined ? Number.POSITIVE_INFINITY : this.#system.now() - look.at;
    if (observation !== undefined && age < RESOURCE_REFRESH_MS) {
      return Promise.resolve(servedReading(observation, age));
    }
    this.#pending ??= this.#sample().finally(() => {
      this.#pending = undefined;
    });
    return this.#pending;
  }

  async #sample(): Promise<ComputerResourceReading> {
    const { now } = this.#system;
    let before = this.#last?.look;
    // After a pause the difference to the last look would tell of hours, not of now.
    if (before === undefined || now() - before.at > 2 * RESOURCE_REFRESH_MS) {
      before = this.#look();
      await this.#system.wait(LEAST_SAMPLE_MS);
    }
    const look = this.#look();
    const allMs = look.allMs - before.allMs;
    const idleFraction = allMs > 0 ? Math.min(1, Math.max(0, (look.idleMs - before.idleMs) / allMs)) : 0;
    this.#sequence += 1;
    const observation: ResourceObservation = {
      ...{ status: 'sampled', epoch: this.#epoch, sequence: this.#sequence, sampleMs: look.at - before.at },
      cpu: { logicalCpus: look.logicalCpus, idleFraction },
      memory: this.#memory(),
    };
    this.#last = { look, observation };
    return servedReading(observation, 0);
  }

  #look(): CpuLook {
    const times = this.#system.cpus().map((cpu) => cpu.times);
    return {
      at: this.#system.now(),
      logicalCpus: Math.max(1, times.length),
      idleMs: times.reduce((sum, { idle }) => sum + idle, 0),
      allMs: times.reduce((sum, { user, nice, sys, idle, irq }) => sum + user + nice + sys + idle + irq, 0),
    };
  }

  #memory(): ResourceObservation['memory'] {
    const totalBytes = this.#system.totalBytes();
    const availableBytes = Math.min(totalBytes, this.#system.availableBytes());
    return { totalBytes, availableBytes, memoryPressure: pressureOf(totalBytes, availableBytes) };
  }
}

/** Linux names no level of its own. */
function pressureOf(totalBytes: number, availableBytes: number): MemoryPressure {
  const margin = memoryMarginBytes(totalBytes);
  if (availableBytes >= margin) return 'normal';
  return availableBytes < margin / 2 ? 'critical' : 'warning';
}

const SYSTEM: SystemLooks = {
  cpus,
  totalBytes: () => {
    // A container may get less than the computer has.
    const limit = process.constrainedMemory();
    return limit > 0 && limit < totalmem() ? limit : totalmem();
  },
  availableBytes: () => process.availableMemory(),
  now: () => performance.now(),
  // Nobody waits for a look as the app ends.
  wait: (ms) => wait(ms, undefined, { ref: false }),
};
