import {
  BATCH_BRANCH_PREFIX,
  type BatchChange,
  type OpenBatch,
  type WrittenVersion,
} from '../../shared/records/batch.ts';
import { presentationBodyLimit } from '../../shared/story/descriptionLimits.ts';
import { ForgeError } from '../forge/failures.ts';
import type { ForgeChange, ForgePull } from '../forge/forge.ts';
import { BatchRebuilds } from './batchRebuilds.ts';
import { BatchStories } from './batchStories.ts';
import { BATCH_WORDS } from './batchWords.ts';
import { PushRefused } from './combining/remoteBranches.ts';
import type { ProjectBatches } from './projectBatches.ts';
import { type Combined, combined, merged, reopened } from './record/course.ts';
import { carried, forms, withoutOpen } from './record/line.ts';

/** Opens a batch with what waits in line, where it is time for one. */
export async function formBatch(work: ProjectBatches): Promise<void> {
  const { project, options } = work;
  const { batchGap } = project;
  const gap = batchGap === undefined ? undefined : { gapMs: batchGap, now: options.now() };
  if (!forms(work.record, gap)) return;
  await new BatchRebuilds(work).markBuiltOn();
  const result = await combineChanges(work, carried(work.record));
  const branch = `${BATCH_BRANCH_PREFIX}${options.suffix()}`;
  const next = combined(work.record, result, branch, options.now());
  // What is on its way is saved before it leaves, so that a start after a crash goes on with this very batch.
  work.save(result.members.length > 0 ? next : withoutOpen(next));
  if (result.members.length > 0) await publishBatch(work);
}

/** Combines the open batch anew: its own changes, and with the end of a hold those in line too. */
export async function combineAgain(work: ProjectBatches, take?: 'line'): Promise<'open' | 'ended'> {
  const { open } = work;
  if (!open) return 'ended';
  if (take) await new BatchRebuilds(work).markBuiltOn();
  const result = await combineChanges(work, carried(work.record, take));
  work.save(combined(work.record, result, open.branch, work.options.now()));
  if (result.members.length === 0) return closeBatch(work);
  await publishBatch(work);
  return 'open';
}

async function combineChanges(work: ProjectBatches, changes: readonly BatchChange[]): Promise<Combined> {
  const { project, forge, options, record } = work;
  const defaultBranch = await forge.defaultBranch();
  return options.git.combine(project, {
    defaultBranch,
    changes,
    at: options.now(),
    held: record.held.map((head) => ({ head, members: record.heldMembers?.[head] ?? [] })),
    hasMerged: (taskId, head) =>
      record.receipts.some(
        (receipt) => receipt.taskId === taskId && (head === undefined || receipt.head === head),
      ) ||
      (head === undefined && options.tasks.hasMerged(taskId)),
  });
}

/**
 * Brings the batch's branch and pull request to what is recorded. Each step that happened already is left out. What the
 * host refuses holds the batch, and is tried again with each look.
 */
export async function publishBatch(work: ProjectBatches): Promise<void> {
  try {
    await publish(work);
  } catch (error) {
    if (!isRefusal(error)) throw error;
    const detail = BATCH_WORDS.notTaken(work.forge.place, error.message);
    work.hold({ reason: 'rules', checks: [], detail, reread: true });
  }
}

function isRefusal(error: unknown): error is Error {
  if (error instanceof ForgeError) return error.failure === 'refused' || error.failure === 'permission';
  return error instanceof PushRefused;
}

async function publish(work: ProjectBatches): Promise<void> {
  const { project, forge, options } = work;
  const { git } = options;
  const open = required(work.open);
  if (open.pushed?.head !== open.head) {
    // A clone that was made anew lacks what was written in the old one.
    if ((await git.builtOnVersion(project, open, [])) === null) return work.patch({ stale: true });
    await git.keep(project, [open.head, ...work.record.held]);
    await work.push(open.head, open.members);
  }
  const stories = new BatchStories(options).of(open, presentationBodyLimit(forge.kind));
  const change = await forge.changeFor(open.branch);
  if (open.number === undefined) {
    const { number, url } = change ?? (await forge.openChange({ branch: open.branch, ...stories }));
    work.patch({ number, url: url ?? undefined, undescribed: undefined });
    options.tell(BATCH_WORDS.formed(work.named, open.members.length));
  } else if (change && open.undescribed) {
    await describe(work, change, stories);
  }
}

/**
 * Somebody may have changed the words since they were read: then they are read again with the next pass, and keep the batch
 * from nothing.
 */
