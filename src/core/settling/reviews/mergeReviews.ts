/*
 * Prepares, records and carries out merges that are bound to one pull request at one head commit.
 * prepareReview reads the pull request from the forge, settles on a merge method and stores a
 * record in the task's delivery. mergeReview later finds that record by its id, checks that
 * project and head are still the same, and passes the merge on to the host's merges. The stored
 * records carry the progress: sentAt marks a rule-skipping merge that has left, receipt one that
 * is in. Refusals come back as words or as an outcome with ok false, while an error from a forge
 * call reaches the caller.
 */
import { randomUUID } from 'node:crypto';
import type { MergeWay, MergeWays } from '../../../shared/forge/forgeKinds.ts';
import { isSameProject } from '../../../shared/forge/forgeOf.ts';
import type { MergeReview } from '../../../shared/records/mergeReview.ts';
import type { ForgeChange, ForgePull } from '../../forge/forge.ts';
import { alreadyMerged, wayOf } from '../merging/changeMerge.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { LocatedChange, MergeGuard, MergeOutcome, MergeReceipt, Reviewing } from '../settlingCore.ts';

type Host = Pick<SettleServiceHost, 'changes' | 'checks' | 'merges' | 'now' | 'tasks'>;
type ReviewAsk = Parameters<Reviewing['prepareReview']>[1];

const REFUSED = 'Merge review refused:';

/**
 * Merges of pull requests that are not the task's own change, and merges past the branch's rules. Each is prepared at one
 * version, and goes in at that version or not at all.
 */
export class MergeReviews {
  readonly #host: Host;

  constructor(host: Host) {
    this.#host = host;
  }

