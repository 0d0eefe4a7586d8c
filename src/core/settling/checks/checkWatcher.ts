import { isOpenCheck, isRedCheck } from '../../../shared/records/changeChecks.ts';
import { isClosedTask, type TaskRecord } from '../../../shared/records/task.ts';
import type { CiWatch, TaskDelivery } from '../../../shared/records/taskDelivery.ts';
import type { LoopTurns } from '../../common/loopTurns.ts';
import { SUPERVISOR_STEER } from '../../crew/crewCore.ts';
import { allowanceResetOf } from '../../forge/failures.ts';
import { checkObservations, checksSettledWake } from '../../wakes/checks.ts';
import type { ChecksHost } from './checksHost.ts';
import {
  CHECK_REFRESH_MS,
  CHECK_WATCH_BOUND_MS,
  checkWatchOnce,
  runningCheck,
  sameWatch,
  type WatchedReading,
  watchOn,
} from './checkWatch.ts';
import type { RunWatcher } from './runWatcher.ts';

type Host = Pick<ChecksHost, 'approvals' | 'crew' | 'inbox' | 'merges' | 'tasks'>;

interface WatchedChecks {
  readWatched(taskId: string): Promise<WatchedReading>;
  readonly runs: Pick<RunWatcher, 'look'>;
  readonly turns: Pick<LoopTurns, 'next'>;
}

/** How many tasks are read at once. Their answers come one by one, and the core's thread serves others between them. */
const READS_AT_ONCE = 8;
/** How many readings that say nothing new are dated in one write: the whole app hears of each write. */
const DATED_AT_ONCE = 16;

/**
 * Looks at the checks of live tasks by the clock. A crewmate that left a watch is woken once when it ends; every other
 * reading is only kept fresh.
 */
export class CheckWatcher {
  readonly #host: Host;
  readonly #checks: WatchedChecks;
  /** The tasks that are being looked at. */
  readonly #out = new Set<string>();
  /** When a task may be read again whose host refused it, or has no allowance left. */
  readonly #notBefore = new Map<string, number>();
  /** The readings that said nothing new, with the watch that they were made for. */
  readonly #undated = new Map<string, { readonly watch: CiWatch | undefined; readonly facts: CheckFacts }>();
  #isEnded = false;

  constructor(host: Host, checks: WatchedChecks) {
    this.#host = host;
    this.#checks = checks;
  }

