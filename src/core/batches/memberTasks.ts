/*
 * Turns what batches ask and tell into reads and writes of the settling services. Questions about
 * approval go through approvals, which judges open tasks anew at each call, so an answer can
 * change between two of them. News for a task's crewmate goes out through steer and isn't waited
 * for. After a merge the receipts go to their tasks one by one, and closesWith decides which of
 * them count as known.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { BatchReceipt } from '../../shared/records/batch.ts';
import {
  approvalsOf,
  candidateHead,
  type MergeAuthorization,
  standingAuthorization,
} from '../../shared/records/mergeApproval.ts';
import { isClosedTask, taskHandle } from '../../shared/records/task.ts';
import type { RepoRegistry } from '../projects/repoRegistry.ts';
import { approvedChange, batchChangeOf, batchOutcome } from '../settling/merging/batchedMerge.ts';
import type { SettleServiceHost } from '../settling/settleServiceHost.ts';
import { verdictOn } from '../settling/verdict/gatherMergeFacts.ts';
import { batchWake } from '../wakes/batches.ts';
import { mergeNewsWake } from '../wakes/settling.ts';
import type { TypedWake } from '../wakes/wake.ts';
import type { BatchTasks } from './batchesOptions.ts';

/** What batches ask of the tasks whose changes they carry, and tell them. */
export function memberTasks(
  settling: SettleServiceHost,
  repos: Pick<RepoRegistry, 'foundChecks'>,
): BatchTasks {
  const { tasks, stories } = settling;
  const keyOf = (taskId: string) => {
    const task = tasks.get(taskId);
    return task ? taskHandle(task) : taskId;
  };
  // Nothing waits for the wake, and a failure is only logged, so a crewmate that can't be told
  // doesn't stop the batch.
  const steer = (taskId: string, words: TypedWake) =>
    void settling.crew.steer
      .steerInternal(taskId, words)
      .catch((error: unknown) =>
        console.warn(`[batches] telling the crewmate of ${taskId}: ${String(error)}`),
      );
  const wake = (taskId: string, ...[kind, facts]: Parameters<typeof batchWake>) =>
    steer(taskId, batchWake(kind, facts));
  // A task that isn't found counts as closed here, and so isClosed is true for an unknown id.
  const isOpen = (taskId: string) => {
    const task = tasks.get(taskId);
    return task !== undefined && !isClosedTask(task);
  };
  /** Only the task's own change goes in with a batch, and only as long as nothing speaks against it. */
  const carries = (taskId: string, approval: MergeAuthorization) =>
    !approval.review && verdictOn(settling, taskId, { road: 'batch', approval }).length === 0;
  const approvals = (taskId: string) =>
    isOpen(taskId)
      ? approvalsOf(tasks.get(taskId)?.delivery).filter((approval) => carries(taskId, approval))
      : [];

  return {
    approval: (taskId, head) => approvals(taskId).some((approval) => candidateHead(approval) === head),
    approvedChange(taskId) {
      // Several approvals can pass; the first one decides which head goes into the batch.
      const [approval] = approvals(taskId);
      return approval && approvedChange(settling, taskId, candidateHead(approval));
    },
    confirmedChange(taskId) {
      // No approval is asked for: the head of the published story is enough, which lets startTrial
      // run a fix that nobody has approved.
      const head = isOpen(taskId) ? stories.ledger(taskId)?.published?.head : undefined;
      return head === undefined ? undefined : batchChangeOf(settling, taskId, head, settling.now());
    },
    isClosed: (taskId) => !isOpen(taskId),
    hasMerged: (taskId) => tasks.get(taskId)?.closedReason === 'merged',
    unmergedBase({ taskId }) {
      const task = tasks.get(taskId);
      const below = task && tasks.graph.unmergedBuiltOn(task);
      // Only a base whose task closed without its merge is named; one that is still open gives
      // undefined.
      if (!below || !isClosedTask(below.task)) return undefined;
      const approved = approvalsOf(below.task.delivery)
        .filter(({ review }) => !review)
        .map(candidateHead);
      // With approvals at a and b and the last head at b this gives a and b, since the Set drops
      // the repeated one.
      return [...new Set([...approved, below.head])];
    },
    settle: (taskIds) => settleBatchMembers(taskIds, (taskId) => settling.kept.runMergeAuthorization(taskId)),
    // Runs nothing itself: it sets the retry time of the standing approval to now, whereas settle
    // runs the authorizations and waits for them.
    settleLater: (taskId) => void settling.approvals.patchStanding(taskId, { retryAt: settling.now() }),
    async merged(receipts) {
      const told: BatchReceipt[] = [];
      // One receipt for each task: of two with the same task id the later one stays.
      const receiptOf = new Map(receipts.map((receipt) => [receipt.taskId, receipt]));
      await settleBatchMembers([...receiptOf.keys()], async (taskId) => {
        const receipt = receiptOf.get(taskId);
        if (receipt && (await closesWith(settling, receipt))) told.push(receipt);
      });
      // A task whose settling threw is missing here as well, because settleBatchMembers logs the
      // error and goes on.
      return told;
    },
    taskNote: (taskId, words) => {
      if (isOpen(taskId)) tasks.note(taskId, words, { news: true });
    },
    leftOut({ change: { taskId, head, branch: change }, kind, reason: why }) {
      // Of a conflict the steerwright hears with the merge itself.
      if (kind === 'conflict') return;
      const next = settling.approvals.coveredRefusal(taskId, head);
      // A covered refusal takes the place of the batch's own reason and loses its last full stop:
      // "Ask again." becomes "its batch goes on without it. Ask again".
      const reason = `its batch goes on without it${next ? `. ${next.replace(/\.$/, '')}` : `, because ${why}`}`;
      steer(taskId, mergeNewsWake({ what: 'not-run', change, reason }));
    },
    sentBack({ taskId, head }, { reason, failed, notRun }, earlier, change) {
      settling.approvals.bringForward(taskId, head);
      // Read after bringForward, so the wake tells what holds once that has run.
      const approval = settling.approvals.coveredRefusal(taskId, head);
      wake(taskId, 'batch-sent-back', {
        ...{ head, reason, change, failed, notRun, approval },
        earlier: earlier.map((before) => ({ head: before.head, reason: before.reason })),
      });
    },
    addressMoved({ taskId, head }, reason) {
      settling.approvals.bringForward(taskId, head);
      const ended = `its change was sent back from its batch: ${reason}`;
      // Unlike sentBack, this ends the approval too, and does so before the crewmate is told.
      settling.approvals.endAuthorization(taskId, 'invalidated', ended, { feed: true });
      wake(taskId, 'batch-sent-back', { head, reason });
    },
    rebuild({ taskId, head }, { head: batch, branch }, reason, change) {
      wake(taskId, 'batch-rebuild', { head, batch, branch, change, reason });
    },
    trialFailed({ head: held, url, repair }, { task, version, head: trial, failed: checks }, change) {
      // Three commits are told apart: head is the fix's own, held is the batch without it, and
      // trial is the commit with both, on which the checks ran.
      const facts = { head: version, held, trial, change, url, checks };
      wake(task, 'batch-trial-failed', facts);
      // The task that repairs the batch hears of another task's failed fix too, with the key of
      // that task; when the fix is its own, the first wake is enough.
      if (repair !== undefined && repair !== task && isOpen(repair)) {
        wake(repair, 'batch-trial-failed', { ...facts, fix: keyOf(task) });
      }
    },
    held({ name: project }, { hold, members, repair, url }, change) {
      // The time of the hold is taken out, and the rest of it goes into the facts.
      const { at: _at, ...why } = hold;
      const facts = {
        ...{ project, change, url, ...why },
        members: members.map(({ taskId }) => keyOf(taskId)),
        ...(repair !== undefined && { repair: keyOf(repair) }),
      };
      settling.notify(batchWake('batch-held', facts));
    },
    declaredAbsent: (taskId, head) => settling.checks.declaredAbsent(taskId, head),
    checksRun: (repoId) => repos.foundChecks(repoId),
    storyOf({ taskId, body }) {
      const region = stories.ledger(taskId)?.published?.region;
      // The published region goes before the body of the change, which serves only where none is
      // known.
      return `<!-- the story of ${taskId} -->\n${region ?? body}`;
    },
  };
}

