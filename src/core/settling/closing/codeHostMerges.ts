import { candidateHead, standingAuthorization } from '../../../shared/records/mergeApproval.ts';
import { isClosedTask, type MergeActor, type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import { mergeNewsWake } from '../../wakes/settling.ts';
import { approveByWords } from '../merging/wordsApproval.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { LastLook, MergeOutcome, SettleAsk, SettleOutcome } from '../settlingCore.ts';
import { type VerdictHost, verdictOn } from '../verdict/gatherMergeFacts.ts';
import { plainReason } from './mergeRefusal.ts';
import { OwnPulls } from './ownPulls.ts';
import { closeActor, mergeAskOf, refused } from './settleChecks.ts';

type Host = ConstructorParameters<typeof OwnPulls>[0] &
  VerdictHost &
  Pick<
    SettleServiceHost,
    | 'approvals'
    | 'cards'
    | 'changes'
    | 'closings'
    | 'crew'
    | 'kept'
    | 'merges'
    | 'now'
    | 'reviewing'
    | 'tasks'
  >;

/** Settles work that goes in through its code host: who may merge it, and what becomes of the task behind that. */
export class CodeHostMerges {
  readonly #host: Host;
  readonly #pulls: OwnPulls;

  constructor(host: Host) {
    this.#host = host;
    this.#pulls = new OwnPulls(host);
  }

  #namesNoVersion(task: TaskRecord): boolean {
    return this.#pulls.forgeOf(task)?.mergeNamesNoVersion === true;
  }

  /**
   * Closes a task whose recorded reading says "merged", once the host says so of all that the task has: it may have gone
   * on after that merge.
   */
  async closeMerged(task: TaskRecord, actor: MergeActor): Promise<SettleOutcome | undefined> {
    const { prNumber: number, ci } = task.delivery ?? {};
    const forge = ci === 'merged' && number !== undefined ? this.#pulls.forgeOf(task) : undefined;
    if (forge === undefined || number === undefined) return undefined;
    const { pull, label, place } = await this.#pulls.read(forge, number);
    if (!pull?.merged || !(await this.#isAll(task, pull.headSha))) return undefined;
    // Unread, there may be another one: the merge itself asks again.
    const open = await forge.changeFor(task.branch).catch(() => undefined);
    if (open !== null) return undefined;
    const text = `${label} is already merged on ${place}.`;
    const merged = { ok: true, text, receipt: { head: pull.headSha, already: true } } as const;
    await this.conclude(task.id, merged, actor);
    return { ok: true, text };
  }

  /** Under the approval that stands, where one does: nothing else may be merged while it waits. */
  async merge(task: TaskRecord, ask: SettleAsk): Promise<SettleOutcome> {
    const { actor = 'steerwright', after } = ask;
    const { kept, tasks } = this.#host;
    const held = actor === 'steerwright' && approveByWords(this.#host, task, after === 'continue');
    if (held) return refused(held);
    if (standingAuthorization(tasks.get(task.id)?.delivery)) {
      const ended = () => refused(`Cannot merge ${taskHandle(task)}: its merge approval has ended.`);
      return (await kept.runClaimed(task.id)) ?? ended();
    }
    const merged = await this.#send(task, ask);
    const { ok, text, plain, stop, receipt } = merged;
    if (!ok) return refused(text, { plain, stop });
    if (receipt?.already && !(await this.#isAll(task, receipt.head))) {
      return refused(`${text} ${taskHandle(task)} has newer work since, which no pull request carries yet.`);
    }
    await this.conclude(task.id, merged, actor, after === 'continue');
    return { ok, text };
  }

  /** Where the host names no version, a merge that may have left is on the record, so that none follows it on a guess. */
  async #send(task: TaskRecord, ask: SettleAsk): Promise<MergeOutcome> {
    const { approvals, merges } = this.#host;
    const lastLook = this.#lastLook(task, ask);
    if (!this.#namesNoVersion(task)) return merges.merge(task.id, undefined, lastLook);
    const merged = await merges.merge(task.id, undefined, (head) => {
      const refusal = lastLook(head);
      if (refusal === undefined) approvals.keepSent(task.id, head);
      return refusal;
    });
    if (merged.stop !== 'outcome') approvals.forgetSent(task.id);
    return merged;
  }

  /** The task goes on where the captain has asked for more since the merge left, or more was committed. */
  async concludeApproved(taskId: string, merged: MergeOutcome, actor: MergeActor): Promise<void> {
    const task = this.#host.tasks.graph.mustResolve(taskId);
    const { guidance, review } = standingAuthorization(task.delivery) ?? {};
    const isAsked = guidance !== undefined && guidance.latest > guidance.declared;
    const { receipt } = merged;
    const isReadBack = receipt?.already && review === undefined;
    const goesOn = isAsked || (isReadBack && !(await this.#isAll(task, receipt.head)));
    await this.conclude(taskId, merged, actor, goesOn);
  }

  async conclude(taskId: string, merged: MergeOutcome, actor: MergeActor, goesOn = false): Promise<void> {
    const { tasks, closings, crew } = this.#host;
    const task = tasks.graph.mustResolve(taskId);
    const by = closeActor(actor);
    const standing = standingAuthorization(task.delivery);
    const continues = goesOn || standing?.continues === true;
    const record = () => this.#record(tasks.graph.mustResolve(taskId), merged, actor);
    const open = await this.#otherOpen(task, standing?.review?.id);
    if (!continues && open === undefined) {
      // It can't be undone, whatever was filed under the task meanwhile.
      const close = { status: 'done', reason: 'merged', actor: by, leavesParts: true } as const;
      if (!(await closings.closeTask(taskId, close, record))) tasks.atomic(record);
      return;
    }
    tasks.atomic(record);
    const { changeLabel, prNumber } = task.delivery ?? {};
    const number = standing?.target.prNumber ?? prNumber;
    const label = standing?.review ? undefined : changeLabel;
    const news = {
      what: 'stays-open',
      merged: label ?? (number === undefined ? 'Your change' : `#${number}`),
      ...(open !== undefined && { open: `#${open}` }),
    } as const;
    void crew.steer.steerInternal(taskId, mergeNewsWake(news)).catch((error: unknown) => {
      console.error(`[settle] The crewmate of task ${taskId} did not hear of its merge:`, error);
    });
  }

  /** Another pull request of the task's that is still to be merged; one that can't be read may be. */
  async #otherOpen(task: TaskRecord, merged: string | undefined): Promise<number | undefined> {
    const { mergeReviews = [], prNumber, ci } = task.delivery ?? {};
    const reviewed = mergeReviews.filter(({ id, receipt }) => receipt === undefined && id !== merged);
    const own = merged === undefined || prNumber === undefined || ci === 'merged' ? [] : [prNumber];
    const forge = this.#pulls.forgeOf(task);
    for (const number of [...own, ...reviewed.map((review) => review.number)]) {
      const { pull } = forge ? await this.#pulls.read(forge, number) : {};
      if (pull?.state !== 'closed') return number;
    }
    return undefined;
  }

  /** What a merge that happened leaves on the record. */
  #record(task: TaskRecord, { text, receipt }: MergeOutcome, actor: MergeActor): void {
    const { tasks, approvals, now } = this.#host;
    const { id: taskId } = task;
    const standing = standingAuthorization(task.delivery);
    if (standing && receipt) {
      if (candidateHead(standing) === receipt.head) approvals.consumeStanding(taskId, receipt);
      else {
        approvals.patchStanding(taskId, { attempt: undefined });
        const reason = 'the pull request merged at a different version';
        approvals.endAuthorization(taskId, 'invalidated', reason, { feed: true, isMerged: true });
      }
    }
    if (standing?.review && receipt) {
      this.#host.reviewing.storeReviewReceipt(taskId, standing.review.id, receipt);
    } else {
      tasks.delivery.recordChangeEvidence(taskId, { landedMode: 'pr', mergedAt: receipt?.at ?? now() });
      tasks.delivery.recordCheckFacts(taskId, { ci: 'merged' });
    }
    tasks.delivery.activateRequiredActions(taskId);
    tasks.delivery.activateAfterMergeSteps(taskId, closeActor(actor));
    tasks.note(taskId, text, { news: true, feed: true, actor: 'host' });
  }

  /** Stops a merge whose task was closed, went on or came under other policies while it was read. */
  #lastLook({ id: taskId }: TaskRecord, ask: SettleAsk): LastLook {
    const { tasks, crew } = this.#host;
    const counted = () => {
      const policies = tasks.policiesOf(tasks.graph.mustResolve(taskId));
      const { revision, generation, autonomy, rigor, delivery } = policies;
      // A project's settings reach its tasks without a revision of theirs.
      return ask.actor === 'captain'
        ? String(generation)
        : [revision, autonomy.value, rigor.value, delivery.value].join(' ');
    };
    const before = counted();
    return (head) => {
      // The record may be closed with the app, and could not keep that a merge left.
      if (crew.sessions.isClosing) return 'the app is closing';
      if (isClosedTask(tasks.graph.mustResolve(taskId))) return 'the task was closed while it was read';
      if (crew.sessions.conversationBusy(taskId)) return 'its crewmate went on working';
      if (counted() !== before) return "the task's policies changed while it was read";
      const [reason] = verdictOn(this.#host, taskId, { ...mergeAskOf('merge-pr', ask), seen: { head } });
      return reason && plainReason(reason);
    };
  }

  /** Whether the merged version holds all that the task has committed; a copy that is gone holds no more. */
  async #isAll(task: TaskRecord, head: string): Promise<boolean> {
    if (task.workspaceState !== 'present') return true;
    const committed = await this.#host.changes.committedHead(task.id).catch(() => undefined);
    return committed === undefined || committed === head;
  }
}
