import { randomUUID } from 'node:crypto';
import type { AskRecord } from '../../../shared/records/ask.ts';
import {
  isClosedTask,
  type TaskActor,
  type TaskGate,
  type TaskRecord,
  taskHandle,
} from '../../../shared/records/task.ts';
import type { WorkShape } from '../../../shared/records/workShape.ts';
import { ForgeAuthRequiredError } from '../../forge/failures.ts';
import type { WorkPlaces } from '../../placed/workPlaces.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import { NO_MODEL_HOLD } from '../../tasks/gates.ts';
import { TaskGraphRefusal } from '../../tasks/refusals.ts';
import { signInGate } from '../../tasks/signInGate.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { TypedWake, WakeBody } from '../../wakes/wake.ts';
import type { TaskWorkspace } from '../../workspace/workspace.ts';
import type { DescribedWork } from '../brief/taskBrief.ts';
import { BRIEF_REF, type CrewConversations, type CrewStarting } from '../crewCore.ts';
import type { AssignedReview } from '../reports/review.ts';
import { lowerLevelLine } from './lowerLevel.ts';
import { startFailureReason } from './startFailure.ts';
import {
  carriesPictures,
  NoModelError,
  ReasoningWaitError,
  type RouteAsk,
  routedBy,
  type StartRoute,
} from './startRoute.ts';
import { type KindClassifier, kindIsOpen, kindOfWork } from './workKind.ts';

export interface CrewStartsHost {
  readonly tasks: TaskService;
  readonly inbox: Pick<InboxStore, 'enqueue' | 'resume' | 'withdraw'>;
  readonly conversations: Pick<CrewConversations, 'open'>;
  readonly places: Pick<WorkPlaces, 'computerOf' | 'reaches' | 'whyNot'>;
  readonly copyFor: (task: TaskRecord) => Promise<TaskWorkspace>;
  readonly route: (current: () => TaskRecord, ask: RouteAsk) => Promise<StartRoute>;
  readonly brief: (work: DescribedWork, review?: AssignedReview) => string;
  /** Reads the version that a review was given. */
  readonly assignReview: (builder: TaskRecord, assigned?: string) => Promise<AssignedReview>;
  /** Without it nobody knows the kind of work. */
  readonly classifier?: KindClassifier;
  /** Whether the captain has a model for this level. */
  readonly isPlaced: (level: string) => boolean;
  /** Takes away the copy of a task that closed while it was starting. */
  readonly removeCopy: (taskId: string) => Promise<unknown>;
  readonly tellSteerwright: (wake: TypedWake, taskId: string) => void;
  readonly tellCaptain: (text: string, taskId: string) => void;
}

/** Why a task starts. */
interface StartCause {
  /** Its wait ended by itself. */
  readonly isQueued: boolean;
  /** Somebody wants it now, on whatever can serve it. */
  readonly takesLower?: boolean;
  /** The app filed it for this very start: without one there is no use for its record. */
  readonly isFresh?: boolean;
}

const COULD_NOT = 'Could not commission a crewmate: ';

/** Turns filed tasks into working crewmates: each start goes through one claim, and one that fails is undone whole. */
export class CrewStarts {
  readonly #host: CrewStartsHost;
  /** Starts that failed while the record could not be written, each with what takes it back. */
  readonly #failed = new Map<string, () => Promise<void>>();
  #stopped = false;

  constructor(host: CrewStartsHost) {
    this.#host = host;
  }

  /** The app closes: a start that breaks off now is settled by the next run. */
  stop(): void {
    this.#stopped = true;
  }

