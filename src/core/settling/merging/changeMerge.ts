/*
 * Merges a task's change through its code host, or puts it in line for its project's batch when
 * its delivery is 'queue-pr'. An attempt finds the open change, reads its checks, asks for the
 * verdict and hands the forge a last check to run before the request leaves. Reasons against the
 * merge are thrown as MergeHeld or MergeWithdrawn and become a MergeOutcome before they reach the
 * caller. A guard carries an approval: it pins the pull request and the version, and allows a
 * single attempt.
 */
import { errorWords } from '../../../shared/common/errorWords.ts';
import type { MergeWay, MergeWays } from '../../../shared/forge/forgeKinds.ts';
import { said, saidLine } from '../../../shared/i18n/said.ts';
import type { CheckReading } from '../../../shared/records/changeChecks.ts';
import { overridePasses } from '../../../shared/records/holdOverride.ts';
import type { QueueApprovalRemoval } from '../../../shared/records/mergeApproval.ts';
import { softHoldWords } from '../../../shared/words/holds.ts';
import { ForgeError, ForgeMergeUnconfirmed, isTransientForgeFailure } from '../../forge/failures.ts';
import type { ForgeChange, ForgePull, PutInResult } from '../../forge/forge.ts';
import { mergeNewsWake } from '../../wakes/settling.ts';
import { BATCH_MERGE_WORDS } from '../batchRoadWords.ts';
import { plainReason } from '../closing/mergeRefusal.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type {
  ChangeMerges,
  LastLook,
  LocatedChange,
  MergeGuard,
  MergeOutcome,
  MergeStop,
  ReviewedMerge,
} from '../settlingCore.ts';
import { pushedChange } from '../story/publishStory.ts';
import type { ChecksHold } from '../verdict/checksHold.ts';
import { type VerdictHost, verdictOn } from '../verdict/gatherMergeFacts.ts';
import { approvedChange, batchOutcome } from './batchedMerge.ts';
import { OutsideMerges } from './outsideMerges.ts';

/**
 * The needs of OutsideMerges and of the verdict come from their own types, so this host can be
 * handed to both as it is.
 */
type Host = ConstructorParameters<typeof OutsideMerges>[0] &
  VerdictHost &
  Pick<
    SettleServiceHost,
    | 'batches'
    | 'changes'
    | 'checks'
    | 'crew'
    | 'exclusion'
    | 'inbox'
    | 'namingRule'
    | 'pause'
    | 'repoOf'
    | 'stories'
  >;

/**
 * Counts the first try too: after two passing failures the third one is the answer.
 */
const ATTEMPTS = 3;
/**
 * The pauses before each look at whether a refused change conflicts. After every merge a host works that out anew for all
 * changes, and says until then that it doesn't know.
 */
const READY_AFTER_MS = [0, 1_000, 2_000, 3_000, 4_000];
/** What the captain reads while checks hold a merge. */
export const MERGE_CHECKS_HOLD_REASON = 'not every check of this version has passed';

/** A last look stopped the merge; nothing was sent. */
class MergeWithdrawn extends Error {
  override readonly name = 'MergeWithdrawn';
}

/** Something on the way to the merge holds it; nothing was sent. */
class MergeHeld extends Error {
  override readonly name = 'MergeHeld';
  readonly outcome: MergeOutcome;

  /**
   * The text serves as the error's message and as the outcome's text. `more` adds what callers
   * branch on, such as `stop`, and the plain words for the captain.
   */
  constructor(text: string, more: Omit<MergeOutcome, 'ok' | 'text'> = {}) {
    super(text);
    this.outcome = { ok: false, text, ...more };
  }
}

/** What is merged: the task's own change, unless another one was reviewed for it. */
interface MergedChange extends LocatedChange {
  readonly reviewed?: ReviewedMerge;
}

/** Puts a task's change in through its code host, at exactly the version whose checks and story it has just read. */
export class ChangeMerge implements ChangeMerges {
  readonly #host: Host;
  readonly #outside: OutsideMerges;

  constructor(host: Host) {
    this.#host = host;
    this.#outside = new OutsideMerges(host);
  }

