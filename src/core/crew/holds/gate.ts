import type { TaskRecord } from '../../../shared/records/task.ts';
import type { TaskEvent } from '../../../shared/records/taskEvent.ts';
import type { CardService } from '../../cards/cardService.ts';
import type { PutOffs } from '../../cards/putOffs.ts';
import { SoonOnce } from '../../common/soonOnce.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { STALL_WAKE_MS } from '../standing/ladderRungs.ts';
import { attempt } from '../starting/attempt.ts';
import { type DependencySteersHost, steerByDependencies } from './dependencySteers.ts';

export interface CrewGatesHost extends DependencySteersHost {
  readonly tasks: DependencySteersHost['tasks'] &
    Pick<TaskService, 'capture' | 'close' | 'listActive' | 'onChange' | 'placement' | 'turns'>;
  readonly cards: Pick<CardService, 'has'>;
  readonly putOffs: Pick<PutOffs, 'hear' | 'sweep'>;
  readonly now: () => number;
}

/** Ends what holds started work once its time has come, its card has gone, or the work that it waits for has closed. */
export class CrewGates {
  readonly #host: CrewGatesHost;

  constructor(host: CrewGatesHost) {
    this.#host = host;
  }

  /** What fails for one task stops no other. */
  sweep(now: number): void {
    const { tasks, putOffs } = this.#host;
    for (const task of tasks.listActive())
      attempt(`the gate of task ${task.id}`, () => this.#sweepTask(task, now));
    attempt('the look at cards without a task', () => this.#dropLeftRows());
    attempt('the look at what the captain put off', () => putOffs.sweep(now));
  }

  /** From now on what waits for a close goes on at once, not only when the clock comes round. */
  watch(): () => void {
    const { tasks, putOffs, now } = this.#host;
    const sweeping = new SoonOnce(() => this.sweep(now()));
    const unfollow = tasks.onChange((change) => {
      putOffs.hear(change);
      if (change.events.some(closes)) sweeping.ask();
    });
    return () => {
      unfollow();
      sweeping.cancel();
    };
  }

  /** Ends a task's hold until a time; its crewmate is to go on now, so the nudge is due. */
  endHold({ id, activity }: Pick<TaskRecord, 'id' | 'activity'>, why: string, now: number): void {
    const { placement, turns } = this.#host.tasks;
    placement.setHold(id, null, why);
    if (activity === 'idle') turns.restartIdle(id, now - STALL_WAKE_MS);
  }

  #sweepTask(task: TaskRecord, now: number): void {
    const { hold, gate } = task;
    if (hold?.kind === 'at-time' && (hold.until ?? 0) <= now) this.endHold(task, 'its time has come', now);
    if (gate?.kind === 'captain') this.#host.tasks.placement.settleGate(task.id);
    steerByDependencies(this.#host, task);
  }

  /** The row that stood for a card without a task ends with the card, also where a crash came between them. */
  #dropLeftRows(): void {
    const { tasks, cards } = this.#host;
    for (const { id, title, gate } of tasks.capture.cardRows()) {
      if (gate?.ref === undefined || cards.has(gate.ref)) continue;
      tasks.close(id, { status: 'dropped', reason: 'superseded', actor: 'host', text: title });
    }
  }
}

function closes({ kind, data }: TaskEvent): boolean {
  return kind === 'status' && (data?.status === 'done' || data?.status === 'dropped');
}
