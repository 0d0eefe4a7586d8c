/*
 * Turns a yes given on a merge card into an approval and keeps it on the task's delivery record
 * through its later states. One approval sits in front, and those for other pulls wait in its
 * `queued` list. Changes pass through `#write`, which reads the record afresh and replaces it in
 * one atomic step. An approval that ends or is held also leaves a mark in `queueRemovals`, which
 * `queueMarksSettled` works off asynchronously. Once the front one has ended or been consumed,
 * `promoteQueued` decides whether the next moves up or the whole queue is dropped.
 */
import { randomUUID } from 'node:crypto';
import { mergeEffectOf } from '../../../shared/cards/actions.ts';
import type { Card } from '../../../shared/cards/card.ts';
import { givenFields } from '../../../shared/common/givenFields.ts';
import { forgeOf } from '../../../shared/forge/forgeOf.ts';
import { mergeApprovalEnded } from '../../../shared/i18n/messages.ts';
import { isRedCheck, unstartedChecks } from '../../../shared/records/changeChecks.ts';
import {
  type ApprovalTarget,
  approvalsOf,
  candidateHead,
  coveringApproval,
  type MergeAuthorization,
  putInFront,
  type QueueApprovalRemoval,
  sameRemoval,
  standingAuthorization,
} from '../../../shared/records/mergeApproval.ts';
import { isClosedTask, type TaskRecord } from '../../../shared/records/task.ts';
import { manualHoldWords } from '../../wakes/checks.ts';
import { mergeNewsWake } from '../../wakes/settling.ts';
import { returnCard } from '../cards/returnedCards.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { ApprovalEnd, ApprovalIssuer, Approvals } from '../settlingCore.ts';
import { stepAfterBatch } from './batchedMerge.ts';

type Host = Pick<
  SettleServiceHost,
  'batches' | 'cards' | 'crew' | 'mergeCards' | 'merges' | 'now' | 'repoOf' | 'reviewing' | 'tasks' | 'tell'
>;
/**
 * 'revoked' stands apart because `endAuthorization` doesn't accept it: that status is written by
 * way of `revokeMergeAuthorization`, which also holds back the queue.
 */
type Ended = Parameters<Approvals['endAuthorization']>[1] | 'revoked';

/** Label words under which the captain accepts the failures that the card showed. */
const ANYWAY = 'Merge anyway';

/** Writes the approvals that a task keeps. Whatever has ended stays as it ended. */
export class KeptApproval implements Approvals {
  readonly #host: Host;

  constructor(host: Host) {
    this.#host = host;
  }