  /** Takes back the starts that failed. What the record can't take now is tried again at the next call. */
  async takeBackFailed(): Promise<void> {
    for (const [taskId, takeBack] of this.#failed) {
      if (this.#stopped) return;
      this.#failed.delete(taskId);
      try {
        await takeBack();
      } catch (error) {
        this.#failed.set(taskId, takeBack);
        console.error(`[crew] The start of task ${taskId} could not be taken back:`, error);
        return;
      }
    }
  }

  /** Starts a task that was just filed. */
  startFiled(taskId: string): Promise<void> {
    return this.#run(taskId, { isQueued: false });
  }

  dispatchQueuedTask(taskId: string): Promise<void> {
    return this.#run(taskId, { isQueued: true });
  }

  /** Starts work that the app files itself; rejects with why it can't, and the record is gone then. */
  async startFresh(taskId: string): Promise<void> {
    await this.#run(taskId, { isQueued: false, isFresh: true });
  }

  async startQueuedNow(reference: string): Promise<string> {
    const task = this.#host.tasks.resolve(reference);
    if (task === undefined) return `No task has the key or id "${reference}".`;
    const refusal = this.refusal(task);
    if (refusal !== undefined) return refusal;
    void this.#run(task.id, { isQueued: false, takesLower: true });
    return `${named(task)} is starting.`;
  }

  async startAgain(
    taskId: string,
    actor: TaskActor = 'steerwright',
  ): Promise<Awaited<ReturnType<CrewStarting['startAgain']>>> {
    const { tasks } = this.#host;
    try {
      const closed = tasks.graph.mustResolve(taskId);
      const shape = closed.shape && shapeAgain(closed.shape);
      const task = tasks.starts.startAgain(closed.id, { id: randomUUID(), shape, actor });
      return { ok: true, task, started: this.startQueuedNow(task.id) };
    } catch (error) {
      if (error instanceof TaskGraphRefusal) return { ok: false, text: error.message };
      throw error;
    }
  }

  /** Why the task can't start now. */
  refusal(task: TaskRecord): string | undefined {
    if (isClosedTask(task)) {
      return `${named(task)} is closed. To have its work done again, start it as a new task: update_task with start_again.`;
    }
    if (task.kind !== 'work') return `${named(task)} is no work that could start.`;
    if (task.status === 'active') return `${named(task)} has started already.`;
    const { graph } = this.#host.tasks;
    const [wait] = [...graph.waitingOn(task.id), ...graph.children(task.id).filter(isLive)];
    if (wait) return `Cannot start ${named(task)} now: it waits on ${named(wait)}.`;
    const away = this.#host.places.whyNot(task);
    return away && `Cannot start ${named(task)} now: it ${away}.`;
  }

  /** Runs the one start that the claim allows. Everybody who comes second finds nothing to do. */
  async #run(taskId: string, cause: StartCause): Promise<void> {
    const { tasks, inbox, places } = this.#host;
    const isClaimed = tasks.atomic(() => {
      const task = tasks.get(taskId);
      // It waits for its computer, and never runs here instead.
      if (task === undefined || !places.reaches(task)) return false;
      if (!tasks.starts.claimForDispatch(taskId)) return false;
      tasks.placement.setDevice(taskId, places.computerOf(task));
      // Whoever stopped an earlier start of it doesn't stop this one.
      inbox.resume(taskId);
      // Whoever runs programs sets its script going once the record says that it runs.
      if (isProgram(tasks.get(taskId))) tasks.turns.setActivity(taskId, 'running');
      else tasks.starts.beginStartAttempt(taskId);
      return true;
    });
    if (!isClaimed || isProgram(tasks.get(taskId))) return;
    try {
      await this.#start(taskId, cause);
    } catch (error) {
      this.#failed.set(taskId, () => this.#takeBack(taskId, error, cause));
      await this.takeBackFailed();
      if (cause.isFresh) throw error;
    }
  }

