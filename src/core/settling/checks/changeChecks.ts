import {
  type CheckReading,
  type ChecksOverall,
  checksOverall,
  isRedCheck,
} from '../../../shared/records/changeChecks.ts';
import type { TaskDelivery } from '../../../shared/records/taskDelivery.ts';
import type { Forge, ForgeChange, ForgeCheck } from '../../forge/forge.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { Checks } from '../settlingCore.ts';

type Host = Pick<SettleServiceHost, 'changes' | 'now' | 'repoOf' | 'tasks'>;

/** What the app itself leaves on a version says nothing of the change: a batch's check, and an older queue's. */
const OWN_STATUSES: ReadonlySet<string> = new Set(['ambrovex/batch', 'ambrovex/queue']);

/** Reads the checks of changes where they run, and keeps on each task's record what was read last. */
export class ChangeChecks implements Checks {
  readonly #host: Host;

  constructor(host: Host) {
    this.#host = host;
  }

  async readAt(
    taskId: string,
    change: ForgeChange,
    forge: Forge,
  ): Promise<CheckReading & { readonly overall: ChecksOverall }> {
    const { items, complete, problem } = await forge.checks(change);
    const { headSha, number: prNumber } = change;
    const own = items.filter(({ name }) => !OWN_STATUSES.has(name));
    const absenceDeclared = this.declaredAbsent(taskId, headSha);
    const reading: CheckReading = {
      headSha,
      ...(prNumber !== undefined && { prNumber }),
      items: own.map(kept),
      complete,
      ...(problem !== undefined && { problem }),
      absenceDeclared,
    };
    const overall = checksOverall(reading);
    this.#keep(taskId, reading, overall);
    return { ...reading, overall };
  }

  async checkOverall(taskId: string): Promise<ChecksOverall | 'merged' | undefined> {
    const located = this.#host.changes.locate(taskId);
    if (typeof located === 'string') return undefined;
    const { forge, branch } = located;
    const change = await forge.changeFor(branch);
    if (change) return (await this.readAt(taskId, change, forge)).overall;
    const number = this.#host.tasks.get(taskId)?.delivery?.prNumber;
    if (number === undefined || !(await forge.pull(number)).merged) return undefined;
    this.#record(taskId, { ci: 'merged', ciAt: this.#host.now() });
    return 'merged';
  }

  reading(taskId: string): ReturnType<Checks['reading']> {
    const { ci, ciAt } = this.#host.tasks.get(taskId)?.delivery ?? {};
    return ci && { overall: ci, at: ciAt };
  }

  declaredAbsent(taskId: string, head: string): boolean {
    const { tasks, repoOf } = this.#host;
    const task = tasks.get(taskId);
    if (task === undefined) return false;
    const { checks } = task.delivery ?? {};
    return (
      (checks?.headSha === head && checks.absenceDeclared === true) || repoOf(task)?.noChecks !== undefined
    );
  }

  async checkForCrew(): Promise<string> {
    throw new Error('The checks can not be read with this tool yet.');
  }

  watchRun(): string {
    return 'The app does not watch runs yet: read this one yourself.';
  }

  #keep(taskId: string, reading: CheckReading, ci: ChecksOverall): void {
    const { tasks, now } = this.#host;
    const { delivery } = tasks.get(taskId) ?? {};
    const { headSha = '' } = reading;
    // Another change was chosen meanwhile: its reading is the newer one.
    const { checkTarget } = delivery ?? {};
    if (checkTarget?.prNumber !== undefined && checkTarget.prNumber !== reading.prNumber) return;
    const red = reading.items.filter(isRedCheck).map(({ name }) => name);
    const { ciRepair = {} } = delivery ?? {};
    const failures = ciRepair.failures ?? [];
    const isKnown = failures.some((one) => one.headSha === headSha && sameNames(one.checks, red));
    const failed = red.length > 0 && !isKnown && { headSha, checks: red, at: now() };
    const facts = {
      headSha,
      ci,
      ciAt: now(),
      checks: reading,
      ...(failed && { ciRepair: { ...ciRepair, failures: [...failures, failed] } }),
    };
    const isNews = delivery?.ci !== ci || delivery.headSha !== headSha || delivery.checks === undefined;
    this.#record(taskId, facts, isNews ? reading : undefined);
  }

  #record(taskId: string, facts: Partial<TaskDelivery>, news?: CheckReading): void {
    const data = { ci: facts.ci, checks: news };
    const event = news && ({ kind: 'ci', actor: 'host', text: `Checks: ${facts.ci}.`, data } as const);
    this.#host.tasks.delivery.recordCheckFacts(taskId, facts, event);
  }
}

function kept({ name, state, manual, failureAllowed }: ForgeCheck): CheckReading['items'][number] {
  return { name, state, ...(manual && { manual }), ...(failureAllowed && { failureAllowed }) };
}

function sameNames(one: readonly string[], other: readonly string[]): boolean {
  return one.length === other.length && one.every((name) => other.includes(name));
}
