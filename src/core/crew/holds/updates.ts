import type { TaskRecord } from '../../../shared/records/task.ts';
import type { Listeners } from '../../common/listeners.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { CrewWorkForUpdate } from '../../update/crewWork.ts';
import type { CrewHolds, CrewTasks, LaneHold, TaskRuntime } from '../crewCore.ts';

type Told = Pick<Listeners<[taskId: string]>, 'subscribe'>;

export interface CrewUpdatesHost {
  readonly tasks: Pick<TaskService, 'get' | 'listActive'>;
  readonly inbox: Pick<InboxStore, 'allFor' | 'enqueue' | 'holdsUndelivered' | 'isPaused' | 'withdraw'>;
  readonly runtimes: CrewTasks;
  readonly turnBegins: Told;
  /** Told once the end of a turn is on the record. */
  readonly turnEnds: Told;
  readonly serveLane: (taskId: string) => Promise<void>;
  /** Hands what came meanwhile into the turn that goes on. */
  readonly handOverWaiting: (taskId: string) => Promise<void>;
  /** What else keeps the task's lane from being served. */
  readonly isHeldOtherwise: (task: TaskRecord) => boolean;
}

/** The matter of the row that has a stopped crewmate go on: as long as it waits on a lane, its turn has not started again. */
const GO_ON_REF = 'app-update';

/** One try to save the crew's work. A newer one, or its release, takes its place. */
interface Save {
  readonly signal: AbortSignal;
}

/**
 * Lets this computer's app end for an update without cutting a crewmate in the middle of a call: each stops after its
 * running calls, nothing is served meanwhile, and the next start has all of them go on.
 */
export class CrewUpdates implements CrewHolds, CrewWorkForUpdate {
  readonly #host: CrewUpdatesHost;
  #save: Save | undefined;

  constructor(host: CrewUpdatesHost) {
    this.#host = host;
  }

  laneHold(): LaneHold | undefined {
    return this.#save && { kind: 'app-update' };
  }

  async save(
    signal: AbortSignal,
    waiting: (tasks: readonly string[]) => void,
  ): Promise<'saved' | 'withdrawn'> {
    const save: Save = { signal };
    this.#save = save;
    const changed = new Changes();
    const { turnBegins, turnEnds } = this.#host;
    // A client that goes on by itself begins turns that no lane holds back.
    const ends = [turnBegins.subscribe(changed.tell), turnEnds.subscribe(changed.tell)];
    signal.addEventListener('abort', changed.tell);
    try {
      while (this.#save === save && !signal.aborted) {
        const next = changed.next();
        const running = this.#running();
        if (running.length === 0) return 'saved';
        for (const runtime of running) this.#stop(runtime, save);
        waiting(running.map(({ taskId }) => this.#host.tasks.get(taskId)?.title ?? ''));
        await next;
      }
    } catch (error) {
      if (this.#save === save) this.release();
      throw error;
    } finally {
      signal.removeEventListener('abort', changed.tell);
      for (const end of ends) end();
    }
    if (this.#save === save) this.release();
    return 'withdrawn';
  }

  release(): void {
    if (this.#save === undefined) return;
    this.#save = undefined;
    for (const { id } of this.#host.tasks.listActive()) void this.#host.serveLane(id);
  }

  /**
   * Run at each start. Where the last run ended before a crewmate had stopped, its call was cut: the rows of that turn say
   * so, and nobody may tell it otherwise.
   */
  forgetCutStops(): void {
    const { tasks, inbox } = this.#host;
    for (const { id } of tasks.listActive()) {
      const wasCut = inbox.holdsUndelivered(id, GO_ON_REF) && inbox.allFor(id).some(({ cuts }) => cuts > 0);
      if (wasCut) inbox.withdraw(id, GO_ON_REF);
    }
  }

  resuming(): readonly string[] {
    const { tasks, inbox, isHeldOtherwise } = this.#host;
    if (this.#save) return [];
    return tasks.listActive().flatMap((task) => {
      const { id, title, backlogSince } = task;
      if (!inbox.holdsUndelivered(id, GO_ON_REF)) return [];
      // One that waits for something else is told of where that is.
      const failed = inbox.allFor(id).some(({ ref, failures }) => ref === GO_ON_REF && failures > 0);
      const waits = failed || backlogSince !== null || inbox.isPaused(id) || isHeldOtherwise(task);
      return waits ? [] : title;
    });
  }

  /** Turns on other computers need this one only for their next call, which waits. */
  #running(): readonly TaskRuntime[] {
    return [...this.#host.runtimes.values()].filter(({ turn, session }) => turn && !session.elsewhere);
  }

  #stop({ taskId, turn, session }: TaskRuntime, { signal }: Save): void {
    // One that can't be stopped safely is waited for.
    if (turn === undefined || turn.ended || turn.interrupted || !session.stopSafely) return;
    const { tasks, inbox, handOverWaiting } = this.#host;
    if (!inbox.holdsUndelivered(taskId, GO_ON_REF)) {
      const { key = '' } = tasks.get(taskId) ?? {};
      const facts = { kind: 'stopped-for-update', task: { id: taskId, key } } as const;
      inbox.enqueue(taskId, { facts }, GO_ON_REF, 'agent');
    }
    turn.interrupted = true;
    turn.stoppedSafely = true;
    const goOn = () => {
      delete turn.interrupted;
      delete turn.stoppedSafely;
      inbox.withdraw(taskId, GO_ON_REF);
      return handOverWaiting(taskId);
    };
    session
      .stopSafely({ signal })
      .then((outcome) => (outcome === 'withdrawn' ? goOn() : undefined))
      .catch((error: unknown) => {
        console.error(`[crew] The crewmate of task ${taskId} could not be stopped for the update:`, error);
      });
  }
}

/** Lets a loop wait for the next of many changes, without missing one that comes while it looks around. */
class Changes {
  #next = Promise.withResolvers<void>();

  readonly tell = (): void => {
    this.#next.resolve();
    this.#next = Promise.withResolvers();
  };

  next(): Promise<void> {
    return this.#next.promise;
  }
}
