import { projectsKeptHere } from '../../shared/i18n/messages.ts';
import type { DeviceView } from '../../shared/records/device.ts';
import type { TaskRecord } from '../../shared/records/task.ts';
import type { TaskView } from '../../shared/records/taskBoard.ts';
import { RUNS_ON_THIS_MAC } from '../../shared/records/taskPolicies.ts';
import {
  AUTOMATIC_COMPUTER,
  resolveWorkComputer,
  workComputers,
} from '../../shared/records/workComputers.ts';
import { deviceLabel } from '../../shared/words/deviceWords.ts';
import type { RepoStore } from '../storage/repoStore.ts';
import { isUnsafeDataReader } from '../tasks/readerWords.ts';
import { isInPlace } from '../tasks/workInPlace.ts';
import type { WorkComputers } from './workComputers.ts';

export interface WorkPlacesHost {
  readonly devices: { readonly list: () => readonly DeviceView[] };
  readonly repos: Pick<RepoStore, 'get'>;
  readonly computers: Pick<WorkComputers, 'inReach' | 'ready'>;
}

type Placeable = Pick<TaskRecord, 'deviceId' | 'intent' | 'repoId' | 'shape'>;

/** Says on which computer a task's work runs, and whether that takes it now. */
export class WorkPlaces {
  readonly #host: WorkPlacesHost;

  constructor(host: WorkPlacesHost) {
    this.#host = host;
  }

  /** The computer that the task runs on, or will; null for this one. */
  computerOf(task: Placeable): string | null {
    if (task.deviceId !== null) return task.deviceId;
    const repo = task.repoId === null ? undefined : this.#host.repos.get(task.repoId);
    const asked = task.shape?.runs_on_ask ?? repo?.runsOn ?? RUNS_ON_THIS_MAC;
    if ([AUTOMATIC_COMPUTER, RUNS_ON_THIS_MAC].includes(asked) || staysHome(task)) return null;
    // Another computer gets a project from where it lives, and this one lives only here.
    return repo?.origin === null ? null : asked;
  }

  /** Whether the task's computer takes a turn, or a start, now. */
  reaches(task: Placeable): boolean {
    const computer = this.computerOf(task);
    return computer === null || this.#host.computers.ready(computer);
  }

  /** Why the task can't start or go on now, as the end of a sentence about it. */
  whyNot(task: Placeable): string | undefined {
    const computer = this.computerOf(task);
    if (computer === null || this.reaches(task)) return undefined;
    const device = this.#host.devices.list().find(({ id }) => id === computer);
    if (device === undefined) return 'runs on a computer that no longer belongs to this home';
    const why = this.#host.computers.inReach(computer)
      ? 'which has to be updated first'
      : 'which is out of reach now';
    return `runs on ${deviceLabel(device)}, ${why}`;
  }

  isOutOfReach({ deviceId }: Pick<TaskRecord, 'deviceId'>): boolean {
    return deviceId !== null && !this.#host.computers.inReach(deviceId);
  }

  /** The computers that work can be given to. */
  list(): readonly DeviceView[] {
    return workComputers(this.#host.devices.list());
  }

  /** What somebody chose for a task or a project, as records keep it; throws in a sentence what can't be chosen. */
  chosen(words: string, repoId?: string | null): string {
    const computer = resolveWorkComputer(words, this.list());
    if (computer === AUTOMATIC_COMPUTER) {
      throw new Error("Computers aren't chosen automatically yet: name one, or this-mac.");
    }
    const repo = repoId ? this.#host.repos.get(repoId) : undefined;
    if (computer !== RUNS_ON_THIS_MAC && repo?.origin === null) {
      throw new Error(projectsKeptHere({ name: repo.name }));
    }
    return computer;
  }

  /** The other computer that a task runs on, as lists show it. */
  placeOf({ deviceId }: Pick<TaskRecord, 'deviceId'>): TaskView['place'] {
    if (deviceId === null) return undefined;
    const { computers } = this.#host;
    const isReached = computers.inReach(deviceId);
    return {
      name: this.nameOf(deviceId),
      reach: isReached ? 'in-reach' : 'out-of-reach',
      ...(isReached && !computers.ready(deviceId) && { noNewWork: true }),
    };
  }

  nameOf(computer: string): string {
    const device = this.#host.devices.list().find(({ id }) => id === computer);
    return device ? deviceLabel(device) : computer;
  }
}

/** Work that needs what only the home has: its scripts, the captain's own folders and panels, and words kept apart. */
function staysHome(task: Placeable): boolean {
  const { shape } = task;
  return Boolean(shape?.program || shape?.in_folder || isInPlace(task) || isUnsafeDataReader(task));
}