/** Has a task close with its merge, or go on where it was told to. Answers whether it knows of that merge now. */
async function closesWith(settling: SettleServiceHost, receipt: BatchReceipt): Promise<boolean> {
  const { crew, exclusion, forgeOf, kept, repoOf, settles, tasks } = settling;
  const { taskId, head } = receipt;
  // The task is read only after this run, which may have closed it.
  const outcome = await kept.runMergeAuthorization(taskId);
  const task = tasks.get(taskId);
  if (!task || isClosedTask(task)) return true;
  const standing = standingAuthorization(task.delivery);
  // An approval that still stands for the merged head means the task hasn't taken in the merge, so
  // the answer is false. With a receipt for a and an approval for b the task has moved on, and it
  // is true.
  if (standing) return candidateHead(standing) !== head;
  const isSpent = approvalsOf(task.delivery).some((approval) => approval.receipt?.head === head);
  if (isSpent) return true;
  // The approval ended while the merge was on its way.
  const repo = repoOf(task);
  const forge = repo && forgeOf(repo);
  // No claim is tried when the run above gave an outcome or the sessions are closing; without a
  // claim nothing is recorded and the answer is false.
  const claim = outcome || crew.sessions.isClosing ? undefined : exclusion.claim(taskId, 'merge-pr');
  if (!forge || !claim) return false;
  try {
    const merged = batchOutcome(forge, { state: 'merged', receipt });
    const found = merged.receipt && { receipt: { ...merged.receipt, already: true as const } };
    await settles.recordMerged(taskId, { ...merged, ...found }, 'app');
    return true;
  } finally {
    // Given back also when recording fails, or the task would stay claimed.
    claim.release();
  }
}

/** One after the other, with room for whatever else waits between two. One that fails stops none of the others. */
export async function settleBatchMembers(
  taskIds: readonly string[],
  settle: (taskId: string) => Promise<unknown>,
): Promise<void> {
  for (const [index, taskId] of taskIds.entries()) {
    // The pause lies between two tasks, not before the first: three tasks make two pauses.
    if (index > 0) await nextTurn();
    try {
      await settle(taskId);
    } catch (error) {
      console.warn('[batches] settling a batch member:', error);
    }
  }
}
