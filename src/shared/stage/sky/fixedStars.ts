import { type CrewTask, isCrewmate } from '../crewTask.ts';
import type { StagePoint } from '../orbitFrame.ts';

/** How the stars twinkle for which pinned crewmates stand. */
export const FIXED_STARS = {
  /** How far their light swings to either side. */
  twinkle: 0.22,
  /** In radians a second. */
  twinkleRate: 1.7,
} as const;

/**
 * The crewmates that stand as fixed stars, in the order of the Tasks panel's pinned list: each pinned task, the oldest pin
 * first, followed by its parts. A part that its program holds on a branch of its own stays there.
 */
export function pinnedCrewOf(tasks: readonly CrewTask[], onBranches: ReadonlySet<string>): readonly string[] {
  const pinned = tasks
    .flatMap((task) => (task.pinnedAt == null ? [] : [{ task, at: task.pinnedAt }]))
    .sort((one, other) => one.at - other.at);
  const listed = pinned.flatMap(({ task }) => [task, ...partsOf(task.id, tasks)]);
  return [
    ...new Set(listed.filter((task) => isCrewmate(task) && !onBranches.has(task.id)).map(({ id }) => id)),
  ];
}

function partsOf(id: string, tasks: readonly CrewTask[]): readonly CrewTask[] {
  return tasks
    .filter(({ parentId }) => parentId === id)
    .sort((one, other) => (one.priority ?? 0) - (other.priority ?? 0) || one.createdAt - other.createdAt);
}

/** The places of the first stars, in degrees over the horizon from the right: high, to both sides, and never in one line. */
const ANGLES = [58, 122, 38, 142, 78, 102, 20, 160] as const;
/** Those that come later stand further out, so that nobody moves for them. */
const RING_SHARE = 0.17;
/** The sky is lower than it is wide, as the orbits under it are. */
const [WIDE, HIGH] = [1.12, 0.78];

/**
 * Where a star stands, in scene pixels from the steerwright's middle: above its crew, whose outermost orbit reaches so far.
 * A star keeps its place while others come and go after it.
 */
export function fixedStarPlace(index: number, reach: number): StagePoint {
  const ring = Math.floor(index / ANGLES.length);
  const angle = ((ANGLES[index % ANGLES.length] ?? 90) + ring * 11) * (Math.PI / 180);
  const far = reach * (1.16 + 0.05 * (index % 3) + RING_SHARE * ring);
  return { x: Math.cos(angle) * far * WIDE, y: -Math.sin(angle) * far * HIGH };
}

/** How much brighter or darker a star is at a stage time; on a still it doesn't twinkle. */
export function twinkleOf(seed: number, now: number, settled: boolean): number {
  if (settled) return 0;
  return FIXED_STARS.twinkle * Math.sin((now / 1000) * FIXED_STARS.twinkleRate + 11 * seed);
}
