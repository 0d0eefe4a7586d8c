import type { CatalogModelView, RunwayStatus } from '../records/quota.ts';

/** Below this an allowance is left alone while another has room. */
const FLOOR_PERCENT = 10;

/** Allowances in the order in which they are spent. */
export const SPEND_BANDS = ['room', 'near_floor', 'unread', 'on_credits'] as const;
export type SpendBand = (typeof SPEND_BANDS)[number];

/** What is left of an allowance; absent is unknown, never zero. */
export type AllowanceLeft = Pick<CatalogModelView, 'effectivePercentRemaining' | 'keepGoingOnCredits'>;

/** Whether nothing can be served on the allowance now; one that goes on with credits still serves. */
export function allowanceSpent({ effectivePercentRemaining, keepGoingOnCredits }: AllowanceLeft): boolean {
  return effectivePercentRemaining === 0 && keepGoingOnCredits !== true;
}

export function bandOf({ effectivePercentRemaining: left, keepGoingOnCredits }: AllowanceLeft): SpendBand {
  if (left === undefined) return 'unread';
  if (left === 0 && keepGoingOnCredits) return 'on_credits';
  return left > FLOOR_PERCENT ? 'room' : 'near_floor';
}

/** What ranks one allowance against another. */
export interface BandRank {
  readonly band: SpendBand;
  readonly spendPriority?: number | undefined;
  readonly runway?: RunwayStatus | undefined;
}

/**
 * Negative when the first is spent before the second: by its band, then the one that more would expire unused of, then
 * the one that lasts until its reset.
 */
export function compareBandRank(first: BandRank, second: BandRank): number {
  return (
    SPEND_BANDS.indexOf(first.band) - SPEND_BANDS.indexOf(second.band) ||
    compareKnown(first.spendPriority, second.spendPriority) ||
    Number(runsOut(first)) - Number(runsOut(second))
  );
}

/** The higher first, and a known one, however low, before one that can't be measured. */
function compareKnown(first: number | undefined, second: number | undefined): number {
  if (first === undefined || second === undefined) {
    return Number(first === undefined) - Number(second === undefined);
  }
  return second - first;
}

function runsOut({ runway }: BandRank): boolean {
  return runway === 'projected_exhaustion' || runway === 'exhausted_now';
}
