import { randomUUID } from 'node:crypto';
import { mergeEffectOf } from '../../../shared/cards/actions.ts';
import { givenFields } from '../../../shared/common/givenFields.ts';
import { forgeOf, isSameProject } from '../../../shared/forge/forgeOf.ts';
import {
  mergeKeptChecks,
  mergeKeptConflict,
  mergeKeptFailed,
  mergeKeptLost,
  mergeKeptOutcome,
} from '../../../shared/i18n/messages.ts';
import { hasNoChecks } from '../../../shared/records/changeChecks.ts';
import { overridePasses } from '../../../shared/records/holdOverride.ts';
import {
  approvalsOf,
  candidateHead,
  type MergeAuthorization,
  type MergeWaitReason,
  standingAuthorization,
} from '../../../shared/records/mergeApproval.ts';
import type { RepoView } from '../../../shared/records/repo.ts';
import { isClosedTask, type MergeActor, type TaskRecord } from '../../../shared/records/task.ts';
import { withoutHoldWords } from '../../../shared/words/holds.ts';
import { allowanceResetOf, ForgeError } from '../../forge/failures.ts';
import type { Forge, ForgePull } from '../../forge/forge.ts';
import { type MergeNews, mergeNewsWake } from '../../wakes/settling.ts';
import { ASSESSMENT_BOUND_MS } from '../reviews/repairAssessments.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { KeptMerges, MergeGuard, MergeOutcome, SettleOutcome } from '../settlingCore.ts';
import { pushedChange } from '../story/publishStory.ts';
import { lostGround } from './approvalGround.ts';
import { alreadyMerged } from './changeMerge.ts';

type Host = Pick<
  SettleServiceHost,
  | 'approvals'
  | 'batches'
  | 'cards'
  | 'crew'
  | 'exclusion'
  | 'forgeOf'
  | 'inbox'
  | 'merges'
  | 'notify'
  | 'now'
  | 'repoOf'
  | 'reviewing'
  | 'settles'
  | 'tasks'
  | 'tell'
>;

/** How long after a run that could not end the next one comes, where nothing else brings it. */
const RETRY_MS = 60_000;
/** The same where somebody has to do something first. */
const LONG_RETRY_MS = 5 * RETRY_MS;
/** How long a merge whose answer was lost may stay open on its host before the captain is asked again. */
export const OUTCOME_BOUND_MS = 10 * 60_000;

/** Runs the merges that the captain approved, each once nothing holds it any more and each at most once. */
export class KeptMerge implements KeptMerges {
  readonly #host: Host;

  constructor(host: Host) {
    this.#host = host;
  }

  async runMergeAuthorization(taskId: string): Promise<SettleOutcome | undefined> {
    const { approvals, exclusion, now } = this.#host;
    const standing = this.#standing(taskId);
    if (standing === undefined) return undefined;
    const claim = exclusion.claim(taskId, 'merge-pr');
    if (claim === undefined) {
      // Each write is news of the task, and news may bring the next try at once.
      const isTimed = standing.retryAt !== undefined && standing.retryAt > now();
      if (!isTimed) approvals.patchStanding(taskId, { retryAt: now() + RETRY_MS });
      exclusion.retryWhenFree(taskId);
      const text = 'The merge is approved, and runs once another settle of the task has ended.';
      return { ok: false, text, contention: true };
    }
    try {
      return await this.runClaimed(taskId);
    } finally {
      claim.release();
    }
  }

