import { oneLine } from '../../../shared/common/oneLine.ts';
import {
  type CheckReading,
  type ChecksOverall,
  checksOverall,
  isChangesOwnCheck,
} from '../../../shared/records/changeChecks.ts';
import type { TaskDelivery } from '../../../shared/records/taskDelivery.ts';
import { digestOf } from '../../common/digest.ts';
import type { Forge, ForgeChange, ForgeCheck, ForgeChecks } from '../../forge/forge.ts';

/** What is needed of a change to read its checks. */
export type CheckedChange = Pick<ForgeChange, 'branch' | 'headSha' | 'number' | 'url'>;

export type ChecksSpanFacts = Pick<TaskDelivery, 'ciFinishedAt' | 'ciStartedAt'>;

/** The checks of one version as the host has them now. */
export interface TakenReading extends CheckReading {
  readonly headSha: string;
  readonly overall: ChecksOverall;
  readonly span: ChecksSpanFacts;
}

/** Turns a host's answer into the one record of checks. What the app itself left on the version is no part of it. */
export function readingOf(
  { headSha, number: prNumber }: CheckedChange,
  { items, complete, problem }: ForgeChecks,
  /** Whether the crewmate declared that the version has no checks, and whether that or its project's record says so. */
  absence: { readonly declared: boolean; readonly isNone: boolean },
): TakenReading {
  const own = items.filter(isChangesOwnCheck);
  const reading = {
    headSha,
    ...(prNumber !== undefined && { prNumber }),
    items: own.map(kept),
    complete,
    ...(problem !== undefined && { problem }),
    absenceDeclared: absence.declared,
  };
  const overall = checksOverall({ ...reading, absenceDeclared: absence.isNone });
  return { ...reading, overall, span: spanOf(own, overall) };
}

/** Tells two observations of the checks apart, whenever they were made. */
export function signatureOf({ headSha, items, complete, problem, absenceDeclared }: CheckReading): string {
  const checks = items.map(({ name, state, manual = false }) => ({ name, state, manual }));
  return digestOf({ headSha, checks, complete, problem: problem ?? null, absenceDeclared });
}

/** The change as sentences name it, such as "PR #23". */
export function changeWords(forge: Pick<Forge, 'kind' | 'label'>, change: CheckedChange): string {
  if (change.number === undefined) return `branch ${change.branch}`;
  return `${forge.kind === 'gitlab' ? 'MR' : 'PR'} ${forge.label(change)}`;
}

function kept({ name, state, manual, failureAllowed, status }: ForgeCheck): CheckReading['items'][number] {
  return {
    name: oneLine(name),
    state,
    ...(manual && { manual }),
    ...(failureAllowed && { failureAllowed, ...(status !== undefined && { status }) }),
  };
}

/** When the first of them started and, once none runs, the last one ended. */
function spanOf(checks: readonly ForgeCheck[], overall: ChecksOverall): ChecksSpanFacts {
  const starts = checks.flatMap(({ startedAt }) => startedAt ?? []);
  const ends = checks.flatMap(({ endedAt }) => endedAt ?? []);
  const isOver = overall !== 'pending' && checks.every(({ state }) => state !== 'pending');
  return {
    ciStartedAt: starts.length > 0 ? Math.min(...starts) : undefined,
    ciFinishedAt: isOver && ends.length > 0 ? Math.max(...ends) : undefined,
  };
}
