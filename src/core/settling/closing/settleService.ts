/*
 * Runs each settle of a task, be it a discard, a local landing or a merge on the code host, under
 * one claim per task. A merge is checked, waits for the crewmate's turn to end, is checked again,
 * and only then goes to the part that carries it out. What was asked is kept on the task as its
 * pending settle until the settle ends, so that a restart can take it up again. Settles asked for
 * in the background report their outcome through a wake.
 */
import { errorWords } from '../../../shared/common/errorWords.ts';
import { standingAuthorization } from '../../../shared/records/mergeApproval.ts';
import {
  isClosedTask,
  type MergeActor,
  type PendingSettle,
  type TaskRecord,
} from '../../../shared/records/task.ts';
import { openPullLabel } from '../../../shared/records/taskDelivery.ts';
import { redactSecretWords } from '../../common/secretWords.ts';
import { settledWake } from '../../wakes/settling.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { MergeOutcome, SettleAsk, SettleMode, SettleOutcome, Settles } from '../settlingCore.ts';
import { verdictOn } from '../verdict/gatherMergeFacts.ts';
import { CodeHostMerges } from './codeHostMerges.ts';
import { Landings } from './landings.ts';
import { mergeRefusal } from './mergeRefusal.ts';
import { closedRefusal, heldBySettle, mergeAskOf, refused } from './settleChecks.ts';
import type { TaskDrop } from './taskDrop.ts';

type Host = ConstructorParameters<typeof Landings>[0] &
  ConstructorParameters<typeof CodeHostMerges>[0] &
  Pick<SettleServiceHost, 'exclusion' | 'inbox' | 'lease' | 'notify' | 'tell'>;

type MergeMode = Exclude<SettleMode, 'discard'>;

/** The one place where work is ended by a decision: the captain's, the steerwright's, or the app's own. */
export class SettleService implements Settles {
  readonly #host: Host;
  readonly #drops: Pick<TaskDrop, 'discard'>;
  readonly #landings: Landings;
  readonly #merges: CodeHostMerges;

  constructor(host: Host, drops: Pick<TaskDrop, 'discard'>) {
    this.#host = host;
    this.#drops = drops;
    this.#landings = new Landings(host);
    this.#merges = new CodeHostMerges(host);
  }

  async settleTask(reference: string, mode: SettleMode, ask: SettleAsk = {}): Promise<SettleOutcome> {
    const { tasks, exclusion, crew } = this.#host;
    const task = tasks.graph.mustResolve(reference);
    const { id: taskId } = task;
    // What an attempt that failed or was cancelled left on its code host is dropped after its close.
    const { closedReason: ended, delivery } = task;
    // Only a discard gets past the closed check: for a failed task in any case, for a cancelled
    // one only while it has an open pull request. A merge-pr of a failed task is still refused as
    // closed.
    const isLeft =
      mode === 'discard' &&
      (ended === 'failed' || (ended === 'cancelled' && openPullLabel(delivery) !== undefined));
    if (isClosedTask(task) && !isLeft) return closedRefusal(task);
    // Nothing is awaited between the closed check and the claim, so no other settle can slip in
    // between them.
    const claim = exclusion.claim(taskId, mode);
    if (claim === undefined) return heldBySettle(task, mode);
    try {
      // The `await` matters: without it the `finally` would clear the record and release the claim
      // while the settle still runs.
      return await this.#settle(task, mode, ask);
    } finally {
      // What a quit cuts stays on the record, for the next start.
      if (!crew.sessions.isClosing) {
        // Cleared whether the settle succeeded, was refused or threw, or the next start would run
        // it again.
        if (tasks.get(taskId)?.pendingSettle) tasks.delivery.setPendingSettle(taskId, null);
        claim.release();
        void crew.turns.serveLane(taskId);
      }
    }
  }

