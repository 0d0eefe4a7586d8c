import {
  COST_LIMIT_DEFAULT_USD,
  type CostLimit,
  DEFAULT_COST_LIMIT,
  type TaskCost,
} from '../../../shared/records/costLimit.ts';
import type { RepoView } from '../../../shared/records/repo.ts';
import { isClosedTask, type TaskRecord } from '../../../shared/records/task.ts';
import type { ClickOutcome } from '../../cards/cardClick.ts';
import type { HostCard } from '../../cards/hostCard.ts';
import type { HostCards } from '../../cards/hostCards.ts';
import type { CostHold, CostStore } from '../../storage/costStore.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { CrewHolds, CrewTasks, LaneHold, TaskRuntime } from '../crewCore.ts';
import { costCard, costCardId } from './costCard.ts';

export interface CostLimitsHost {
  readonly tasks: Pick<TaskService, 'atomic' | 'get' | 'graph' | 'listActive' | 'starts'>;
  readonly costs: CostStore;
  readonly repos: { get(repoId: string): Pick<RepoView, 'costLimit'> | undefined };
  /** Whether tasks ask before they spend more, where neither they nor their project say otherwise. */
  readonly asksByDefault: () => boolean;
  readonly hostCards: Pick<HostCards, 'raiseHostCard' | 'withdrawHostCard'>;
  readonly inbox: Pick<InboxStore, 'enqueue' | 'holdsUndelivered' | 'withdraw'>;
  readonly runtimes: CrewTasks;
  readonly serveLane: (taskId: string) => Promise<void>;
}

/** The limit that holds for a task, and who set it. */
type StandingCostLimit = Pick<TaskCost, 'limit' | 'source'>;

/** The matter of the row that has a stopped crewmate go on. */
const GO_ON_REF = 'cost-limit';

/**
 * Keeps tasks from spending more than the captain agreed to. A task and its parts spend together: once they pass their
 * limit, every crewmate among them stops after its running calls, and their lanes wait for the captain's choice.
 */
export class CostLimits implements CrewHolds {
  readonly #host: CostLimitsHost;

  constructor(host: CostLimitsHost) {
    this.#host = host;
  }

  /** Usage was recorded for the task. */
  recorded(taskId: string): void {
    const holder = this.#holderOf(taskId);
    if (holder === undefined) return;
    try {
      this.#check(holder);
    } catch (error) {
      // The next call's usage brings it here again.
      console.error(`[crew] The cost limit of task ${holder.id} could not be checked:`, error);
    }
  }

  heldBy(taskId: string): CostHold | undefined {
    const { costs } = this.#host;
    // Nearly always nothing is held, and the task's record needn't be read.
    if (costs.holds().length === 0) return undefined;
    const holder = this.#holderOf(taskId);
    return holder && costs.hold(holder.id);
  }

  laneHold(taskId: string): LaneHold | undefined {
    const hold = this.heldBy(taskId);
    if (hold === undefined) return undefined;
    const { taskId: holder, limitUsd } = hold;
    return { kind: 'cost-limit', holder, limitUsd, cardId: costCardId(holder) };
  }

  /** The captain's own words on what the task may cost, together with everything that it belongs to. */
  setTaskLimit(taskId: string, limit: CostLimit): void {
    const holder = this.#holderOf(taskId);
    if (holder === undefined) return;
    this.#host.costs.setLimit('task', holder.id, limit);
    this.#check(holder);
  }

