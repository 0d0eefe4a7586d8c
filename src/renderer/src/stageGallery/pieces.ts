import type { StageDrawing } from '../character/runDrawing.ts';

/** Something of the stage that the gallery can play from its beginning, at any size. */
export interface StagePiece {
  readonly lengthMs: number;
  /**
   * Sets it up in a square of so many of the page's pixels. Each call begins anew, and plays the same. A still advances
   * through every frame up to its moment and paints that one alone.
   */
  readonly begin: (size: number) => Pick<StageDrawing, 'advance' | 'paint'>;
}

/** By name, as "clip engage": the word before the space groups them. */
export type StagePieces = Readonly<Record<string, StagePiece>>;
