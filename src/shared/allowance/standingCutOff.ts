import type { HeldCutOff } from '../records/account.ts';

/** The cut-off that holds at a time: a spent allowance stands only until it comes back. */
export function standingCutOff(
  { cutOff }: { readonly cutOff?: HeldCutOff | undefined },
  now: number,
): HeldCutOff | undefined {
  const isOver = cutOff?.class === 'no_headroom' && cutOff.resetsAt !== undefined && cutOff.resetsAt <= now;
  return isOver ? undefined : cutOff;
}
