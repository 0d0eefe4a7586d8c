import {
  isClosedTask,
  type MergeActor,
  type PendingSettle,
  type TaskRecord,
} from '../../../shared/records/task.ts';
import { redactSecretWords } from '../../common/secretWords.ts';
import { settledWake } from '../../wakes/settling.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { MergeOutcome, SettleAsk, SettleMode, SettleOutcome, Settles } from '../settlingCore.ts';
import { Landings } from './landings.ts';
import { recordRefusal, refused } from './settleChecks.ts';

type Host = ConstructorParameters<typeof Landings>[0] &
  Pick<SettleServiceHost, 'exclusion' | 'lease' | 'merges' | 'notify' | 'tell'>;

/** The one place where work is ended by a decision: the captain's, the steerwright's, or the app's own. */
export class SettleService implements Settles {
  readonly #host: Host;
  readonly #landings: Landings;

  constructor(host: Host) {
    this.#host = host;
    this.#landings = new Landings(host);
  }

  async settleTask(taskId: string, mode: SettleMode, ask: SettleAsk = {}): Promise<SettleOutcome> {
    const { tasks, exclusion, crew } = this.#host;
    const task = tasks.graph.mustResolve(taskId);
    if (isClosedTask(task)) return refused(`Task ${taskId} is closed already.`);
    const claim = exclusion.claim(taskId, mode);
    if (claim === undefined) {
      const text = `Cannot ${mode} task ${taskId}: another settle of it is already in progress.`;
      return refused(text, { contention: true, plain: 'it is being settled already' });
    }
    try {
      return await this.#settle(task, mode, ask);
    } finally {
      // What a quit cuts stays on the record, for the next start.
      if (!crew.sessions.isClosing) {
        if (tasks.get(taskId)?.pendingSettle) tasks.delivery.setPendingSettle(taskId, null);
        claim.release();
        void crew.turns.serveLane(taskId);
      }
    }
  }

  async reportCardSettle(taskId: string, mode: SettleMode, ask: SettleAsk): Promise<SettleOutcome> {
    const outcome = await this.settleTask(taskId, mode, ask).catch((error: unknown) => {
      console.error(`[settle] The ${mode} of task ${taskId} failed:`, error);
      return refused(redactSecretWords(error instanceof Error ? error.message : String(error)));
    });
    if (!outcome.ok) this.#host.tell(outcome.text, taskId);
    this.wakeOnSettle(taskId, mode, outcome, ask.actor);
    return outcome;
  }

  requestDiscard(taskId: string): void {
    void this.reportCardSettle(taskId, 'discard', { actor: 'captain', confirm: true });
  }

  wakeOnSettle(taskId: string, label: string, outcome: SettleOutcome, by: MergeActor = 'captain'): void {
    const task = this.#host.tasks.get(taskId);
    if (task) this.#host.notify(settledWake(task, label, outcome.text, by), taskId);
  }

  async recordMerged(_taskId: string, _merged: MergeOutcome, _by: MergeActor): Promise<void> {
    throw new Error('Merges on code hosts are not recorded yet.');
  }

  async #settle(task: TaskRecord, mode: SettleMode, ask: SettleAsk): Promise<SettleOutcome> {
    const { tasks, lease } = this.#host;
    const { id: taskId } = task;
    const { actor = 'steerwright' } = ask;
    const refusal = recordRefusal(tasks.graph, task, mode, ask);
    if (refusal) return refusal;
    if (mode !== 'land') return refused(`Nothing can ${mode} a task yet.`);
    const wait = await lease.waitForTurnEnd(taskId, task.pendingSettle ?? this.#pending(task, mode, ask));
    if (!wait.ended) {
      return refused(
        `Cannot ${mode} task ${taskId}: ${wait.reason} while it waited for its crewmate's turn to end.`,
        { plain: `${wait.reason} while its crewmate was working` },
      );
    }
    // The turn may have filed parts, or left its branch.
    const now = tasks.graph.mustResolve(taskId);
    return recordRefusal(tasks.graph, now, mode, ask) ?? this.#landings.land(now, actor);
  }

  #pending(task: TaskRecord, mode: SettleMode, ask: SettleAsk): PendingSettle {
    const { actor = 'steerwright', proceedWithOpen = false, after } = ask;
    const story = this.#landings.storyOf(task);
    return {
      mode,
      actor,
      requestedAt: this.#host.now(),
      proceedWithOpen,
      ...(after === 'continue' && { continues: true }),
      ...(story && { story: { ...story } }),
    };
  }
}
