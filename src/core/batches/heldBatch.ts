import { sameValue } from '../../shared/common/sameValue.ts';
import type { BatchTrial } from '../../shared/records/batch.ts';
import { isOpenCheck } from '../../shared/records/changeChecks.ts';
import type { ForgePull } from '../forge/forge.ts';
import { BATCH_WORDS } from './batchWords.ts';
import { publishBatch, required } from './formBatch.ts';
import { combineOnward, type PassStep } from './mergeBatch.ts';
import type { ProjectBatches } from './projectBatches.ts';
import { declarationOf, fixWaits } from './record/fixes.ts';
import { enqueue } from './record/line.ts';

/** Whether a batch's hold ends, and what a fix that is on the way makes of it. */
export async function readHeld(work: ProjectBatches, pull: ForgePull): Promise<PassStep> {
  const { hold, passed, stale } = required(work.open);
  if (!hold) return 'goes-on';
  if (stale) {
    // What has left the batch is in the held version still, so that goes in no more, whatever its checks say.
    work.keepHold();
    return fixWaits(work.record) ? combineOnward(work, pull, 'line') : 'open';
  }
  if (passed === hold.head) {
    if (pull.headSha === hold.head) return 'goes-on';
    // A run of a fix left its own version on the branch.
    work.patch({ trial: undefined });
    await publishBatch(work);
    return 'open';
  }
  takeApprovedFix(work);
  const trial = await readTrial(work, pull);
  if (trial !== undefined) return trial;
  if (fixWaits(work.record)) return combineOnward(work, pull, 'line');
  if (hold.reason !== 'checks') return hold.reread ? 'goes-on' : 'open';
  if (await runAgain(work)) return 'goes-on';
  await startTrial(work);
  return 'open';
}

/**
 * Whether the checks that held the batch run again, or have passed since. Two can have the same name, and as long as one of
 * all is failed, the batch stays held; what is known of it then is as new as this look.
 */
async function runAgain(work: ProjectBatches): Promise<boolean> {
  const { hold, head, trial } = required(work.open);
  // On the host the branch stands at the fix's run.
  if (!hold || trial) return false;
  const { items, overall, failed, notRun } = await work.checksAt(head);
  if (overall === 'red') {
    const now = { ...hold, checks: [...failed], ...(notRun && { notRun: [...notRun] }) };
    if (!sameValue(now, hold)) work.patch({ hold: now });
    return false;
  }
  const runsAgain = items.some((check) => hold.checks.includes(check.name) && isOpenCheck(check));
  if (overall !== 'green' && !runsAgain) return false;
  work.patch({ hold: undefined });
  return true;
}

/** A fix whose own merge reads that its run failed puts nothing in line itself. */
function takeApprovedFix(work: ProjectBatches): void {
  const { record, options } = work;
  const { trial } = required(record.open);
  const change = trial?.failed && options.tasks.approvedChange(trial.task);
  if (change && options.tasks.approval(change.taskId, change.head)) work.save(enqueue(record, change));
}

/** What the run of a fix means for the batch; nothing where it means none. */
async function readTrial(work: ProjectBatches, pull: ForgePull): Promise<PassStep | undefined> {
  const { options } = work;
  const { trial } = required(work.open);
  if (!trial) return undefined;
  if (options.tasks.isClosed(trial.task)) return undefined;
  const { overall, failed } = await work.checksAt(trial.head);
  if (overall === 'red') {
    if (!trial.failed) tellFailed(work, trial, failed);
    return undefined;
  }
  if (trial.failed) {
    const { failed: _failed, ...running } = trial;
    work.patch({ trial: running });
  }
  const fix = work.record.line.find(({ taskId, head }) => taskId === trial.task && head === trial.version);
  const isBehind = pull.readiness === 'behind' || pull.readiness === 'conflict';
  if (!fix || overall !== 'green' || isBehind) return undefined;
  const { members } = required(work.open);
  work.save({ ...work.record, line: work.record.line.filter((change) => change !== fix) });
  work.patch({
    head: trial.head,
    members: [...members, { ...fix, commit: trial.head }],
    ...{ hold: undefined, trial: undefined, undescribed: true },
  });
  await publishBatch(work);
  return 'goes-on';
}

function tellFailed(work: ProjectBatches, trial: BatchTrial, failed: readonly string[]): void {
  work.patch({ trial: { ...trial, failed: [...failed] } });
  work.options.tasks.trialFailed(required(work.open), { ...trial, failed }, work.named.label);
  work.options.tell(BATCH_WORDS.trialFailed(work.named, failed));
}

/**
 * Runs the batch's checks with a fix that nobody approved yet, once its story is confirmed on its branch. Of several fixes
 * that of the task which repairs the batch goes first, and no other takes its place.
 */
async function startTrial(work: ProjectBatches): Promise<void> {
  await work.settlePush();
  const { project, options, record } = work;
  const { fixes = [], held } = record;
  const open = required(record.open);
  const { tasks, git, now } = options;
  const { repair = '', trial } = open;
  for (const task of fixes.includes(repair) ? new Set([repair, ...fixes]) : fixes) {
    const fix = tasks.isClosed(task) ? undefined : tasks.confirmedChange(task);
    if (!fix || declarationOf(record, fix) === undefined) continue;
    if (fix.head === trial?.version && open.pushed?.head === trial.head) return;
    if ((await git.builtOnVersion(project, fix, [open.head])) !== open.head) continue;
    const head = await git.withFix(project, open.head, fix, now());
    await git.keep(project, [head, open.head, ...held]);
    work.patch({ trial: { task, version: fix.head, head } });
    await work.push(head, [...open.members, { taskId: task, head: fix.head, commit: head }]);
    return;
  }
}