async function describe(
  work: ProjectBatches,
  change: ForgeChange,
  { title, body }: { readonly title: string; readonly body: string },
): Promise<void> {
  try {
    if (change.title !== title || change.body !== body)
      await work.forge.updateChangeBody(change, body, title);
    work.patch({ undescribed: undefined });
  } catch (error) {
    if (!isRefusal(error)) throw error;
    console.warn(`[batches] the words of ${work.named.label} stay as they are: ${error.message}`);
  }
}

/** Closes the pull request of a batch that carries nothing any more. */
export async function closeBatch(work: ProjectBatches): Promise<'open' | 'ended'> {
  const { project, forge, options } = work;
  if (!work.open) return 'ended';
  await work.settlePush();
  await findPull(work);
  const open = required(work.open);
  if (open.number !== undefined) {
    const end = await closePull(work, open, open.number);
    if (end.merged) return recordMerged(work, end.headSha);
    if (end.state === 'open') return 'open';
  }
  work.save(reopened(work.record, options.now()));
  if (open.pushed) {
    // A branch that stays behind harms nobody, and its host may have removed it already.
    await options.git.deleteBranch(project, open.branch, open.pushed.head).catch((error: unknown) => {
      console.warn(`[batches] removing ${open.branch} from ${forge.place}: ${String(error)}`);
    });
  }
  return 'ended';
}

/** The answer to its opening can have been lost. */
async function findPull(work: ProjectBatches): Promise<void> {
  const { number, pushed, branch } = required(work.open);
  if (number !== undefined || !pushed) return;
  const change = await work.forge.changeFor(branch);
  if (change?.number !== undefined) work.patch({ number: change.number, url: change.url ?? undefined });
}

/** The host may have merged it just as it was asked to close it, so what became of it is read back. */
export async function closePull(
  { forge }: ProjectBatches,
  { branch }: Pick<OpenBatch, 'branch'>,
  number: number,
): Promise<Pick<ForgePull, 'merged' | 'state' | 'headSha'>> {
  const change = await forge.changeFor(branch);
  if (change) await forge.close(change);
  return forge.pull(number);
}

/**
 * The batch merged at a version of its branch. What that carried gets its receipts, and each task reads its own and closes,
 * also one whose approval ended meanwhile.
 */
export async function recordMerged(work: ProjectBatches, headSha: string): Promise<'ended'> {
  const { forge, options } = work;
  const { number, url, members } = required(work.open);
  if (number === undefined) throw new Error('A batch without a pull request can not have merged');
  const versions = await mergedVersions(work, headSha);
  // Somebody merged work of their own under its name.
  if (!versions) return recordClosed(work);
  const { named } = work;
  work.save(merged(work.record, number, options.now(), versions));
  options.tell(BATCH_WORDS.merged(named, versions.length));
  for (const member of members) {
    if (member.number === undefined || !versions.some(({ taskId }) => taskId === member.taskId)) continue;
    try {
      const own = await forge.changeFor(member.branch);
      if (own) await forge.close(own, BATCH_WORDS.superseded(named.label, url ?? ''));
    } catch (error) {
      console.warn(`[batches] closing the pull request of ${member.branch}: ${String(error)}`);
    }
  }
  await work.settleMerged();
  return 'ended';
}

/**
 * What the merged version carried: it may be the one before the last push, one whose push nobody heard of, or lie under
 * commits that somebody else put on top.
 */
async function mergedVersions(
  { project, forge, options, open }: ProjectBatches,
  headSha: string,
): Promise<readonly WrittenVersion[] | undefined> {
  const { branch, pushing, pushed, earlier } = required(open);
  const ours = [pushing, pushed, earlier].filter((push) => push !== undefined);
  const known = ours.find(({ head }) => head === headSha);
  if (known) return known.members;
  const heads = ours.map(({ head }) => head);
  // Once merged its branch may be gone, and the default branch holds what it had.
  const below =
    (await options.git.builtOnVersion(project, { branch, head: headSha }, heads)) ??
    (await options.git.builtOnVersion(
      project,
      { branch: await forge.defaultBranch(), head: headSha },
      heads,
    ));
  return ours.find(({ head }) => head === below)?.members;
}

/** Somebody closed its pull request: its changes wait in front of the line. */
export async function recordClosed(work: ProjectBatches): Promise<'ended'> {
  const { rebuilds = [], open, leftOut } = work.record;
  const told = rebuilds.filter(({ branch }) => branch === open?.branch).map(({ taskId }) => taskId);
  work.save(reopened(work.record, work.options.now()));
  await work.settle(leftOut.map(({ change }) => change.taskId).filter((task) => told.includes(task)));
  return 'ended';
}

export function required(open: OpenBatch | undefined): OpenBatch {
  if (!open) throw new Error('No batch is open');
  return open;
}
