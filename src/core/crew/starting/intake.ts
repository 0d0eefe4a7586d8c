import { randomUUID } from 'node:crypto';
import { errorWords } from '../../../shared/common/errorWords.ts';
import { givenFields } from '../../../shared/common/givenFields.ts';
import { crewPlanSkipped } from '../../../shared/i18n/messages.ts';
import { isClosedTask, type TaskGate, type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import type { SavedOrigin } from '../../../shared/records/taskOrigin.ts';
import { RUNS_ON_THIS_MAC } from '../../../shared/records/taskPolicies.ts';
import {
  INTELLIGENCE_LEVELS,
  type IntelligenceLevel,
  type WorkShape,
} from '../../../shared/records/workShape.ts';
import type { WorkPlaces } from '../../placed/workPlaces.ts';
import type { QuotaGates } from '../../quota/quota.ts';
import { escalationFloor } from '../../routing/tierTable.ts';
import type { NewTask } from '../../tasks/filing.ts';
import type { TaskRepo } from '../../tasks/policies.ts';
import { TaskGraphRefusal } from '../../tasks/refusals.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { isPanelWork } from '../../tasks/workInPlace.ts';
import type { CommissionedCrewmate, CommissionInput, StartAfter } from '../../tools/crewToolDelegate.ts';
import type { FiledWork } from '../../tools/filing.ts';
import { checkResultSchema } from '../../tools/resultSchema.ts';
import type { PlannedWork, TaskFieldEdits } from '../../tools/taskToolDelegate.ts';
import type { DescribedWork } from '../brief/taskBrief.ts';
import type { AssignedReview } from '../reports/review.ts';
import type { PanelBuilding } from './panelWork.ts';
import { branchFromSource, issueFromBasis, refuseOtherProject } from './workShape.ts';

export interface IntakeHost {
  readonly tasks: Pick<
    TaskService,
    | 'atomic'
    | 'capture'
    | 'create'
    | 'delivery'
    | 'get'
    | 'graph'
    | 'refreshPresentation'
    | 'resolve'
    | 'starts'
  >;
  readonly repos: { get(repoId: string): TaskRepo | undefined };
  readonly quotaGates: Pick<QuotaGates, 'quotaGateRefValid'>;
  readonly workPlaces: Pick<WorkPlaces, 'chosen'>;
  readonly brief: (work: DescribedWork, review?: AssignedReview) => string;
  /** Reads the version of a task's work that a review of it gets. */
  readonly assignReview: (builder: TaskRecord) => Promise<AssignedReview>;
  /** Starts a task that was just filed, behind the answer. */
  readonly startFiled: (taskId: string) => Promise<unknown>;
  readonly tellCaptain: (text: string, taskId: string) => void;
  /** Absent in a build that keeps no panels of the captain's own. */
  readonly building?: Pick<PanelBuilding, 'workspaceProject'> | undefined;
}

/** Where work came from that the steerwright files. */
export interface FiledFrom {
  readonly origin?: SavedOrigin | undefined;
  /** Written with the task or not at all. */
  readonly alongside?: (task: TaskRecord) => void;
}

export interface CrewmateHandle extends CommissionedCrewmate {
  /** Settles once the start that the filing began has run. */
  readonly started: Promise<unknown>;
}

/** The door for new work. Whatever a filing names is checked first, so a refused one leaves nothing behind. */
export class CrewIntake {
  readonly #host: IntakeHost;

  constructor(host: IntakeHost) {
    this.#host = host;
  }

  /** Files work and starts it, unless it must wait. The answer waits for the record, never for the start. */
  async commission(input: CommissionInput, from: FiledFrom = {}): Promise<CrewmateHandle> {
    const { tasks, startFiled } = this.#host;
    const { startAfter } = input;
    const checked = await this.#checked(input);
    const gate = startAfter && this.#gateOf(startAfter);
    const waitsFor = startAfter?.afterTask === undefined ? [] : [this.#waitFor(startAfter.afterTask)];
    const blockedBy = [...new Set([...checked.blockedBy, ...waitsFor])];
    if (!gate && blockedBy.length === 0) this.#refuseNoBranch(checked.shape);
    const task = this.#file(input, { ...checked, blockedBy }, { ...(gate && { gate }) }, from);
    const reason = checked.shape.skipped_plan_because;
    if (reason) this.#host.tellCaptain(crewPlanSkipped({ reason }), task.id);
    const { review } = checked;
    const assigned = review && { review: { head: review.head, uncommitted: review.uncommitted } };
    const waits = task.gate !== null || tasks.graph.waitingOn(task.id).length > 0;
    if (waits) return { taskId: task.id, crewmate: 'queued', started: Promise.resolve(), ...assigned };
    return { taskId: task.id, crewmate: 'starting', started: startFiled(task.id), ...assigned };
  }

  /** Files work that starts later. */
  async plan(input: PlannedWork, from: FiledFrom = {}): Promise<TaskRecord> {
    const { parent, startPolicy = 'on-request', priority } = input;
    const parentId = parent && this.#named(parent, 'parent').id;
    const checked = await this.#checked(input);
    return this.#file(input, checked, givenFields({ parentId, startPolicy, priority }), from);
  }

  /** Files a part of a program, which starts by itself once nothing that it names holds it. */
  async planPart(
    input: PlannedWork & Required<Pick<PlannedWork, 'parent'>>,
    difficulty: IntelligenceLevel,
  ): Promise<TaskRecord> {
    const checked = await this.#checked(input);
    const program = this.#named(input.parent, 'parent');
    if (isClosedTask(program)) throw new Error('the program has ended');
    return this.#file(input, checked, { parentId: program.id, difficulty }, {});
  }

  /** Whether a stronger model is left for work whose outcome was rejected. */
  canEscalate(reference: string): boolean {
    try {
      this.#escalate(reference, {});
      return true;
    } catch {
      return false;
    }
  }

  /** Refuses what an edit would have a task hand over or start from, where that can't be done. */
  async checkHandOff(
    { repoId, shape }: TaskRecord,
    { resultSchema, branchFrom }: HandOffEdits,
  ): Promise<void> {
    if (resultSchema && Object.keys(resultSchema).length > 0) {
      if (shape?.unsafe_data_reader) {
        throw new TaskGraphRefusal(
          'A reader of what strangers wrote reports in words alone: it has no typed result.',
        );
      }
      await asRefusal(() => checkResultSchema(resultSchema));
    }
    if (branchFrom) await asRefusal(() => branchFromSource(this.#host.tasks, branchFrom, repoId));
  }

  /** The graph moved beside any record, as when a hold is set or lifted. */
  graphChanged(taskId: string): void {
    this.#host.tasks.refreshPresentation([taskId]);
  }

  async #checked(work: FiledWork): Promise<CheckedWork> {
    const { intent, repoId: named = null, blockedBy = [], shape = {} } = work;
    if (named !== null && this.#host.repos.get(named) === undefined) {
      throw new Error(`Unknown repo_id "${named}". Use one of the context's repos, or leave it out.`);
    }
    refuseWhatCannotRun(work);
    const repoId = isPanelWork(work) ? await this.#panelProject() : named;
    if (shape.result_schema !== undefined) await checkResultSchema(shape.result_schema);
    const escalation = shape.escalate_from && this.#escalate(shape.escalate_from, shape);
    const source = shape.branch_from && branchFromSource(this.#host.tasks, shape.branch_from, repoId);
    const builder = shape.review_of && this.#named(shape.review_of, 'review_of');
    if (builder) refuseOtherProject(builder, 'review_of', repoId);
    const basis = shape.basis && this.#named(shape.basis, 'basis');
    const review = builder ? await this.#host.assignReview(builder) : undefined;
    const issue = issueFromBasis(basis || undefined) ?? shape.issue;
    return {
      // Words that the captain gave for an earlier attempt stand for the next one too.
      intent: escalation && intent.userWords === '' ? { ...intent, userWords: escalation.userWords } : intent,
      repoId,
      blockedBy: blockedBy.map((reference) => this.#named(reference, 'blocked_by').id),
      shape: givenFields({
        ...shape,
        ...(shape.unsafe_data_reader && { deliverable: 'answer' as const }),
        // What a panel's crewmate leaves is in the workspace already, and nobody merges it.
        ...(isPanelWork(work) && { deliverable: 'operation' as const }),
        issue,
        runs_on_ask: shape.runs_on_ask && this.#host.workPlaces.chosen(shape.runs_on_ask, repoId),
        branch_from: source ? taskHandle(source) : undefined,
        escalation: escalation ? escalation.step : undefined,
      }),
      ...(review && { review }),
    };
  }

  async #panelProject(): Promise<string> {
    const { building } = this.#host;
    if (building) return building.workspaceProject();
    throw new Error(
      "Personal panels are not available: there is no workspace for the captain's own panels yet.",
    );
  }

  #file(
    { title }: FiledWork,
    { intent, repoId, blockedBy, shape, review }: CheckedWork,
    filed: Partial<NewTask>,
    { origin, alongside }: FiledFrom,
  ): TaskRecord {
    const { tasks, brief } = this.#host;
    const id = randomUUID();
    return tasks.atomic(() => {
      const isShaped = Object.keys(shape).length > 0;
      const task = tasks.create({
        id,
        title,
        intent,
        repoId,
        blockedBy,
        ...(isShaped && { shape }),
        prompt: '',
        ...filed,
      });
      if (origin) tasks.capture.saveOrigin(id, origin);
      if (review) tasks.delivery.recordCheckFacts(id, { headSha: review.head });
      if (shape.escalation) tasks.starts.recordEscalation(shape.escalation, id);
      // The record says what of its basis is verified and where it came from, so the brief is written from it.
      tasks.starts.saveBrief(id, brief(task, review));
      const created = tasks.get(id) ?? task;
      alongside?.(created);
      return created;
    });
  }

  /** Work that starts at once needs the branch that it starts from to be there. */
  #refuseNoBranch({ branch_from: reference }: WorkShape): void {
    const source = reference && this.#host.tasks.resolve(reference);
    if (!source || isClosedTask(source) || source.branch !== '') return;
    const handle = taskHandle(source);
    throw new Error(
      `branch_from ${handle} has no branch yet: name ${handle} in blocked_by too, and this work starts once that is done.`,
    );
  }

  #escalate(reference: string, { premium_ask }: WorkShape) {
    const earlier = this.#named(reference, 'escalate_from');
    const handle = taskHandle(earlier);
    if (earlier.startedAt === null) {
      throw new Error(`${handle} has never run, so there is no outcome to escalate from. Start it instead.`);
    }
    const attempt = (earlier.shape?.escalation?.attempt ?? 0) + 1;
    const ranAt = INTELLIGENCE_LEVELS.find((level) => level === earlier.difficulty) ?? 'medium';
    const next = premium_ask ? { floor: 'premium' as const, attempt } : escalationFloor(ranAt, attempt);
    if ('refused' in next) throw new Error(`${handle} can't move to a stronger model: ${next.refused}.`);
    return {
      userWords: earlier.intent?.userWords ?? '',
      step: { from: handle, attempt, floor: next.floor satisfies IntelligenceLevel },
    };
  }

  #gateOf({ afterTask, whenQuotaResets, at }: StartAfter): TaskGate | undefined {
    if (afterTask !== undefined) return undefined;
    if (whenQuotaResets !== undefined) {
      if (!this.#host.quotaGates.quotaGateRefValid(whenQuotaResets)) {
        throw new Error(
          `Unknown quota scope "${whenQuotaResets}": name a provider whose account is signed in, or "bucket:" and a level of models.`,
        );
      }
      return {
        kind: 'quota-reset',
        ref: whenQuotaResets,
        reason: `waiting for the ${whenQuotaResets} quota`,
      };
    }
    if (at === undefined) throw new Error('start_after needs after_task, when_quota_resets, or at_time.');
    return { kind: 'at-time', until: at, reason: 'waiting for its start time' };
  }

  #waitFor(reference: string): string {
    const task = this.#host.tasks.resolve(reference);
    if (task) return task.id;
    throw new Error(`Unknown task "${reference}" in start_after. Use a task id from crew_status.`);
  }

  #named(reference: string, field: string): TaskRecord {
    const task = this.#host.tasks.resolve(reference);
    if (task) return task;
    throw new Error(`Unknown task "${reference}" in ${field}. Use a task id from crew_status.`);
  }
}