  /** What the task's record shows; nothing before the first call. */
  costOf(taskId: string): TaskCost | undefined {
    const { tasks, costs } = this.#host;
    const holder = this.#holderOf(taskId) ?? tasks.get(taskId);
    if (holder === undefined) return undefined;
    const { usd, unpriced, calls } = costs.spentUnder(holder.id);
    return calls === 0 ? undefined : { usd, unpriced, ...this.#limitOf(holder) };
  }

  /** Looks at every task under way, since the last run may have ended between a call and its check. */
  checkAll(): void {
    const holders = this.#host.tasks.listActive().flatMap(({ id }) => this.#holderOf(id)?.id ?? []);
    for (const id of new Set(holders)) this.recorded(id);
  }

  /** A clock pass: lets go what a changed limit allows by now, and forgets the holds of closed tasks. */
  sweep(): void {
    const { costs } = this.#host;
    for (const { taskId } of costs.holds()) {
      if (this.#holderOf(taskId)?.id === taskId) this.recorded(taskId);
      else this.#lift(taskId);
    }
  }

  /** The card of a held task, as its buttons work. */
  cardOf(taskId: string): HostCard | undefined {
    const hold = this.#host.costs.hold(taskId);
    const task = this.#host.tasks.get(taskId);
    if (hold === undefined || task === undefined) return undefined;
    return costCard(task, hold, {
      allowMore: () => this.#chosen(hold, () => ({ usd: this.#raised(hold) })),
      noLimit: () => this.#chosen(hold, () => ({ none: true })),
      stopHere: () => ({ alongside: () => this.#putAside(taskId) }),
    });
  }

  #check(holder: TaskRecord): void {
    const { costs } = this.#host;
    const { limit } = this.#limitOf(holder);
    const hold = costs.hold(holder.id);
    const spentUsd = 'usd' in limit ? costs.spentUnder(holder.id).usd : 0;
    if (!('usd' in limit) || spentUsd <= limit.usd) {
      if (hold) this.#lift(holder.id);
      return;
    }
    if (!hold && !this.#goesOn(holder.id)) return;
    if (hold?.limitUsd !== limit.usd)
      this.#hold(holder, { taskId: holder.id, spentUsd, limitUsd: limit.usd });
    // Also what began meanwhile, such as a client that goes on by itself.
    for (const runtime of this.#host.runtimes.values()) {
      if (this.#holderOf(runtime.taskId)?.id === holder.id) this.#stop(runtime, limit.usd);
    }
  }

  /** Work that was put aside spends nothing more: it asks again only once it is taken up. */
  #goesOn(holderId: string): boolean {
    return this.#activeUnder(holderId).some(({ id, backlogSince }) => {
      const turn = this.#host.runtimes.get(id)?.turn;
      return backlogSince === null || (turn !== undefined && !turn.ended && !turn.interrupted);
    });
  }

  #hold(holder: TaskRecord, hold: CostHold): void {
    const { tasks, costs, hostCards } = this.#host;
    tasks.atomic(() => {
      costs.saveHold(hold);
      const card = this.cardOf(holder.id);
      if (card) hostCards.raiseHostCard(card);
    });
  }

  /** Lets the running calls end, and sends no further request. */
  #stop({ taskId, turn, session }: TaskRuntime, limitUsd: number): void {
    const { inbox, tasks } = this.#host;
    if (turn === undefined || turn.ended || turn.interrupted) return;
    const { key = '' } = tasks.get(taskId) ?? {};
    if (!inbox.holdsUndelivered(taskId, GO_ON_REF)) {
      const facts = { kind: 'cost-limit-lifted', task: { id: taskId, key }, limitUsd } as const;
      inbox.enqueue(taskId, { facts }, GO_ON_REF, 'agent');
    }
    turn.interrupted = true;
    turn.stoppedSafely = true;
    const stopped = session.stopSafely ? session.stopSafely() : session.abort();
    stopped.catch((error: unknown) => {
      delete turn.interrupted;
      console.error(`[crew] The crewmate of task ${taskId} could not be stopped at its cost limit:`, error);
    });
  }

  #lift(taskId: string): void {
    const { tasks, costs, hostCards } = this.#host;
    tasks.atomic(() => {
      costs.clearHold(taskId);
      hostCards.withdrawHostCard(costCardId(taskId), 'within-limit');
    });
    void this.#serve(taskId);
  }

  #chosen({ taskId }: CostHold, limit: () => CostLimit): ClickOutcome {
    const { costs } = this.#host;
    return {
      alongside: () => {
        costs.setLimit('task', taskId, limit());
        costs.clearHold(taskId);
      },
      afterwards: () => this.#serve(taskId),
    };
  }

  /** The limit passed and one step more, or as many as it takes to go on at all. */
  #raised({ taskId, limitUsd }: CostHold): number {
    const over = Math.max(0, this.#host.costs.spentUnder(taskId).usd - limitUsd);
    return limitUsd + COST_LIMIT_DEFAULT_USD * (Math.floor(over / COST_LIMIT_DEFAULT_USD) + 1);
  }

  /** All of the work goes to the backlog as it stands, and nothing that waited for the choice sets it going. */
  #putAside(holderId: string): void {
    const { tasks, costs, inbox } = this.#host;
    const queued = tasks.graph.listQueued().filter(({ kind }) => kind === 'work');
    for (const { id } of [...tasks.listActive(), ...queued]) {
      if (this.#holderOf(id)?.id !== holderId) continue;
      inbox.withdraw(id, GO_ON_REF);
      tasks.starts.setQueued(id, 'unqueue-task', { actor: 'captain', via: 'card' });
    }
    costs.clearHold(holderId);
  }

  async #serve(holderId: string): Promise<void> {
    await Promise.all(this.#activeUnder(holderId).map(({ id }) => this.#host.serveLane(id)));
  }

  #activeUnder(holderId: string): readonly TaskRecord[] {
    return this.#host.tasks.listActive().filter(({ id }) => this.#holderOf(id)?.id === holderId);
  }

  #limitOf({ id, repoId }: TaskRecord): StandingCostLimit {
    const { costs, repos } = this.#host;
    const own = costs.limitOf('task', id);
    if (own) return { limit: own, source: 'task' };
    const ofProject = repoId === null ? undefined : repos.get(repoId)?.costLimit;
    return ofProject ? { limit: ofProject, source: 'project' } : this.#appLimit();
  }

  #appLimit(): StandingCostLimit {
    return { limit: this.#host.asksByDefault() ? DEFAULT_COST_LIMIT : { none: true }, source: 'app' };
  }

  /** The live task at the top of those that the task is a part of, or the task itself. */
  #holderOf(taskId: string): TaskRecord | undefined {
    const { tasks } = this.#host;
    const met = new Set<string>();
    let holder: TaskRecord | undefined;
    for (let id: string | null = taskId; id !== null && !met.has(id); id = holder.parentId) {
      met.add(id);
      const task = tasks.get(id);
      if (task === undefined || isClosedTask(task)) break;
      holder = task;
    }
    return holder;
  }
}
