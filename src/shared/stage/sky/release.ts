import { smooth } from '../curves.ts';

/** How long a piece that moves the sky takes to let go, when it is cut short. */
export const WARP_RELEASE_MS = 700;

/** How much of it is left, from 1 to 0, so long after it was stopped. */
export function releaseAfter(ms: number): number {
  return 1 - smooth(ms / WARP_RELEASE_MS);
}