type HandOffEdits = Pick<TaskFieldEdits, 'resultSchema' | 'branchFrom'>;

/** An edit answers a refusal in words; a filing throws it. */
async function asRefusal(check: () => unknown): Promise<void> {
  try {
    await check();
  } catch (error) {
    throw new TaskGraphRefusal(errorWords(error));
  }
}

interface CheckedWork extends Required<Pick<FiledWork, 'intent'>> {
  readonly repoId: string | null;
  /** Ids. */
  readonly blockedBy: readonly string[];
  readonly shape: WorkShape;
  readonly review?: AssignedReview;
}

/** Refuses work that needs what this version of the app doesn't have, before anybody counts on it. */
function refuseWhatCannotRun({ intent, repoId, shape = {} }: FiledWork): void {
  const { program, runs_on_ask: computer, in_folder, unsafe_data_reader } = shape;
  const { result_schema, deliverable, branch } = shape;
  if (program && repoId === undefined) {
    throw new Error('A program runs its parts in a project: name its repo_id.');
  }
  const isElsewhere = computer && computer !== RUNS_ON_THIS_MAC;
  if (isElsewhere && (program || in_folder || unsafe_data_reader || isPanelWork({ intent }))) {
    throw new Error(`Such work runs only on the home, so nothing was filed for "${computer}".`);
  }
  if (in_folder && repoId === undefined) {
    throw new Error("Work in a project's own folder needs that project: name its repo_id.");
  }
  if (!unsafe_data_reader) return;
  if (result_schema) {
    throw new Error('A reader of what strangers wrote reports in words alone: leave result_schema out.');
  }
  if (
    isPanelWork({ intent }) ||
    deliverable === 'change' ||
    in_folder ||
    branch ||
    shape.review_of ||
    shape.branch_from
  ) {
    throw new Error(
      'A reader of what strangers wrote has no files and no shell, so it answers and changes nothing: file the change as a task of its own.',
    );
  }
}
