import { isClosedTask, type TaskRecord } from '../../../shared/records/task.ts';
import type { TaskEvent } from '../../../shared/records/taskEvent.ts';
import { LoopTurns } from '../../common/loopTurns.ts';
import { SoonOnce } from '../../common/soonOnce.ts';
import type { QuotaGates } from '../../quota/quota.ts';
import { NO_MODEL_HOLD } from '../../tasks/gates.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { deadWaitWake, nothingMergedWake } from '../../wakes/starts.ts';
import { keyedTask } from '../../wakes/tasks.ts';
import type { TypedWake } from '../../wakes/wake.ts';

export interface StartGatesHost {
  readonly tasks: Pick<TaskService, 'graph' | 'onChange' | 'placement'>;
  readonly quotaGates: Pick<QuotaGates, 'quotaGateCleared'>;
  /** Whether the level that the task asks for still can't be served, whatever the allowances say. */
  readonly waitsForLevel: (task: TaskRecord) => boolean;
  /** Whether any model can take the task now. */
  readonly findsModel: (task: TaskRecord) => boolean;
  readonly dispatch: (taskId: string) => Promise<void>;
  readonly tellSteerwright: (wake: TypedWake, taskId: string) => void;
  readonly now: () => number;
}

/** Whether work may be ready after this line that was not before. */
function mayFreeWork({ kind, data }: TaskEvent): boolean {
  return kind === 'created' || kind === 'status' || kind === 'unlinked' || data?.startPolicy !== undefined;
}

/** Starts queued work whose wait has ended, and tells of waits that never can. */
export class StartGates {
  readonly #host: StartGatesHost;
  readonly #turns = new LoopTurns();
  /** Each has its turn of the event loop to come. */
  readonly #due = new Set<string>();
  #isOver = false;

  constructor(host: StartGatesHost) {
    this.#host = host;
  }

  /** Answers the starts that it began, each settled once it has run. */
  sweep(now: number): readonly Promise<void>[] {
    const { tasks, dispatch } = this.#host;
    for (const task of tasks.graph.listQueued()) {
      this.#lift(task, now);
      this.#tellDeadWaits(task);
    }
    const ready = tasks.graph.listReady().filter(({ id }) => !this.#due.has(id));
    return ready.map(async ({ id }) => {
      this.#due.add(id);
      // To begin one takes a while, and many can be ready together.
      await this.#turns.next();
      this.#due.delete(id);
      if (!this.#isOver && tasks.graph.isReady(id)) await dispatch(id);
    });
  }

  /** From now on work starts as soon as what it waited for has closed, not only when the clock comes round. */
  watch(): () => void {
    const { tasks, now } = this.#host;
    const sweeping = new SoonOnce(() => void this.sweep(now()));
    const unfollow = tasks.onChange(({ events }) => {
      if (events.some(mayFreeWork)) sweeping.ask();
    });
    return () => {
      this.#isOver = true;
      unfollow();
      sweeping.cancel();
    };
  }

  #lift(task: TaskRecord, now: number): void {
    const { tasks, quotaGates, waitsForLevel, findsModel } = this.#host;
    const { id, hold } = task;
    if (hold?.kind === 'at-time' && hold.until !== undefined && hold.until <= now) {
      tasks.placement.setHold(id, null, 'its start time has come');
    }
    if (hold?.kind === NO_MODEL_HOLD && findsModel(task)) {
      tasks.placement.setHold(id, null, 'a model can take it');
    }
    if (hold?.kind !== 'quota-reset' || hold.ref === undefined) return;
    if (!quotaGates.quotaGateCleared(hold.ref) || waitsForLevel(task)) return;
    tasks.placement.setHold(id, null, 'its quota is back');
  }

  #tellDeadWaits(task: TaskRecord): void {
    const { tasks, tellSteerwright } = this.#host;
    for (const wait of tasks.graph.waitingOn(task.id)) {
      if (!isClosedTask(wait)) continue;
      tellSteerwright(
        deadWaitWake(keyedTask(task), keyedTask(wait), wait.closedReason ?? wait.status),
        task.id,
      );
    }
    const nothing = tasks.graph.nothingMerged(task);
    if (nothing === undefined) return;
    const waits = nothing.map((wait) => ({ ...keyedTask(wait), closed: wait.closedReason }));
    tellSteerwright(nothingMergedWake(keyedTask(task), waits), task.id);
  }
}
