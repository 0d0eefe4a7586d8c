import type { StagePoint } from '../orbitFrame.ts';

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

/** The places of the first stars, in degrees over the horizon from the right: high, to both sides, and never in one line. */
const ANGLES = [52, 128, 30, 150, 74, 106, 14, 166] as const;
/** Those that come later stand further out, so that nobody moves for them. */
const RING_SHARE = 0.16;

/**
 * Where a star stands, in scene pixels from the steerwright's middle: above its crew, whose outermost orbit reaches so far.
 * A star keeps its place while others come and go after it.
 */
export function fixedStarPlace(index: number, reach: number): StagePoint {
  const ring = Math.floor(index / ANGLES.length);
  const angle = ((ANGLES[index % ANGLES.length] ?? 90) + ring * 11) * (Math.PI / 180);
  const far = reach * (1.16 + 0.05 * (index % 3) + RING_SHARE * ring);
  return { x: Math.cos(angle) * far, y: -Math.sin(angle) * far };
}

/** How much brighter or darker a star is at a stage time; on a still it doesn't twinkle. */
export function twinkleOf(seed: number, now: number, settled: boolean): number {
  if (settled) return 0;
  return FIXED_STARS.twinkle * Math.sin((now / 1000) * FIXED_STARS.twinkleRate + 11 * seed);
}
