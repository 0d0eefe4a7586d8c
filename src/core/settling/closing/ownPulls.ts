import { errorWords } from '../../../shared/common/errorWords.ts';
import { type TaskRecord, taskHandle, titleAndKey } from '../../../shared/records/task.ts';
import { redactSecretWords } from '../../common/secretWords.ts';
import type { Forge, ForgePull } from '../../forge/forge.ts';
import { pullToClose } from '../../tasks/workInPlace.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';

type Host = Pick<SettleServiceHost, 'crew' | 'forgeOf' | 'repoOf' | 'tasks'>;

/** A pull request as a close reads it. */
export interface ReadPull {
  readonly label: string;
  readonly place: string;
  readonly number: number;
  /** Absent where it could not be read. */
  readonly pull?: ForgePull;
}

/** The pull requests that tasks deliver through, as their code hosts hold them when the tasks end. */
export class OwnPulls {
  readonly #host: Host;

  constructor(host: Host) {
    this.#host = host;
  }

  /** The code host that the task's change lies on; nothing for work that never leaves this computer. */
  forgeOf(task: TaskRecord): Forge | undefined {
    const { tasks, repoOf, forgeOf } = this.#host;
    const repo = repoOf(task);
    if (repo === undefined || tasks.policiesOf(task).delivery.value === 'local-only') return undefined;
    return forgeOf(repo);
  }

  async read(forge: Forge, number: number): Promise<ReadPull> {
    const named = { label: forge.label({ number }), place: forge.place, number };
    try {
      return { ...named, pull: await forge.pull(number) };
    } catch (error) {
      console.error(`[settle] ${named.label} could not be read:`, error);
      return named;
    }
  }

  /** The pull request that another task left open, and this one is there to close. */
  async readLeft(task: TaskRecord): Promise<ReadPull | undefined> {
    const number = pullToClose(task);
    const forge = number === undefined ? undefined : this.forgeOf(task);
    return forge && number !== undefined ? this.read(forge, number) : undefined;
  }

  /** Another live task whose change is this very pull request. */
  carrierOf({ id, repoId }: TaskRecord, number: number): TaskRecord | undefined {
    return this.#host.tasks
      .listLive()
      .find((task) => task.id !== id && task.repoId === repoId && task.delivery?.prNumber === number);
  }

  /** Closes the open pull request of a task that has ended, and says what became of it; empty where there is none. */
  async close(task: TaskRecord): Promise<string> {
    const number = task.delivery?.prNumber;
    const forge = this.forgeOf(task);
    if (forge === undefined || task.branch === '') return '';
    const carrier = number === undefined ? undefined : this.carrierOf(task, number);
    if (carrier && number !== undefined) {
      return `Its PR ${forge.label({ number })} stays open: ${taskHandle(carrier)} delivers through it now.`;
    }
    try {
      const change = await forge.changeFor(task.branch);
      if (change?.number === undefined || (number !== undefined && change.number !== number)) return '';
      await forge.close(change);
      const closed = `Closed PR ${forge.label(change)} on ${forge.place}.`;
      return change.url === null ? closed : `${closed} ${change.url}`;
    } catch (error) {
      if (number === undefined) return '';
      const why = redactSecretWords(errorWords(error)).replace(/\.?$/, '.');
      const left = { number, label: forge.label({ number }), place: forge.place };
      return `Its PR ${left.label} could not be closed and may still be open: ${why}${await this.#closesLater(task, left)}`;
    }
  }

  /** Nobody looks at the pull request of ended work any more, so another task is to close it. */
  async #closesLater(task: TaskRecord, left: Pick<ReadPull, 'label' | 'number' | 'place'>): Promise<string> {
    const { inPlaceWork, sessions } = this.#host.crew;
    if (sessions.isClosing) return '';
    try {
      return ` ${titleAndKey(await inPlaceWork.closePull(task, left))} is to close it.`;
    } catch (error) {
      console.error(`[settle] No task could be filed to close ${left.label}:`, error);
      return '';
    }
  }
}
