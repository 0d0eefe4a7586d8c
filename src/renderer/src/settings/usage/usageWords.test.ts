/*
 * Checks the wording and order that usageWords.ts gives to usage figures, with small hand-made
 * amounts and the English texts. The cases cover figures that are known in part or not at all, the
 * ranking of places by either unit, and the labels for periods and milestones.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { UsageAmount, UsageSummary } from '../../../../shared/records/usageSummary.ts';
import {
  milestoneWords,
  modelLine,
  periodLabel,
  readouts,
  tokenCategoryCoverage,
  whereRows,
} from './usageWords.ts';

/**
 * By default every record reports all four token categories and none has a price. Each test
 * overrides just what it is about.
 */
function amount(records: number, tokens: number, more: Partial<UsageAmount> = {}): UsageAmount {
  const tokenReported = { input: records, output: records, cacheRead: records, cacheWrite: records };
  return { records, tokens, tokenReported, priced: 0, cost: null, ...more };
}
/**
 * Together with 0 tokens this stands for an unknown amount, which has to read as not available and
 * not as zero.
 */
const NOTHING_REPORTED = { tokenReported: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 } };

test('the figures say how much of them is known', () => {
  // Only the first of the three readouts depends on the unit, so the other two are left aside and
  // get empty input.
  const figure = (total: UsageAmount, unit: 'tokens' | 'usd') => {
    const [{ label, value, note }] = readouts({ total, finished: 0, models: [] }, unit);
    return [label, value, note];
  };
  // Input and output are reported by all 45 records but the cache categories are not, and one gap
  // is enough to change the note.
  const half = { input: 45, output: 45, cacheRead: 3, cacheWrite: 0 };
  assert.deepEqual(figure(amount(45, 17_260_000), 'tokens'), [
    'Recorded tokens',
    '17.26M',
    'Input, output and cache',
  ]);
  const partly = amount(45, 9, { tokenReported: half });
  assert.equal(figure(partly, 'tokens')[2], 'Reported categories only');
  assert.equal(tokenCategoryCoverage(partly, 'cacheRead'), '3 of 45 records');
  assert.equal(tokenCategoryCoverage({ records: 3 }, 'input'), 'Coverage not available');
  assert.equal(figure(amount(3, 0, NOTHING_REPORTED), 'tokens')[1], 'Not available');
  assert.deepEqual(figure(amount(45, 1, { priced: 33, cost: 15.41 }), 'usd'), [
    'Known estimate · USD',
    '$15.41',
    '33 of 45 records priced',
  ]);
  assert.deepEqual(figure(amount(3, 1), 'usd'), [
    'Estimated value · USD',
    'Not available',
    '0 of 3 records priced',
  ]);
  assert.equal(modelLine({ providerName: 'Codex', attribution: 'recorded' }), 'Codex · Recorded model');
});

// Project b costs more than a while both have 5 tokens, so a change of unit has to swap them.
test('where it went is ranked by the unit, then by name', () => {
  const dollars = (cost: number) => ({ cost, priced: 1 });
  const project = (id: string, tokens: number, cost: number) => ({
    project: { id, name: id },
    amount: amount(1, tokens, dollars(cost)),
    kinds: [
      { kind: null, amount: amount(1, 1) },
      { kind: 'fix', amount: amount(1, 2) },
    ],
  });
  // A null project stands for one that can't be named any more. It has the same 5 tokens as a and
  // b, which puts it into the tie that names decide.
  const gone = { project: null, amount: amount(1, 5, dollars(1)), kinds: [] };
  const where = {
    steerwright: amount(0, 0),
    projects: [project('b', 5, 9), gone, project('a', 5, 2)],
    other: amount(1, 50, dollars(0.5)),
  };
  const names = (unit: 'tokens' | 'usd', withSteerwright = false) =>
    whereRows(where, unit, withSteerwright).map(({ name }) => name);
  assert.deepEqual(names('tokens'), ['Other work', 'a', 'b', 'Project unavailable']);
  // The unused steerwright row appears because it is asked for. Its cost is null, so it sorts
  // below the 0.5 dollars of other work.
  assert.deepEqual(names('usd', true), ['b', 'a', 'Project unavailable', 'Other work', 'Steerwright']);
  assert.deepEqual(
    whereRows(where, 'tokens')[1]?.kinds.map(({ name }) => name),
    ['Fixes', 'Other task work'],
  );
});

test('a period, the whole summary and the milestones in words', () => {
  const days = (...dates: readonly string[]) => dates.map((date) => ({ date, amount: amount(1, 1) }));
  const label = (period: UsageSummary['query']['period'], ...dates: readonly string[]) =>
    periodLabel({ query: { period, scope: 'all' }, days: days(...dates) });
  assert.equal(label('7d', '2026-03-01', '2026-03-07'), 'Mar 1–Mar 7 · Local dates');
  assert.equal(label('all', '2026-03-01', '2026-03-07'), 'Since Mar 1 · Local dates');
  assert.equal(label('30d'), 'Nothing recorded yet');
  // The four counts reach each wording: none finished, the singular, a milestone still ahead, and
  // a count past the last one.
  const milestones = [0, 1, 18, 62].map((finished) => milestoneWords(finished).title);
  assert.deepEqual(milestones, [
    'No tasks finished yet · First milestone at 1',
    '1 task finished · Next milestone at 10',
    '18 tasks finished · Next milestone at 25',
    '62 tasks finished · Reached 50',
  ]);
});