  /**
   * Writes the ask down before its settle runs. `#turnEnded` later reuses this record instead of
   * making a new one, so `requestedAt` stays the moment of asking.
   */
  keepAsked(taskId: string, mode: MergeMode, ask: SettleAsk): void {
    const { tasks, exclusion } = this.#host;
    const task = tasks.graph.mustResolve(taskId);
    // What settles it already has its own there, and refuses this one.
    if (isClosedTask(task) || task.pendingSettle || exclusion.holder(taskId) !== undefined) return;
    tasks.delivery.setPendingSettle(taskId, this.#pending(task, mode, ask));
  }

  /**
   * `settleTask` is async, so even a reference that can't be resolved arrives as a rejection,
   * which `wakeOnceSettled` turns into a refusal.
   */
  reportCardSettle(taskId: string, mode: SettleMode, ask: SettleAsk): Promise<SettleOutcome> {
    return this.wakeOnceSettled(taskId, mode, this.settleTask(taskId, mode, ask), ask.actor);
  }

  async wakeOnceSettled(
    taskId: string,
    label: string,
    settle: Promise<SettleOutcome>,
    by?: MergeActor,
  ): Promise<SettleOutcome> {
    const { crew, tasks, tell } = this.#host;
    // A settle that throws becomes a refusal, with secrets taken out of its words, so callers may
    // leave the promise unawaited without losing the error.
    const outcome = await settle.catch((error: unknown) => {
      console.error(`[settle] The ${label} of task ${taskId} failed:`, error);
      return refused(redactSecretWords(errorWords(error)));
    });
    // The record may be closed by now, and the next start reads what it says.
    if (crew.sessions.isClosing) return outcome;
    // An approval that waits tells of that itself.
    if (!outcome.ok && standingAuthorization(tasks.get(taskId)?.delivery)) return outcome;
    // A failure is both told and sent as a wake, a success only sent as a wake.
    if (!outcome.ok) tell(outcome.text, taskId);
    this.wakeOnSettle(taskId, label, outcome, by);
    return outcome;
  }

  /**
   * Does nothing for a task that is no longer on record. Without `by`, the wake names the captain
   * as the one who settled it.
   */
  wakeOnSettle(taskId: string, label: string, outcome: SettleOutcome, by: MergeActor = 'captain'): void {
    const task = this.#host.tasks.get(taskId);
    if (task) this.#host.notify(settledWake(task, label, outcome.text, by), taskId);
  }

  recordMerged(taskId: string, merged: MergeOutcome, by: MergeActor): Promise<void> {
    return this.#merges.concludeApproved(taskId, merged, by);
  }

  async #settle(task: TaskRecord, mode: SettleMode, ask: SettleAsk): Promise<SettleOutcome> {
    const { tasks } = this.#host;
    const { actor = 'steerwright', confirm = false } = ask;
    if (mode === 'discard') {
      const refusal = tasks.graph.partsRefusal(task);
      if (refusal) return refused(refusal.text, { refusal });
      // A discard asked for by the app is carried out in the captain's name.
      return this.#drops.discard(task, { actor: actor === 'app' ? 'captain' : actor, confirm });
    }
    // A merge that `closeMerged` already has an outcome for ends here, before any check could
    // refuse it.
    const merged = mode === 'merge-pr' ? await this.#merges.closeMerged(task, actor) : undefined;
    if (merged) return merged;
    // The first check comes before the wait, so a merge that is refused anyway doesn't wait for a
    // turn. Each `??` goes on only while nothing has refused.
    const early = this.#refusal(task.id, mode, ask) ?? (await this.#turnEnded(task.id, mode, ask));
    // The turn may have filed parts, or asked the captain something.
    const refusal = early ?? this.#refusal(task.id, mode, ask, this.#heardSince(task.id, actor));
    if (refusal) return refusal;
    // Read afresh, because `task` dates from before the waits above.
    const now = tasks.graph.mustResolve(task.id);
    return mode === 'land' ? this.#landings.land(now, ask) : this.#merges.merge(now, ask);
  }

  #refusal(
    taskId: string,
    mode: MergeMode,
    ask: SettleAsk,
    unheardSince?: number,
  ): SettleOutcome | undefined {
    // Only the first reason is reported. An empty verdict leaves `reason` undefined, and the merge
    // may go on.
    const [reason] = verdictOn(this.#host, taskId, { ...mergeAskOf(mode, ask), unheardSince });
    return reason && mergeRefusal(this.#host.tasks.graph.mustResolve(taskId), reason, mode);
  }

  async #turnEnded(taskId: string, mode: MergeMode, ask: SettleAsk): Promise<SettleOutcome | undefined> {
    const { tasks, lease } = this.#host;
    const task = tasks.graph.mustResolve(taskId);
    // The pending settle goes along with the wait. One that `keepAsked` or an earlier run wrote
    // wins over a new one.
    const wait = await lease.waitForTurnEnd(taskId, task.pendingSettle ?? this.#pending(task, mode, ask));
    if (wait.ended) return undefined;
    return refused(
      `Cannot ${mode} task ${taskId}: ${wait.reason} while it waited for its crewmate's turn to end.`,
      { plain: `${wait.reason} while its crewmate was working` },
    );
  }

  /** The captain may have asked for something else since, which its crewmate has yet to read. */
  #heardSince(taskId: string, actor: MergeActor): number {
    // For example, a captain's merge asked for at 5000 gives 5000 even if the turn ends at 9000.
    // Other actors, or a missing record, give 0.
    return actor === 'captain' ? (this.#host.tasks.get(taskId)?.pendingSettle?.requestedAt ?? 0) : 0;
  }

  /**
   * Optional fields are left out rather than stored as undefined. An `after` of 'continue' is kept
   * as `continues`, which the resume at the next start turns back.
   */
  #pending(task: TaskRecord, mode: MergeMode, ask: SettleAsk): PendingSettle {
    const { actor = 'steerwright', proceedWithOpen = false, after, head } = ask;
    const story = this.#landings.storyOf(task);
    return {
      mode,
      actor,
      requestedAt: this.#host.now(),
      proceedWithOpen,
      ...(after === 'continue' && { continues: true }),
      ...(head !== undefined && { head }),
      ...(story && { story: { ...story } }),
    };
  }
}
