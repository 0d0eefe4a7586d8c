/*
 * Tests how readings of an account's allowance follow one another: what a failed read carries
 * over, how long a slowed vendor is left alone, how a session's refusal is laid over a reading,
 * and what a change of login wipes out. Rows go through take and are then kept as the latest
 * snapshot, because the next read takes its carried windows from there. Time is a number that the
 * tests move by hand, so both sides of a limit can be checked to the millisecond.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { QuotaProviderView, QuotaSnapshotView, QuotaWindowView } from '../../shared/records/quota.ts';
import { AccountReadings } from './accountReadings.ts';

/**
 * A whole second, so the HTTP date made from it below loses no milliseconds.
 */
const NOW = 1_800_000_000_000;
const HOUR_MS = 3_600_000;

/**
 * A good reading with 40% left for two more hours and 70% left for ninety; "more" replaces whole
 * fields, windows included.
 */
function claude(more: Partial<QuotaProviderView> = {}): QuotaProviderView {
  return {
    provider: 'claude',
    label: 'Claude',
    accountId: 'a',
    status: 'ok',
    stale: false,
    windows: [windowOf('five_hour', 40, 2), windowOf('seven_day', 70, 90)],
    ...more,
  };
}

function windowOf(id: string, percentRemaining: number, hoursLeft: number): QuotaWindowView {
  return { id, label: id, percentRemaining, resetsAtMs: NOW + hoursLeft * HOUR_MS };
}

const leftIn = ({ windows }: QuotaProviderView) =>
  windows.map(({ id, percentRemaining }) => [id, percentRemaining]);

/** Reads as they would follow each other, on a clock that the test moves. */
function world({ endsHold = false } = {}) {
  let now = NOW;
  let latest: QuotaSnapshotView | undefined;
  const noted: unknown[] = [];
  const readings = new AccountReadings({
    vault: {
      noteAccepted: (accountId) => void noted.push(accountId),
      // The answer tells whether this reading ended a hold on the account; if it did, take ends
      // the refusal that a session pushed.
      noteReading: (_, left) => {
        noted.push(left);
        return endsHold;
      },
    },
    latest: () => latest,
    now: () => now,
  });
  // Stands in for the service that keeps snapshots. Without it latest would stay undefined and
  // nothing could be carried over.
  const keep = (row: QuotaProviderView) => {
    latest = { generatedAt: '', fetchedAt: now, providers: [row] };
    return row;
  };
  return {
    readings,
    noted,
    keep,
    read: (row: QuotaProviderView) => keep(readings.take(row, now)),
    pass: (ms: number) => {
      now += ms;
    },
  };
}

const failed = claude({ status: 'unavailable', reason: 'network', windows: [] });

test('the last reading stands in for one that failed, each window until its reset', () => {
  const { read, pass, noted } = world();
  assert.equal(read(claude()).stale, false);
  // The account is noted as accepted before its reading, and the reading is that of the tighter
  // window, 40 and not 70.
  assert.deepEqual(noted, ['a', 40]);
  pass(HOUR_MS);
  const old = read(failed);
  assert.deepEqual(
    [old.status, old.stale, old.measuredAt, leftIn(old)],
    ['unavailable', true, NOW, leftIn(claude())],
  );
  // Two hours have passed in all, exactly the reset of five_hour, so that window is gone while
  // seven_day stays. measuredAt still names the first read.
  pass(HOUR_MS);
  const older = read(failed);
  assert.deepEqual([older.measuredAt, leftIn(older)], [NOW, [['seven_day', 70]]]);
  // A row that asks for a sign-in carries no windows, and being kept it becomes the latest, which
  // leaves the next failure nothing to stand on.
  assert.deepEqual(read(claude({ status: 'auth_required', windows: [] })).windows, []);
  assert.equal(read(failed).stale, false, 'there is nothing left to carry');
});

