import type { UsageAmount } from './usageSummary.ts';

/** The amount of no records: nothing recorded, which is no measured zero. */
export const EMPTY_USAGE_AMOUNT: UsageAmount = {
  records: 0,
  tokens: 0,
  tokenReported: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
  priced: 0,
  cost: null,
};

export function addUsageAmounts(one: UsageAmount, other: UsageAmount): UsageAmount {
  const reported = one.tokenReported;
  const more = other.tokenReported;
  return {
    records: one.records + other.records,
    tokens: one.tokens + other.tokens,
    tokenReported: {
      input: reported.input + more.input,
      output: reported.output + more.output,
      cacheRead: reported.cacheRead + more.cacheRead,
      cacheWrite: reported.cacheWrite + more.cacheWrite,
    },
    priced: one.priced + other.priced,
    cost: one.cost === null ? other.cost : one.cost + (other.cost ?? 0),
  };
}

/** An amount as one figure of that unit; null when none of its records told it. */
export function usageValue(amount: UsageAmount, unit: 'tokens' | 'usd'): number | null {
  if (unit === 'usd') return amount.cost;
  return Object.values(amount.tokenReported).some((records) => records > 0) ? amount.tokens : null;
}
