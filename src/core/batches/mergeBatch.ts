import { mergeWayFor } from '../../shared/forge/forgeKinds.ts';
import type { OpenBatch } from '../../shared/records/batch.ts';
import { BATCH_BRANCH_PREFIX } from '../../shared/records/batch.ts';
import { branchAtHost } from '../forge/branchAtHost.ts';
import {
  ForgeAllowanceSpent,
  ForgeBaseMoved,
  ForgeError,
  ForgeMergeUnconfirmed,
  isTransientForgeFailure,
} from '../forge/failures.ts';
import type { ForgePull, PutInResult } from '../forge/forge.ts';
import { BATCH_WORDS } from './batchWords.ts';
import { closePull, combineAgain, recordMerged, required } from './formBatch.ts';
import type { ProjectBatches } from './projectBatches.ts';
import { ended } from './record/course.ts';
import { withoutOpen } from './record/line.ts';

/** An approval ended right before the request would have left. */
class ApprovalEnded extends Error {
  override readonly name = 'ApprovalEnded';
}

/** A host that can't say which merges a project allows is asked for one that keeps each commit. */
const UNKNOWN_WAYS = { squash: false, rebase: false, merge: true };
const BLOCKED_MS = 2 * 60_000;
/** How long after a refusal the host is asked again: somebody may have approved the pull request there meanwhile. */
const REFUSED_MS = 10 * 60_000;

/** Where a batch stands after a step: still open, ended, or to be looked at further in this very pass. */
export type PassStep = 'open' | 'ended' | 'goes-on';

/** Merges the batch at its version, in a way that leaves each change its own commit. */
export async function mergeBatch(work: ProjectBatches, pull: ForgePull): Promise<PassStep> {
  const { forge } = work;
  const open = required(work.open);
  if (pull.readiness === 'behind' || pull.readiness === 'conflict') {
    // On top of the newest default branch nothing is behind or conflicts, and the same again would be no better.
    const isNewest = (await branchAtHost(forge, await forge.defaultBranch())) === open.base;
    return isNewest ? holdBlocked(work) : combineAgain(work);
  }
  if (pull.readiness === 'blocked') return holdBlocked(work);
  const { refusedAt = Number.NEGATIVE_INFINITY } = open;
  if (pull.readiness !== 'clean' || work.options.now() - refusedAt < REFUSED_MS) {
    work.keepHold();
    return 'open';
  }
  work.patch({ blockedSince: undefined });
  const read = await forge.mergeWays().catch(() => undefined);
  if (read) work.save({ ...work.record, ways: read });
  const way = mergeWayFor(work.record.ways ?? UNKNOWN_WAYS);
  if (!way) {
    const isNews = open.hold?.reason !== 'merge-way';
    work.hold({ reason: 'merge-way', checks: [], reread: true });
    if (isNews) work.options.tell(BATCH_WORDS.noWay(work.named));
    return 'open';
  }
  const change = await forge.changeFor(open.branch);
  if (change?.headSha !== open.head) return 'open';
  try {
    const put = await forge.putIn(change, open.head, way, () => lastCheck(work, open.head));
    return taken(work, put);
  } catch (error) {
    return failed(work, error);
  }
}

/**
 * Nothing in here waits, and the request leaves right behind it: first it is saved that it does. What the pushed version
 * carries counts, whatever has left the batch since.
 */
function lastCheck(work: ProjectBatches, head: string): void {
  const { tasks } = work.options;
  const { pushed, stale } = required(work.open);
  const isApproved =
    !stale &&
    pushed?.head === head &&
    pushed.members.every((member) => tasks.approval(member.taskId, member.head));
  if (!isApproved) throw new ApprovalEnded(`Not all that ${head} carries is approved`);
  work.patch({ unconfirmed: { head } });
}

function taken(work: ProjectBatches, put: PutInResult): Promise<PassStep> | PassStep {
  const { head } = required(work.open);
  if (!put.queued) return recordMerged(work, put.mergedHead ?? head);
  work.patch({ queued: head, unconfirmed: undefined, hold: undefined });
  work.options.tell(BATCH_WORDS.queued(work.named, work.forge.place));
  return 'open';
}

/** Only a definite answer ends what is known of the request; any other is read back. */
async function failed(work: ProjectBatches, error: unknown): Promise<PassStep> {
  if (error instanceof ApprovalEnded) return 'open';
  const { unconfirmed } = required(work.open);
  if (!(error instanceof ForgeError)) throw error;
  if (isTransientForgeFailure(error) && !error.beforeSend && !(error instanceof ForgeAllowanceSpent)) {
    const { mergeTask } = error instanceof ForgeMergeUnconfirmed ? error : {};
    work.patch({
      hold: undefined,
      unconfirmed: unconfirmed && {
        ...unconfirmed,
        ...(error instanceof ForgeMergeUnconfirmed && { taken: true }),
        ...(mergeTask !== undefined && { mergeTask }),
      },
    });
    const pull = await work.forge.pull(required(work.open).number ?? 0);
    return pull.merged ? recordMerged(work, pull.headSha) : readSentMerge(work, pull);
  }
  work.patch({ unconfirmed: undefined });
  const waits =
    isTransientForgeFailure(error) ||
    error instanceof ForgeBaseMoved ||
    (await hasMoved(work).catch(() => false));
  if (waits) return 'open';
  if (!error.beforeSend) work.patch({ refusedAt: work.options.now() });
  work.hold({ reason: 'rules', checks: [], detail: error.message, reread: true });
  return 'open';
}

