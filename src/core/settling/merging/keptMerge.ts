import { randomUUID } from 'node:crypto';
import { givenFields } from '../../../shared/common/givenFields.ts';
import {
  mergeKeptChecks,
  mergeKeptConflict,
  mergeKeptFailed,
  mergeKeptLost,
  mergeKeptOutcome,
} from '../../../shared/i18n/messages.ts';
import { hasNoChecks } from '../../../shared/records/changeChecks.ts';
import {
  approvalsOf,
  candidateHead,
  type MergeAuthorization,
  type MergeWaitReason,
  standingAuthorization,
} from '../../../shared/records/mergeApproval.ts';
import type { RepoView } from '../../../shared/records/repo.ts';
import { isClosedTask, type TaskRecord } from '../../../shared/records/task.ts';
import { withoutHoldWords } from '../../../shared/words/holds.ts';
import { allowanceResetOf, ForgeError } from '../../forge/failures.ts';
import type { Forge, ForgePull } from '../../forge/forge.ts';
import { type MergeNews, mergeNewsWake } from '../../wakes/settling.ts';
import { mergeRefusal, plainReason } from '../closing/mergeRefusal.ts';
import { ASSESSMENT_BOUND_MS } from '../reviews/repairAssessments.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { KeptMerges, MergeGuard, MergeOutcome, SettleOutcome } from '../settlingCore.ts';
import { pushedChange } from '../story/publishStory.ts';
import { actorOf, OUTCOME_BOUND_MS, type VerdictHost, verdictOn } from '../verdict/gatherMergeFacts.ts';
import type { MergeGate, MergeReason, MergeRoad } from '../verdict/mergeVerdict.ts';
import { alreadyMerged } from './changeMerge.ts';

type Host = VerdictHost &
  Pick<
    SettleServiceHost,
    | 'approvals'
    | 'batches'
    | 'cards'
    | 'crew'
    | 'exclusion'
    | 'forgeOf'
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

/** Reasons with which an approval has nothing left to merge. */
const ENDING: ReadonlySet<MergeGate> = new Set(['closed', 'deliverable', 'address', 'delivery', 'leave']);
/** Those that the record has a word for. */
const WAITS: Readonly<Partial<Record<MergeGate, MergeWaitReason>>> = {
  version: 'repair',
  guidance: 'guidance',
  evidence: 'evidence',
  questions: 'questions',
};

/** Runs the merges that the captain approved, each once nothing holds it any more and each at most once. */
export class KeptMerge implements KeptMerges {
  readonly #host: Host;
  /** The tasks whose approved merges were held back by other tasks or a review when they last ran. */
  readonly #heldByOthers = new Set<string>();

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
    const task = tasks.graph.mustResolve(taskId);
    const repo = repoOf(task);
    const forge = repo && this.#host.forgeOf(repo);
    const { prNumber } = approval.target;
    const road = this.#roadOf(task, approval);
    const reasons = this.#reasons(taskId, approval, road);
    if (isHeldByOthers(reasons)) this.#heldByOthers.add(taskId);
    else this.#heldByOthers.delete(taskId);
    const reason = reasons.find(({ gate }) => ENDING.has(gate));
    // What has left is read back where it went, whatever the merge rests on by now.
    if (reason && (!isOut(approval) || reason.gate === 'address')) return this.#loses(task, approval, reason);
    if (repo && forge && road === 'batch') return this.#runInBatch(task, approval, { repo, forge });
    if (forge === undefined || prNumber === undefined) {
      return this.#ends(taskId, approval, 'its project lies on no code host any more');
    }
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
    const held = this.#held(taskId, approval, pull, { label, place: forge.place });
    if (held) return held;
    const guard = this.#guard(taskId, approval, prNumber);
    const outcome = await (approval.review
      ? this.#host.reviewing.mergeReview(taskId, approval.review.id, guard)
      : this.#host.merges.merge(taskId, guard));
    return this.#settled(taskId, approval, outcome, { label, place: forge.place });
  }

