import { randomUUID } from 'node:crypto';
import {
  type MergeAuthorization,
  type MergeRepairStep,
  standingAuthorization,
} from '../../../shared/records/mergeApproval.ts';
import { isClosedTask, type TaskRecord } from '../../../shared/records/task.ts';
import type { WorkShape } from '../../../shared/records/workShape.ts';
import { startFailureReason } from '../../crew/starting/startFailure.ts';
import { tierFor } from '../../routing/tierTable.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import { acceptRepair } from './acceptRepair.ts';

type Host = Pick<SettleServiceHost, 'approvals' | 'closings' | 'crew' | 'now' | 'tasks'>;

/** How long a merge waits for the verdict on its repair. */
export const ASSESSMENT_BOUND_MS = 2 * 60 * 60_000;

/** How long after an assessment that could not start the next one is filed. */
const START_RETRY_MS = 5 * 60_000;

const KEPT = 'kept';
const CHANGED = 'changed';
const FAILED = 'failed';
/** Alone, or set off from the reasons: "Kept reading" is no verdict. */
const VERDICT = new RegExp(
  `^[^\\p{L}]*(?:verdict[^\\p{L}]*)?(${KEPT}|${CHANGED})\\s*(?![\\p{L}\\p{N}\\s])`,
  'iu',
);

/** Has another crewmate judge a repair whose own crewmate can't say what it changed. */
export class RepairAssessments {
  readonly #host: Host;

  constructor(host: Host) {
    this.#host = host;
  }

  /** The approval waits from now on; the task that judges it is filed right behind this write. */
  begin(taskId: string, repair: MergeRepairStep): void {
    const { approvals, now } = this.#host;
    const assessorId = randomUUID();
    approvals.patchStanding(taskId, {
      undecided: { repair, assessment: { taskId: assessorId, at: now() } },
    });
    queueMicrotask(() => {
      try {
        this.#file(taskId, assessorId, repair);
      } catch (error) {
        console.error(`[settle] No assessment of task ${taskId}'s repair could be filed:`, error);
      }
    });
  }

  /** Takes an assessment away that nobody waits for any more. */
  retire(assessorId: string): void {
    const task = this.#host.tasks.get(assessorId);
    if (task && !isClosedTask(task)) this.#close(assessorId, 'dropped');
  }

  /** Takes the assessor's verdict, or ends the approval where none came in time. */
  settle(taskId: string): void {
    const { tasks, now } = this.#host;
    const { undecided } = this.#standing(taskId) ?? {};
    if (undecided?.repair === undefined) return;
    const { repair, assessment } = undecided;
    const verdict = this.#verdictOf(assessment.taskId);
    if (verdict === KEPT) {
      acceptRepair(this.#host, taskId, { ...repair, validation: { assessment: assessment.taskId } });
      this.#tell(taskId, repair.toHead, 'the approved change is as it was, and the approval covers it');
      this.#close(assessment.taskId, 'done');
    } else if (verdict === CHANGED) {
      this.#end(taskId, undecided, CHANGED, 'the independent assessment found the approved work changed');
      this.#close(assessment.taskId, 'done');
    } else if (now() - (assessment.at ?? 0) > ASSESSMENT_BOUND_MS) {
      this.#end(taskId, undecided, FAILED, 'the independent assessment of its repair did not finish');
      this.retire(assessment.taskId);
    } else if (tasks.get(assessment.taskId) === undefined) {
      // It could not start, or the app ended before it was filed.
      this.#file(taskId, assessment.taskId, repair);
    }
  }

  #standing(taskId: string): MergeAuthorization | undefined {
    const task = this.#host.tasks.get(taskId);
    return task && !isClosedTask(task) ? standingAuthorization(task.delivery) : undefined;
  }

