import type { OrbitFrame, StagePoint } from '../orbitFrame.ts';
import { CREW_HOVER } from './crewHover.ts';

/** Something on the stage that can be pointed at. */
export interface StageMark extends StagePoint {
  readonly id: string;
  /** In scene pixels. */
  readonly size: number;
}

/** The size of a program's mark, in scene pixels. */
export const PROGRAM_PX = 30;

/** A mark for everybody and every program that a frame paints, each once. */
export function stageMarks({ crew, programs }: OrbitFrame): readonly StageMark[] {
  const marks = [
    ...programs.map(({ id, x, y }) => ({ id, x, y, size: PROGRAM_PX })),
    ...programs.flatMap(({ nodes }) => nodes.map(({ id, x, y }) => ({ id, x, y, size: 0 }))),
    ...crew.map(({ id, x, y, size }) => ({ id, x, y, size })),
  ];
  return [...new Map(marks.map((mark) => [mark.id, mark])).values()];
}

/**
 * The mark at a point, given in screen pixels from the steerwright's middle; the nearest, where several are. The one that
 * the pointer is on already keeps it a little farther out.
 */
export function crewHit(
  marks: readonly StageMark[],
  x: number,
  y: number,
  { scale = 1, held }: { readonly scale?: number; readonly held?: string | undefined } = {},
): string | undefined {
  const { minPx, padPx, release } = CREW_HOVER;
  const near = marks.flatMap((mark) => {
    const away = Math.hypot(mark.x * scale - x, mark.y * scale - y);
    const within = Math.max(minPx, (mark.size * scale) / 2 + padPx);
    if (mark.id === held && away <= within * release) return [{ id: mark.id, away: -1 }];
    return away <= within ? [{ id: mark.id, away }] : [];
  });
  return near.sort((one, other) => one.away - other.away)[0]?.id;
}
