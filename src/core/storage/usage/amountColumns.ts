import type { UsageAmount } from '../../../shared/records/usageSummary.ts';
import { numberColumn, optionalNumber, type Row } from '../columns.ts';

/** The task id under which the steerwright's own turns are charged. */
export const STEERWRIGHT_USAGE = 'steerwright';

/** The sum of some rows of `usage_records`, as `readAmount` takes it from a row. */
export const AMOUNT_COLUMNS = `count(*) AS records,
  total(input) + total(output) + total(cache_read) + total(cache_write) AS tokens,
  count(input) AS input_reported, count(output) AS output_reported,
  count(cache_read) AS cache_read_reported, count(cache_write) AS cache_write_reported,
  count(cost) AS priced, sum(cost) AS cost`;

export function readAmount(row: Row): UsageAmount {
  return {
    records: numberColumn(row, 'records'),
    tokens: numberColumn(row, 'tokens'),
    tokenReported: {
      input: numberColumn(row, 'input_reported'),
      output: numberColumn(row, 'output_reported'),
      cacheRead: numberColumn(row, 'cache_read_reported'),
      cacheWrite: numberColumn(row, 'cache_write_reported'),
    },
    priced: numberColumn(row, 'priced'),
    cost: optionalNumber(row, 'cost') ?? null,
  };
}
