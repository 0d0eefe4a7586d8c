import { type CheckReading, isOpenCheck, isRedCheck } from '../../../shared/records/changeChecks.ts';

export interface ChecksFacts {
  readonly head: string;
  /** The last reading, of whatever version. */
  readonly reading: CheckReading | undefined;
  /** It is on record that no checks run in this project. */
  readonly noneInProject: boolean;
  /** Failures that don't hold it: their crewmate explained them, or the captain passed them. */
  readonly known: readonly string[];
}

export interface ChecksHold {
  readonly state:
    | 'unread'
    | 'failed'
    /** They end by themselves. */
    | 'running'
    /** Somebody has to start them. */
    | 'unstarted'
    | 'incomplete'
    | 'none';
  readonly names: readonly string[];
  readonly problem?: string | undefined;
}

/** What of a version's checks holds it; nothing once all have passed. */
export function checksHold({ head, reading, noneInProject, known }: ChecksFacts): ChecksHold | undefined {
  if (reading?.headSha !== head) return { state: 'unread', names: [] };
  const { items, complete = true, problem, absenceDeclared = false } = reading;
  const named = (state: ChecksHold['state'], checks: CheckReading['items']) =>
    checks.length > 0 ? { state, names: checks.map(({ name }) => name) } : undefined;
  const open = items.filter(isOpenCheck);
  const isNone = items.length === 0 && !absenceDeclared && !noneInProject;
  return (
    named(
      'failed',
      items.filter((check) => isRedCheck(check) && !known.includes(check.name)),
    ) ??
    named(
      'running',
      open.filter(({ manual }) => !manual),
    ) ??
    named('unstarted', open) ??
    (complete ? undefined : { state: 'incomplete', names: [], problem: problem ?? undefined }) ??
    (isNone ? { state: 'none', names: [] } : undefined)
  );
}
