import type { Card } from '../../../shared/cards/card.ts';
import { type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import type { DecisionStore } from '../../storage/decisionStore.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../../storage/inbox/recipients.ts';
import { INBOX_ATTEMPT_MAX } from '../../storage/inbox/retryLadder.ts';
import { toldToAgents } from '../../tasks/readerWords.ts';
import { finishedOpenWake } from '../../wakes/idle.ts';
import { checkBackAsk, jobBoundWake } from '../../wakes/jobs.ts';
import { stillDownOnce, stillDownWake } from '../../wakes/outages.ts';
import { renderWake } from '../../wakes/renderWake.ts';
import { keyedTask } from '../../wakes/tasks.ts';
import type { TypedWake } from '../../wakes/wake.ts';
import type { BackgroundJob, BackgroundWork } from '../backgroundWork.ts';
import { type CrewHolds, type CrewSteering, SUPERVISOR_STEER, type TaskRuntime } from '../crewCore.ts';

const MINUTE_MS = 60_000;
/** For how long a background job counts as its task moving. */
export const JOB_BOUND_MS = 120 * MINUTE_MS;
/** When a crewmate is asked how long its job will take, so that it can say so before the bound. */
const CHECK_BACK_ASK_MS = 60 * MINUTE_MS;
/** How long a provider fails a crewmate before the steerwright hears that it still does. */
export const STILL_DOWN_MS = 15 * MINUTE_MS;
/** How long finished work stays open before the steerwright hears of it again. */
const FINISHED_OPEN_MS = 60 * MINUTE_MS;

export interface LadderNewsHost {
  readonly backgroundWork: BackgroundWork;
  readonly inbox: Pick<InboxStore, 'deliverable' | 'enqueueWake' | 'outage' | 'woken'>;
  readonly decisions: Pick<DecisionStore, 'recordSupervision'>;
  readonly runtimeOf: (taskId: string) => TaskRuntime | undefined;
  readonly steer: Pick<CrewSteering, 'keep'>;
  readonly holds: CrewHolds;
}

/** What the steerwright hears once of an idle crewmate's task, beside the ladder's rungs. */
export class LadderNews {
  readonly #host: LadderNewsHost;

  constructor(host: LadderNewsHost) {
    this.#host = host;
  }

  /** Whether a background job moves the task. One that runs past its bound is told, and no longer does. */
  jobsMove(task: TaskRecord, now: number): boolean {
    const { backgroundWork, inbox, decisions } = this.#host;
    const running = backgroundWork(task.id);
    const isWithin = ({ startedAt }: BackgroundJob) => startedAt > now - JOB_BOUND_MS;
    const [oldest] = running;
    const wake = oldest && !isWithin(oldest) && jobBoundWake(task, oldest, now);
    if (wake && !inbox.woken(task.id, wake.once)) {
      const summary = 'a background job no longer counts as the task moving.';
      decisions.recordSupervision(
        { taskId: task.id, rule: 'job-bound', verdict: 'captain', summary, wake: asServed(wake) },
        () => this.#tell(task, wake),
      );
    }
    return running.some(isWithin);
  }

  /** Asks a crewmate whose task only a long job moves when to look at it again. */
  askAboutJob(task: TaskRecord, now: number): void {
    const { backgroundWork, inbox, steer } = this.#host;
    const job = backgroundWork(task.id).find(({ startedAt }) => startedAt > now - JOB_BOUND_MS);
    if (job?.command === undefined || now - job.startedAt < CHECK_BACK_ASK_MS) return;
    const ask = checkBackAsk({ ...job, command: job.command }, now, JOB_BOUND_MS);
    if (!inbox.woken(task.id, ask.once)) void steer.keep(task.id, ask, SUPERVISOR_STEER)(true);
  }

  /** Tells that the provider still fails the crewmate. A lane that waits for its computer's update hears of it later. */
  tellOutage(task: TaskRecord, now: number): void {
    const { inbox, holds, runtimeOf } = this.#host;
    const { failures, since } = inbox.outage(task.id);
    if (since === null || now - since < STILL_DOWN_MS || inbox.woken(task.id, stillDownOnce(since))) return;
    const hold = holds.laneHold(task.id);
    if (hold?.kind === 'model' && hold.cause === 'update') return;
    const crewmate = runtimeOf(task.id)?.label ?? `the crewmate on ${taskHandle(task)}`;
    this.#tell(task, stillDownWake({ ...task, crewmate }, { since, failures }, now));
  }

  /** Tells that work which was declared finished is still open, while nothing else of it is left to come. */
  tellFinished(task: TaskRecord, finishedAt: number, cards: readonly Card[], now: number): void {
    const isDecided = cards.every(({ actions, ended }) => actions.length === 0 || ended);
    const isReminded = (task.delivery?.checkBack?.until ?? 0) > now;
    if (now - finishedAt < FINISHED_OPEN_MS || !isDecided || isReminded) return;
    const waiting = this.#host.inbox
      .deliverable(task.id, INBOX_ATTEMPT_MAX)
      .map((wake) => toldToAgents(task, renderWake(wake), now));
    const wake = finishedOpenWake(keyedTask(task), { finishedAt, now, waiting });
    if (!this.#host.inbox.woken(task.id, wake.once)) this.#tell(task, wake);
  }

  #tell({ id }: TaskRecord, wake: TypedWake): void {
    this.#host.inbox.enqueueWake(STEERWRIGHT_RECIPIENT, wake, 'agent', id);
  }
}

/** What goes out, as a decision is kept with it. */
export function asServed(wake: TypedWake) {
  return { facts: wake.facts, words: renderWake(wake) };
}
