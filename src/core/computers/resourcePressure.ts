/*
 * Turns repeated memory readings into a few wakes and activity lines. observe sends high readings
 * to #press and normal ones to #clear, and both work on the warnings in #open, one for each
 * computer. The names given to notify are also the memory over a restart: the constructor rebuilds
 * #open from them, so their form must stay readable to it.
 */
import { memoryEnough, memoryHardlyAny, memoryLow } from '../../shared/i18n/messages.ts';
import type { LeftBehindFacts } from '../../shared/records/leftBehind.ts';
import { namesAnything } from '../../shared/records/leftBehind.ts';
import type {
  ComputerResources,
  ComputerResourcesView,
  MemoryPressure,
} from '../../shared/records/resources.ts';
import { memoryWarningEndedWake, type PressedComputer, resourcePressureWake } from '../wakes/computers.ts';
import type { OnceWake } from '../wakes/wake.ts';

/**
 * The regular expression in the constructor spells this out again, so the two must change
 * together.
 */
const PREFIX = 'memory-warning:';
/** For so long a computer has had enough memory before its warning is over. */
export const CLEAR_WINDOW_MS = 30 * 60_000;

export interface ResourcePressureOptions {
  /** How a task is named in words. */
  readonly taskKey: (taskId: string) => string;
  /** What finished tasks left on a computer. */
  readonly leftBehind: (computerId: string | null) => LeftBehindFacts | undefined;
  /** Queues a wake for the steerwright; null when it was told before. */
  readonly notify: (wake: OnceWake) => unknown;
  readonly activity: (line: {
    readonly computerId: string | null;
    readonly label: string;
    readonly pressure: MemoryPressure;
    readonly text: string;
  }) => void;
  /** The names of what was told that begin so. */
  readonly heard: (prefix: string) => readonly string[];
  readonly now: () => number;
}

interface Warning {
  readonly id: string;
  isCritical: boolean;
  /**
   * When the last high reading came, or when this run began for a warning that was taken up again.
   */
  lastHighAt: number;
}

/** Tells of each computer that runs out of memory: once as it begins, once when it gets critical, and once of its end. */
export class ResourcePressure {
  readonly #options: ResourcePressureOptions;
  readonly #open = new Map<string | null, Warning>();

  constructor(options: ResourcePressureOptions) {
    this.#options = options;
    const told = new Set(options.heard(PREFIX));
    for (const id of told) {
      // Names that end in ":critical" or ":ended" don't match, since digits must come last.
      // "memory-warning:home:46860000" gives "home", and a computer id may itself hold colons
      // because the first group is greedy.
      const [, computer] = /^memory-warning:(.+):\d+$/.exec(id) ?? [];
      if (computer === undefined || told.has(`${id}:ended`)) continue;
      this.#open.set(computer === HOME ? null : computer, {
        id,
        isCritical: told.has(`${id}:critical`),
        lastHighAt: options.now(),
      });
    }
  }

  observe({ computers }: ComputerResourcesView): void {
    for (const computer of computers) {
      const { reading } = computer;
      // A reading that isn't fresh neither raises nor ends a warning, and lastHighAt stays as it
      // was.
      const pressure = reading.status === 'fresh' ? reading.observation.memory.memoryPressure : undefined;
      if (pressure === 'normal') this.#clear(computer);
      else if (pressure !== undefined) this.#press(computer, pressure);
    }
  }

  #press(computer: ComputerResources, pressure: Exclude<MemoryPressure, 'normal'>): void {
    const now = this.#options.now();
    const { computerId } = computer;
    const warning = this.#open.get(computerId) ?? {
      id: `${PREFIX}${computerId ?? HOME}:${now}`,
      isCritical: false,
      lastHighAt: now,
    };
    const isNew = !this.#open.has(computerId);
    const isWorse = pressure === 'critical' && !warning.isCritical;
    // A computer whose first high reading is already critical is told of under the plain id alone,
    // not twice. Telling comes before the warning is stored, so if notify throws, the next high
    // reading tries again.
    if (isNew) this.#tell(computer, pressure, warning.id, warning.id);
    else if (isWorse) this.#tell(computer, pressure, warning.id, `${warning.id}:critical`);
    warning.isCritical ||= isWorse;
    warning.lastHighAt = now;
    this.#open.set(computerId, warning);
  }

  #tell(computer: ComputerResources, pressure: 'warning' | 'critical', id: string, once: string): void {
    const { taskKey, leftBehind, notify, activity } = this.#options;
    const { computerId, label } = computer;
    const left = leftBehind(computerId);
    const pressed: PressedComputer = {
      ...{ computerId, label },
      tasks: (computer.tasks ?? [])
        .toSorted((one, other) => other.residentBytes - one.residentBytes)
        .map(({ taskId, residentBytes }) => ({ key: taskKey(taskId), residentBytes })),
      leftBehind: left && namesAnything(left) ? left : undefined,
    };
    // Null means that the inbox had this name already, so no second activity line appears either.
    if (notify(resourcePressureWake(pressed, pressure, id, once)) === null) return;
    const text = (pressure === 'critical' ? memoryHardlyAny : memoryLow)({ computer: label });
    activity({ computerId, label, pressure, text });
  }

  #clear({ computerId, label }: ComputerResources): void {
    const warning = this.#open.get(computerId);
    // Normal readings leave lastHighAt alone. With the last high one at minute 66, a normal one at
    // 86 returns here, and one at 96 ends the warning because 30 is not less than 30.
    if (!warning || this.#options.now() - warning.lastHighAt < CLEAR_WINDOW_MS) return;
    const wake = memoryWarningEndedWake({ computerId, label }, warning.id, `${warning.id}:ended`);
    const isTold = this.#options.notify(wake) !== null;
    // It goes even if its end was told before; the next high reading then begins a warning with a
    // new id.
    this.#open.delete(computerId);
    if (!isTold) return;
    this.#options.activity({
      computerId,
      label,
      pressure: 'normal',
      text: memoryEnough({ computer: label }),
    });
  }
}

/**
 * Stands for a null computerId within ids. Those outlive a run, so another word would make the
 * constructor take an old "home" for a computer's id.
 */
const HOME = 'home';