  async merge(taskId: string, guard?: MergeGuard, boundary?: LastLook): Promise<MergeOutcome> {
    const located = this.#host.changes.locate(taskId);
    if (typeof located === 'string') return { ok: false, text: `Cannot merge: ${located}` };
    // Delivery by batch leaves here and does not reach the host's own merge.
    if (located.delivery === 'queue-pr') {
      try {
        return await this.#joinBatch(located, guard);
      } catch (error) {
        // No retry on this road: a hold becomes the answer, and any other error, a passing one
        // included, goes to the caller.
        if (error instanceof MergeHeld) return error.outcome;
        throw error;
      }
    }
    // A request under an approval leaves once. Without one, what only failed in passing is tried again from the start.
    return this.#send(located, guard === undefined ? ATTEMPTS : 1, guard, boundary);
  }

  /**
   * A change that was reviewed for the task goes straight to the host, whatever the delivery says,
   * and is sent once even without a guard.
   */
  async mergeReviewed(taskId: string, reviewed: ReviewedMerge, guard?: MergeGuard): Promise<MergeOutcome> {
    const located = this.#host.changes.locate(taskId);
    if (typeof located === 'string') return { ok: false, text: `Cannot merge: ${located}` };
    return this.#send({ ...located, reviewed }, 1, guard);
  }

