import { sameGate, type TaskRecord } from '../../../shared/records/task.ts';
import type { CardService } from '../../cards/cardService.ts';
import { asksAbout } from '../../cards/steerwrightQuestion.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../../storage/inbox/recipients.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { keyedTask } from '../../wakes/tasks.ts';
import { factsOf } from '../../wakes/wakeWords.ts';
import type { CaptainStarts, SteerwrightForCrew } from '../crewCore.ts';
import type { CrewStarts } from './starts.ts';

export interface HeldStartsHost {
  readonly tasks: Pick<TaskService, 'atomic' | 'capture' | 'get' | 'note' | 'starts'>;
  readonly inbox: Pick<InboxStore, 'ack' | 'allFor' | 'enqueue' | 'get'>;
  readonly cards: Pick<CardService, 'snapshot' | 'offeredAt'>;
  readonly starts: Pick<CrewStarts, 'refusal' | 'startQueuedNow'>;
  readonly steerwright: () => Pick<SteerwrightForCrew, 'steerwrightCannotAnswer'>;
  readonly tellCaptain: (text: string, taskId: string) => void;
  readonly now: () => number;
}

interface HeldStart {
  /** The task as it stood when the captain pressed Start. */
  readonly task: TaskRecord;
  readonly since: number;
}

const TURN_FAILED = "your steerwright's turn failed";

/**
 * The Starts that the captain pressed and that the steerwright reads first, so that their standing directions apply. Each is
 * an open task's start attempt together with a wake on the steerwright's lane: as long as the attempt is there, the task
 * starts, whatever becomes of the wake.
 */
export class HeldStarts implements CaptainStarts {
  readonly #host: HeldStartsHost;
  /** By the wake's row. */
  readonly #held = new Map<number, HeldStart>();

  constructor(host: HeldStartsHost) {
    this.#host = host;
  }

  /** Takes up the Starts that the last run left on the lane, before a turn can read them. */
  resume(): void {
    const { tasks, inbox } = this.#host;
    for (const row of inbox.allFor(STEERWRIGHT_RECIPIENT)) {
      const start = factsOf(row, 'captain-start');
      if (start === undefined) continue;
      const task = tasks.get(start.task.id);
      if (task?.status === 'open') {
        tasks.starts.beginStartAttempt(task.id);
        this.#held.set(row.id, { task, since: start.at });
      } else inbox.ack([row.id]);
    }
  }

  /** Starts the task once the steerwright has read that the captain wants it, and at once where it can't. */
  press(task: TaskRecord): void {
    const { tasks, inbox, steerwright, now } = this.#host;
    const why = steerwright().steerwrightCannotAnswer();
    if (why !== undefined) {
      this.#carryOut(task.id, why);
      return;
    }
    const at = now();
    const facts = {
      kind: 'captain-start',
      task: keyedTask(task),
      move: 'start',
      at,
      from: 'task-card',
    } as const;
    const row = tasks.atomic(() => {
      tasks.starts.beginStartAttempt(task.id);
      return inbox.enqueue(STEERWRIGHT_RECIPIENT, { facts }, task.id, 'agent');
    });
    this.#held.set(row, { task, since: at });
  }

  turnEnded(rowIds: readonly number[], how: 'clean' | 'failed'): ReturnType<CaptainStarts['turnEnded']> {
    const { tasks } = this.#host;
    const finished = rowIds.filter((id) => this.#held.has(id));
    const wanted = finished.flatMap((id) => {
      const start = this.#held.get(id);
      const task = start && tasks.get(start.task.id);
      if (!start || !task) return [];
      if (task.status === 'active') tasks.capture.recordTaskCardClick(task.id, 'start-task');
      // An attempt that is gone was made in the turn, and came back with its reason.
      if (task.status !== 'open' || tasks.starts.startAttemptOf(task.id) === undefined) return [];
      if (!this.#isChanged(start, task)) return [task.id];
      tasks.starts.clearStartAttempt(task.id);
      return [];
    });
    return {
      finished,
      afterwards: () => {
        for (const id of finished) this.#held.delete(id);
        for (const id of wanted) this.#carryOut(id, how === 'failed' ? TURN_FAILED : undefined);
      },
    };
  }

  /** Carries out the Starts that no turn will read: their wake is gone, or the steerwright can't answer by now. */
  sweep(): void {
    const { tasks, inbox, steerwright } = this.#host;
    const rows = new Map([...this.#held].map(([row, { task }]) => [task.id, row]));
    for (const taskId of tasks.starts.startAttemptIds()) {
      if (tasks.get(taskId)?.status !== 'open') continue;
      const row = inbox.get(rows.get(taskId) ?? 0);
      if (row?.deliveredAt !== undefined) continue;
      const why =
        row && (steerwright().steerwrightCannotAnswer() ?? (row.failures > 0 ? TURN_FAILED : undefined));
      if (row && why === undefined) continue;
      if (row) inbox.ack([row.id]);
      this.#carryOut(taskId, why);
    }
    for (const row of this.#held.keys()) if (inbox.get(row) === undefined) this.#held.delete(row);
  }

  /** Whether the steerwright held the task in its turn, took it out of the queue, or asked the captain about it. */
  #isChanged({ task: before, since }: HeldStart, task: TaskRecord): boolean {
    const { cards } = this.#host;
    const isHeld = task.hold !== null && !sameGate(task.hold, before.hold);
    const isPutAside = task.startPolicy === 'on-request' && before.startPolicy !== 'on-request';
    const isStopped = task.stoppedAt !== null && task.stoppedAt !== before.stoppedAt;
    const isAsked = cards
      .snapshot()
      .some((card) => asksAbout(card, task.id) && (cards.offeredAt(card.id) ?? since) >= since);
    return isHeld || isPutAside || isStopped || isAsked;
  }

  /** `why` the captain's standing directions had no say in it, if they hadn't. */
  #carryOut(taskId: string, why: string | undefined): void {
    const { tasks, starts, tellCaptain } = this.#host;
    const task = tasks.get(taskId);
    if (task?.status !== 'open') return;
    const refusal = starts.refusal(task);
    if (refusal !== undefined) {
      tasks.starts.clearStartAttempt(taskId);
      tellCaptain(refusal, taskId);
      return;
    }
    tasks.atomic(() => {
      tasks.capture.recordTaskCardClick(taskId, 'start-task');
      if (why !== undefined) tasks.note(taskId, `started without applying your standing directions: ${why}`);
    });
    void starts.startQueuedNow(taskId);
  }
}
