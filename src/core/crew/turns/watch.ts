import { STEERWRIGHT_OWNER } from '../../../shared/records/event.ts';
import { isClosedTask } from '../../../shared/records/task.ts';
import { settledWithin } from '../../common/settledWithin.ts';
import type { InterruptedJob } from '../../jobs/jobRows.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../../storage/inbox/recipients.ts';
import { INBOX_ATTEMPT_MAX } from '../../storage/inbox/retryLadder.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { jobLostWake } from '../../wakes/jobs.ts';
import { laneText, renderWake } from '../../wakes/renderWake.ts';
import { CUT_TURN_WORDS } from '../../wakes/turns.ts';
import type { TypedWake, WakeBody } from '../../wakes/wake.ts';
import type { CrewTurnTaking, CrewWatching } from '../crewCore.ts';

/** How long the other lanes wait for one whose conversation is slow to open. */
const LANE_WAIT_MS = 60_000;

export interface CrewWatchHost {
  readonly inbox: Pick<
    InboxStore,
    | 'allFor'
    | 'deleteFor'
    | 'enqueue'
    | 'enqueueNews'
    | 'isPaused'
    | 'isServiceRecipient'
    | 'markEscalated'
    | 'recipientsWithRows'
    | 'spent'
    | 'transaction'
  >;
  readonly tasks: Pick<TaskService, 'get' | 'listActive'>;
  readonly turns: Pick<CrewTurnTaking, 'serveLane'>;
  readonly notify: (wake: TypedWake, taskId: string) => void;
  readonly tell: (text: string, taskId?: string) => void;
}

/** What the crew does between turns: it serves what waits on the tasks' lanes, and tells what can't be served. */
export class CrewWatch implements CrewWatching {
  readonly #host: CrewWatchHost;
  #sweep: Promise<void> | undefined;

  constructor(host: CrewWatchHost) {
    this.#host = host;
  }

  /** Serves what is due on every lane. Whoever asks while that goes on shares its end. */
  sweepInbox(): Promise<void> {
    this.#sweep ??= this.#sweepLanes().finally(() => {
      this.#sweep = undefined;
    });
    return this.#sweep;
  }

  /**
   * A turn that the last run cut is begun again by the words that it carried. Where it carried none, as when a client had
   * gone on by itself, its crewmate would stand still for ever.
   */
  wakeCutTurns(): void {
    const { inbox, tasks } = this.#host;
    for (const { id, kind, activity } of tasks.listActive()) {
      if (kind !== 'work' || activity !== 'interrupted' || inbox.isPaused(id)) continue;
      if (inbox.allFor(id).length === 0) inbox.enqueue(id, CUT_TURN_WORDS, undefined, 'agent');
    }
  }

  async sweepTaskLane(taskId: string): Promise<void> {
    const { inbox, tasks, turns, tell } = this.#host;
    const task = tasks.get(taskId);
    if (task === undefined) {
      const guidance = laneText(inbox.allFor(taskId));
      inbox.deleteFor(taskId);
      tell(`Guidance for a task that no longer exists was never delivered - the task is gone: ${guidance}`);
      return;
    }
    this.#setAside(taskId, task.title);
    await turns.serveLane(taskId);
  }

  /**
   * A job's end is its crewmate's next turn, but for one that was stopped: it reads that with the next words. A job that
   * outlived its task is only told.
   */
  deliverJobResult(taskId: string, wake: WakeBody): void {
    const { inbox, tasks, turns, tell } = this.#host;
    const task = tasks.get(taskId);
    if (task === undefined) {
      tell(`A background job finished after task ${taskId} ended; its output was set aside.`, taskId);
      return;
    }
    // The end of a task ends its jobs.
    if (isClosedTask(task)) return;
    inbox.enqueueNews(taskId, wake, 'agent');
    void turns.serveLane(taskId);
  }

  /** Whoever started what the last run left behind would wait for its end for ever. */
  tellLostJobs(lost: () => readonly InterruptedJob[]): void {
    const { inbox, tasks } = this.#host;
    inbox.transaction(() => {
      for (const job of lost()) {
        const { ownerId } = job;
        if (ownerId === STEERWRIGHT_OWNER) {
          inbox.enqueueNews(STEERWRIGHT_RECIPIENT, jobLostWake(job, 'steerwright'), 'agent');
        } else if (tasks.get(ownerId)?.status === 'active') {
          inbox.enqueueNews(ownerId, jobLostWake(job, 'crewmate'), 'agent');
        }
      }
    });
  }

  /** One lane after another, so that a start with many of them doesn't open every conversation at once. */
  async #sweepLanes(): Promise<void> {
    const { inbox } = this.#host;
    for (const recipient of inbox.recipientsWithRows()) {
      if (inbox.isServiceRecipient(recipient)) continue;
      try {
        await settledWithin(this.sweepTaskLane(recipient), LANE_WAIT_MS);
      } catch (error) {
        console.error(`[crew] The lane of task ${recipient} could not be served:`, error);
      }
    }
  }

  #setAside(taskId: string, title: string): void {
    const { inbox, notify } = this.#host;
    for (const row of inbox.spent(taskId, INBOX_ATTEMPT_MAX)) {
      inbox.transaction(() => {
        inbox.markEscalated(row.id);
        const task = { id: taskId, title };
        const { attempts } = row;
        const facts = { kind: 'guidance-set-aside', task, attempts, guidance: renderWake(row) } as const;
        notify({ facts }, taskId);
      });
    }
  }
}
