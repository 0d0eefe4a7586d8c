/** One that follows so closely on another moves over from it. */
export const FOLLOW_MS = 300;

export interface SummaryNews {
  /** Whose summary shows; one that is on its way out doesn't count. */
  readonly shown: string | undefined;
  /** Who is pointed at. */
  readonly pointed: string | undefined;
  /** The time since the last summary went. */
  readonly sinceGoneMs: number;
  /** Whether the window moves at all. */
  readonly moves: boolean;
}

/** What becomes of the summary when something else is pointed at. */
export type SummaryStep = 'keep' | 'show' | 'wait' | 'fade' | 'gone';

/** Who only passes over the crew isn't shown a summary of each; who reads one after the other doesn't wait for the next. */
export function summaryStep({ shown, pointed, sinceGoneMs, moves }: SummaryNews): SummaryStep {
  if (pointed === shown) return 'keep';
  if (pointed === undefined) return moves ? 'fade' : 'gone';
  return shown !== undefined || sinceGoneMs < FOLLOW_MS ? 'show' : 'wait';
}