  /** A clock pass; settles once every task that was due has been looked at. */
  async pass(now: number): Promise<void> {
    const due: string[] = [];
    for (const task of this.#host.tasks.listLive()) if (this.#isDue(task, now)) due.push(task.id);
    await this.#checks.turns.next();
    const next = async (): Promise<void> => {
      for (let id = due.shift(); id !== undefined && !this.#isEnded; id = due.shift()) {
        await this.#lookAt(id, now);
        if (this.#undated.size >= DATED_AT_ONCE) await this.#date();
      }
    };
    await Promise.all(Array.from({ length: READS_AT_ONCE }, next));
    await this.#date();
  }

  /** The app closes: what is out comes to nothing. */
  end(): void {
    this.#isEnded = true;
  }

  #isDue(task: TaskRecord, now: number): boolean {
    if (this.#out.has(task.id)) return false;
    const runs = task.delivery?.runWatches ?? [];
    return runs.some(({ nextAt }) => nextAt <= now) || this.#areChecksDue(task, now);
  }

  #areChecksDue({ id, delivery, idleSince }: TaskRecord, now: number): boolean {
    if (delivery === null || (this.#notBefore.get(id) ?? 0) > now) return false;
    const { ciWatch, ciAt, ci } = delivery;
    if (ciWatch) return (ciWatch.nextAt ?? 0) <= now || this.#isTold(id, ciWatch);
    if (ci === undefined || ciAt === undefined) return false;
    return now - ciAt >= CHECK_REFRESH_MS || (idleSince !== null && idleSince > ciAt);
  }

  /** One task's failure is its own: the others are looked at all the same. */
  async #lookAt(taskId: string, now: number): Promise<void> {
    this.#out.add(taskId);
    try {
      const task = this.#host.tasks.get(taskId);
      if (task && !isClosedTask(task) && this.#areChecksDue(task, now)) await this.#readChecks(task, now);
      // Last, so that a run that can't be looked at keeps nobody from the checks.
      await this.#checks.runs.look(taskId, now);
    } catch (error) {
      if (this.#isEnded) return;
      console.error(`[settle] The checks of task ${taskId} could not be looked at:`, error);
      this.#notBefore.set(taskId, now + CHECK_REFRESH_MS);
    } finally {
      if (!this.#undated.has(taskId)) this.#out.delete(taskId);
    }
  }

  async #date(): Promise<void> {
    await this.#checks.turns.next();
    const readings = [...this.#undated];
    this.#undated.clear();
    for (const [id] of readings) this.#out.delete(id);
    if (this.#isEnded || readings.length === 0) return;
    const { tasks } = this.#host;
    const write = () => {
      for (const [id, { watch, facts }] of readings) {
        const task = tasks.get(id);
        if (task && !isClosedTask(task) && sameWatch(task.delivery?.ciWatch, watch)) this.#write(id, facts);
      }
    };
    try {
      tasks.atomic(write);
    } catch (error) {
      console.error('[settle] The checks that were read could not be dated:', error);
    }
  }

  async #readChecks({ id, delivery }: TaskRecord, now: number): Promise<void> {
    const watch = delivery?.ciWatch;
    if (watch && this.#isTold(id, watch)) return this.#write(id, { ciWatch: undefined });
    if (delivery?.prNumber !== undefined && (await this.#isMergedOutside(id))) return;
    if ((this.#notBefore.get(id) ?? 0) > now) return;
    const reading = await this.#checks.readWatched(id);
    const task = this.#host.tasks.get(id);
    // A newer reading armed another watch, whose end is still to come.
    if (this.#isEnded || !task || isClosedTask(task) || !sameWatch(task.delivery?.ciWatch, watch)) return;
    if (reading.kind === 'failed' && reading.resetAt !== undefined) this.#notBefore.set(id, reading.resetAt);
    if (watch) {
      if (reading.kind === 'pending') this.#observed(task, delivery?.checks);
      this.#watched(id, watch, reading, now);
    }
    if (!watch) this.#refreshed(task, reading, now);
  }

  /** Answers whether the task's pull request was merged elsewhere, and the task closed with it. */
  async #isMergedOutside(taskId: string): Promise<boolean> {
    try {
      return await this.#host.merges.reconcileMerged(taskId);
    } catch (error) {
      const resetAt = allowanceResetOf(error);
      if (resetAt === undefined) throw error;
      this.#notBefore.set(taskId, resetAt);
      return false;
    }
  }

  /** Tells a crewmate at work which checks have ended while others still run. Nobody is woken for that. */
  #observed({ id, activity, delivery }: TaskRecord, before: TaskDelivery['checks']): void {
    const { checks, headSha = '' } = delivery ?? {};
    if (activity !== 'running' || !before || before.headSha !== checks?.headSha) return;
    const known = new Map(before.items.map(({ name, state }) => [name, state]));
    const ended = checks?.items.filter(
      (check) => !isOpenCheck(check) && known.get(check.name) !== check.state,
    );
    if (!ended?.length) return;
    void this.#host.crew.steer.keep(id, checkObservations(headSha, ended), SUPERVISOR_STEER)(true);
  }

  #watched(taskId: string, watch: CiWatch, reading: WatchedReading, now: number): void {
    const isAway = reading.kind === 'failed' && reading.transient;
    const waits = reading.kind === 'pending' && now - watch.since < CHECK_WATCH_BOUND_MS;
    // A host that is away says nothing of the checks, so not even the bound ends the watch on its word.
    if (isAway || waits) {
      const isRead = reading.kind === 'pending' && { ciAt: now };
      this.#undated.set(taskId, { watch, facts: { ciWatch: watchOn(watch, now), ...isRead } });
      return;
    }
    this.#wake(taskId, reading, watch, wakeOf(reading, watch.head, now - watch.since));
  }

  #refreshed({ id, delivery }: TaskRecord, reading: WatchedReading, now: number): void {
    if (reading.kind === 'gone' || reading.kind === 'failed') {
      const until = this.#notBefore.get(id) ?? 0;
      this.#notBefore.set(id, Math.max(until, now + CHECK_REFRESH_MS));
    } else if ((delivery?.ciAt ?? 0) < now) {
      this.#undated.set(id, { watch: undefined, facts: { ciAt: now } });
    }
    const { ciObservation, headSha = '' } = delivery ?? {};
    if (reading.kind === 'gone' || reading.kind === 'pending' || reading.observationId === undefined) return;
    // What still runs beside a failed check would be news again each time that one of them ends.
    if (reading.kind === 'finished' && runningCheck({ pending: reading.checks.filter(isOpenCheck) })) return;
    if (ciObservation?.id !== reading.observationId || ciObservation.forwarded) return;
    const once = `check-observation:${ciObservation.id}`;
    this.#wake(id, reading, { head: headSha, since: now }, wakeOf(reading, headSha, 0), once);
  }

  /** The wake, the end of the watch and that the crewmate knows are kept together, or not at all. */
  #wake(
    taskId: string,
    reading: WatchedReading,
    watch: Pick<CiWatch, 'head' | 'since'>,
    settled: Settled,
    observed?: string,
  ): void {
    const { tasks, crew, approvals, inbox } = this.#host;
    const { ciObservation } = tasks.get(taskId)?.delivery ?? {};
    const approval = approvals.coveredRefusal(taskId, settled.head);
    const wake = checksSettledWake(watch, { ...settled, ...(approval && { approval }) });
    const once = observed ?? wake.once;
    const isKnown = ciObservation && reading.kind !== 'gone';
    const handOver = tasks.atomic(() => {
      this.#write(taskId, {
        ciWatch: undefined,
        ...(isKnown && { ciObservation: { ...ciObservation, forwarded: true } }),
      });
      if (inbox.woken(taskId, once)) return undefined;
      return crew.steer.keep(taskId, { ...wake, once }, SUPERVISOR_STEER);
    });
    void handOver?.(true);
  }

  #isTold(taskId: string, watch: CiWatch): boolean {
    const once = checkWatchOnce(watch);
    return [once, `${once}:end`].some((name) => this.#host.inbox.woken(taskId, name));
  }

  #write(taskId: string, facts: CheckFacts): void {
    this.#host.tasks.delivery.recordCheckFacts(taskId, facts);
  }
}

type CheckFacts = Parameters<Host['tasks']['delivery']['recordCheckFacts']>[1];
type Settled = Parameters<typeof checksSettledWake>[1];

/** What a crewmate hears at the end of its watch. */
function wakeOf(reading: WatchedReading, head: string, waitedMs: number): Settled {
  const nothing = { head, checks: [], count: 0, waitedMs };
  switch (reading.kind) {
    case 'gone':
      return { ...nothing, outcome: 'gone' };
    case 'failed':
      return { ...nothing, outcome: 'unreadable', problem: reading.problem };
    case 'pending': {
      const { change, pending, noneStarted, batch } = reading;
      const checks = pending.map(({ name, state }) => ({ name, state }));
      return { ...nothing, outcome: 'timed-out', head: reading.head, change, checks, noneStarted, batch };
    }
    case 'finished': {
      const { change, checks, passed } = reading;
      const failed = checks.filter(isRedCheck);
      const running = checks.filter((check) => isOpenCheck(check) && !check.manual).length;
      const told = { ...nothing, head: reading.head, change, count: checks.length };
      if (passed) return { ...told, outcome: 'passed', noneStarted: checks.length === 0 };
      return {
        ...told,
        outcome: 'finished',
        checks: failed.map(({ name, state }) => ({ name, state })),
        running,
      };
    }
  }
}