  /** A merge that has left is read back where it went, whatever the project does now. */
  #roadOf(task: TaskRecord, approval: MergeAuthorization): MergeRoad {
    const isBatched = this.#host.tasks.policiesOf(task).delivery.value === 'queue-pr';
    return isBatched && !approval.review && !isOut(approval) ? 'batch' : 'host';
  }

  /** What the record says against the merge now; what the run began on may have been written to since. */
  #reasons(
    taskId: string,
    before: MergeAuthorization,
    road: MergeRoad,
    head?: string,
  ): readonly MergeReason[] {
    const now = standingAuthorization(this.#host.tasks.get(taskId)?.delivery);
    const approval = now?.id === before.id ? now : before;
    return verdictOn(this.#host, taskId, { road, approval, seen: { head } });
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
      const held = this.#held(taskId, approval, { headSha: pushed.headSha, readiness: 'clean' }, change);
      if (held) return held;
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

  /** Keeps what holds the merge, as the record and the pull request say now. */
  #held(
    taskId: string,
    approval: MergeAuthorization,
    { headSha, readiness }: Partial<Pick<ForgePull, 'headSha' | 'readiness'>>,
    change: NamedChange,
  ): SettleOutcome | undefined {
    const { tasks } = this.#host;
    const task = tasks.graph.mustResolve(taskId);
    const [reason] = this.#reasons(taskId, approval, this.#roadOf(task, approval), headSha);
    if (reason === undefined) {
      return readiness === 'conflict' ? this.#waits(taskId, approval, 'conflict', change) : undefined;
    }
    if (ENDING.has(reason.gate)) return this.#loses(task, approval, reason);
    const on = WAITS[reason.gate];
    if (on !== undefined) return this.#waits(taskId, approval, on, change);
    return this.#holds(taskId, approval, mergeRefusal(task, reason, 'merge-pr'));
  }

  isDue(taskId: string): boolean {
    const task = this.#host.tasks.get(taskId);
    const approval = standingAuthorization(task?.delivery);
    // What has left is read back by the clock.
    if (!task || isClosedTask(task) || !approval || isOut(approval)) return false;
    const reasons = this.#reasons(taskId, approval, this.#roadOf(task, approval));
    const isNews = isHeldByOthers(reasons) !== this.#heldByOthers.has(taskId);
    return isNews || approval.waiting?.on === 'questions' || reasons.some(({ gate }) => ENDING.has(gate));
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
      beforeDispatch: (head) => {
        if (!this.#isSame(taskId, approval)) return "the captain's merge approval ended";
        if (this.#host.crew.sessions.conversationBusy(taskId)) return 'its crewmate went on working';
        const current = policies();
        if (current.generation !== generation) {
          approvals.endAuthorization(taskId, 'invalidated', 'the task was told to ask first', { feed: true });
        } else if (approval.issuer === 'captain' || current.revision === revision) {
          const task = tasks.graph.mustResolve(taskId);
          const [reason] = this.#reasons(taskId, approval, this.#roadOf(task, approval), head);
          if (reason && ENDING.has(reason.gate)) this.#loses(task, approval, reason);
          return reason && plainReason(reason);
        }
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
    return this.#ends(taskId, approval, reason, true);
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
      case 'withdrawn':
        // Whatever else than the record held it back runs it again.
        return this.#held(taskId, approval, {}, change) ?? outcome;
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
    const outcome = { ok: false, text: `Cannot merge: ${reason}.`, plain: reason } as const;
    if (!this.#isSame(taskId, approval)) return outcome;
    const { approvals, settles } = this.#host;
    approvals.endAuthorization(taskId, 'invalidated', reason, { feed: true, holds });
    // Nobody else hears what came of a click, or of a merge that was lost.
    const isClick = approval.issuer === 'captain' && !approval.fromWords;
    if (isClick || holds) settles.wakeOnSettle(taskId, 'merge-pr', outcome, actorOf(approval));
    return outcome;
  }

  /** What the approval rested on is gone. One for a batch that there is no more has to be asked for anew. */
  #loses({ id, branch }: TaskRecord, approval: MergeAuthorization, reason: MergeReason): SettleOutcome {
    const { delivery, prNumber } = approval.target;
    if (reason.gate !== 'delivery' || delivery !== 'queue-pr' || prNumber !== undefined) {
      return this.#ends(id, approval, plainReason(reason));
    }
    const ended = this.#ends(id, approval, 'its project no longer merges in batches');
    this.#tellCrewmate(id, {
      what: 'not-run',
      change: branch,
      reason: `${ended.plain}. Show its merge card again`,
    });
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

  /** Whether the approval that a run began on still stands as it did. */
  #isSame(taskId: string, { id, generation }: MergeAuthorization): boolean {
    if (this.#host.crew.sessions.isClosing) return false;
    const now = standingAuthorization(this.#host.tasks.get(taskId)?.delivery);
    return now?.id === id && now.generation === generation;
  }
}

interface NamedChange {
  readonly label: string;
  readonly place: string;
}

/** The record has no word for these, and whoever ends them tells nobody of this merge. */
function isHeldByOthers(reasons: readonly MergeReason[]): boolean {
  return reasons.some(({ gate }) => gate === 'parts' || gate === 'waits' || gate === 'review');
}

/** Whether a merge left under it, or under one before it, and isn't settled. */
function isOut({ attempt, unsettled }: MergeAuthorization): boolean {
  return attempt !== undefined || unsettled !== undefined;
}

function stale(): SettleOutcome {
  return { ok: false, text: 'The approval changed while its merge was prepared, so nothing was sent.' };
}

function notYet(why: string): SettleOutcome {
  return { ok: false, text: `The merge is approved and did not run yet: ${why}.`, plain: why };
}
