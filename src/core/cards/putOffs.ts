import { isClosedTask, type TaskRecord } from '../../shared/records/task.ts';
import { CREWMATE_TAB_VIA } from '../../shared/records/taskEvent.ts';
import type { AppDatabase } from '../storage/appDatabase.ts';
import { type PutOff, PutOffStore } from '../storage/cards/putOffStore.ts';
import { circleOf } from '../tasks/standingWaits.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { TaskChange } from '../tasks/taskWriter.ts';
import type { ChoiceTaker } from './cardClick.ts';
import type { CardService } from './cardService.ts';

export interface PutOffsHost {
  readonly db: AppDatabase;
  readonly cards: Pick<CardService, 'bringBack' | 'has'>;
  readonly tasks: Pick<TaskService, 'get' | 'graph' | 'resolve'>;
  readonly now: () => number;
}

/** The cards that the captain put off, each until their word, the close of a task or a time. */
export class PutOffs {
  readonly #host: PutOffsHost;
  readonly #store: PutOffStore;
  /** What is put off, by card. */
  readonly #kept: Map<string, PutOff>;

  constructor(host: PutOffsHost) {
    this.#host = host;
    this.#store = new PutOffStore(host.db);
    this.#kept = new Map(this.#store.list().map((putOff) => [putOff.cardId, putOff]));
  }

  /** Takes the choices that put a card off. One that waits for what can't come brings its card back at once. */
  readonly choice: ChoiceTaker = ({ card, action: { until } }) => {
    const { tasks, cards, now } = this.#host;
    const on = until?.kind === 'close' ? tasks.resolve(until.task) : undefined;
    if (until === undefined || (until.kind === 'close' && !this.#mayClose(on, card.taskId))) {
      return { afterwards: () => void cards.bringBack(card.id) };
    }
    const putOff: PutOff = {
      cardId: card.id,
      taskId: card.taskId,
      closeOf: on?.id,
      dueAt: until.kind === 'date' ? until.at : undefined,
      keptAt: now(),
    };
    return {
      alongside: () => {
        this.#store.keep(putOff);
        this.#host.db.afterCommit(() => this.#kept.set(card.id, putOff));
      },
    };
  };

  kept(cardId: string): PutOff | undefined {
    return this.#host.cards.has(cardId) ? undefined : this.#kept.get(cardId);
  }

  list(): readonly PutOff[] {
    return [...this.#kept.keys()].flatMap((cardId) => this.kept(cardId) ?? []);
  }

  /** Whether something of the task waits for the captain's word, or else for what comes by itself. */
  standingFor(taskId: string): 'word' | 'wait' | undefined {
    const ofTask = this.list().filter((putOff) => putOff.taskId === taskId);
    if (ofTask.length === 0) return undefined;
    return ofTask.some(isUntilWord) ? 'word' : 'wait';
  }

  /** Brings back what was put off until the captain's word on the task; answers how many cards. */
  raiseForTask(taskId: string): number {
    const waiting = this.list().filter((putOff) => putOff.taskId === taskId && isUntilWord(putOff));
    for (const { cardId } of waiting) this.#raise(cardId);
    return waiting.length;
  }

  /** Brings back whatever is due. What was put off for work that has closed stays away. */
  sweep(now: number): void {
    const { tasks, cards } = this.#host;
    for (const { cardId, taskId, closeOf, dueAt } of [...this.#kept.values()]) {
      const task = taskId === undefined ? undefined : tasks.get(taskId);
      const on = closeOf === undefined ? undefined : tasks.get(closeOf);
      const isOver = taskId !== undefined && (task === undefined || isClosedTask(task));
      if (isOver || cards.has(cardId)) this.#drop(cardId);
      else if (dueAt !== undefined && dueAt <= now) this.#raise(cardId);
      else if (closeOf !== undefined && (on === undefined || isClosedTask(on))) this.#raise(cardId);
    }
  }

  /** The captain spoke about a task: what waited for that comes back. */
  hear({ events }: Pick<TaskChange, 'events'>): void {
    for (const { taskId, kind, actor, data, at } of events) {
      const speaks = kind === 'ask' || (kind === 'steered' && data?.via === CREWMATE_TAB_VIA);
      if (!speaks || actor !== 'captain') continue;
      if (this.list().some((putOff) => putOff.taskId === taskId && putOff.keptAt < at))
        this.raiseForTask(taskId);
    }
  }

  /** Whether the task may close before the one that the card is about has gone on. */
  #mayClose(on: TaskRecord | undefined, taskId = ''): boolean {
    const { tasks } = this.#host;
    if (on === undefined || isClosedTask(on)) return false;
    const waiter = tasks.get(taskId);
    if (waiter === undefined) return true;
    const isAbove = [...tasks.graph.above(waiter.id)].some(({ id }) => id === on.id);
    return !isAbove && circleOf(tasks, waiter, on) === undefined;
  }

  #raise(cardId: string): void {
    this.#host.cards.bringBack(cardId);
    this.#drop(cardId);
  }

  #drop(cardId: string): void {
    this.#store.drop(cardId);
    this.#kept.delete(cardId);
  }
}

export function isUntilWord({ closeOf, dueAt }: PutOff): boolean {
  return closeOf === undefined && dueAt === undefined;
}
