import { smooth } from '../curves.ts';
import { Body } from './body.ts';
import { Glide } from './glide.ts';

/** Work that is done in parts. */
export interface CrewProgram {
  readonly id: string;
  /** The parts that run, in the order in which they were filed. */
  readonly running: readonly string[];
  /** How many parts are done, of how many. */
  readonly done: number;
  readonly total: number;
}

/** How long a part's result lights its program's mark. */
export const LIT_MS = 700;

/** The mark of a program among the crew, round which its running parts travel. */
export class ProgramMark {
  readonly id: string;
  readonly group: string;
  readonly body = new Body();
  readonly gem: Glide;
  nodes: readonly string[] = [];
  litAt: number | undefined;

  constructor(id: string, group: string, gem: number) {
    this.id = id;
    this.group = group;
    this.gem = new Glide(gem, 4);
  }

  settle(): void {
    this.body.settle();
    this.gem.settle();
  }
}

/** How much of a program is done, from 0 to 1. */
export function gemOf({ done, total }: CrewProgram): number {
  return total > 0 ? done / total : 0;
}

/** The mark's light, so many milliseconds after a result landed. */
export function litAt(ms: number): number {
  return smooth(ms / 70) * (1 - smooth(ms / LIT_MS));
}