  /**
   * Undefined lets the card pass; a string is the refusal. Only the id is looked up, so a review
   * that was sent or merged already passes here too and gets its answer from mergeReview.
   */
  reviewGate(taskId: string, reviewId: string): string | undefined {
    if (this.#find(taskId, reviewId)) return undefined;
    return `Card refused: merge review ${reviewId} is not on this task.`;
  }

  async prepareReview(taskId: string, { pull: number, skipRules }: ReviewAsk): Promise<string> {
    const { changes, checks } = this.#host;
    const located = changes.locate(taskId);
    if (typeof located === 'string') return `${REFUSED} ${located}`;
    const { forge } = located;
    // Asked before any request goes out: a forge without this method can't skip rules for any pull
    // request.
    if (skipRules && forge.putInSkippingRules === undefined) {
      return `${REFUSED} a merge that skips the branch rules is available on GitHub, including GitHub Enterprise, only.`;
    }
    const label = forge.label({ number });
    const pull = await forge.pull(number);
    if (pull.state === 'closed')
      return `${REFUSED} ${label} is ${pull.merged ? 'merged' : 'closed'} already.`;
    // Without skipped rules the task's own change takes the ordinary way. A check target that an
    // earlier review left is cleared before the checks are asked for.
    if (!skipRules && located.task.delivery?.prNumber === number) {
      this.#host.tasks.delivery.recordCheckFacts(taskId, { checkTarget: undefined });
      return `${label} is your task's own change, which needs no review here.\n${await checks.checkForCrew(taskId)}`;
    }
    // Whoever wants to skip the rules names the head they mean. A push since then refuses the
    // request, while a plain review takes whatever head is current.
    if (skipRules && skipRules.headSha !== pull.headSha) {
      return `${REFUSED} ${label} is at ${pull.headSha}, not at ${skipRules.headSha}.`;
    }
    const ways = await forge.mergeWays();
    // Past the rules the caller picks the method, which the project has to allow; otherwise wayOf
    // chooses. Where only squash is allowed, asking for "rebase" gives undefined, and the refusal
    // says that the project merges by squash.
    const method = skipRules ? named(skipRules.method, ways) : wayOf(ways);
    if (method === undefined) {
      const allowed = Object.entries(ways).flatMap(([way, isAllowed]) => (isAllowed ? way : []));
      return `${REFUSED} the project merges by ${allowed.join(' or ') || 'none of the known ways'}.`;
    }
    // Has to come before checkForCrew below, since it points the task's check target at this pull
    // request.
    const review = this.#keep(taskId, located, pull, method, skipRules !== undefined);
    const how = skipRules ? " past the branch's rules" : '';
    return [
      await checks.checkForCrew(taskId),
      `Merge review ${review.id} is prepared: ${label} at ${pull.headSha}${how}. To ask for its merge, name it as the review in the merge effect of your card's action; your task goes on after it.`,
      ...(pull.headRepo !== undefined && pull.maintainerCanModify
        ? [`There the crew may push to their branch, ${pull.branch} in ${pull.headRepo}.`]
        : []),
    ].join('\n');
  }

  /**
   * Goes from the stored record to the forge: a known receipt answers first, then the project is
   * compared, and only then is the pull request read. A repeated call after a merge therefore
   * sends nothing and comes back with already set.
   */
  async mergeReview(taskId: string, reviewId: string, guard?: MergeGuard): Promise<MergeOutcome> {
    const { changes } = this.#host;
    const review = this.#find(taskId, reviewId);
    if (review === undefined) {
      return { ok: false, text: `Cannot merge: merge review ${reviewId} is not on this task.` };
    }
    const { number, receipt } = review;
    if (receipt) {
      const { head, sha } = receipt;
      const text = `Pull request #${number} was already merged at ${head}.`;
      return { ok: true, text, receipt: { head, sha, already: true } };
    }
    const located = changes.locate(taskId);
    if (typeof located === 'string') return { ok: false, text: `Cannot merge: ${located}` };
    // A number names a pull request only within its project. If the task now points to another
    // one, the same number there would be somebody else's change.
    if (!isWhereItWas(review, located)) {
      const text = `Cannot merge: #${number} was reviewed in ${review.owner}/${review.name}, and the task's project lies elsewhere by now.`;
      return { ok: false, text, stop: 'identity', plain: 'the project moved to another address' };
    }
    // Read afresh, since the pull request may have been pushed to, closed or merged after its
    // review was prepared. One that is merged by now becomes an outcome too, and its receipt is
    // stored below.
    const pull = await located.forge.pull(number);
    const outcome = pull.merged
      ? alreadyMerged(located.forge.label(pull), located.forge.place, pull)
      : await this.#putIn(taskId, review, { located, pull }, guard);
    if (outcome.ok && outcome.receipt) this.storeReviewReceipt(taskId, reviewId, outcome.receipt);
    return outcome;
  }

  /**
   * Writes everything that follows from one merge in a single atomic step. The first receipt
   * stands: an unknown review, or one that has a receipt, returns without a write.
   */
  storeReviewReceipt(taskId: string, reviewId: string, { head, sha, already, at }: MergeReceipt): void {
    const { tasks, now } = this.#host;
    tasks.atomic(() => {
      const { delivery, repoId } = tasks.graph.mustResolve(taskId);
      const { mergeReviews = [], mergeAuthorization: approval } = delivery ?? {};
      const merged = mergeReviews.find(({ id }) => id === reviewId);
      if (merged === undefined || merged.receipt) return;
      // The captain is credited only if the approval names this very review, was issued by the
      // captain and did not come from words, and if this call merged instead of finding it merged.
      const isClick = approval?.review?.id === reviewId && approval.issuer === 'captain';
      const receipt = {
        head,
        ...(sha !== undefined && { sha }),
        at: at ?? now(),
        ...(isClick && !already && !approval.fromWords && { by: 'captain' as const }),
      };
      // Whatever else was prepared of it has nothing left to merge.
      const settled = mergeReviews.map((review) =>
        review.receipt === undefined && isSamePull(review, merged) ? { ...review, receipt } : review,
      );
      tasks.delivery.recordPermissionRecords(taskId, { mergeReviews: settled });
      if (delivery?.checkTarget?.prNumber === merged.number) {
        tasks.delivery.recordCheckFacts(taskId, { checkTarget: undefined });
      }
      // A review past the rules can be of the task's own pull request. Its merge then lands the
      // task's change itself, and no entry beside it is recorded.
      if (merged.number === delivery?.prNumber) {
        tasks.delivery.recordChangeEvidence(taskId, { landedMode: 'pr', mergedAt: receipt.at });
        tasks.delivery.recordCheckFacts(taskId, { ci: 'merged' });
        return;
      }
      const { number: prNumber } = merged;
      const earlier = tasks.delivery.changesFor(taskId).find((change) => change.prNumber === prNumber);
      // The order of the spreads matters: defaults first, then what an earlier entry for this
      // number knows, then the number and the receipt, which win over both.
      tasks.delivery.recordReviewedChange(taskId, {
        ...{ repoId, prUrl: null, label: `#${prNumber}` },
        ...earlier,
        prNumber,
        receipt: { outcome: 'merged', head, ...(sha !== undefined && { sha }), at: receipt.at },
      });
    });
  }

  async #putIn(
    taskId: string,
    review: MergeReview,
    { located, pull }: { readonly located: LocatedChange; readonly pull: ForgePull },
    guard: MergeGuard | undefined,
  ): Promise<MergeOutcome> {
    const { forge } = located;
    const label = forge.label(pull);
    const { headSha, skipRules, sentAt, id } = review;
    if (pull.state === 'closed') {
      const text = `Cannot merge: ${label} is closed, and was not merged.`;
      return { ok: false, text, stop: 'closed', plain: 'its pull request was closed' };
    }
    // The pull request, the review and the guard, if there is one, must agree on one commit. A
    // review at A stops here although pull request and guard are both at B.
    if (pull.headSha !== headSha || (guard && guard.head !== headSha)) {
      const text = `Cannot merge: ${label} moved past ${headSha}, the reviewed version. Prepare its review again with check_change.`;
      return { ok: false, text, stop: 'moved', plain: 'it moved past the version that was reviewed' };
    }
    const change = changeOf(pull);
    if (!skipRules) return this.#host.merges.mergeReviewed(taskId, { change }, guard);
    if (sentAt !== undefined) {
      const text = `Cannot merge: the merge of ${label} past the branch's rules was sent once, and is never sent again. Prepare a new review of it to ask anew.`;
      return { ok: false, text, stop: 'spent', plain: 'it was sent once, and did not go in' };
    }
    const pastRules = {
      way: review.method as MergeWay,
      // Stamps the stored record at the moment of sending, so that the attempt counts as used even
      // if no answer comes back.
      sent: () => this.#change(taskId, id, { sentAt: this.#host.now() }),
    };
    const outcome = await this.#host.merges.mergeReviewed(taskId, { change, pastRules }, guard);
    if (outcome.ok) {
      return { ...outcome, text: `Merged ${label} on ${forge.place}, skipping the branch rules.` };
    }
    // Read again from the store, because the local review still holds the copy from before the
    // stamp. A merge that never left keeps its own stop and can be tried again with the same
    // review.
    const isSpent = outcome.stop !== 'outcome' && this.#find(taskId, id)?.sentAt !== undefined;
    return isSpent ? { ...outcome, stop: 'spent' } : outcome;
  }

