/*
 * Tests how allowances are measured and ranked: pace and runway of quota windows, which windows
 * bound a model, the order of spending, and how long a cut-off stands. The cases share a fixed
 * clock, NOW, and the window helper, which places a reset relative to it, so the results don't
 * depend on when the tests run.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { QuotaWindowView } from '../records/quota.ts';
import { allowanceSpent, type BandRank, bandOf, compareBandRank } from './bands.ts';
import { paceForWindow, scopeSignals } from './signals.ts';
import { standingCutOff } from './standingCutOff.ts';
import { classifyProviderWindows, windowsOfModel } from './windows.ts';

const NOW = 1_800_000_000_000;
const HOUR_MS = 3_600_000;

/** A window of so many hours with some of them left. */
function window(
  id: string,
  percentRemaining: number | undefined,
  hoursLeft: number,
  hours = 5,
): QuotaWindowView {
  // `hoursLeft` counts from NOW and may be negative, which gives a window whose reset has passed.
  const reset = { resetsAtMs: NOW + hoursLeft * HOUR_MS, windowSeconds: hours * 3600 };
  // An unread window lacks the field altogether, as unknown must not look like zero.
  return { id, label: id, ...reset, ...(percentRemaining === undefined ? {} : { percentRemaining }) };
}

test('use keeps pace with its window, runs ahead of it or stays behind', () => {
  // With 2.5 of 5 hours left, half the time remains. 20 percent left is 0.3 ahead of the clock, 80
  // percent 0.3 behind, both beyond the tolerance of 0.1.
  const half = (left: number) => paceForWindow(window('five_hour', left, 2.5), NOW);
  assert.deepEqual([20, 50, 80].map(half), ['ahead', 'on_pace', 'behind']);
  // Without a reset and a length there is no clock to compare with.
  assert.equal(paceForWindow({ id: 'credits', label: 'credits', percentRemaining: 50 }, NOW), undefined);
  assert.equal(paceForWindow(window('five_hour', 50, -1), NOW), undefined, 'read before its reset');
});

test('the windows of a scope are read together, and an unread one leaves it unknown', () => {
  const signals = (...windows: readonly QuotaWindowView[]) =>
    scopeSignals({ scope: 'all_models', windows, nowMs: NOW });
  const hour = window('five_hour', 90, 2.5);
  const week = window('weekly', 30, 84, 168);
  // Half the time is left in both windows. The hour window has 90 percent left and is behind, the
  // week has 30 and is ahead, hence 'mixed'.
  const both = signals(hour, week);
  assert.deepEqual([both.effectivePercentRemaining, both.limitingWindowId], [30, 'weekly']);
  assert.equal(both.pace, 'mixed');
  // The week used 70 percent in 84 hours, so the remaining 30 last 84 × 30 / 70 = 36 hours, well
  // before the reset in 84. The hour window would last 22.5 hours, past its own reset, and so
  // doesn't count.
  assert.deepEqual(both.runway, {
    status: 'projected_exhaustion',
    projectedExhaustedAtMs: NOW + 36 * HOUR_MS,
    limitingWindowId: 'weekly',
    confidence: 'established',
  });
  // The lower of the two priorities holds: 0.3 / 0.5 - 1 = -0.4 for the week against 0.8 for the
  // hour window. The tolerance absorbs rounding.
  assert(both.spendPriority !== undefined && Math.abs(both.spendPriority - -0.4) < 1e-9);

  // The hour window alone would be fine, but the unread week could be the tighter one, so no total
  // is given.
  const unread = signals(hour, window('weekly', undefined, 84, 168));
  assert.equal(unread.effectivePercentRemaining, undefined);
  assert.equal(unread.spendPriority, undefined);
  assert.equal(unread.runway.status, 'unknown');
  assert.deepEqual(unread.unmeasurableWindowIds, ['weekly']);

  assert.equal(signals(hour).runway.status, 'through_reset');
  // Only 0.1 of 5 hours has run, a share of 0.02 and below the 0.1 from which a projection counts
  // as established.
  assert.equal(signals(window('five_hour', 90, 4.9)).runway.confidence, 'early');
  // Credits have no reset and can't be projected, yet zero percent is enough to count as
  // exhausted.
  const spent = signals(hour, { id: 'credits', label: 'credits', percentRemaining: 0 });
  assert.deepEqual([spent.effectivePercentRemaining, spent.runway.status], [0, 'exhausted_now']);
  // No windows at all must not pass for windows that last until their reset.
  assert.deepEqual(signals().runway, { status: 'unknown' });
});

