import { errorWords } from '../../../shared/common/errorWords.ts';
import { isClosedTask, sameGate, type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { HoldAsk } from '../../tools/taskToolDelegate.ts';

/** Whether a hold took, and what the steerwright reads of it. */
export interface HoldAnswer {
  readonly ok: boolean;
  readonly text: string;
}

/** The outside events that can end a hold sooner. */
export interface HoldEvents {
  /**
   * Listens to an event for the hold of a task, within the write that holds it. `on` is the task that the event is to be
   * about, where one was named. Answers the listening's name; throws why nobody can listen to that.
   */
  listen(held: TaskRecord, event: HoldEvent, on: TaskRecord | undefined): string;
  /** Settles once it hears whatever happens from then on; answers why it can't yet, if so. */
  armed(listening: string): Promise<string | undefined>;
  isListening(listening: string): boolean;
  /** The task's hold has ended, or is another one. */
  stop(taskId: string): void;
}

type HoldEvent = NonNullable<HoldAsk['onEvent']>;

export interface HoldRulesHost {
  readonly tasks: Pick<TaskService, 'atomic' | 'get' | 'graph' | 'placement' | 'resolve' | 'turns'>;
  readonly events: () => HoldEvents;
  readonly now: () => number;
}

/** The steerwright's holds of tasks until a time. An outside event, its crewmate's next turn or a lift ends one sooner. */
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
    const gate = { kind: 'at-time', until, reason: asked.reason };
    const { onEvent } = asked;
    if (onEvent === undefined) {
      this.#host.tasks.atomic(() => this.#place(task.id, gate));
      return { ok: true, text: `${heldWords(task, until)}${this.#links(task)}` };
    }
    let listening: string;
    try {
      listening = this.#placeWithEvent(task, gate, onEvent);
    } catch (error) {
      return refused(errorWords(error));
    }
    const events = this.#host.events();
    const deaf = await events.armed(listening);
    const isStanding = events.isListening(listening) && sameGate(this.#holdOf(task.id), gate);
    if (!isStanding) {
      if (events.isListening(listening)) events.stop(task.id);
      return refused(`${key} moved on while the event's watch started, so it stays as it is now.`);
    }
    const sooner = `"${onEvent.event}" from ${onEvent.integration} ends it sooner.`;
    const late = deaf === undefined ? '' : ` It can't be looked for yet: ${deaf}`;
    return { ok: true, text: `${heldWords(task, until)} ${sooner}${late}${this.#links(task)}` };
  }

  /** A newer hold takes the place of the last one, with whatever would have ended that. */
  #place(taskId: string, { until, reason }: { readonly until: number; readonly reason: string }): void {
    this.#host.events().stop(taskId);
    this.#host.tasks.turns.hold(taskId, until, reason);
  }

  #placeWithEvent(
    task: TaskRecord,
    gate: { readonly until: number; readonly reason: string },
    event: HoldEvent,
  ): string {
    const { tasks } = this.#host;
    const named = event.filter?.task;
    const on = named === undefined ? undefined : tasks.resolve(named);
    return tasks.atomic(() => {
      this.#place(task.id, gate);
      const listening = this.#host.events().listen(task, event, on);
      if (named !== undefined && on === undefined) throw new Error(`No task is named "${named}".`);
      return listening;
    });
  }

  #holdOf(taskId: string): TaskRecord['hold'] {
    return this.#host.tasks.get(taskId)?.hold ?? null;
  }

  #links(task: TaskRecord): string {
    return this.#host.tasks.graph
      .blockers(task.id)
      .filter((blocker) => !isClosedTask(blocker))
      .map((blocker) => ` It also waits on ${named(blocker)} through a link, whose close wakes it.`)
      .join('');
  }

  #lift(task: TaskRecord): HoldAnswer {
    const key = taskHandle(task);
    if (task.hold?.kind !== 'at-time') return refused(`${key} was not held until a time.`);
    this.#host.tasks.atomic(() => {
      this.#host.events().stop(task.id);
      this.#host.tasks.placement.setHold(task.id, null, undefined, 'steerwright');
    });
    return { ok: true, text: `Lifted the hold on ${key}.` };
  }
}

function heldWords(task: TaskRecord, until: number): string {
  return `Held ${taskHandle(task)} until ${new Date(until).toISOString()}.`;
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
