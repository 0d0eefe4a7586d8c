/** How the steerwright holds itself, as departures from its rest, which is all zeros. */
export interface Pose {
  /** Moved aside and down, in its own radii. */
  x: number;
  y: number;
  /** A share added to its size. */
  size: number;
  /** Taller and narrower above 0, squat below. */
  stretch: number;
  /** Leaned to its left in the picture, in radians. */
  lean: number;
  /** Turned aside and up in space, in radians. */
  yaw: number;
  pitch: number;
  /** Added to how fast it turns through itself, in radians a second. */
  turn: number;
  /** Drawn together into its middle, up to 1; below 0 flung apart. */
  gather: number;
  glow: number;
  /** The share of ember in its lines. */
  heat: number;
  lids: number;
  /** Closes one eye alone. */
  wink: number;
  smile: number;
  /** A share added to the size of the eyes. */
  wide: number;
  /** Where it looks of its own accord, each from -1 to 1, and how much that outweighs whatever else draws its eyes. */
  lookX: number;
  lookY: number;
  look: number;
}

export const REST: Readonly<Pose> = {
  x: 0,
  y: 0,
  size: 0,
  stretch: 0,
  lean: 0,
  yaw: 0,
  pitch: 0,
  turn: 0,
  gather: 0,
  glow: 0,
  heat: 0,
  lids: 0,
  wink: 0,
  smile: 0,
  wide: 0,
  lookX: 0,
  lookY: 0,
  look: 0,
};

export const POSE_PARTS = Object.keys(REST).filter((part): part is keyof Pose => part in REST);

/** Several poses at once, each with its share. */
export function joinPoses(poses: readonly (readonly [pose: Partial<Pose>, share: number])[]): Pose {
  const joined = { ...REST };
  for (const [pose, share] of poses) {
    if (share === 0) continue;
    for (const part of POSE_PARTS) joined[part] += (pose[part] ?? 0) * share;
  }
  return joined;
}