  #file(builderId: string, assessorId: string, repair: MergeRepairStep): void {
    const { tasks, crew } = this.#host;
    if (this.#standing(builderId)?.undecided?.assessment.taskId !== assessorId) return;
    const builder = tasks.graph.mustResolve(builderId);
    const shape: WorkShape = { review_of: builder.id, kind: 'review', kind_source: 'host:assessment' };
    const words = briefOf(builder, repair);
    tasks.atomic(() => {
      tasks.create({
        id: assessorId,
        title: `Assess the repair of "${builder.title}"`,
        prompt: words,
        intent: {
          goal: `Assess whether bringing "${builder.title}" up to date kept the approved change.`,
          userWords: builder.intent?.userWords ?? '',
          deliveryNote: words,
        },
        repoId: builder.repoId,
        parentId: builder.id,
        difficulty: tierFor(shape).bucket ?? 'high',
        shape,
        actor: 'host',
      });
      // It judges this very version, whatever its builder commits meanwhile.
      tasks.delivery.recordCheckFacts(assessorId, { headSha: repair.toHead });
    });
    crew.starts
      .startFresh(assessorId)
      .catch((error: unknown) => this.#notStarted(builderId, assessorId, error));
  }

  /** Its record is gone: it is filed again with a later look at the approval, until its time is up. */
  #notStarted(builderId: string, assessorId: string, error: unknown): void {
    console.error(`[settle] The assessment of task ${builderId}'s repair did not start:`, error);
    const { tasks, approvals, crew, now } = this.#host;
    if (crew.sessions.isClosing) return;
    if (this.#standing(builderId)?.undecided?.assessment.taskId !== assessorId) return;
    tasks.atomic(() => {
      approvals.patchStanding(builderId, { retryAt: now() + START_RETRY_MS });
      const why = startFailureReason(error);
      tasks.note(builderId, `Nobody could begin to assess its repair, which is tried again: ${why}`, {
        news: true,
      });
    });
  }

  /** A report says the verdict with one word on its first line; any other tells how the reading goes. */
  #verdictOf(assessorId: string): string | undefined {
    for (const { kind, text } of this.#host.tasks.timeline(assessorId).toReversed()) {
      if (kind !== 'report') continue;
      const [first = ''] = text.trim().split('\n');
      const word = VERDICT.exec(first)?.[1]?.toLowerCase();
      if (word !== undefined) return word;
    }
    return undefined;
  }

  #end(
    taskId: string,
    undecided: NonNullable<MergeAuthorization['undecided']>,
    verdict: string,
    reason: string,
  ): void {
    const { tasks, approvals } = this.#host;
    const assessment = { ...undecided.assessment, verdict };
    tasks.atomic(() => {
      approvals.patchStanding(taskId, { undecided: { ...undecided, assessment } });
      approvals.endAuthorization(taskId, 'invalidated', reason, { feed: true, holds: true });
    });
    this.#tell(taskId, undecided.repair?.toHead ?? '', verdict);
  }

  #tell(taskId: string, head: string, verdict: string): void {
    void this.#host.crew.steer
      .steerInternal(taskId, { facts: { kind: 'repair-assessed', head, verdict } })
      .catch((error: unknown) =>
        console.error(`[settle] Task ${taskId}'s crewmate did not hear of its repair:`, error),
      );
  }

  #close(assessorId: string, status: 'done' | 'dropped'): void {
    const reason = status === 'done' ? 'finished' : 'superseded';
    void this.#host.closings
      .closeTask(assessorId, { status, reason, actor: 'host' })
      .catch((error: unknown) =>
        console.error(`[settle] The assessment ${assessorId} could not be closed:`, error),
      );
  }
}

function briefOf(
  { title }: TaskRecord,
  { fromHead, toHead, newBase, changedPaths, evidence }: MergeRepairStep,
): string {
  return [
    `The user approved the merge of "${title}" at ${fromHead}. Its crewmate then brought it up to date with ${newBase}, which made it ${toHead}, and can't say whether that changed the approved work.`,
    `Compare what both versions do to the branch that they go into: git diff ${newBase}...${toHead} with the same diff at ${fromHead}. Change nothing.`,
    changedPaths.length > 0 && `Paths that its crewmate names as changed: ${changedPaths.join(', ')}`,
    `Its crewmate's words: ${evidence}`,
    `Begin your report with one word on its first line: "${KEPT}" when the user would get exactly what they approved, "${CHANGED}" when not or when you can't tell. Give your reasons under it.`,
  ]
    .filter(Boolean)
    .join('\n');
}