  /**
   * Builds the approval without storing it; `take` does that. A string result is the reason for a
   * refusal, so callers must tell the two apart before they use it.
   */
  fromCard(
    card: Card,
    actionId: string,
    { issuer, fromWords }: ApprovalIssuer = { issuer: 'captain' },
  ): MergeAuthorization | string {
    const { tasks, now } = this.#host;
    const { id, taskId = '', offerId = '', actions } = card;
    const task = tasks.get(taskId);
    const action = actions.find((one) => one.id === actionId);
    const effect = action && mergeEffectOf(action);
    if (!task || !effect) return 'This card offers no merge.';
    const review = task.delivery?.mergeReviews?.find((one) => one.id === effect.review);
    if (effect.review !== undefined && review === undefined) {
      return `Merge review ${effect.review} is not on this task.`;
    }
    const offered = task.delivery?.completionOffers?.findLast(({ cardId }) => cardId === id)?.headSha;
    // The most specific source wins: the review's head, then the card's own, then the last
    // completion offer made with this card, and the task's current head only when none of those
    // names one.
    const approvedHead = review?.headSha ?? card.headSha ?? offered ?? task.delivery?.headSha;
    if (approvedHead === undefined) return 'This card names no version that could be merged.';
    // Only who clicks the button accepts what it says.
    const isClick = issuer === 'captain' && !fromWords;
    // With `lint` red and `build` green at the approved head, a click on this label stores
    // `['lint']`. A yes taken from words, or one from another issuer, stores none, whatever the
    // label says.
    const passedChecks = isClick && action.label === ANYWAY ? redAt(task, approvedHead) : [];
    return {
      id: randomUUID(),
      version: 1,
      status: 'standing',
      issuer,
      ...(fromWords && { fromWords }),
      at: now(),
      approvedHead,
      lineage: [],
      card: { id, offerId, actionId },
      target: review
        ? { ...this.#targetOf(task), ...placeOf(review), prNumber: review.number, branch: review.branch }
        : this.#targetOf(task),
      ...(review && { review: { id: review.id } }),
      ...(effect.after === 'continue' && { continues: true }),
      ...(effect.proceedWithOpen && { proceedWithOpen: true }),
      ...(passedChecks.length > 0 && { passedChecks }),
      generation: 1,
    };
  }

  /**
   * Stores an approval in front or in the queue. A new yes for a pull that already has an entry
   * replaces that entry, so there are never two for the pull being taken.
   */
  take(taskId: string, approval: MergeAuthorization): void {
    this.#write(taskId, (front) => {
      if (front === undefined) return approval;
      const isSame = (one: MergeAuthorization) => samePull(one.target, approval.target);
      const old = [front, ...(front.queued ?? [])].find(isSame);
      // Attempts of the replaced approval move to the new one's `unsettled` list, so a fresh yes
      // doesn't lose sight of a merge already sent. Replacing a standing approval of generation 2
      // gives 3, while replacing an ended one keeps the generation that the new approval came
      // with.
      const { unsettled = [], attempt: lost, generation = 0, status } = old ?? {};
      const attempts = [...unsettled, ...(lost ? [lost] : [])];
      const taken = {
        ...approval,
        generation: status === 'standing' ? generation + 1 : approval.generation,
        ...(attempts.length > 0 && { unsettled: attempts }),
      };
      const others = (front.queued ?? []).filter((one) => !isSame(one));
      const { queueRemovals } = front;
      // The front place is free once its approval has ended, or when the new one is for the same
      // pull. The queue and the pending removals hang on the front record, so they must be copied
      // over or they would be lost.
      if (front.status !== 'standing' || isSame(front)) {
        return {
          ...taken,
          ...(others.length > 0 && { queued: others }),
          ...(queueRemovals && { queueRemovals }),
        };
      }
      // A replaced entry goes to the back: with 8 and 9 queued behind a standing 7, a new yes for
      // 8 leaves 9, 8.
      return { ...front, queued: [...others, taken] };
    });
  }

  /**
   * Ends the standing front approval, and returns false when there is none. By default nothing is
   * told in the feed, and the next queued approval may move up.
   */
  endAuthorization(
    taskId: string,
    status: Exclude<Ended, 'revoked'>,
    reason: string,
    { feed = false, holds = false, isMerged = false }: ApprovalEnd = {},
  ): boolean {
    return this.#end(taskId, status, reason, { feed, holds, isMerged });
  }

  /**
   * Sets `holds`, so the approvals queued behind are not promoted but dropped, and their cards are
   * offered again.
   */
  revokeMergeAuthorization(taskId: string, reason: string): boolean {
    return this.#end(taskId, 'revoked', reason, { feed: true, holds: true, isMerged: false });
  }

  /**
   * Moves the queued approval for this head to the front. When none matches, the same object goes
   * back and nothing is written.
   */
  bringForward(taskId: string, head: string): void {
    this.#write(taskId, (front) => {
      const index = front?.queued?.findIndex((one) => candidateHead(one) === head) ?? -1;
      return front && index >= 0 ? putInFront(front, index) : front;
    });
  }

  /**
   * Marks the front approval as used and keeps what was merged as its receipt. Queued approvals
   * stay where they are until `promoteQueued` is called.
   */
  consumeStanding(
    taskId: string,
    receipt: { readonly head: string; readonly sha?: string | undefined },
  ): void {
    this.#write(taskId, (front) => {
      if (front?.status !== 'standing') return front;
      // These fields describe a merge still being worked on. Unlike in `#end`, attempts are
      // dropped here and not kept as unsettled, since the receipt now gives the outcome.
      const { waiting: _w, retryAt: _r, attempt: _a, unsettled: _u, undecided: _d, ...spent } = front;
      const { head, sha } = receipt;
      return { ...spent, status: 'consumed', receipt: { head, ...(sha !== undefined && { sha }) } };
    });
  }

  /**
   * Returns false and writes nothing unless the front approval is standing, so a late update can't
   * alter one that has ended.
   */
  patchStanding(taskId: string, fields: Partial<MergeAuthorization>): boolean {
    return this.#write(taskId, (front) =>
      front?.status === 'standing' ? givenFields({ ...front, ...fields }) : front,
    );
  }

  /**
   * Records a merge request as sent, in place of any unsettled ones before it. A task without an
   * approval gets a record that is already 'invalidated': it can hold the attempt but never counts
   * as standing.
   */
  keepSent(taskId: string, head: string): void {
    const { tasks, now } = this.#host;
    const target = this.#targetOf(tasks.graph.mustResolve(taskId));
    const sent = { token: randomUUID(), head, at: now() };
    this.#write(taskId, (front) => ({
      ...(front ?? {
        ...({
          id: sent.token,
          version: 1,
          status: 'invalidated',
          issuer: 'autonomy',
          generation: 1,
        } as const),
        ...{ at: sent.at, approvedHead: head, lineage: [], target },
        card: { id: '', offerId: '', actionId: '' },
      }),
      unsettled: [sent],
    }));
  }

  /**
   * Drops the unsettled attempts and leaves the rest of the approval as it is, including a record
   * that `keepSent` made.
   */
  forgetSent(taskId: string): void {
    this.#write(taskId, (front) => {
      if (front?.unsettled === undefined) return front;
      const { unsettled: _, ...rest } = front;
      return rest;
    });
  }

  /**
   * Raises `latest` on each standing approval and leaves `declared` behind, which holds the merge
   * until `declareGuidance` catches up. Returns undefined when no approval stands.
   */
  holdForGuidance(taskId: string): number | undefined {
    const { tasks, now } = this.#host;
    if (!approvalsOf(tasks.get(taskId)?.delivery).some(({ status }) => status === 'standing')) return;
    const marked = (approval: MergeAuthorization): MergeAuthorization => {
      if (approval.status !== 'standing') return approval;
      const { latest = 0, declared = 0 } = approval.guidance ?? {};
      return { ...approval, guidance: { latest: latest + 1, declared, at: now() } };
    };
    this.#write(taskId, (front) => {
      if (front === undefined) return front;
      // Approvals that already ended got their removal mark in `#end`, so only the standing ones
      // are added here.
      const held = [front, ...(front.queued ?? [])].filter(({ status }) => status === 'standing');
      return {
        ...marked(front),
        ...(front.queued && { queued: front.queued.map(marked) }),
        queueRemovals: withRemovals(front.queueRemovals, held),
      };
    });
    // Runs in the background: the mark is returned before the approvals are known to be out of
    // their queues.
    void this.#removeFromQueues(taskId);
    return standingAuthorization(tasks.get(taskId)?.delivery)?.guidance?.latest;
  }

  /**
   * `mark` is on the front approval's count. With the front at 3 and a queued one at 1, mark 2
   * leaves one newer message, so the front is declared through 2 and the queued one through 0.
   */
  declareGuidance(taskId: string, mark: number): void {
    this.#write(taskId, (front) => {
      if (front?.guidance === undefined) return front;
      // Each approval counts from when it was taken, and all of them the same newest words.
      const newer = front.guidance.latest - mark;
      const declared = <Approval extends MergeAuthorization>(approval: Approval): Approval => {
        const { guidance } = approval;
        if (guidance === undefined) return approval;
        // The maximum keeps a declaration from going backwards when an older mark arrives late,
        // and from falling below zero for an approval taken after those words.
        const through = Math.max(guidance.declared, guidance.latest - newer);
        return { ...approval, guidance: { ...guidance, declared: through } };
      };
      return { ...declared(front), ...(front.queued && { queued: front.queued.map(declared) }) };
    });
  }

  /**
   * Does nothing while the front approval stands or the queue is empty. Otherwise `holds` on the
   * ended front decides: without it the first queued approval moves up, with it all of them are
   * dropped.
   */
  promoteQueued(taskId: string): void {
    const { tasks } = this.#host;
    const front = tasks.get(taskId)?.delivery?.mergeAuthorization;
    if (front === undefined || front.status === 'standing' || !front.queued?.length) return;
    if (!front.holds) {
      this.#write(taskId, (now) => (now?.queued?.length ? putInFront(now, 0, false) : now));
      return;
    }
    const { queued, reason = 'the one before it ended' } = front;
    // The queue is cleared and its removals are recorded in the same write, so no approval leaves
    // the record without its mark.
    this.#write(taskId, (now) => {
      if (now === undefined) return now;
      const { queued: _, ...alone } = now;
      return { ...alone, queueRemovals: withRemovals(now.queueRemovals, queued) };
    });
    void this.#removeFromQueues(taskId);
    for (const approval of queued) {
      this.#offerAgain(approval, reason);
      this.#retireAssessment(approval);
    }
    for (const { target } of queued) {
      const change = target.prNumber === undefined ? target.branch : `#${target.prNumber}`;
      this.#tellCrewmate(taskId, mergeNewsWake({ what: 'not-run', change, reason }));
    }
  }

  /**
   * Takes approvals out of their queues one at a time. The record is read again on each round,
   * because new removals may be added during an await, and `tried` keeps a failing one from being
   * repeated forever.
   */
  async queueMarksSettled(taskId: string): Promise<void> {
    const { tasks, merges, crew } = this.#host;
    const tried: QueueApprovalRemoval[] = [];
    const failures: unknown[] = [];
    for (;;) {
      // On closing it stops without an error; what is left stays on the record.
      if (crew.sessions.isClosing) return;
      const pending = tasks.get(taskId)?.delivery?.mergeAuthorization?.queueRemovals ?? [];
      const next = pending.find((removal) => !tried.some((one) => sameRemoval(one, removal)));
      if (next === undefined) break;
      tried.push(next);
      try {
        await merges.removeQueuedApproval(taskId, next);
        // Filters the current list instead of writing back the one read earlier, which would undo
        // marks added during the await.
        this.#write(taskId, (front) => {
          if (front === undefined) return front;
          const left = front.queueRemovals?.filter((removal) => !sameRemoval(removal, next)) ?? [];
          const queueRemovals = left.length > 0 ? left : undefined;
          // What held the approval may be over by now, and its place was found taken still.
          const { latest = 0, declared = 0 } = front.guidance ?? {};
          // With `latest` 1 and `declared` 1 nothing holds the approval any more. If it stands for
          // the head just removed, `retryAt` is set to now so that it can be tried again.
          const isFree =
            front.status === 'standing' && latest <= declared && candidateHead(front) === next.head;
          return givenFields({ ...front, queueRemovals, ...(isFree && { retryAt: this.#host.now() }) });
        });
      } catch (error) {
        failures.push(error);
      }
    }
    // Each removal gets its try before the first failure is thrown, so one that fails doesn't
    // block the others.
    if (failures.length > 0) throw failures[0];
  }

  /**
   * Returns undefined when no approval covers this head, and otherwise the text that says why
   * another card isn't needed. A batch place is looked up only for 'queue-pr' delivery without a
   * review.
   */
  coveredRefusal(taskId: string, head: string): string | undefined {
    const task = this.#host.tasks.get(taskId);
    const approval = coveringApproval(task?.delivery, head);
    if (approval === undefined) return undefined;
    const { delivery, repoId } = approval.target;
    const isBatched = delivery === 'queue-pr' && !approval.review;
    const place = isBatched ? this.#host.batches.standing(repoId, taskId, head) : undefined;
    const next = coveredNextStep(approval, task, place && stepAfterBatch(place, head));
    return `The captain's merge approval is kept and covers ${head}. ${next}`;
  }

  #end(
    taskId: string,
    status: Ended,
    reason: string,
    { feed, holds, isMerged }: Required<ApprovalEnd>,
  ): boolean {
    const { tasks, tell } = this.#host;
    // Read before the write, because the card and the open assessment are needed below as they
    // were while the approval stood.
    const standing = standingAuthorization(tasks.get(taskId)?.delivery);
    if (standing === undefined) return false;
    this.#write(taskId, (front) => {
      if (front?.status !== 'standing') return front;
      // An open attempt becomes an unsettled one: a merge that was sent may still go through after
      // its approval has ended.
      const { waiting: _w, retryAt: _r, attempt: lost, unsettled = [], ...ended } = front;
      const attempts = [...unsettled, ...(lost ? [lost] : [])];
      return {
        ...ended,
        status,
        reason,
        ...(holds && { holds }),
        ...(attempts.length > 0 && { unsettled: attempts }),
        queueRemovals: withRemovals(front.queueRemovals, [front]),
      };
    });
    const text = `the captain's merge approval ended because ${reason}`;
    tasks.note(taskId, text, { news: true });
    if (feed) tell(mergeApprovalEnded({ title: tasks.get(taskId)?.title ?? taskId, reason }), taskId);
    void this.#removeFromQueues(taskId);
    // The card goes back to the captain only if there is still something to decide, so not after a
    // merge, a newer approval or the task's close.
    const isOver = isMerged || status === 'superseded' || isClosedTask(tasks.graph.mustResolve(taskId));
    if (!isOver) this.#offerAgain(standing, reason);
    this.#retireAssessment(standing);
    // Comes last, since `promoteQueued` returns at once while the front still stands and reads
    // `holds` and `reason` from the write above.
    this.promoteQueued(taskId);
    return true;
  }

  /** The card that the yes was taken from is the captain's to decide, for the first time or once more. */
  #offerAgain({ issuer, card }: MergeAuthorization, reason: string): void {
    if (issuer === 'autonomy') this.#host.mergeCards.offerAgain(card.id);
    else returnCard(this.#host, card.id, reason);
  }

  /** An open part would keep its task from every close. */
  #retireAssessment({ undecided }: MergeAuthorization): void {
    const { taskId, verdict } = undecided?.assessment ?? {};
    if (taskId !== undefined && verdict === undefined) this.#host.reviewing.retireAssessment(taskId);
  }

  /** What can't be taken out of a queue now stays on the record, and is tried again with the next. */
  async #removeFromQueues(taskId: string): Promise<void> {
    // Callers start this without awaiting it, so the failure has to be caught here or it would be
    // an unhandled rejection.
    await this.queueMarksSettled(taskId).catch((error: unknown) =>
      console.error(`[settle] An approval of task ${taskId} may still stand in its queue:`, error),
    );
  }

  /**
   * `change` must be synchronous and must not mutate its argument. Handing back the same object
   * means no change: nothing is written and the result is false.
   */
  #write(
    taskId: string,
    change: (front: MergeAuthorization | undefined) => MergeAuthorization | undefined,
  ): boolean {
    const { tasks } = this.#host;
    return tasks.atomic(() => {
      const before = tasks.get(taskId)?.delivery?.mergeAuthorization;
      const after = change(before);
      if (after === before) return false;
      return tasks.delivery.recordPermissionRecords(taskId, { mergeAuthorization: after });
    });
  }

  /**
   * Describes the pull as it is now, with the delivery policy in force at this moment. Later
   * changes to the task don't reach a target already stored.
   */
  #targetOf(task: TaskRecord): ApprovalTarget {
    const repo = this.#host.repoOf(task);
    const { host, owner, name } = forgeOf(repo?.origin ?? null);
    return givenFields({
      prNumber: task.delivery?.prNumber,
      owner: owner ?? '',
      name: name ?? '',
      host: host ?? '',
      delivery: this.#host.tasks.policiesOf(task).delivery.value,
      branch: task.branch,
      repoId: task.repoId ?? '',
    });
  }

  #tellCrewmate(taskId: string, wake: ReturnType<typeof mergeNewsWake>): void {
    void this.#host.crew.steer
      .steerInternal(taskId, wake)
      .catch((error: unknown) =>
        console.error(`[settle] Task ${taskId}'s crewmate didn't hear of its merge:`, error),
      );
  }
}

