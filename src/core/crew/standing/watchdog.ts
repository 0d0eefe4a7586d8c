import type { TaskRecord } from '../../../shared/records/task.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { TypedWake } from '../../wakes/wake.ts';
import type { BackgroundWork } from '../backgroundWork.ts';
import type { CrewTasks, CrewTurn, TaskRuntime } from '../crewCore.ts';
import { attempt } from '../starting/attempt.ts';
import type { CrewTurns } from '../turns/turns.ts';

const MINUTE_MS = 60_000;
/** How long a running turn may tell nothing before the steerwright hears that it may be stuck. */
export const QUIET_CARD_MS = 20 * MINUTE_MS;
/** How long one turn may go on before the steerwright hears of its length. */
export const LONG_TURN_MS = 120 * MINUTE_MS;

/** The line of a turn that had stopped without a word of it. */
export const UNHEARD_END_NOTE =
  "the crewmate's turn had ended without the app hearing of it; what it had not read is served again";

export interface WatchdogHost {
  readonly live: CrewTasks;
  readonly tasks: Pick<TaskService, 'get' | 'note'>;
  readonly backgroundWork: BackgroundWork;
  readonly turns: Pick<CrewTurns, 'endUnheard'>;
  readonly notify: (wake: TypedWake, taskId: string) => void;
  /** Nobody can say what its crewmate does now. */
  readonly isOutOfReach: (task: TaskRecord) => boolean;
}

/** Watches running turns for silence, for length, and for words that they don't read. */
export class CrewWatchdog {
  readonly #host: WatchdogHost;

  constructor(host: WatchdogHost) {
    this.#host = host;
  }

  /** A clock pass. */
  checkQuietTasks(now: number): void {
    for (const runtime of this.#host.live.values()) {
      const { turn, taskId } = runtime;
      if (turn === undefined || turn.ended) continue;
      attempt(`the look at the turn on task ${taskId}`, () => this.#look(runtime, turn, now));
    }
  }

  #look(runtime: TaskRuntime, turn: CrewTurn, now: number): void {
    const task = this.#host.tasks.get(runtime.taskId);
    if (task && this.#host.isOutOfReach(task)) {
      // Its silence begins anew once somebody could hear it.
      turn.lastEventAt = now;
      return;
    }
    if (now - turn.lastEventAt > QUIET_CARD_MS) this.#quiet(runtime, turn, now);
    if (turn.ended) return;
    this.#unread(runtime, turn, now);
    if (now - turn.startedAt > LONG_TURN_MS) this.#long(runtime, turn, now);
  }

  #quiet(runtime: TaskRuntime, turn: CrewTurn, now: number): void {
    const { backgroundWork, tasks, turns } = this.#host;
    const { taskId, session, label: crewmate } = runtime;
    // A crewmate may well wait for what it runs.
    if (backgroundWork(taskId).length > 0) return;
    if (!session.isStreaming()) {
      void turns.endUnheard(runtime);
      tasks.note(taskId, UNHEARD_END_NOTE);
    } else if (turn.quietTold !== turn.lastEventAt) {
      turn.quietTold = turn.lastEventAt;
      this.#tell(taskId, (task) => ({
        facts: { kind: 'turn-quiet', task, crewmate, quietMs: now - turn.lastEventAt },
      }));
    }
  }

  #long({ taskId, label: crewmate }: TaskRuntime, turn: CrewTurn, now: number): void {
    if (turn.lengthTold) return;
    turn.lengthTold = true;
    this.#tell(taskId, (task) => ({
      facts: { kind: 'turn-long', task, crewmate, turnMs: now - turn.startedAt },
    }));
  }

  /** Tells of words that a turn has had for so long and not read, such as one that waits for a slow command. */
  #unread({ taskId, label: crewmate, unread }: TaskRuntime, { askedAt = 0 }: CrewTurn, now: number): void {
    for (const steer of unread) {
      if (steer.woken || steer.since <= askedAt || now - steer.since <= QUIET_CARD_MS) continue;
      steer.woken = true;
      this.#tell(taskId, (task) => ({ facts: { kind: 'steer-unread', task, crewmate, words: steer.text } }));
    }
  }

  #tell(taskId: string, wake: (task: { readonly id: string; readonly title: string }) => TypedWake): void {
    const task = this.#host.tasks.get(taskId);
    if (task) this.#host.notify(wake({ id: taskId, title: task.title }), taskId);
  }
}
