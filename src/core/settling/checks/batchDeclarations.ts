/*
 * Takes what a crewmate declares about its project's held batch: that it passed, that some changes
 * go back, that a fix is coming, or a fix beside either of the others. The declaration is parsed
 * and checked for contradictions, then held against the open batch and its members, and only then
 * handed to the batches. Refusals from these checks and from the batches come back as words for
 * the crewmate.
 */
import { z } from 'zod';
import { coveringApproval } from '../../../shared/records/mergeApproval.ts';
import { taskHandle } from '../../../shared/records/task.ts';
import { BATCH_DECLARATION_WORDS } from '../batchRoadWords.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';

type Host = Pick<SettleServiceHost, 'batches' | 'repoOf' | 'tasks'>;

const declarationSchema = z.object({
  fix: z.literal(true).optional(),
  passed: z.string().optional(),
  sendBack: z.array(z.object({ task: z.string(), reason: z.string() })).optional(),
  evidence: z.string(),
});

/** What a crewmate says of the held batch of its project. All of it is checked before any of it is recorded. */
export async function declareBatch(
  host: Host,
  taskId: string,
  declared: Readonly<Record<string, unknown>>,
): Promise<string> {
  const { tasks, batches } = host;
  const words = BATCH_DECLARATION_WORDS;
  const { fix = false, passed, sendBack = [], evidence } = declarationSchema.parse(declared);
  if (evidence.trim() === '') return words.evidence;
  if (!fix && passed === undefined && sendBack.length === 0) return words.one;
  if (passed !== undefined && sendBack.length > 0) return words.passedSentBack;
  const task = tasks.graph.mustResolve(taskId);
  const repo = host.repoOf(task);
  const open = repo && batches.open(repo.id);
  const held = open?.hold?.head;
  if (!repo || !open || held === undefined) return words.notHeld;
  // A pass must name the very version that is held, so one judged on another version isn't
  // recorded for this one.
  if (passed !== undefined && passed !== held) return words.passed('other-version', held);
  // A name that resolves to no task is kept as it was given. It then matches no member, and the
  // refusal below can quote it.
  const changes = sendBack.map(({ task: named, reason }) => ({
    named,
    reason: reason.trim(),
    taskId: tasks.resolve(named)?.id ?? named,
  }));
  const keyOf = (id: string) => {
    const member = tasks.get(id);
    return member ? taskHandle(member) : id;
  };
  const members = open.members.map((member) => member.taskId);
  const stranger = changes.find((change) => !members.includes(change.taskId));
  if (stranger) return words.notMember(stranger.named, members.map(keyOf));
  const unexplained = changes.find(({ reason }) => reason === '');
  if (unexplained) return words.reason(unexplained.named);

  // With members at versions A and B, a task standing at B gives no head here, while one that has
  // moved on to C gives C.
  const { headSha } = task.delivery ?? {};
  // The fix is still to come where the task's own version is the one that failed.
  const head = open.members.some((member) => member.head === headSha) ? undefined : headSha;
  if (changes.length > 0) {
    const back = { action: 'send-back' as const, head: held, changes };
    // With a fix on the way the others wait for it: without it they would only fail again.
    const awaited = fix ? { awaits: taskId, fix: { taskId, ...(head !== undefined && { head }) } } : {};
    const answer = await batches.answer(repo.id, back, awaited);
    if (answer !== undefined) return words.refused(answer);
    return fix ? words.sentBackAwaits(changes.length) : words.sentBack(changes.length);
  }
  // The pass goes first: if it is refused, the function returns before any fix is declared.
  const ended = passed === undefined ? undefined : await batches.declarePassed(repo.id, passed);
  if (ended !== undefined) return words.refused(ended);
  const lost = fix ? await batches.declareFix(repo.id, taskId, head, held) : undefined;
  if (lost !== undefined) return words.refused(lost);
  if (passed !== undefined) return words.passedRecorded(fix);
  return head !== undefined && coveringApproval(task.delivery, head) ? words.fixApproved : words.fix;
}