  /** The same pull request at the same version stays the same review, so that a card that names it stays right. */
  #keep(
    taskId: string,
    { forge }: LocatedChange,
    { number, headSha, base, branch, title }: ForgePull,
    method: MergeWay,
    skipsRules: boolean,
  ): MergeReview {
    const { tasks, now } = this.#host;
    const { owner = '', name = '' } = forge.location;
    const prepared: MergeReview = {
      ...{ id: randomUUID(), kind: forge.kind, host: forge.host, owner, name },
      ...{ number, headSha, base, branch, method, title, at: now() },
      ...(skipsRules && { skipRules: true }),
    };
    // Search and append share one atomic step, so the list that is written back is the one that
    // was searched.
    return tasks.atomic(() => {
      const { mergeReviews = [] } = tasks.graph.mustResolve(taskId).delivery ?? {};
      // Only an unused review with the same head, method and rule setting is taken again. A push
      // from A to B, or a review that was sent, leads to a new id.
      const standing = mergeReviews.find(
        (review) =>
          isSamePull(review, prepared) &&
          review.headSha === headSha &&
          review.method === method &&
          (review.skipRules ?? false) === skipsRules &&
          review.sentAt === undefined &&
          review.receipt === undefined,
      );
      const review = standing ?? prepared;
      if (standing === undefined) {
        tasks.delivery.recordPermissionRecords(taskId, { mergeReviews: [...mergeReviews, review] });
      }
      // Written for a standing review as well, since another pull request may have become the
      // check target in between.
      const checkTarget = { prNumber: number, headSha, branch, review: review.id };
      tasks.delivery.recordCheckFacts(taskId, { checkTarget });
      return review;
    });
  }

  /**
   * Takes the list from the store instead of from the caller, so that reviews added meanwhile are
   * not lost when it is written back.
   */
  #change(taskId: string, reviewId: string, fields: Partial<MergeReview>): void {
    const { tasks } = this.#host;
    tasks.atomic(() => {
      const { mergeReviews = [] } = tasks.graph.mustResolve(taskId).delivery ?? {};
      const changed = mergeReviews.map((review) =>
        review.id === reviewId ? { ...review, ...fields } : review,
      );
      tasks.delivery.recordPermissionRecords(taskId, { mergeReviews: changed });
    });
  }

  #find(taskId: string, reviewId: string): MergeReview | undefined {
    return this.#host.tasks.get(taskId)?.delivery?.mergeReviews?.find(({ id }) => id === reviewId);
  }
}

/**
 * Goes through the fixed list before it indexes ways, so an arbitrary string can't hit an
 * inherited property such as "toString".
 */
function named(method: string, ways: MergeWays): MergeWay | undefined {
  const way = (['squash', 'merge', 'rebase'] as const).find((one) => one === method);
  return way && ways[way] ? way : undefined;
}

function changeOf({ number, branch, headSha, base, title, headRepo }: ForgePull): ForgeChange {
  const change = { number, branch, headSha, base, title, url: null, body: '', draft: false };
  return headRepo === undefined ? change : { ...change, headRepo };
}

function isWhereItWas(review: MergeReview, { forge }: LocatedChange): boolean {
  return isSameProject(review, { ...forge.location, host: forge.host });
}

/**
 * Numbers repeat from project to project, so the number alone is not enough.
 */
function isSamePull(one: MergeReview, other: MergeReview): boolean {
  return one.number === other.number && isSameProject(one, other);
}
