import { FIDGET_DURATION_MS } from '../clips.ts';
import { arch, easeOut, plateau, smooth } from '../curves.ts';
import type { OrbitFrame } from '../orbitFrame.ts';
import { parkMiller } from '../parkMiller.ts';
import { VERTEX_COUNT } from '../tesseract.ts';

export const SUPERNOVA = {
  durationMs: FIDGET_DURATION_MS.supernova,
  /** How far the crew is thrown out, as a share of where it stands. */
  crewOut: 0.85,
  /** How far round it is carried, in radians. */
  crewTurn: 0.5,
} as const;

/** The parts of a supernova, in ms: it draws together, bursts, and all come home. */
export const SN_SCHEDULE = { burst: 1530, home: 3600, seated: 7600 } as const;

interface Spark {
  /** Its angle, and how fast it flies. */
  readonly a: number;
  readonly f: number;
  readonly near: number;
  readonly size: number;
  readonly alpha: number;
  readonly big: boolean;
  readonly glint: boolean;
}

interface Ray {
  readonly a: number;
  readonly len: number;
  readonly alpha: number;
  readonly width: number;
}

interface Shard {
  readonly a: number;
  readonly r: number;
  readonly spin: number;
  readonly turn: number;
  readonly half: number;
  readonly alpha: number;
}

interface Fling {
  /** How far a vertex of the figure flies, in its radii, and how late it turns back. */
  readonly far: number;
  readonly delay: number;
}

const draw = parkMiller(11);
const around = (index: number, count: number) => ((index + draw() * 0.8) / count) * 2 * Math.PI;

export const SN_SPARKS: readonly Spark[] = Array.from({ length: 96 }, (_, index) => ({
  a: around(index, 96),
  f: 0.35 + 0.65 * draw(),
  near: draw(),
  size: 0.7 + 1.5 * draw(),
  alpha: 0.45 + 0.55 * draw(),
  big: index % 12 === 0,
  glint: index % 7 === 0,
}));
export const SN_RAYS: readonly Ray[] = Array.from({ length: 22 }, (_, index) => ({
  a: around(index, 22),
  len: 0.4 + 0.6 * draw(),
  alpha: 0.2 + 0.5 * draw(),
  width: 0.6 + 1.6 * draw(),
}));
export const SN_SHARDS: readonly Shard[] = Array.from({ length: 18 }, (_, index) => ({
  a: around(index, 18),
  r: 0.5 + 0.5 * draw(),
  spin: (draw() - 0.5) * 9,
  turn: draw() * Math.PI,
  half: 3 + 6 * draw(),
  alpha: 0.35 + 0.45 * draw(),
}));
export const SN_FLING: readonly Fling[] = Array.from({ length: VERTEX_COUNT }, () => ({
  far: 0.35 + 0.45 * draw(),
  delay: draw() * 0.16,
}));

/** How far a vertex of the figure stands beyond its place, in radii, so long after the supernova began. */
export function flungBy(vertex: number, et: number): number {
  const { far, delay } = SN_FLING[vertex] ?? { far: 0, delay: 0 };
  const out = easeOut((et - SN_SCHEDULE.burst) / 900);
  const home = smooth((et - SN_SCHEDULE.home) / 2600 - delay);
  return et <= SN_SCHEDULE.burst ? 0 : far * out * (1 - home);
}

/** The crew as the burst throws it: out, on a little, and each back to its own seat, where the frame has it. */
export function flungCrew(frame: OrbitFrame, et: number, release = 1): OrbitFrame {
  const thrown =
    plateau(et, SN_SCHEDULE.burst, SN_SCHEDULE.seated, 700, SN_SCHEDULE.seated - SN_SCHEDULE.home) * release;
  if (thrown <= 0) return frame;
  const [out, turn] = [1 + SUPERNOVA.crewOut * thrown, SUPERNOVA.crewTurn * thrown];
  const [sin, cos] = [Math.sin(turn) * out, Math.cos(turn) * out];
  const lit = arch((et - SN_SCHEDULE.burst) / 1400) * release;
  return {
    ...frame,
    crew: frame.crew.map((crewmate) => {
      if (crewmate.group !== undefined) return crewmate;
      const flash = Math.max(crewmate.flash, lit);
      if (crewmate.star) return { ...crewmate, flash };
      const { x, y } = crewmate;
      return { ...crewmate, x: x * cos - y * sin, y: x * sin + y * cos, flash };
    }),
  };
}
