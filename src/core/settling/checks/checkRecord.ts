import { randomUUID } from 'node:crypto';
import {
  type CheckTarget,
  type CiObservation,
  type CiRepair,
  isRedCheck,
} from '../../../shared/records/changeChecks.ts';
import type { TaskDelivery } from '../../../shared/records/taskDelivery.ts';
import type { FactsEvent } from '../../tasks/deliveries.ts';
import { signatureOf, type TakenReading } from './checkReadings.ts';
import type { ChecksHost } from './checksHost.ts';

type Host = Pick<ChecksHost, 'now' | 'tasks'>;

/** What a reading was taken for, as the record stood when it left. */
export interface ReadingAim {
  readonly target: CheckTarget | undefined;
  readonly headSha: string | undefined;
}

/** Who reads: a crewmate has then seen what it says, and the watch itself dates a reading that says nothing new. */
export type CheckReader = 'crewmate' | 'host' | 'watch';

/** Keeps on a task's record what was read of its checks last, for everybody who shows them. */
export class CheckRecord {
  readonly #host: Host;

  constructor(host: Host) {
    this.#host = host;
  }

  aimOf(taskId: string): ReadingAim {
    const { checkTarget: target, headSha } = this.#host.tasks.get(taskId)?.delivery ?? {};
    return { target, headSha };
  }

  /** Answers nothing where the task's change moved on meanwhile: what is there then is newer. */
  keep(
    taskId: string,
    { overall: ci, span, ...reading }: TakenReading,
    reader: CheckReader,
    aim: ReadingAim,
  ): CiObservation | undefined {
    const { tasks, now } = this.#host;
    const task = tasks.get(taskId);
    const delivery = task?.delivery ?? {};
    if (isLate(delivery, reading, aim)) return undefined;
    const ciObservation = observationOf(delivery, reading, reader);
    const isKnown = delivery.ciObservation?.id === ciObservation.id;
    if (reader === 'watch' && isKnown && delivery.ci === ci) return ciObservation;
    const { headSha } = reading;
    // A review goes on judging the version that it was given, whatever its builder has pushed by now.
    const isReview = task?.shape?.review_of !== undefined;
    const own = { ...(!isReview && { headSha }), ci, ciAt: now() };
    const facts = { ...own, ...span, checks: reading, ciObservation };
    const isNews = delivery.ci !== ci || delivery.headSha !== headSha || delivery.checks === undefined;
    const ciRepair = withFailure(delivery.ciRepair, reading, now());
    const event = {
      kind: 'ci',
      actor: 'host',
      text: EVENT_WORDS[ci],
      data: { ci, checks: reading },
    } as const;
    this.write(taskId, { ...facts, ...(ciRepair && { ciRepair }) }, isNews ? event : undefined);
    return ciObservation;
  }

  /** The task's pull request was found merged. */
  keepMerged(taskId: string, label: string): void {
    const { tasks, now } = this.#host;
    if (tasks.get(taskId)?.delivery?.ci === 'merged') return;
    const text = `The pull request ${label} was merged outside the app.`;
    const event = { kind: 'ci', actor: 'host', text, data: { ci: 'merged' } } as const;
    this.write(taskId, { ci: 'merged', ciAt: now() }, event);
  }

  write(taskId: string, facts: Partial<TaskDelivery>, event?: FactsEvent): void {
    this.#host.tasks.delivery.recordCheckFacts(taskId, facts, event);
  }
}

const EVENT_WORDS = {
  red: 'Checks: failed.',
  pending: 'Checks: running.',
  green: 'Checks: passed.',
} as const;

function isLate(
  { checkTarget, headSha }: TaskDelivery,
  reading: { readonly headSha?: string | undefined; readonly prNumber?: number | undefined },
  aim: ReadingAim,
): boolean {
  const isOther = checkTarget?.prNumber !== undefined && checkTarget.prNumber !== reading.prNumber;
  const isRetargeted =
    checkTarget?.prNumber !== aim.target?.prNumber || checkTarget?.headSha !== aim.target?.headSha;
  const isBehind = headSha !== aim.headSha && headSha !== reading.headSha;
  return isOther || isRetargeted || isBehind;
}

/** An unchanged state stays the same observation, so that nobody is told of it twice. */
function observationOf(
  { ciObservation, checks }: TaskDelivery,
  reading: Parameters<typeof signatureOf>[0],
  reader: CheckReader,
): CiObservation {
  const signature = signatureOf(reading);
  const told = reader === 'crewmate';
  if (ciObservation?.signature === signature) {
    return told && !ciObservation.forwarded ? { ...ciObservation, forwarded: true } : ciObservation;
  }
  // A reading from before observations were kept is no news.
  const isOld = ciObservation === undefined && checks !== undefined && signatureOf(checks) === signature;
  return { id: randomUUID(), signature, forwarded: told || isOld };
}

/** The ledger with the version's failed checks in it, where they aren't yet. */
function withFailure(
  ledger: CiRepair = {},
  { headSha = '', items }: Parameters<typeof signatureOf>[0],
  at: number,
): CiRepair | undefined {
  const checks = items.filter(isRedCheck).map(({ name }) => name);
  const { failures = [] } = ledger;
  const isKnown = failures.some((one) => one.headSha === headSha && sameNames(one.checks, checks));
  if (checks.length === 0 || isKnown) return undefined;
  return { ...ledger, failures: [...failures, { headSha, checks, at }] };
}

function sameNames(one: readonly string[], other: readonly string[]): boolean {
  return one.length === other.length && one.every((name) => other.includes(name));
}
