import { isClosedTask, type TaskRecord, taskHandle } from '../../shared/records/task.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { HoldAsk } from '../tools/taskToolDelegate.ts';

/** Whether a hold took, and what the steerwright reads of it. */
export interface HoldAnswer {
  readonly ok: boolean;
  readonly text: string;
}

export interface HoldRulesHost {
  readonly tasks: Pick<TaskService, 'graph' | 'placement' | 'turns'>;
  readonly now: () => number;
}

/** The steerwright's holds of tasks until a time. What ends one sooner is its crewmate's next turn, or a lift. */
export class HoldRules {
  readonly #host: HoldRulesHost;

  constructor(host: HoldRulesHost) {
    this.#host = host;
  }

  /** Holds the task, or lifts its hold. A refusal changes nothing. */
  async hold(taskId: string, asked: HoldAsk | null): Promise<HoldAnswer> {
    const task = this.#host.tasks.graph.mustResolve(taskId);
    const key = taskHandle(task);
    if (asked === null) return this.#lift(task);
    if (isClosedTask(task)) return refused(`${key} is closed, so nothing is left to hold.`);
    if (isInBacklog(task)) return refused(`${key} is in the backlog, where it waits for a word anyway.`);
    const until = Date.parse(asked.until);
    if (Number.isNaN(until)) return refused(`"${asked.until}" is no date and time.`);
    if (until <= this.#host.now()) return refused(`${asked.until} has passed. Name a time to come.`);
    if (asked.onEvent) {
      const { event, integration } = asked.onEvent;
      return refused(`Nothing connected tells "${event}" from "${integration}".`);
    }
    this.#host.tasks.turns.hold(task.id, until, asked.reason);
    const links = this.#host.tasks.graph
      .blockers(task.id)
      .filter((blocker) => !isClosedTask(blocker))
      .map((blocker) => ` It also waits on ${named(blocker)} through a link, whose close wakes it.`);
    return { ok: true, text: `Held ${key} until ${new Date(until).toISOString()}.${links.join('')}` };
  }

  #lift(task: TaskRecord): HoldAnswer {
    const key = taskHandle(task);
    if (task.hold?.kind !== 'at-time') return refused(`${key} was not held until a time.`);
    this.#host.tasks.placement.setHold(task.id, null, undefined, 'steerwright');
    return { ok: true, text: `Lifted the hold on ${key}.` };
  }
}

function refused(text: string): HoldAnswer {
  return { ok: false, text };
}

/** Work that starts, or goes on, only with somebody's word. */
function isInBacklog({ status, startPolicy, backlogSince }: TaskRecord): boolean {
  return backlogSince !== null || (status === 'open' && startPolicy === 'on-request');
}

function named(task: TaskRecord): string {
  return `${taskHandle(task)} "${task.title}"`;
}
