/*
 * Checks how a price per unit of usage is learned from successive readings, and how work charged
 * at that price changes an account's score and a model's catalog row. `learning` builds a
 * `PlacedWorkScores` over prices held in memory, and its `read` feeds in readings at chosen
 * minutes. The order of calls matters, since a reading is compared with the ones before it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { QuotaProviderView, QuotaSnapshotView } from '../../shared/records/quota.ts';
import { PlacedWorkScores } from './placedWorkScores.ts';

const HOUR_MS = 3_600_000;
const WEEK_MS = 7 * 24 * HOUR_MS;
const NOW = 1_800_000_000_000;
const RESET = NOW + 34 * HOUR_MS;

function row(
  left: number | undefined,
  accountId = 'a',
  more: Partial<QuotaProviderView> = {},
): QuotaProviderView {
  const window = { id: 'weekly', label: 'week', resetsAtMs: RESET, windowSeconds: WEEK_MS / 1000 };
  const windows = left === undefined ? [] : [{ ...window, percentRemaining: left }];
  return {
    provider: 'codex',
    label: '',
    accountId,
    status: 'ok',
    stale: false,
    measuredAt: NOW,
    windows,
    ...more,
  };
}

/**
 * Each call starts with no prices and no measurements, so the cases can't affect one another.
 */
function learning(used = 60) {
  let prices: ReadonlyMap<string, number> = new Map();
  const scores = new PlacedWorkScores({
    settings: {
      getAllowancePrices: () => prices,
      setAllowancePrices: (learned) => {
        prices = learned;
      },
    },
    usage: { usedOn: () => used },
    readPlaced: async () => ({
      work: [{ taskId: 't', accountId: 'a' }],
      samples: [{ accountId: 'a', used: 60 }],
    }),
  });
  const read = (minutes: number, ...providers: readonly QuotaProviderView[]) => {
    const measuredAt = NOW + minutes * 60_000;
    const snapshot: QuotaSnapshotView = {
      generatedAt: '',
      fetchedAt: measuredAt,
      providers: providers.map((one) => ({ ...one, measuredAt })),
    };
    scores.observe('local', snapshot);
    return [...prices.values()];
  };
  return { scores, read };
}

test('a price is learned from three points of use, and never from a reset or use elsewhere', () => {
  const { read } = learning();
  assert.deepEqual(read(0, row(22)), []);
  assert.deepEqual(read(1, row(20)), []);
  // From 22 to 20 is a drop of 2, short of the 3 needed, but the measurement still starts at 22;
  // at 19 the drop is 3 over 60 used.
  assert.deepEqual(read(2, row(19)), [3 / 60]);
  assert.deepEqual(read(2, row(0)), [3 / 60], 'of the same time');
  assert.deepEqual(read(3, row(0, 'a', { stale: true })), [3 / 60]);

  const risen = learning();
  risen.read(0, row(30));
  risen.read(1, row(90));
  assert.deepEqual(risen.read(2, row(88)), [], 'after it came back');
  const reset = learning();
  reset.read(0, row(30));
  // The window ends after 34 hours, so at 35 the fall from 30 to 10 spans two windows and only
  // starts a new measurement.
  assert.deepEqual(reset.read(35 * 60, row(10)), [], 'of the next window');
  const elsewhere = learning(0);
  elsewhere.read(0, row(30));
  assert.deepEqual(elsewhere.read(1, row(10)), []);
});

test('placed work shortens how long an allowance lasts, and nothing else of its reading', async () => {
  const { scores, read } = learning();
  const free = scores.score(row(22), NOW, await scores.data(NOW));
  assert.deepEqual([free.charge.windows, free.lastsThroughReset], [[{ id: 'weekly', points: 0 }], true]);
  read(0, row(22));
  read(1, row(19));
  // One task, at 3 / 60 a unit and a middle sample of 60, is charged 3 points. The runway is
  // worked out from 19 left, while band and percentage keep the 22 that was read.
  const { band, charge, lastsThroughReset, left } = scores.score(row(22), NOW, await scores.data(NOW));
  assert.deepEqual([band, left.effectivePercentRemaining, lastsThroughReset], ['room', 22, false]);
  assert((charge.windows[0]?.points ?? 0) > 2);
  assert.equal(scores.score(row(9), NOW).band, 'near_floor');
});

test('a model is ranked by the account that serves it', () => {
  const { scores } = learning();
  const models = [{ provider: 'codex', id: 'gpt', label: 'GPT' }];
  const leftOf = (rows: readonly QuotaProviderView[], bound?: string) => {
    const [model] = scores.catalog(models, rows, NOW, () => bound);
    return [model?.accountId, model?.effectivePercentRemaining];
  };
  const both = [row(84), row(19, 'b')];
  assert.deepEqual(leftOf(both), ['a', 84]);
  assert.deepEqual(leftOf(both, 'b'), ['b', 19]);
  // A binding to an account without a row leaves the model bare; it doesn't borrow what `a` has
  // left.
  assert.deepEqual(
    scores.catalog(models, [row(0)], NOW, () => 'b'),
    models,
  );
  assert.deepEqual(leftOf([row(0)], 'a'), ['a', 0]);
  // An unread account counts as 0.02, just above the 0 of a spent one.
  assert.deepEqual(leftOf([row(0), row(undefined, 'b')]), ['b', undefined], 'what was not read is not spent');
});