test('a vendor that asks for it is left alone for as long as it asks', () => {
  const account = {
    accountId: 'a',
    accountLabel: '',
    quotaId: 'claude',
    piId: 'anthropic-claude',
    providerLabel: 'Claude',
  };
  // The header may be in seconds (7200 s are 2 hours) or an HTTP date; when it is missing or
  // unreadable, five minutes apply.
  const cases = [
    ['7200', 2 * HOUR_MS],
    [new Date(NOW + 2 * HOUR_MS).toUTCString(), 2 * HOUR_MS],
    [undefined, 5 * 60_000],
    ['soon', 5 * 60_000],
  ] as const;
  for (const [retryAfter, waits] of cases) {
    const { readings, read, keep, pass } = world();
    read(claude());
    read(claude({ status: 'rate_limited', windows: [], ...(retryAfter && { retryAfter }) }));
    pass(waits - 1);
    // due has to run before leftAlone, since it is what notes the accounts that this read passes
    // over. One millisecond early, the account still waits.
    assert.deepEqual(readings.due([account]), [], retryAfter);
    const [row] = readings.leftAlone(NOW + waits - 1);
    assert.deepEqual([row?.status, row?.stale], ['rate_limited', true]);
    if (row) keep(row);
    pass(1);
    // At the limit itself the account is due again. The array is filled from left to right, so due
    // has emptied the set by the time leftAlone reads it.
    assert.deepEqual([readings.due([account]), readings.leftAlone(NOW + waits)], [[account], []]);
  }
});

test("a session's refusal counts until a reading shows that more is left", () => {
  const refusal = {
    status: 'rejected',
    windowId: 'five_hour',
    resetsAt: NOW + 2 * HOUR_MS,
    utilization: 1,
    usingOverage: true,
  } as const;
  const left = (row: QuotaProviderView) => row.windows.find(({ id }) => id === 'five_hour')?.percentRemaining;
  const five = (percent: number) => claude({ windows: [windowOf('five_hour', percent, 2)] });

  const { readings, read, pass } = world();
  readings.pushed.record('a', refusal);
  pass(1);
  const refused = read(five(3));
  // The vendor still tells of 3% left, but the refusal wins and shows 0; usingOverage turns into
  // credits in use.
  assert.deepEqual([left(refused), refused.credits?.state], [0, 'in_use'], 'the reading lags behind');
  assert.equal(left(read(five(2))), 0);
  assert.equal(left(read(five(60))), 60);
  pass(1);
  assert.equal(left(read(failed)), 60, 'the ended refusal says nothing of what is left');
  readings.pushed.record('a', { ...refusal, status: 'allowed_warning', utilization: 0.9 });
  pass(1);
  // A utilization of 0.9 leaves 10%, which replaces the 60 carried over. It is rounded because 1 -
  // 0.9 isn't exactly 0.1 in floating point.
  assert.equal(Math.round(left(read(failed)) ?? 0), 10, 'a session knows more than a failed read');

  const held = world({ endsHold: true });
  held.readings.pushed.record('a', refusal);
  assert.equal(left(held.read(five(3))), 3, 'the hold ended, and the refusal with it');
});

test('nothing that was known of one login is held against the next', () => {
  const { readings, read, pass } = world();
  const left = (row: QuotaProviderView) => leftIn(row)[0]?.[1];
  const refusal = { status: 'rejected', windowId: 'five_hour', resetsAt: NOW + 2 * HOUR_MS } as const;
  readings.sawLogin('a', 'first');
  readings.pushed.record('a', refusal);
  pass(1);
  // An unknown login is no change, so the refusal survives and the next reading shows 0.
  readings.sawLogin('a', undefined);
  assert.equal(left(read(claude())), 0);
  readings.sawLogin('a', 'second');
  // The new login drops the refusal and bars the old windows from being carried over until a
  // reading succeeds.
  assert.deepEqual(read(failed).windows, [], 'what was not read is not spent');
  assert.equal(left(read(claude())), 40);
  // The good reading before this one lifted that bar, so its 40% stands in for the failure.
  assert.equal(left(read(failed)), 40);
});
