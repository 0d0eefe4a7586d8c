import { mergeEffectOf } from '../../../shared/cards/actions.ts';
import { isClosedTask, type TaskRecord } from '../../../shared/records/task.ts';
import { allowanceResetOf } from '../../forge/failures.ts';
import type { ForgePull } from '../../forge/forge.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';

type Host = Pick<SettleServiceHost, 'cards' | 'closings' | 'forgeOf' | 'kept' | 'repoOf' | 'tasks'>;

/** Notices that a task's pull request was merged by somebody else, and closes the task once. */
export class OutsideMerges {
  readonly #host: Host;
  readonly #reading = new Set<string>();

  constructor(host: Host) {
    this.#host = host;
  }

  /** Answers whether this closed the task. Only a spent allowance is thrown, since it holds the task's next reads. */
  async reconcile(taskId: string): Promise<boolean> {
    const number = this.#host.tasks.get(taskId)?.delivery?.prNumber;
    if (number === undefined || this.#reading.has(taskId)) return false;
    this.#reading.add(taskId);
    try {
      const pull = await this.#read(taskId, number);
      const task = this.#host.tasks.get(taskId);
      if (!pull?.merged || !task || isClosedTask(task) || task.delivery?.prNumber !== number) return false;
      return await this.#close(task, pull);
    } finally {
      this.#reading.delete(taskId);
    }
  }

  async #read(taskId: string, number: number): Promise<ForgePull | undefined> {
    const { tasks, repoOf, forgeOf } = this.#host;
    const task = tasks.get(taskId);
    const repo = task && repoOf(task);
    try {
      const pull = repo && (await forgeOf(repo)?.pull(number));
      return pull?.number === number ? pull : undefined;
    } catch (error) {
      if (allowanceResetOf(error) !== undefined) throw error;
      return undefined;
    }
  }

  async #close(task: TaskRecord, pull: ForgePull): Promise<boolean> {
    const { closings, tasks, kept } = this.#host;
    const { id } = task;
    if (task.delivery?.mergeAuthorization?.status === 'standing') {
      // After the captain's click no card is left that names the version: their approval does.
      await kept.runMergeAuthorization(id);
      return isClosedTask(tasks.get(id) ?? task);
    }
    if (!this.#offers(task, pull)) return false;
    const close = { status: 'done', reason: 'merged', actor: 'host', leavesParts: true } as const;
    return closings.closeTask(id, close, () => {
      tasks.delivery.recordCheckFacts(id, { ci: 'merged' });
      tasks.delivery.recordChangeEvidence(id, { landedMode: 'pr' });
    });
  }

  /** Whether the task's merge card is up and offers exactly what was merged. */
  #offers({ id, delivery }: TaskRecord, { number, headSha }: ForgePull): boolean {
    const up = new Set(
      this.#host.cards.about(id).flatMap((card) => (card.actions.some(mergeEffectOf) ? card.id : [])),
    );
    const offer = delivery?.completionOffers?.findLast(({ cardId }) => up.has(cardId));
    return offer?.headSha === headSha && delivery?.prNumber === number;
  }
}