test('a window of one model or family bounds no other', () => {
  const ids = (windows: readonly QuotaWindowView[]) => windows.map(({ id }) => id);
  const codex = classifyProviderWindows('codex', [
    window('weekly', 50, 1),
    window('model:gpt-6.1-terra:7d', 20, 1),
  ]);
  assert.equal(codex.combined, false);
  // The shared weekly window bounds both models, the one that names a model just that model.
  assert.deepEqual(ids(windowsOfModel('gpt-6.1-terra', codex)), ['weekly', 'model:gpt-6.1-terra:7d']);
  assert.deepEqual(ids(windowsOfModel('gpt-6.1-sol', codex)), ['weekly']);
  const claude = classifyProviderWindows('claude', [
    window('seven_day', 50, 1),
    window('seven_day_opus', 20, 1),
  ]);
  // The same holds for a family: the opus window bounds the opus model and leaves haiku alone.
  assert.deepEqual(ids(windowsOfModel('claude-opus-5-5', claude)), ['seven_day', 'seven_day_opus']);
  assert.deepEqual(ids(windowsOfModel('claude-haiku-5-5', claude)), ['seven_day']);
  assert.equal(classifyProviderWindows('claude', [window('seven_day', 50, 1)]).combined, true);
});

test('allowances are spent by band, then by what would expire unused, credits last', () => {
  const credits = { effectivePercentRemaining: 0, keepGoingOnCredits: true } as const;
  const left = (effectivePercentRemaining: number) => ({ effectivePercentRemaining });
  // The floor is 10 percent: 22 lies above it, 9 below. Zero with credits to go on has a band of
  // its own.
  assert.deepEqual([left(22), left(9), {}, credits].map(bandOf), [
    'room',
    'near_floor',
    'unread',
    'on_credits',
  ]);
  // Unknown isn't spent, and neither is zero while credits carry on.
  assert.deepEqual([left(0), left(1), {}, credits].map(allowanceSpent), [true, false, false, false]);
  // Written in the expected order. Within 'room' the higher priority leads, then at equal priority
  // the one that lasts until its reset, and an unknown priority comes last. A priority of 9
  // doesn't lift the later bands over 'room'.
  const ranked: readonly BandRank[] = [
    { band: 'room', spendPriority: 2.5, runway: 'projected_exhaustion' },
    { band: 'room', spendPriority: -0.4, runway: 'through_reset' },
    { band: 'room', spendPriority: -0.4, runway: 'projected_exhaustion' },
    { band: 'room' },
    { band: 'near_floor', spendPriority: 9 },
    { band: 'on_credits', spendPriority: 9 },
  ];
  // Starts from the reverse, so a pair that compared as equal would stay the wrong way round and
  // fail. toReversed copies, which leaves `ranked` intact for the comparison.
  assert.deepEqual(ranked.toReversed().sort(compareBandRank), ranked);
});

test('a spent allowance stands until it comes back, any other cut-off until it ends', () => {
  const spent = { class: 'no_headroom', since: 0, resetsAt: NOW } as const;
  // The cut-off stands up to the last millisecond before `resetsAt` and is gone at that very
  // moment.
  assert.equal(standingCutOff({ cutOff: spent }, NOW - 1), spent);
  assert.equal(standingCutOff({ cutOff: spent }, NOW), undefined);
  // Without `resetsAt` the passing of time doesn't end it.
  const refused = { class: 'refused', since: 0 } as const;
  assert.equal(standingCutOff({ cutOff: refused }, NOW), refused);
  assert.equal(standingCutOff({}, NOW), undefined);
});