/** Somebody pushed on the batch just then: the next look judges that. */
async function hasMoved({ forge, open }: ProjectBatches): Promise<boolean> {
  const { branch, head } = required(open);
  return (await branchAtHost(forge, branch)) !== head;
}

/** The host often says "blocked" for a moment after the last check. Only what stays so is told. */
function holdBlocked(work: ProjectBatches): PassStep {
  const open = required(work.open);
  const { now } = work.options;
  if (open.blockedSince === undefined) work.patch({ blockedSince: now() });
  else if (now() - open.blockedSince >= BLOCKED_MS) {
    work.hold({ reason: 'rules', checks: [], detail: BATCH_WORDS.blocked(work.forge.place), reread: true });
  }
  return 'open';
}

/** Whether the host may still be merging a version that was sent: its branch is then never pushed again. */
export function mayStillMerge({ unconfirmed, queued, hold }: OpenBatch): boolean {
  return unconfirmed !== undefined || queued !== undefined || isUnanswered(hold);
}

function isUnanswered(hold: OpenBatch['hold']): boolean {
  return hold?.reason === 'merge-way' && hold.detail !== undefined;
}

/** Reads what became of a merge that was sent. */
export async function readSentMerge(work: ProjectBatches, { number }: ForgePull): Promise<PassStep> {
  const { forge, options } = work;
  const { unconfirmed, queued, stale } = required(work.open);
  if (await forge.inHostQueue?.(number)) {
    if (queued === undefined) taken(work, { queued: true });
    return stale ? moveToNewPull(work) : 'open';
  }
  if (queued !== undefined) {
    work.patch({ queued: undefined });
    work.hold({ reason: 'rules', checks: [], detail: BATCH_WORDS.outOfQueue(forge.place) });
    return 'open';
  }
  if (unconfirmed?.mergeTask !== undefined) {
    if (await forge.mergeTaskRefused?.(number, unconfirmed.mergeTask)) {
      work.patch({ unconfirmed: undefined });
      work.hold({ reason: 'rules', checks: [], detail: BATCH_WORDS.refused(forge.place) });
      return 'open';
    }
    return stale ? moveToNewPull(work) : 'open';
  }
  if (unconfirmed && !unconfirmed.taken && !forge.mergeNamesNoVersion) {
    // The host would take the same request only for the same version, and the change is open: it may leave again.
    work.patch({ unconfirmed: undefined });
    return 'goes-on';
  }
  if (unconfirmed) {
    work.hold({ reason: 'merge-way', checks: [], detail: BATCH_WORDS.unconfirmed(forge.place) });
    work.patch({ unconfirmed: undefined });
    options.tell(BATCH_WORDS.unanswered(work.named, forge.place));
  }
  return stale ? moveToNewPull(work) : 'open';
}

/**
 * Combines the batch anew. Its branch moves only from versions of this app's, so where somebody pushed to it, theirs stays,
 * and the batch goes on beside it.
 */
export async function combineOnward(
  work: ProjectBatches,
  { headSha }: ForgePull,
  take: 'line' | undefined,
): Promise<'open' | 'ended'> {
  const { project, options } = work;
  await work.settlePush();
  const { branch, pushed, earlier } = required(work.open);
  if (!pushed || [pushed.head, earlier?.head].includes(headSha)) return combineAgain(work, take);
  const at = options.now();
  if ((await options.git.generated(project, branch, pushed.head, headSha, at)) === undefined) {
    return moveToNewPull(work);
  }
  work.patch({ pushed: { ...pushed, head: headSha, at }, earlier: pushed });
  return combineAgain(work, take);
}

/**
 * Goes on in a new pull request, with the same changes or those that are left: the host may merge the old one still, or its
 * branch holds somebody else's work.
 */
async function moveToNewPull(work: ProjectBatches): Promise<'open' | 'ended'> {
  const { options } = work;
  const open = required(work.open);
  if (open.number === undefined) return 'open';
  const end = await closePull(work, open, open.number);
  if (end.merged) return recordMerged(work, end.headSha);
  if (end.state === 'open') return 'open';
  const { members, head, base, hold, repair } = open;
  const record = ended(work.record, 'closed', options.now());
  if (members.length === 0) {
    work.save(withoutOpen(record));
    await options.git.deleteBranch(work.project, open.branch, open.pushed?.head ?? head).catch(() => {});
    return 'ended';
  }
  const branch = `${BATCH_BRANCH_PREFIX}${options.suffix()}`;
  const next = { branch, head, base, members, at: options.now(), stale: true as const };
  work.save({ ...record, open: { ...next, ...(repair !== undefined && { repair }) } });
  return combineAgain(work, hold ? 'line' : undefined);
}