  async runClaimed(taskId: string): Promise<SettleOutcome | undefined> {
    this.#host.reviewing.settleRepair(taskId);
    let outcome: SettleOutcome | undefined;
    // Once one has ended, the next in line is due.
    for (let approval = this.#standing(taskId); approval; ) {
      outcome = await this.#run(taskId, approval).catch((error: unknown) =>
        this.#failed(taskId, approval, error),
      );
      const next = this.#standing(taskId);
      approval = next && next.id !== approval.id ? next : undefined;
    }
    return outcome;
  }

  runDue(now: number): void {
    for (const { id, delivery } of this.#host.tasks.listLive()) {
      const front = delivery?.mergeAuthorization;
      if (front === undefined) continue;
      const isDue = approvalsOf(delivery).some(
        ({ status, retryAt }) => status === 'standing' && retryAt !== undefined && retryAt <= now,
      );
      if (!isDue && (front.status === 'standing' || !front.queued?.length)) continue;
      void this.runMergeAuthorization(id).catch((error: unknown) =>
        console.error('[settle] a kept merge approval could not run:', error),
      );
    }
  }

  /** The approval in front, with the next in line where that one has ended. */
  #standing(taskId: string): MergeAuthorization | undefined {
    const { tasks, approvals, crew } = this.#host;
    // The record closes with the app; the next run takes the approval up again.
    if (crew.sessions.isClosing) return undefined;
    const task = tasks.get(taskId);
    if (task === undefined || isClosedTask(task)) return undefined;
    if (task.delivery?.mergeAuthorization?.status !== 'standing') approvals.promoteQueued(taskId);
    return standingAuthorization(tasks.get(taskId)?.delivery);
  }

  async #run(taskId: string, approval: MergeAuthorization): Promise<SettleOutcome> {
    const { tasks, crew, repoOf } = this.#host;
    const lostReason = lostGround(this.#host, taskId, approval);
    if (lostReason) return this.#ends(taskId, approval, lostReason);
    const task = tasks.graph.mustResolve(taskId);
    const repo = repoOf(task);
    const forge = repo && this.#host.forgeOf(repo);
    const { prNumber } = approval.target;
    if (repo && forge && this.#mergesInBatch(task, approval)) {
      if (!this.#isAtTarget(taskId, approval)) return this.#ends(taskId, approval, 'the project moved');
      return this.#runInBatch(task, approval, { repo, forge });
    }
    if (forge === undefined || prNumber === undefined) return this.#endsHomeless(task, approval);
    if (!this.#isAtTarget(taskId, approval)) return this.#ends(taskId, approval, 'the project moved');
    const label = forge.label({ number: prNumber });
    const pull = await forge.pull(prNumber);
    if (!this.#isSame(taskId, approval)) return stale();
    if (pull.merged) {
      const { attempt } = approval;
      return this.#lands(taskId, approval, alreadyMerged(label, forge.place, pull, attempt?.head));
    }
    const lost = await this.#readBack(taskId, approval, pull, forge);
    if (lost) return lost;
    if (pull.state === 'closed') return this.#ends(taskId, approval, 'its pull request was closed');
    // The end of the turn runs it again.
    if (crew.sessions.conversationBusy(taskId)) return notYet('its crewmate is still at work');
    const held = this.#gate(taskId, approval, pull);
    if (held) return this.#waits(taskId, approval, held, { label, place: forge.place });
    const parts = this.#openParts(task, approval);
    if (parts) return this.#holds(taskId, approval, parts);
    const guard = this.#guard(taskId, approval, prNumber);
    const outcome = await (approval.review
      ? this.#host.reviewing.mergeReview(taskId, approval.review.id, guard)
      : this.#host.merges.merge(taskId, guard));
    return this.#settled(taskId, approval, outcome, { label, place: forge.place });
  }

  /** A merge that has left is read back where it went, whatever the project does now. */
  #mergesInBatch(task: TaskRecord, { review, attempt, unsettled }: MergeAuthorization): boolean {
    const isOut = attempt !== undefined || unsettled !== undefined;
    return !review && !isOut && this.#host.tasks.policiesOf(task).delivery.value === 'queue-pr';
  }

  /** Puts the change in line for its project's next batch once nothing holds it, and reads there what became of it. */
  async #runInBatch(
    task: TaskRecord,
    approval: MergeAuthorization,
    { repo, forge }: { readonly repo: RepoView; readonly forge: Forge },
  ): Promise<SettleOutcome> {
    const { approvals, batches, crew, merges } = this.#host;
    const { id: taskId, branch } = task;
    const change = { label: forge.label({ branch }), place: forge.place };
    if (batches.standing(repo.id, taskId, candidateHead(approval))?.state !== 'merged') {
      const pushed = await pushedChange(forge, branch);
      if (!this.#isSame(taskId, approval)) return stale();
      if (pushed === null) return this.#ends(taskId, approval, `${branch} is gone from ${forge.place}`);
      if (crew.sessions.conversationBusy(taskId)) return notYet('its crewmate is still at work');
      const held = this.#gate(taskId, approval, { headSha: pushed.headSha, readiness: 'clean' });
      if (held) return this.#waits(taskId, approval, held, change);
      const parts = this.#openParts(task, approval);
      if (parts) return this.#holds(taskId, approval, parts);
    }
    const outcome = await merges.merge(taskId, this.#guard(taskId, approval, undefined));
    if (outcome.stop !== 'queue') return this.#settled(taskId, approval, outcome, change);
    // Its batch has it run again when there is something to read.
    approvals.patchStanding(taskId, { waiting: undefined, retryAt: undefined, reason: undefined });
    return outcome;
  }

  /** The host could not be asked: it is, again, in a while. Where it refused to answer, somebody has to see to that. */
  #failed(taskId: string, approval: MergeAuthorization | undefined, error: unknown): SettleOutcome {
    if (!(error instanceof ForgeError)) throw error;
    const { approvals, now } = this.#host;
    const outcome = {
      ok: false,
      text: `The approved merge waits: ${error.message}`,
      plain: error.message,
    } as const;
    if (approval === undefined || !this.#isSame(taskId, approval)) return outcome;
    if (error.failure !== 'transient') return this.#holds(taskId, approval, outcome);
    approvals.patchStanding(taskId, { retryAt: Math.max(now() + RETRY_MS, allowanceResetOf(error) ?? 0) });
    return outcome;
  }

  /** What holds the merge, as the record and the pull request say now. */
  #gate(
    taskId: string,
    approval: MergeAuthorization,
    pull: Pick<ForgePull, 'headSha' | 'readiness'>,
  ): MergeWaitReason | undefined {
    const { latest = 0, declared = 0 } = approval.guidance ?? {};
    if (latest > declared) return 'guidance';
    if (approval.undecided) return 'evidence';
    if (pull.headSha !== candidateHead(approval)) return 'repair';
    if (pull.readiness === 'conflict') return 'conflict';
    const isOwnClick = approval.issuer === 'captain' && !approval.fromWords;
    return (!isOwnClick || approval.review) && this.#asksCaptain(taskId, approval) ? 'questions' : undefined;
  }

  /** What keeps the task from closing with its merge: parts that nobody said may stay planned. A look at it is none. */
  #openParts(task: TaskRecord, { proceedWithOpen, continues }: MergeAuthorization): MergeOutcome | undefined {
    const { tasks } = this.#host;
    const refusal = proceedWithOpen || continues ? undefined : tasks.graph.partsRefusal(task);
    if (!refusal?.tasks.some(({ id }) => tasks.get(id)?.shape?.review_of !== task.id)) return undefined;
    return { ok: false, text: `Cannot merge: ${refusal.text}`, plain: 'parts of its task are still open' };
  }

  /** Whether a card about the task waits for the captain's choice; the merge card itself doesn't count. */
  #asksCaptain(taskId: string, approval: MergeAuthorization): boolean {
    const { tasks, cards } = this.#host;
    if (overridePasses(tasks.get(taskId)?.delivery, 'decisions', candidateHead(approval))) return false;
    return cards
      .about(taskId)
      .some(({ ended, actions }) => !ended && actions.length > 0 && !actions.some(mergeEffectOf));
  }

  #guard(taskId: string, approval: MergeAuthorization, prNumber: number | undefined): MergeGuard {
    const { tasks, approvals, now } = this.#host;
    const policies = () => tasks.policiesOf(tasks.graph.mustResolve(taskId));
    const { generation, revision } = policies();
    return {
      head: candidateHead(approval),
      ...(prNumber !== undefined && { prNumber }),
      unattended: true,
      ...givenFields({ passedChecks: approval.passedChecks }),
      beforeDispatch: () => {
        if (!this.#isSame(taskId, approval)) return "the captain's merge approval ended";
        const lost = lostGround(this.#host, taskId, approval);
        if (lost) {
          this.#ends(taskId, approval, lost);
          return lost;
        }
        if (this.#host.crew.sessions.conversationBusy(taskId)) return 'its crewmate went on working';
        const { latest = 0, declared = 0 } = this.#guidanceOf(taskId);
        if (latest > declared) return "the captain's newer words to the crewmate hold it";
        if (!this.#isAtTarget(taskId, approval)) {
          approvals.endAuthorization(taskId, 'invalidated', 'the project moved to another address', {
            feed: true,
          });
          return "the project's address is not the approved one any more";
        }
        const current = policies();
        if (current.generation !== generation) {
          approvals.endAuthorization(taskId, 'invalidated', 'the task was told to ask first', { feed: true });
        } else if (approval.issuer === 'captain' || current.revision === revision) return undefined;
        // The next run goes by what they are now.
        approvals.patchStanding(taskId, { retryAt: now() + RETRY_MS });
        return 'the policies changed while the merge was prepared';
      },
      leaves: (head) => {
        const attempt = { token: randomUUID(), head, at: now() };
        if (!approvals.patchStanding(taskId, { attempt })) throw new Error('The approval is gone.');
      },
    };
  }

  /**
   * What still holds the merge where one left before and was not confirmed, under this approval or under one that ended.
   * Answers nothing once it is known that it didn't happen, or where the captain clicked anew and it shows no effect.
   */
  async #readBack(
    taskId: string,
    approval: MergeAuthorization,
    pull: ForgePull,
    forge: Forge,
  ): Promise<SettleOutcome | undefined> {
    const { approvals, now } = this.#host;
    const { attempt = approval.unsettled?.at(-1) } = approval;
    if (attempt === undefined) return undefined;
    const change = { label: forge.label(pull), place: forge.place };
    const isRefused =
      attempt.task !== undefined && (await forge.mergeTaskRefused?.(pull.number, attempt.task)) === true;
    if (isRefused || pull.state === 'closed') {
      if (!this.#isSame(taskId, approval)) return stale();
      approvals.patchStanding(taskId, { attempt: undefined, unsettled: undefined });
      return undefined;
    }
    const isQueued = (await forge.inHostQueue?.(pull.number)) ?? false;
    if (!this.#isSame(taskId, approval)) return stale();
    if (isQueued || now() - attempt.at < OUTCOME_BOUND_MS) {
      const text = `The merge of ${change.label} was sent, and its outcome is unknown: it is still being read back.`;
      const stop = pull.headSha === attempt.head ? 'outcome' : 'moved';
      return this.#waits(taskId, approval, 'outcome', change, { ok: false, text, stop });
    }
    if (approval.attempt === undefined) return undefined;
    const reason = `${forge.place} never said what came of its merge, and still shows the pull request as open`;
    this.#host.tell(mergeKeptLost({ change: change.label, place: change.place }), taskId);
    const ended = this.#ends(taskId, approval, reason, true);
    this.#host.settles.wakeOnSettle(taskId, 'merge-pr', ended, actorOf(approval));
    return ended;
  }

  async #settled(
    taskId: string,
    approval: MergeAuthorization,
    outcome: MergeOutcome,
    change: NamedChange,
  ): Promise<SettleOutcome> {
    const { approvals } = this.#host;
    if (outcome.ok) return this.#lands(taskId, approval, outcome);
    if (!this.#isSame(taskId, approval)) return outcome;
    if (outcome.stop === 'outcome' || outcome.stop === 'queue') {
      const { attempt } = this.#standing(taskId) ?? {};
      const { mergeTask: task } = outcome;
      if (attempt && task) approvals.patchStanding(taskId, { attempt: { ...attempt, task } });
      return this.#waits(taskId, approval, 'outcome', change, outcome);
    }
    // Any other answer is definite: the merge didn't happen.
    approvals.patchStanding(taskId, { attempt: undefined });
    switch (outcome.stop) {
      case 'checks':
        return this.#waits(taskId, approval, 'checks', change, outcome);
      case 'conflict':
        return this.#waits(taskId, approval, 'conflict', change, outcome);
      case 'moved':
        return this.#waits(taskId, approval, 'repair', change, outcome);
      case 'closed':
      case 'identity':
      case 'spent':
        return this.#ends(taskId, approval, outcome.plain ?? outcome.text);
      case 'withdrawn': {
        // Whatever else held it back runs it again.
        const { latest = 0, declared = 0 } = this.#guidanceOf(taskId);
        return latest > declared ? this.#waits(taskId, approval, 'guidance', change, outcome) : outcome;
      }
      default:
        this.#holds(taskId, approval, outcome);
        // What the host refuses the app is the captain's to decide, on the card that it was taken from.
        if (approval.issuer === 'autonomy' && outcome.stop === undefined) {
          this.#ends(taskId, approval, outcome.plain ?? outcome.problem ?? outcome.text);
        }
        return outcome;
    }
  }

  async #lands(taskId: string, approval: MergeAuthorization, merged: MergeOutcome): Promise<SettleOutcome> {
    await this.#host.settles.recordMerged(taskId, merged, actorOf(approval));
    return merged;
  }

  /** Keeps what the merge waits on, and tells those whose move it is, once for each wait. */
  #waits(
    taskId: string,
    approval: MergeAuthorization,
    on: MergeWaitReason,
    change: NamedChange,
    outcome?: MergeOutcome,
  ): SettleOutcome {
    const { approvals, tasks, now } = this.#host;
    const head = candidateHead(approval);
    const isNews = approval.waiting?.on !== on || approval.waiting.head !== head;
    const filedAt = on === 'evidence' ? approval.undecided?.assessment.at : undefined;
    const isRed = on === 'checks' && tasks.get(taskId)?.delivery?.ci === 'red';
    const isRetried = on === 'outcome' || on === 'conflict' || on === 'checks';
    const retryAt = isRetried
      ? now() + (isRed ? LONG_RETRY_MS : RETRY_MS)
      : filedAt && filedAt + ASSESSMENT_BOUND_MS;
    approvals.patchStanding(taskId, { waiting: { on, head }, retryAt });
    const text = outcome?.text ?? `The approved merge of ${change.label} waits on ${on} at ${head}.`;
    if (isNews) {
      tasks.note(taskId, `The kept merge did not run yet: ${withoutHoldWords(text)}`, { news: true });
      this.#tell(taskId, on, head, change);
    } else if (on === 'checks' && hasNoChecks(tasks.get(taskId)?.delivery?.checks, head)) {
      // The host had its time to begin some.
      this.#tellCrewmate(taskId, { what: 'no-checks', change: change.label, head }, `no-checks:${head}`);
    }
    return { ...outcome, ok: false, text };
  }

  #tell(taskId: string, on: MergeWaitReason, head: string, change: NamedChange): void {
    const { tasks, tell, notify } = this.#host;
    const task = tasks.graph.mustResolve(taskId);
    const named = { change: change.label, place: change.place };
    if (on === 'checks') {
      tell(task.delivery?.ci === 'red' ? mergeKeptFailed(named) : mergeKeptChecks(named), taskId);
    } else if (on === 'conflict') {
      tell(mergeKeptConflict(named), taskId);
      notify(mergeNewsWake({ what: 'conflict', change: change.label, head }, task), taskId);
    } else if (on === 'outcome') {
      tell(mergeKeptOutcome(named), taskId);
      this.#tellCrewmate(taskId, { what: 'unknown', change: change.label, head });
    }
  }

  /** The host or a rule refuses the merge for a reason that may pass: it is asked again later. */
  #holds(taskId: string, approval: MergeAuthorization, outcome: MergeOutcome): SettleOutcome {
    const { approvals, tasks, settles, now } = this.#host;
    const said = outcome.plain ?? outcome.problem ?? outcome.text;
    const isNews = this.#standing(taskId)?.reason !== said;
    approvals.patchStanding(taskId, { reason: said, waiting: undefined, retryAt: now() + LONG_RETRY_MS });
    if (isNews) {
      tasks.note(taskId, `The kept merge did not run yet: ${outcome.text}`, { news: true });
      settles.wakeOnSettle(taskId, 'merge-pr', outcome, actorOf(approval));
    }
    return outcome;
  }

  #ends(taskId: string, approval: MergeAuthorization, reason: string, holds = false): SettleOutcome {
    if (this.#isSame(taskId, approval)) {
      this.#host.approvals.endAuthorization(taskId, 'invalidated', reason, { feed: true, holds });
    }
    return { ok: false, text: `Cannot merge: ${reason}.`, plain: reason };
  }

  /** It was approved for a place that there is no more, so its crewmate has to ask anew. */
  #endsHomeless({ id, branch }: TaskRecord, approval: MergeAuthorization): SettleOutcome {
    if (approval.target.delivery !== 'queue-pr') {
      return this.#ends(id, approval, 'its project lies on no code host any more');
    }
    const ended = this.#ends(id, approval, 'its project no longer merges in batches');
    const reason = `${ended.plain}. Show its merge card again`;
    this.#tellCrewmate(id, { what: 'not-run', change: branch, reason });
    return ended;
  }

  #tellCrewmate(taskId: string, news: MergeNews, once?: string): void {
    const { crew, inbox } = this.#host;
    if (once !== undefined && inbox.woken(taskId, once)) return;
    void crew.steer
      .steerInternal(taskId, { ...mergeNewsWake(news), ...(once !== undefined && { once }) })
      .catch((error: unknown) =>
        console.error(`[settle] Task ${taskId}'s crewmate didn't hear of its merge:`, error),
      );
  }

  #guidanceOf(taskId: string): Partial<NonNullable<MergeAuthorization['guidance']>> {
    return standingAuthorization(this.#host.tasks.get(taskId)?.delivery)?.guidance ?? {};
  }

  /** Whether the approval that a run began on still stands as it did. */
  #isSame(taskId: string, { id, generation }: MergeAuthorization): boolean {
    if (this.#host.crew.sessions.isClosing) return false;
    const now = standingAuthorization(this.#host.tasks.get(taskId)?.delivery);
    return now?.id === id && now.generation === generation;
  }

  /** Whether the project still lies where the approval says; one of another project is checked with its own merge. */
  #isAtTarget(taskId: string, { target, review }: MergeAuthorization): boolean {
    const task = this.#host.tasks.get(taskId);
    const repo = task && this.#host.repoOf(task);
    return isSameProject(forgeOf(repo?.origin), target) || (review !== undefined && repo !== undefined);
  }
}

interface NamedChange {
  readonly label: string;
  readonly place: string;
}

function actorOf({ issuer }: MergeAuthorization): MergeActor {
  return issuer === 'captain' ? 'captain' : 'app';
}

function stale(): SettleOutcome {
  return { ok: false, text: 'The approval changed while its merge was prepared, so nothing was sent.' };
}

function notYet(why: string): SettleOutcome {
  return { ok: false, text: `The merge is approved and did not run yet: ${why}.`, plain: why };
}