  async #send(
    located: MergedChange,
    attempts: number,
    guard: MergeGuard | undefined,
    boundary?: LastLook,
  ): Promise<MergeOutcome> {
    // The loop has no condition because each round returns or is asked again. With 3 attempts,
    // rounds 1 and 2 may go on; an 'again' in round 3 gives the last error as a refusal.
    for (let attempt = 1; ; attempt += 1) {
      try {
        return await this.#attempt(located, guard, boundary);
      } catch (error) {
        const outcome = await this.#failed(located, guard, error);
        if (outcome !== 'again') return outcome;
        if (attempt >= attempts) return refusedBy(error);
      }
    }
  }

  async removeQueuedApproval(taskId: string, { target, head }: QueueApprovalRemoval): Promise<void> {
    // The project's own batches come first, as this app can withdraw from those. Only what is not
    // standing there is looked for in the host's queue.
    if (this.#host.batches.standing(target.repoId, taskId, head)) {
      return this.#host.batches.withdraw(target.repoId, taskId);
    }
    const located = this.#host.changes.locate(taskId);
    if (typeof located === 'string' || target.prNumber === undefined) return;
    // A forge without such a queue has no inHostQueue and ends here quietly. An approval that does
    // sit in one is an error, so the caller doesn't take it for removed.
    if (!(await located.forge.inHostQueue?.(target.prNumber))) return;
    throw new Error('This app cannot remove the queued approval.');
  }

  reconcileMerged(taskId: string): Promise<boolean> {
    return this.#outside.reconcile(taskId);
  }

  async #attempt(
    located: MergedChange,
    guard: MergeGuard | undefined,
    boundary: LastLook | undefined,
  ): Promise<MergeOutcome> {
    const { forge, branch, reviewed } = located;
    // A reviewed change is used as it was handed in; the task's own is looked up by its branch.
    const change = reviewed?.change ?? (await forge.changeFor(branch));
    if (change === null) return this.#withoutOpenChange(located, guard);
    // Comes before the checks are read, so a wrong pull request or a moved branch is named as such
    // and not hidden behind open checks.
    if (guard) this.#requireApproved(located, change, guard);
    // Checks may be among the rules that the captain said to skip.
    const reading = reviewed?.pastRules ? undefined : await this.#readChecks(located.task.id, change, forge);
    // Kept as a function because it runs twice: now, to refuse before more is asked of the host,
    // and again in lastCheck. The checks' reading stays the same, while the verdict goes back to
    // the task's records.
    const require = () => this.#require(located, change, reading, guard);
    require();
    const way = reviewed?.pastRules?.way ?? wayOf(await forge.mergeWays());
    if (guard?.prNumber !== undefined) {
      // Reading the checks took time, in which the approved pull request may have been merged,
      // closed or pushed to; so it is read once more.
      const pull = await forge.pull(guard.prNumber);
      if (pull.merged || pull.state === 'closed') return this.#withoutOpenChange(located, guard);
      if (pull.headSha !== guard.head) throw moved(this.#label(located, change), guard.head);
    }
    const squashMessage = this.#squashMessage(located, change);
    // The order matters: whatever can refuse runs first, and only then is the merge marked as
    // leaving. Marked earlier, a refused merge would stand as sent. Nothing here awaits, so
    // nothing else can run between the last look and the marks.
    const lastCheck = () => {
      this.#lastLook(change.headSha, guard, boundary);
      // The captain may have taken back meanwhile what let failed checks or an unpublished story pass.
      require();
      guard?.leaves(change.headSha);
      this.#host.exclusion.mergeLeaves(located.task.id);
      reviewed?.pastRules?.sent();
    };
    const worded = { ...change, ...(squashMessage !== undefined && { squashMessage }) };
    // Skipping rules takes leave to do so, a known way and a forge that offers it; if one is
    // missing, the ordinary request is sent. Both requests name the head that was checked and
    // carry the last check.
    const put =
      reviewed?.pastRules && way && forge.putInSkippingRules
        ? await forge.putInSkippingRules(worded, change.headSha, { way, lastCheck })
        : await forge.putIn(worded, change.headSha, way, lastCheck);
    return this.#merged(located, change, put);
  }

  /** Puts an approved version in line for its project's next batch, or says how it stands there. */
  async #joinBatch(located: LocatedChange, guard: MergeGuard | undefined): Promise<MergeOutcome> {
    const { forge, branch, repo, task } = located;
    const { batches } = this.#host;
    const { needsCard, needsCardPlain } = BATCH_MERGE_WORDS;
    // A batch takes approved versions, and without a guard there is no approval to put in line.
    if (!guard) return { ok: false, text: needsCard, plain: needsCardPlain };
    const place = () => batches.standing(repo.id, task.id, guard.head);
    const before = place();
    // Answered before the branch is looked up, so a merged change gets its receipt even when its
    // branch is gone from the host.
    if (before?.state === 'merged') return batchOutcome(forge, before);
    const change = await pushedChange(forge, branch);
    if (change === null) throw new MergeHeld(`Cannot merge: ${branch} is not on ${forge.place}.`);
    if (change.headSha !== guard.head) throw moved(branch, guard.head);
    const reading = await this.#readChecks(task.id, change, forge);
    // Looked up again, since a batch may have taken, merged or refused the version while the host
    // was asked.
    const now = place();
    if (now) {
      // Its story may have been told anew since it went in line.
      const isIn = now.state === 'waiting' || now.state === 'in-batch';
      // A change that is still on its way gets its current title and message. One that failed, was
      // left out or was sent back is reported as it stands and is not put in line again.
      if (isIn) await batches.revise(repo.id, approvedChange(this.#host, task.id, guard.head));
      return batchOutcome(forge, now);
    }
    const approved = approvedChange(this.#host, task.id, guard.head);
    // Judged by the title that the batch will carry, not by the one that the pushed change came
    // with.
    this.#require(located, { ...change, title: approved.title }, reading, guard);
    // The guard's last word, directly before the change goes in line; a refusal here leaves the
    // batches untouched.
    const refusal = guard.beforeDispatch(guard.head);
    if (refusal !== undefined) {
      const words = refusal.replace(/\.$/, '');
      return { ok: false, text: `Cannot merge: ${words}.`, stop: 'withdrawn', plain: words };
    }
    await batches.enqueue(repo.id, approved);
    // Being in line is not being merged, so this outcome has ok false with the stop 'queue'.
    return batchOutcome(forge, { state: 'waiting', place: 'line' });
  }

  /** Nothing of this waits. */
  #lastLook(head: string, guard: MergeGuard | undefined, boundary: LastLook | undefined): void {
    // The boundary is asked only when the guard has no objection; undefined from both lets the
    // merge go.
    const refusal = guard?.beforeDispatch(head) ?? boundary?.(head);
    if (refusal !== undefined) throw new MergeWithdrawn(refusal);
  }

  #merged(located: LocatedChange, change: ForgeChange, put: PutInResult): MergeOutcome {
    const { place } = located.forge;
    const label = this.#label(located, change);
    // The host took the request but has not merged, so there is no receipt yet.
    if (put.queued) {
      const text = `${label} waits in ${place}'s merge queue, which merges it or says why not.`;
      return { ok: false, text, stop: 'queue', plain: `it waits in ${place}'s merge queue` };
    }
    // The host may report another head than the one that was sent. If 'a1' was checked and it
    // reports 'b2', the line says that a newer version merged, and the receipt names 'b2'. Without
    // a reported head the checked one counts.
    const isNewer = put.mergedHead !== undefined && put.mergedHead !== change.headSha;
    const fills = { change: label, place };
    const { text: line, said: lineSaid } = saidLine(
      isNewer ? said('mergedChangeNewerOn', fills) : said('mergedChangeOn', fills),
    );
    return {
      ok: true,
      text: change.url === null ? `${line}.` : `${line}. ${change.url}`,
      line,
      lineSaid,
      receipt: { head: put.mergedHead ?? change.headSha, sha: put.sha },
    };
  }

  /** The change left the branch: it was merged, closed, or was never opened. */
  async #withoutOpenChange(located: MergedChange, guard: MergeGuard | undefined): Promise<MergeOutcome> {
    const { forge, branch } = located;
    // With no open change on the branch, the number from the approval, the review or the task's
    // record is the way left to learn what became of it.
    const number = this.#numberOf(located, guard);
    if (number === undefined) {
      throw new MergeHeld(`Cannot merge: ${branch} has no open pull request.`, {
        plain: 'it has no pull request',
      });
    }
    const pull = await forge.pull(number);
    const label = forge.label({ number });
    if (pull.merged) return alreadyMerged(label, forge.place, pull, guard?.head);
    // The branch lookup found nothing although this number is open, so the pull request belongs to
    // another branch and must not be merged in its place.
    if (pull.state === 'open') {
      throw new MergeHeld(`Cannot merge: ${label} is open, but not from ${branch}.`, { stop: 'identity' });
    }
    throw new MergeHeld(`Cannot merge: ${label} is closed, and was not merged.`, {
      stop: 'closed',
      plain: 'its pull request was closed',
    });
  }

  #requireApproved({ forge }: LocatedChange, change: ForgeChange, { prNumber, head }: MergeGuard): void {
    // An approval without a number was given to a pushed branch, so any numbered pull request
    // differs from it. Approved 7 against an open 9 is held as 'identity', even if the heads are
    // the same.
    if (change.number !== prNumber) {
      const approved = prNumber === undefined ? 'pushed branch' : forge.label({ number: prNumber });
      const text = `Cannot merge: the branch's open pull request is ${forge.label(change)}, not the ${approved} the captain approved.`;
      throw new MergeHeld(text, {
        stop: 'identity',
        plain: 'its pull request is not the one you approved',
      });
    }
    if (change.headSha !== head) throw moved(forge.label(change), head);
  }

  /** What the change itself still lacks, whoever merges it: theirs to say is only whether they may. */
  #require(
    located: MergedChange,
    change: ForgeChange,
    reading: CheckReading | undefined,
    guard: MergeGuard | undefined,
  ): void {
    const { delivery, forge, reviewed, task } = located;
    // Only the first reason is reported. Without a reading, as when rules are skipped, the verdict
    // is given no checks to judge, and checks that the approval knew as passed go along with the
    // reading.
    const [reason] = verdictOn(this.#host, task.id, {
      road: delivery === 'queue-pr' && !reviewed ? 'batch' : 'host',
      isReviewed: reviewed !== undefined,
      seen: {
        ...{ head: change.headSha, title: change.title },
        ...(reading && { checks: { reading, known: guard?.passedChecks ?? [] } }),
        // The saved story tells of the task's own change.
        ...(!reviewed && { told: { change, forge } }),
      },
    });
    if (reason === undefined) return;
    const plain = plainReason(reason);
    switch (reason.gate) {
      case 'checks': {
        const text = `Cannot merge yet: ${MERGE_CHECKS_HOLD_REASON}; ${heldBy(reason)}. ${softHoldWords('checks', 'steerwright')}`;
        // Under an approval the captain reads what exactly failed; checks that are still open, or
        // a merge without a guard, get the general words.
        const said = reason.state === 'failed' && guard ? plain : MERGE_CHECKS_HOLD_REASON;
        throw new MergeHeld(text, { stop: 'checks', notGreen: true, plain: said });
      }
      case 'name': {
        const named = { change: this.#label(located, change), why: reason.problem };
        // The crewmate is told before the throw, as the new title has to come from there.
        this.#tellMisnamed(task.id, { ...named, ...(reviewed && { isReviewed: true }) });
        throw new MergeHeld(`Cannot merge: ${reason.problem}`, { stop: 'name', plain });
      }
      case 'story':
        throw new MergeHeld(`Cannot merge: ${reason.problem}`, { stop: 'story', plain });
      default: {
        // The gate 'delivery' means that the policy no longer fits the road that this merge set
        // out on, so it gets words of its own.
        const why = reason.gate === 'delivery' ? "the task's policies changed while it was read" : plain;
        throw new MergeHeld(`Cannot merge: ${why}.`, { stop: 'withdrawn', plain: why });
      }
    }
  }

  async #readChecks(
    taskId: string,
    change: ForgeChange,
    forge: LocatedChange['forge'],
  ): Promise<CheckReading> {
    try {
      return await this.#host.checks.readAt(taskId, change, forge);
    } catch (error) {
      // Passing failures go on unchanged, so that #failed can answer 'again'. Wrapped in a
      // MergeHeld they would end the merge at the first hiccup.
      if (isTransientForgeFailure(error)) throw error;
      const problem = errorWords(error);
      throw new MergeHeld(`Cannot merge: the checks could not be read. ${problem}`, { problem });
    }
  }

  /** Its crewmate gives it another title. Whoever asked for the merge may ask again until then. */
  #tellMisnamed(
    taskId: string,
    news: { readonly change: string; readonly why: string; readonly isReviewed?: true },
  ): void {
    const { crew, inbox } = this.#host;
    // The key holds the change and the reason, so repeated attempts wake the crewmate once, while
    // another problem with the title is news again.
    const once = `misnamed:${news.change}:${news.why}`;
    if (inbox.woken(taskId, once)) return;
    // Not awaited: the answer to the merge doesn't depend on the crewmate, and a failed delivery
    // is logged.
    void crew.steer
      .steerInternal(taskId, { ...mergeNewsWake({ what: 'misnamed', ...news }), once })
      .catch((error: unknown) =>
        console.error(`[settle] Task ${taskId}'s crewmate didn't hear of its change's title:`, error),
      );
  }

  /** What the commit says under its title. */
  #squashMessage({ task, reviewed }: MergedChange, { body, headSha }: ForgeChange): string | undefined {
    const { delivery } = this.#host.tasks.get(task.id) ?? {};
    // A reviewed change, or a task that has no story yet, sends no message of its own along.
    if (reviewed || (delivery?.presentation?.revisions.length ?? 0) === 0) return undefined;
    // Where the captain let the story pass for this head, the pull request's own body is used
    // instead of the story's message.
    return overridePasses(delivery, 'story', headSha) ? body : this.#host.stories.commitMessage(task.id);
  }

  /** What an attempt's failure means; "again" where nothing is known to have come of it and it may be asked anew. */
  async #failed(
    located: MergedChange,
    guard: MergeGuard | undefined,
    error: unknown,
  ): Promise<MergeOutcome | 'again'> {
    if (error instanceof MergeHeld) return error.outcome;
    if (error instanceof MergeWithdrawn) {
      const words = error.message.replace(/\.$/, '');
      return { ok: false, text: `Cannot merge: ${words}.`, stop: 'withdrawn', plain: words };
    }
    // An unconfirmed merge is read back before the question of passing failures comes up, because
    // sending it again could repeat a request that went through.
    if (error instanceof ForgeMergeUnconfirmed) return this.#readBack(located, guard, error);
    if (isTransientForgeFailure(error)) return 'again';
    const outcome = refusedBy(error);
    // The outcome names the host and the project, so that the caller can offer the sign-in that is
    // lacking.
    if (error instanceof ForgeError && error.failure === 'sign-in') {
      const { forge, repo } = located;
      return { ...outcome, signIn: { host: forge.host, name: forge.place, repoId: repo.id } };
    }
    // Asked last, as it may take several looks at the host; only a refusal that nothing above
    // explains gets here.
    return (await this.#conflicts(located, guard)) ? { ...outcome, stop: 'conflict' } : outcome;
  }

  /** The request left and nobody knows what came of it: the host says, and nothing is sent again on a guess. */
  async #readBack(
    located: MergedChange,
    guard: MergeGuard | undefined,
    error: ForgeMergeUnconfirmed,
  ): Promise<MergeOutcome | 'again'> {
    const { forge, branch, reviewed } = located;
    const number = this.#numberOf(located, guard);
    // A failed read counts as knowing nothing, which leads to the 'outcome' answer below and not
    // to a second request.
    const pull = number === undefined ? undefined : await forge.pull(number).catch(() => undefined);
    const label = forge.label({ number, branch });
    if (pull?.merged) return alreadyMerged(label, forge.place, pull, guard?.head);
    // Sending again needs all of this: no approval, the task's own change, a forge that isn't
    // marked mergeNamesNoVersion, and a pull request that is seen to be open. Otherwise the
    // outcome stays unknown, and mergeTask goes along for reading it back.
    if (!guard && !reviewed && !forge.mergeNamesNoVersion && pull?.state === 'open') return 'again';
    const { mergeTask, message: problem } = error;
    return {
      ok: false,
      text: `The merge of ${label} was sent, and its outcome is unknown: it is still being read back. ${problem}`,
      stop: 'outcome',
      plain: `${forge.place} has not said yet whether it merged it`,
      problem,
      mergeTask,
    };
  }

  async #conflicts(located: MergedChange, guard: MergeGuard | undefined): Promise<boolean> {
    const number = this.#numberOf(located, guard);
    if (number === undefined) return false;
    // Waits 0, 1, 2, 3 and 4 seconds, 10 in all, while the host is still computing. Any other
    // answer ends the loop, and so does a failed read, which counts as no conflict.
    for (const wait of READY_AFTER_MS) {
      await this.#host.pause(wait);
      const pull = await located.forge.pull(number).catch(() => undefined);
      if (pull?.readiness !== 'computing') return pull?.readiness === 'conflict';
    }
    return false;
  }

  #numberOf({ task, reviewed }: MergedChange, guard: MergeGuard | undefined): number | undefined {
    // Read from the record at the time of the call, not from the located task, whose copy may be
    // older. It is the last resort after the guard's number and the reviewed change's.
    const own = () => this.#host.tasks.get(task.id)?.delivery?.prNumber;
    return guard?.prNumber ?? reviewed?.change.number ?? own();
  }

  #label({ forge, branch }: LocatedChange, { number }: ForgeChange): string {
    return forge.label({ number, branch });
  }
}