  async #start(taskId: string, cause: StartCause): Promise<void> {
    const { tasks, conversations, copyFor, route, classifier } = this.#host;
    const current = () => this.#live(taskId);
    // While a model says what kind of work it is, git prepares the working copy.
    const early = classifier && kindIsOpen(current()) ? copyFor(current()) : undefined;
    const ask = { takesLower: cause.takesLower === true, hasPictures: carriesPictures(taskId, tasks) };
    const routing = async () => {
      tasks.placement.recordShape(taskId, await kindOfWork(current(), classifier));
      return { by: routedBy(current()), route: await route(current, ask) };
    };
    const [prepared, first] = await Promise.allSettled([early, routing()]);
    if (first.status === 'rejected') throw first.reason;
    if (prepared.status === 'rejected') throw prepared.reason;
    let routed = first.value;
    const copy = prepared.value ?? (await copyFor(current()));
    const review = await this.#reviewOf(current());
    while (routed.by !== routedBy(current())) {
      routed = { by: routedBy(current()), route: await route(current, ask) };
    }
    this.#dispatch(current(), copy, routed.route, review);
    await conversations.open(current());
    this.#tellStarted(current(), routed.route, cause);
  }

  async #reviewOf({ shape, delivery }: TaskRecord): Promise<AssignedReview | undefined> {
    const { tasks, assignReview } = this.#host;
    const builder = shape?.review_of === undefined ? undefined : tasks.resolve(shape.review_of);
    return builder && assignReview(builder, delivery?.headSha);
  }

  /** The record and the brief's row are one write: a crewmate that is there has its brief, and only one. */
  #dispatch(
    task: TaskRecord,
    { cwd, branch, repoDir, acquired }: TaskWorkspace,
    { model, accountId, result, taken }: StartRoute,
    review: AssignedReview | undefined,
  ): void {
    const { tasks, inbox, brief } = this.#host;
    const { id } = task;
    tasks.atomic(() => {
      const text = brief(task, review);
      // Words without an intent behind them can't be written anew, so they stay as they were filed.
      if (task.intent) tasks.starts.saveBrief(id, text);
      tasks.starts.dispatch(id, {
        ...{ repoDir, worktreeDir: cwd, branch, model },
        // Another computer takes an account of its own.
        accountId: task.deviceId === null ? accountId : null,
        elsewhere: task.deviceId !== null,
        assignee: this.#nextName(),
        reasoning: task.shape?.override_reasoning,
        level: result.servedBucket,
      });
      tasks.starts.clearStartAttempt(id);
      if (acquired) tasks.note(id, copyLine(acquired.base), { news: false });
      tasks.recordBrief(id, text);
      inbox.withdraw(id, BRIEF_REF);
      inbox.enqueue(id, withPictures(text, tasks.capture.messageBehind(id)), BRIEF_REF, 'agent');
    });
    if (task.deviceId === null) taken();
  }

  /** The lowest number that no crewmate at work has. */
  #nextName(): string {
    const names = new Set(this.#host.tasks.listActive().map(({ assignee }) => assignee));
    for (let number = 1; ; number += 1) {
      const name = `crewmate ${number}`;
      if (!names.has(name)) return name;
    }
  }

  #tellStarted(task: TaskRecord, { model, named: asked, result }: StartRoute, cause: StartCause): void {
    const { tellSteerwright, tellCaptain, isPlaced } = this.#host;
    const { id, title } = task;
    const lower = lowerLevelLine(title, result, isPlaced(result.bucket));
    if (lower) tellCaptain(lower, id);
    if (asked === undefined) return;
    const taken = {
      task: { id, title },
      model: `${model.provider}/${model.id}`,
      ...(!asked.served && { unavailable: asked.model }),
    };
    tellSteerwright(
      {
        facts: cause.isQueued
          ? { kind: 'queued-started', ...taken }
          : { kind: 'named-model-started', ...taken },
      },
      id,
    );
  }

  /** The task is back and the steerwright told in one write: a start that failed is heard of once. */
  async #takeBack(taskId: string, error: unknown, { isFresh = false }: StartCause): Promise<void> {
    const { tasks, inbox, removeCopy } = this.#host;
    const hold = holdOf(error);
    const reason = startFailureReason(error);
    const isBack = tasks.atomic(() => {
      inbox.withdraw(taskId, BRIEF_REF);
      const back = hold ? ({ kind: 'held', gate: hold } as const) : ({ kind: 'failed', reason } as const);
      if (!tasks.starts.returnStart(taskId, back)) return false;
      if (!isFresh) this.#tellNotStarted(taskId, error, reason);
      return true;
    });
    if (isBack && !isFresh) return;
    await removeCopy(taskId);
    if (isBack) tasks.archive.discardFailedSpawn(taskId);
  }

  #tellNotStarted(taskId: string, error: unknown, reason: string): void {
    const { tasks, tellSteerwright } = this.#host;
    const task = { id: taskId, title: tasks.get(taskId)?.title ?? '' };
    if (error instanceof ReasoningWaitError) {
      tellSteerwright(
        { facts: { kind: 'reasoning-wait', task, ...error.wait }, once: 'reasoning-wait' },
        taskId,
      );
    } else if (error instanceof NoModelError) {
      tellSteerwright({ facts: { kind: 'model-wait', task, why: reason }, once: 'model-wait' }, taskId);
    } else if (holdOf(error) === undefined) {
      tellSteerwright({ facts: { kind: 'queued-start-failed', task, error: COULD_NOT + reason } }, taskId);
    }
  }

  #live(taskId: string): TaskRecord {
    const task = this.#host.tasks.get(taskId);
    if (task === undefined) throw new Error('The task is gone.');
    if (isClosedTask(task)) throw new Error(`${named(task)} closed while it was starting.`);
    if (this.#stopped) throw new Error('The app is closing.');
    return task;
  }
}

function isProgram(task: TaskRecord | undefined): boolean {
  return task?.shape?.program !== undefined;
}

function isLive(task: TaskRecord): boolean {
  return !isClosedTask(task);
}

function named(task: Pick<TaskRecord, 'id' | 'key' | 'title'>): string {
  return `${taskHandle(task)} "${task.title}"`;
}

/** The pictures of the captain's message go with the words that came of it. */
function withPictures(words: string, message: AskRecord | undefined): WakeBody {
  const attachments = message?.attachments ?? [];
  return attachments.length === 0 ? words : { facts: { kind: 'brief', words, attachments } };
}

/** What a start waits for that is no failure. */
function holdOf(error: unknown): TaskGate | undefined {
  if (error instanceof ForgeAuthRequiredError) return signInGate(error);
  if (error instanceof NoModelError) return { kind: NO_MODEL_HOLD, reason: error.message };
  if (!(error instanceof ReasoningWaitError)) return undefined;
  return { kind: 'quota-reset', ref: `bucket:${error.wait.requested}`, reason: error.message };
}

function copyLine({ sha, ...origin }: NonNullable<TaskWorkspace['acquired']>['base']): string {
  const from = `Its working copy starts at ${sha.slice(0, 7)}`;
  if (origin.fetch !== 'failed') return `${from}.`;
  return `${from}, the newest commit known here: ${startFailureReason(origin.reason)}`;
}

/** What was asked of the work holds for its replacement; what an earlier start or another computer left does not. */
function shapeAgain(shape: WorkShape): WorkShape {
  const {
    computer_move: _m,
    home_copy: _h,
    program_part: _p,
    program,
    basis_verified: _b,
    in_place: _i,
    // These speak of tasks that it waited for, and its replacement waits for none.
    needs_merge: _n,
    start_at_approval: _s,
    ...asked
  } = shape;
  if (program === undefined) return asked;
  const { script, args, bound } = program;
  return { ...asked, program: { script, args, bound } };
}
