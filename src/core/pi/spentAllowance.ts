import type { ProviderResponse } from '@earendil-works/pi-ai';
import type { CutOff } from '../../shared/records/event.ts';

/** A shorter wait is a provider that is busy, not an allowance that is spent. */
const SPENT_FOR_AT_LEAST_MS = 60_000;
/** Epoch times below this are told in seconds. */
const FIRST_EPOCH_MS = 100_000_000_000;

/** Payment required, and too many requests. */
const REFUSALS: ReadonlySet<number> = new Set([402, 429]);

/** Headers that name a reset, the one that speaks of this very refusal first. */
const RESET_HEADERS = ['retry-after-ms', 'retry-after', 'x-ratelimit-reset', 'ratelimit-reset'] as const;
const DURATION_UNITS_MS: Readonly<Record<string, number>> = {
  ms: 1,
  s: 1_000,
  m: 60_000,
  h: 3_600_000,
  d: 86_400_000,
};

/**
 * The typed cut-off of a refused request: the allowance is spent when a payment or rate refusal names a reset
 * more than a minute ahead, in its headers or its words.
 */
export function spentAllowance(
  response: ProviderResponse | undefined,
  words: string,
  now: number,
): CutOff | undefined {
  const refused = response ? REFUSALS.has(response.status) : /\b(?:402|429)\b|usage limit/i.test(words);
  if (!refused) return undefined;
  // A gateway in between may ask for a short wait of its own, whatever the provider says behind it.
  const named = [resetInHeaders(response?.headers ?? {}, now), resetInWords(words, now)];
  const resetsAt = Math.max(...named.filter((time) => time !== undefined));
  if (resetsAt - now <= SPENT_FOR_AT_LEAST_MS) return undefined;
  return { class: 'no_headroom', resetsAt };
}

function resetInHeaders(headers: Readonly<Record<string, string>>, now: number): number | undefined {
  for (const name of RESET_HEADERS) {
    const value = headers[name];
    const resetsAt = value && resetTime(name === 'retry-after-ms' ? `${value}ms` : value, now);
    if (resetsAt) return resetsAt;
  }
  return undefined;
}

/** Providers put the reset into the error's JSON, which the failure's words carry. */
function resetInWords(words: string, now: number): number | undefined {
  const field = /"(?:resets?_at|resets?_in_seconds|retry_after(?:_seconds)?)"\s*:\s*"?([^",}\s]+)/.exec(
    words,
  );
  if (field?.[1]) return resetTime(field[1], now);
  const minutes = /try again in ~?(\d+) ?min/i.exec(words)?.[1];
  return minutes === undefined ? undefined : now + Number(minutes) * 60_000;
}

/** A time of day, an epoch time, a number of seconds or a duration such as "6m0s". */
function resetTime(value: string, now: number): number | undefined {
  const number = Number(value);
  if (Number.isFinite(number)) {
    if (number < 1_000_000_000) return now + number * 1_000;
    return number < FIRST_EPOCH_MS ? number * 1_000 : number;
  }
  const parts = [...value.matchAll(/(\d+(?:\.\d+)?)(ms|s|m|h|d)/g)];
  if (parts.length > 0 && parts.map(([part]) => part).join('') === value) {
    return parts.reduce(
      (end, [, count, unit = 's']) => end + Number(count) * (DURATION_UNITS_MS[unit] ?? 0),
      now,
    );
  }
  const time = Date.parse(value);
  return Number.isNaN(time) ? undefined : time;
}
