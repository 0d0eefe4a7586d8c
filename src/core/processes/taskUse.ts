import type { TaskUse } from '../../shared/records/resources.ts';
import type { ProcessReading } from './processReadings.ts';

/** Whose each process is. What was once told stays so after its parents have ended. */
export class ProcessAttribution {
  #known = new Map<number, { readonly owner: string; readonly started: string }>();

  /** `roots` are the processes that tell by themselves whose they are; all below belongs to the nearest. */
  owners(
    readings: readonly ProcessReading[],
    roots: ReadonlyMap<number, string>,
  ): ReadonlyMap<number, string> {
    const byPid = new Map(readings.map((one) => [one.pid, one]));
    const found = new Map<number, string | undefined>();
    const ownerOf = (one: ProcessReading): string | undefined => {
      if (found.has(one.pid)) return found.get(one.pid);
      // A number that is given anew meanwhile could lead round in a circle.
      found.set(one.pid, undefined);
      const above = byPid.get(one.parent);
      const owner = roots.get(one.pid) ?? (above && ownerOf(above)) ?? this.#remembered(one);
      found.set(one.pid, owner);
      return owner;
    };
    const owned = readings.flatMap((one) => {
      const owner = ownerOf(one);
      return owner === undefined ? [] : [{ owner, one }];
    });
    this.#known = new Map(owned.map(({ owner, one }) => [one.pid, { owner, started: one.started }]));
    return new Map(owned.map(({ owner, one }) => [one.pid, owner]));
  }

  #remembered({ pid, started }: ProcessReading): string | undefined {
    const known = this.#known.get(pid);
    return known?.started === started ? known.owner : undefined;
  }
}

/** What each task uses now, and what nobody's programs do. */
export interface ProcessUse {
  readonly tasks: readonly TaskUse[];
  readonly other: Omit<TaskUse, 'taskId'>;
}

/** Some systems tell a start by its second. */
const BIRTH_SLACK_MS = 1_000;

/** `spanMs` lies between the two readings, the first of which was taken at `firstAt`. */
export function processResources(
  before: readonly ProcessReading[],
  now: readonly ProcessReading[],
  owners: ReadonlyMap<number, string>,
  spanMs: number,
  firstAt = 0,
): ProcessUse {
  const earlier = new Map(before.map((one) => [one.pid, one]));
  const uses = new Map<string | undefined, { count: number; bytes: number; cpuMs: number | undefined }>();
  for (const one of now) {
    const owner = owners.get(one.pid);
    const use = uses.get(owner) ?? { count: 0, bytes: 0, cpuMs: 0 };
    const last = earlier.get(one.pid);
    const usedBefore = last?.started === one.started ? last.cpuMs : undefined;
    const isNew = one.bornAt + BIRTH_SLACK_MS >= firstAt;
    use.count += 1;
    use.bytes += one.residentBytes;
    // Of one that ran already, and wasn't seen then, nobody knows what it used since.
    if (usedBefore === undefined && !isNew) use.cpuMs = undefined;
    else if (use.cpuMs !== undefined) use.cpuMs += one.cpuMs - (usedBefore ?? 0);
    uses.set(owner, use);
  }
  const figuresOf = ({
    count,
    bytes,
    cpuMs,
  }: {
    count: number;
    bytes: number;
    cpuMs: number | undefined;
  }) => ({
    ...{ processCount: count, residentBytes: bytes },
    ...(cpuMs !== undefined && spanMs > 0 && { cpuCores: cpuMs / spanMs }),
  });
  return {
    tasks: [...uses].flatMap(([taskId, use]) => (taskId === undefined ? [] : { taskId, ...figuresOf(use) })),
    other: figuresOf(uses.get(undefined) ?? { count: 0, bytes: 0, cpuMs: 0 }),
  };
}
