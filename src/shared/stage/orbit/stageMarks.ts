import type { OrbitFrame, StagePoint } from '../orbitFrame.ts';

/** Something on the stage that can be pointed at. */
export interface StageMark extends StagePoint {
  readonly id: string;
}

/** How near a point has to be to mean a mark, in scene pixels. */
const HIT_PX = 18;

/** A mark for everybody and every program that a frame paints, each once. */
export function stageMarks({ crew, programs }: OrbitFrame): readonly StageMark[] {
  const marks = [...crew, ...programs, ...programs.flatMap(({ nodes }) => nodes)];
  return [...new Map(marks.map(({ id, x, y }) => [id, { id, x, y }])).values()];
}

/** The mark at a point; the nearest, where several are. */
export function crewHit(marks: readonly StageMark[], x: number, y: number): string | undefined {
  const near = marks
    .map((mark) => ({ id: mark.id, away: Math.hypot(mark.x - x, mark.y - y) }))
    .filter(({ away }) => away <= HIT_PX);
  return near.sort((one, other) => one.away - other.away)[0]?.id;
}
