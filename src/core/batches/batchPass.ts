import { branchAtHost } from '../forge/branchAtHost.ts';
import type { ForgePull } from '../forge/forge.ts';
import { BatchRebuilds } from './batchRebuilds.ts';
import { BATCH_WORDS } from './batchWords.ts';
import {
  closeBatch,
  combineAgain,
  formBatch,
  publishBatch,
  recordClosed,
  recordMerged,
  required,
} from './formBatch.ts';
import { readHeld } from './heldBatch.ts';
import { combineOnward, mayStillMerge, mergeBatch, type PassStep, readSentMerge } from './mergeBatch.ts';
import type { ProjectBatches } from './projectBatches.ts';
import { writtenIn } from './record/course.ts';

/** One look at a project's batches: the open one goes a step further, and with none open the line forms the next. */
export async function passOver(work: ProjectBatches): Promise<void> {
  const rebuilds = new BatchRebuilds(work);
  await work.settleMerged();
  // A look that came to no end may have left some untold.
  await rebuilds.tellLeftOut();
  if ((await readOpen(work)) === 'ended') {
    await work.dropUnapproved();
    await formBatch(work);
  } else if (work.open && !mayStillMerge(work.open)) {
    await rebuilds.tryLine();
  }
  await rebuilds.tellLeftOut();
}

async function readOpen(work: ProjectBatches): Promise<'open' | 'ended'> {
  const { open, forge } = work;
  if (!open) return 'ended';
  if (open.number === undefined) return openPull(work);
  // A merge comes before all else: what went in is in, also where an approval has ended since.
  const pull = await forge.pull(open.number);
  if (pull.merged) return recordMerged(work, pull.headSha);
  if (pull.state === 'closed') return recordClosed(work);
  await work.dropUnapproved();
  // Others may have gone ahead while tasks were told.
  if (work.open?.number !== pull.number) return work.open ? 'open' : 'ended';
  for (const step of [sentMerge, anew, readHeld, branch, checks, mergeBatch]) {
    const end = await step(work, pull);
    if (end === 'ended') return end;
    if (end === 'open') break;
  }
  work.endPassedHold();
  return 'open';
}

/** The app ended between the record of a batch and its pull request. */
async function openPull(work: ProjectBatches): Promise<'open' | 'ended'> {
  await work.dropUnapproved();
  const { open } = work;
  if (!open) return 'ended';
  if (open.stale) return combineAgain(work, open.hold && 'line');
  await publishBatch(work);
  work.endPassedHold();
  return 'open';
}

function sentMerge(work: ProjectBatches, pull: ForgePull): Promise<PassStep> | PassStep {
  return mayStillMerge(required(work.open)) ? readSentMerge(work, pull) : 'goes-on';
}

/** Its changes or their words are others than those it was combined with. */
function anew(work: ProjectBatches, pull: ForgePull): Promise<PassStep> | PassStep {
  const { stale, hold, awaits, members } = required(work.open);
  if (!stale || (hold && awaits !== undefined)) return 'goes-on';
  if (members.length === 0 && (!hold || work.record.line.length === 0)) return closeBatch(work);
  return combineOnward(work, pull, hold && 'line');
}

/** Whether the host's branch stands where this app left it, or at generated files of the project's own checks. */
async function branch(work: ProjectBatches, { headSha }: ForgePull): Promise<PassStep> {
  const { project, options } = work;
  const open = required(work.open);
  await work.settlePush();
  const { pushed } = required(work.open);
  if (headSha !== open.head && headSha !== pushed?.head) {
    // A pull request may show a push later than its branch does.
    if (pushed && (await branchAtHost(work.forge, open.branch)) === pushed.head) return 'open';
    const at = options.now();
    const version = await options.git.generated(project, open.branch, open.head, headSha, at);
    if (version === undefined) {
      work.hold({ reason: 'rules', checks: [], detail: BATCH_WORDS.foreign, reread: true });
      return 'open';
    }
    work.patch({ head: version, pushed: { head: headSha, members: writtenIn(open.members), at } });
  }
  const isPushed = pushed?.head === required(work.open).head;
  if (!isPushed || open.undescribed) await publishBatch(work);
  return isPushed ? 'goes-on' : 'open';
}

async function checks(work: ProjectBatches): Promise<PassStep> {
  const { head, passed } = required(work.open);
  if (passed === head) return 'goes-on';
  const { overall, failed, notRun } = await work.checksAt(head);
  if (overall === 'red')
    work.hold({ reason: 'checks', checks: [...failed], ...(notRun && { notRun: [...notRun] }) });
  return overall === 'green' ? 'goes-on' : 'open';
}
