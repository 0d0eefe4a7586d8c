import { errorWords } from '../../../shared/common/errorWords.ts';
import { type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import { redactSecretWords } from '../../common/secretWords.ts';
import type { Forge, ForgePull } from '../../forge/forge.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';

type Host = Pick<SettleServiceHost, 'forgeOf' | 'repoOf' | 'tasks'>;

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
      const why = redactSecretWords(errorWords(error));
      return `Its PR ${forge.label({ number })} could not be closed and may still be open: ${why}`;
    }
  }
}
