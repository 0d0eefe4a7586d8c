/** How the stars twinkle for which pinned crewmates stand. */
export const FIXED_STARS = {
  /** How far their light swings to either side. */
  twinkle: 0.22,
  /** In radians a second. */
  twinkleRate: 1.7,
} as const;

/** What the board tells of a task, as far as it decides who stands as a star. */
export interface PinnableTask {
  readonly id: string;
  readonly parentId: string | null;
  readonly kind: string;
  readonly status: string;
  readonly activity: string | null;
  readonly priority: number;
  readonly createdAt: number;
  readonly pinnedAt: number | null;
}

/**
 * The crewmates that stand as fixed stars, in the order of the Tasks panel's pinned list: each pinned task, the oldest pin
 * first, followed by its parts. A part that its program holds on a branch of its own stays there.
 */
export function pinnedCrewOf(
  tasks: readonly PinnableTask[],
  onBranches: ReadonlySet<string>,
): readonly string[] {
  const pinned = tasks
    .flatMap((task) => (task.pinnedAt === null ? [] : [{ task, at: task.pinnedAt }]))
    .sort((one, other) => one.at - other.at);
  const listed = pinned.flatMap(({ task }) => [task, ...partsOf(task.id, tasks)]);
  return [
    ...new Set(listed.filter((task) => isOnStage(task) && !onBranches.has(task.id)).map(({ id }) => id)),
  ];
}

function partsOf(id: string, tasks: readonly PinnableTask[]): readonly PinnableTask[] {
  return tasks
    .filter(({ parentId }) => parentId === id)
    .sort((one, other) => one.priority - other.priority || one.createdAt - other.createdAt);
}

function isOnStage({ kind, status, activity }: PinnableTask): boolean {
  return kind !== 'question' && status !== 'done' && status !== 'dropped' && activity !== null;
}

/** How much brighter or darker a star is at a stage time; on a still it doesn't twinkle. */
export function twinkleOf(seed: number, now: number, settled: boolean): number {
  if (settled) return 0;
  return FIXED_STARS.twinkle * Math.sin((now / 1000) * FIXED_STARS.twinkleRate + 11 * seed);
}
