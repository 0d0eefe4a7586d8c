import type { ToolObservation } from '../../session/contract.ts';
import type { DeliverCall } from '../../storage/sessionCompletionStore.ts';
import type { CallStreak, ToolRepetitions } from '../../storage/toolRepetitions.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { KeptSessions } from '../../tasks/transcript/keptSessions.ts';
import type { TypedWake } from '../../wakes/wake.ts';
import type { CrewTasks } from '../crewCore.ts';

/** So many equal calls with equal results, one right after the other, are news. */
export const REPEATED_CALLS = 3;
/** Calls that lie further apart are a routine: a look at the same page each morning is no circle. */
const IN_A_ROW_MS = 30 * 60_000;

export interface CrewRepetitionHost {
  readonly live: CrewTasks;
  readonly tasks: Pick<TaskService, 'get'>;
  readonly keptSessions: Pick<KeptSessions, 'filesOf'>;
  /** Reads what a conversation gained since the last look. */
  readonly scan: (path: string, deliver: DeliverCall) => Promise<void>;
  readonly streaks: Pick<ToolRepetitions, 'add' | 'forget'>;
  readonly costOf: (taskId: string) => { readonly usd: number } | undefined;
  readonly notify: (wake: TypedWake, taskId: string) => void;
  readonly now: () => number;
}

/** Watches for crewmates who make the same call again and again, and get the same for it. */
export class CrewRepetition {
  readonly #host: CrewRepetitionHost;
  #isLooking = false;

  constructor(host: CrewRepetitionHost) {
    this.#host = host;
  }

  /** A clock pass over the running turns: at a turn's end nobody needs to hear of it any more. */
  async look(): Promise<void> {
    if (this.#isLooking) return;
    this.#isLooking = true;
    try {
      for (const { taskId, turn } of this.#host.live.values()) {
        if (turn && !turn.ended) await this.#lookAt(taskId);
      }
    } finally {
      this.#isLooking = false;
    }
  }

  /** Takes in what a task's crewmate has called. */
  observe(taskId: string, facts: readonly ToolObservation[]): void {
    if (facts.length === 0) return;
    const { streaks, now } = this.#host;
    streaks.add(taskId, facts, { at: now(), withinMs: IN_A_ROW_MS }, (streak) => {
      const isNews = !streak.isNoticed && streak.count >= REPEATED_CALLS;
      if (isNews) this.#tell(taskId, streak);
      return isNews;
    });
  }

  closed(taskId: string): void {
    this.#host.streaks.forget(taskId);
  }

  async #lookAt(taskId: string): Promise<void> {
    const { tasks, keptSessions, scan } = this.#host;
    const task = tasks.get(taskId);
    // Another computer tells by itself what its crewmates call.
    if (!task || task.deviceId !== null) return;
    const path = (await keptSessions.filesOf(task)).at(-1);
    if (path === undefined) return;
    const facts: ToolObservation[] = [];
    await scan(path, ({ fact }) => void facts.push(fact));
    this.observe(taskId, facts);
  }

  #tell(taskId: string, { tool, count, failures, unknown }: CallStreak): void {
    const { tasks, costOf, notify } = this.#host;
    const task = tasks.get(taskId);
    if (!task) return;
    const outcome = failures === count ? 'failed' : unknown > 0 ? 'unknown' : 'done';
    const cost = costOf(taskId);
    const facts = { task: { id: task.id, title: task.title }, notice: { tool, count, outcome } } as const;
    notify(
      { facts: { kind: 'possible-repetition', ...facts, ...(cost && { usage: { usd: cost.usd } }) } },
      taskId,
    );
  }
}
