import type { BrowserNode } from '../../../shared/browser/engine.ts';

/** A node as the crewmate may read it. */
export interface SeenNode extends BrowserNode {
  /** It has a value, which is not the crewmate's to read. */
  readonly isWithheld?: true;
}

export interface SeenPage {
  readonly nodes: readonly SeenNode[];
  /** Elements that show what was withheld, for pictures; without a number, one that can't be covered. */
  readonly covered: readonly (number | undefined)[];
  readonly showsKey: boolean;
}