/** The answer about a change that needs no merge any more. */
export function alreadyMerged(
  label: string,
  place: string,
  { headSha, mergedSha }: ForgePull,
  approved?: string,
): MergeOutcome {
  // The receipt names the approved head where there is one, else the head that the host reports;
  // `already` marks that this call did not merge it.
  return {
    ok: true,
    text: `${label} is already merged on ${place}.`,
    receipt: { head: approved ?? headSha, sha: mergedSha, already: true },
  };
}

function moved(label: string, head: string): MergeHeld {
  const stop: MergeStop = 'moved';
  return new MergeHeld(`Cannot merge: ${label} moved past ${head}, the approved version.`, {
    stop,
    plain: 'its branch moved past the version that you approved',
  });
}

function refusedBy(error: unknown): MergeOutcome {
  const problem = errorWords(error);
  return { ok: false, text: `Cannot merge: ${problem}`, problem };
}

/** One commit for a change, where the project allows that. */
export function wayOf({ squash, merge, rebase }: MergeWays): MergeWay | undefined {
  // Squash wins over merge, and merge over rebase: with merge and rebase allowed the answer is
  // 'merge'. Undefined, when none is allowed, leaves the choice to the forge.
  if (squash) return 'squash';
  if (merge) return 'merge';
  return rebase ? 'rebase' : undefined;
}

/**
 * Failed checks are named first, then those still open. Without names it says that none has run,
 * or gives the problem with reading them.
 */
function heldBy({ state, names, problem }: ChecksHold): string {
  if (state === 'failed') return `the checks failed: ${names.join(', ')}`;
  if (names.length > 0) return `still open: ${names.join(', ')}`;
  return state === 'none' ? 'none has run yet' : (problem ?? 'the host did not list them all');
}
