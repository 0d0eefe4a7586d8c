import type { StagePoint } from '../orbitFrame.ts';

export const CLUSTER_LAYOUT = {
  /** Between the home's formation and a wing, and between two clusters. */
  gapPx: 56,
  /** More room between two that stand one above the other, for their names. */
  stackPx: 24,
  /** The size of a cluster beside the home's formation. */
  sizeShare: 0.4,
  /** Glyphs shrink less than orbits do, or nobody would see them. */
  glyphShare: 0.72,
} as const;

/** Where the clusters beside a formation of such a reach stand: by turns in a wing to its right and one to its left. */
export function clusterSeats(
  homeReach: number,
  clusters: readonly { readonly reach: number }[],
): readonly StagePoint[] {
  const { gapPx, stackPx } = CLUSTER_LAYOUT;
  const wings = [0, 1].map((wing) => clusters.filter((_, index) => index % 2 === wing));
  return clusters.map((_, index) => {
    const wing = wings[index % 2] ?? [];
    const widest = Math.max(0, ...wing.map(({ reach }) => reach));
    const step = 2 * widest + gapPx + stackPx;
    const place = Math.floor(index / 2) - (wing.length - 1) / 2;
    return { x: (index % 2 ? -1 : 1) * (homeReach + gapPx + widest), y: place * step };
  });
}