/** What a crewmate does in place of another merge card at a version that is approved. */
function coveredNextStep(
  approval: MergeAuthorization,
  task: TaskRecord | undefined,
  afterBatch: string | undefined,
): string {
  // The order of these checks sets which advice wins. With `latest` 2 and `declared` 1 the
  // crewmate is told to declare the guidance, even if the checks are red as well.
  const { latest = 0, declared = 0 } = approval.guidance ?? {};
  if (latest > declared) {
    return `Their guidance through mark ${latest} holds the merge: declare its impact with check_change captainGuidance instead.`;
  }
  if (afterBatch !== undefined) return afterBatch;
  if (task?.delivery?.ci === 'red') {
    return 'The checks at that version failed. What clears them is a repair (check_change conflictRepair), a rerun (check_change rerun), or a Merge anyway case that you report.';
  }
  const unstarted = unstartedChecks(task?.delivery?.checks, candidateHead(approval));
  if (unstarted.length > 0) return `Put up no merge card. ${manualHoldWords(unstarted)}`;
  return 'Put up no merge card and end your turn: the app runs the merge on that approval.';
}

/**
 * A reading taken at another head counts as no reading, so failures of a different version are
 * never accepted by the click.
 */
function redAt({ delivery }: TaskRecord, head: string): string[] {
  const reading = delivery?.checks;
  return reading?.headSha === head ? reading.items.filter(isRedCheck).map(({ name }) => name) : [];
}

/**
 * The branch is compared too, because two approvals without a PR number would otherwise look like
 * the same pull.
 */
function samePull(one: ApprovalTarget, other: ApprovalTarget): boolean {
  return one.prNumber === other.prNumber && one.branch === other.branch && one.repoId === other.repoId;
}

/**
 * Picks just these three fields, so that spreading a review into a target doesn't bring its other
 * fields along.
 */
function placeOf({ host, owner, name }: Pick<ApprovalTarget, 'host' | 'owner' | 'name'>) {
  return { host, owner, name };
}

/**
 * Adds a removal for each approval unless the same one is already pending: A pending, with
 * approvals for A and B, gives A, B.
 */
function withRemovals(
  pending: readonly QueueApprovalRemoval[] = [],
  approvals: readonly MergeAuthorization[],
): QueueApprovalRemoval[] {
  const removals = approvals.map((approval) => ({
    target: approval.target,
    head: candidateHead(approval),
  }));
  const isNew = (removal: QueueApprovalRemoval) => !pending.some((one) => sameRemoval(one, removal));
  return [...pending, ...removals.filter(isNew)];
}
