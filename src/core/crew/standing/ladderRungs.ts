import type { TaskRecord } from '../../../shared/records/task.ts';

const MINUTE_MS = 60_000;

/** How long a crewmate sits idle before anything is done about it. */
export const STALL_WAKE_MS = 10 * MINUTE_MS;
/** However overdue they are, such as after a night with the app closed: each rung gets time to help. */
const BETWEEN_RUNGS_MS = 10 * MINUTE_MS;
/** What the steerwright did about the task gets time to help as well. */
const AFTER_STEERWRIGHT_MS = 30 * MINUTE_MS;

/** Who is told that nothing moves a task: first its crewmate, then the steerwright twice, last the captain. */
const RUNGS = [
  { rung: 1, act: 'nudge', dueMs: STALL_WAKE_MS },
  { rung: 2, act: 'wake', dueMs: 20 * MINUTE_MS },
  { rung: 3, act: 'wake', dueMs: 50 * MINUTE_MS },
  { rung: 4, act: 'card', dueMs: 80 * MINUTE_MS },
] as const;
export type LadderRung = (typeof RUNGS)[number];

/** The ladder holds a task stalled from its last rung on. */
export function isStalled({ recoveryRung }: Pick<TaskRecord, 'recoveryRung'>): boolean {
  return recoveryRung >= RUNGS.length;
}

/** The one rung that acts now, of those that are for whoever has to move. */
export function dueRung(
  { idleSince, recoveryRung, recoveryAt }: Pick<TaskRecord, 'idleSince' | 'recoveryRung' | 'recoveryAt'>,
  now: number,
  {
    isNudged,
    steerwrightActedAt,
  }: {
    /** Asked only once a nudge is due: whether one would help. */
    readonly isNudged: () => boolean;
    readonly steerwrightActedAt: (after: number) => number | undefined;
  },
): LadderRung | undefined {
  if (idleSince === null) return undefined;
  const [next, afterNudge] = RUNGS.filter(({ rung }) => rung > recoveryRung);
  if (next === undefined || now - idleSince < next.dueMs) return undefined;
  if (recoveryAt !== null && now - recoveryAt < BETWEEN_RUNGS_MS) return undefined;
  if (now - (steerwrightActedAt(idleSince) ?? 0) < AFTER_STEERWRIGHT_MS) return undefined;
  if (next.act !== 'nudge' || isNudged()) return next;
  return afterNudge && now - idleSince >= afterNudge.dueMs ? afterNudge : undefined;
}
