import type { ForgeCheck } from './forge.ts';

/** When a check ran, as its host writes times; what can't be read as one is left out. */
export function checkTimes(
  state: ForgeCheck['state'],
  started: string | number | null | undefined,
  ended: string | number | null | undefined,
): Pick<ForgeCheck, 'startedAt' | 'endedAt'> {
  const [startedAt, endedAt] = [timeOf(started), state === 'pending' ? undefined : timeOf(ended)];
  return { ...(startedAt !== undefined && { startedAt }), ...(endedAt !== undefined && { endedAt }) };
}

function timeOf(said: string | number | null | undefined): number | undefined {
  const time = typeof said === 'string' ? Date.parse(said) : said;
  // A host that knows no time may write that of the year 1.
  return typeof time === 'number' && time > 0 ? time : undefined;
}
