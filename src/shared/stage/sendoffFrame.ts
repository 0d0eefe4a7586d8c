import { arch, plateau, smooth } from './curves.ts';

/** How long before a crewmate leaves the core the steerwright begins to send it off. */
export const SENDOFF_LEAD_MS = 360;
/** How long it takes to send one off. */
export const SENDOFF_MS = 1150;

/** How the steerwright sends a crewmate off, so many milliseconds after it began: it looks, glows and breathes out. */
export function sendoffFrame(ms: number): {
  readonly look: number;
  readonly glow: number;
  readonly exhale: number;
} {
  if (!(ms > 0 && ms < SENDOFF_MS)) return { look: 0, glow: 0, exhale: 0 };
  return {
    look: plateau(ms, 0, SENDOFF_MS, SENDOFF_LEAD_MS * 0.8, 420),
    glow: smooth(ms / (SENDOFF_LEAD_MS * 0.95)) * (1 - smooth((ms - SENDOFF_LEAD_MS) / 620)),
    exhale: arch((ms - SENDOFF_LEAD_MS * 0.7) / 560),
  };
}
