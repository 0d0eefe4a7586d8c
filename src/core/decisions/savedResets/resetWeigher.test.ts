/*
 * Drives a ResetWeigher with in-memory fakes. weighing builds it over a movable clock, a count of
 * readings and a table of accounts, and hands back lists of what was redeemed, told and asked. A
 * test calls look to have a new reading seen and moves now.at to get past a wait. The provider
 * rows are worked out from the table at each call, so a test describes accounts and not readings.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CODEX_PROVIDER_ID } from '../../../shared/providers.ts';
import type { AccountRecord, HeldCutOff } from '../../../shared/records/account.ts';
import type { QuotaSnapshotView } from '../../../shared/records/quota.ts';
import { Listeners } from '../../common/listeners.ts';
import { ResetWeigher, WEIGH_AGAIN_MS } from './resetWeigher.ts';

const HOUR_MS = 60 * 60_000;

/**
 * One account as a test describes it. Left out, the fields mean two saved resets, no known time of
 * return, no leave to use resets, a fresh reading, no credits and no cut-off.
 */
interface Standing {
  readonly left: number;
  readonly backInHours?: number;
  readonly resets?: number;
  readonly isOwnUse?: boolean;
  readonly isOld?: boolean;
  readonly isOnCredits?: boolean;
  readonly cutOff?: HeldCutOff['class'];
}

/**
 * Without an answer no model may weigh, and the weigher goes by its own two-hour limit. With
 * 'failed' the fake gives the value 'wait' and a failed outcome.
 */
function weighing(standings: Readonly<Record<string, Standing>>, answer?: 'use' | 'wait' | 'failed') {
  const now = { at: 0 };
  // Serves as fetchedAt. The weigher only compares it with the last one it saw, so a plain count
  // will do for a time.
  let reading = 0;
  const accounts = new Map(Object.entries(standings));
  const [used, told, asked] = [[] as string[], [] as string[], [] as unknown[]];
  const useEnded = new Listeners<[accountId: string]>();
  const records = () =>
    [...accounts.keys()].map(
      (id) => ({ id, label: id, providerId: CODEX_PROVIDER_ID, enabled: true }) as AccountRecord,
    );
  const home = { refusal: undefined as string | undefined };
  const weigher = new ResetWeigher({
    accounts: {
      get: (id) => records().find((one) => one.id === id),
      list: records,
      // Cut-offs carry no resetsAt, so the time of return comes from the windows alone.
      cutOff: (id) => {
        const held = accounts.get(id)?.cutOff;
        return held && ({ class: held, since: 0 } as HeldCutOff);
      },
      usesSavedResets: (id) => accounts.get(id)?.isOwnUse === true,
      servesOnCredits: (id) => accounts.get(id)?.isOnCredits === true,
    },
    savedResets: {
      useEnded,
      isInUse: () => false,
      redeem: async (id) => {
        used.push(id);
        // The end of a use is told before a refusal is thrown, so the weigher hears of failed uses
        // too.
        useEnded.tell(id);
        if (home.refusal) throw new Error(home.refusal);
        return { outcome: 'used' };
      },
    },
    decisions: {
      allowsUse: () => answer !== undefined,
      decide: async (_caller, state) => {
        asked.push(state.facts);
        const outcome = answer === 'failed' ? 'failed' : 'answered';
        return {
          use: { value: answer === 'failed' ? 'wait' : answer, outcome, source: '', version: '' },
        } as never;
      },
    },
    quota: {
      latest: () =>
        ({
          fetchedAt: reading,
          providers: [...accounts].map(([accountId, { left, backInHours, resets = 2, isOld }]) => ({
            accountId,
            status: 'ok',
            ...(isOld && { stale: true }),
            savedResets: { available: resets },
            windows: [{ percentRemaining: left, resetsAtMs: backInHours && now.at + backInHours * HOUR_MS }],
          })),
        }) as unknown as QuotaSnapshotView,
      refreshAfter: async () => {},
    },
    working: () => 3,
    tell: (words) => void told.push(words),
    now: () => now.at,
  });
  /** The end of a read; where that failed, the last reading still stands. */
  const look = async (isRead = true) => {
    if (isRead) reading += 1;
    weigher.look();
    // weigher.look does not wait for its own work. One turn of the event loop lets all its promise
    // steps run, as the fakes settle at once.
    await new Promise(setImmediate);
  };
  return { accounts, asked, home, look, now, told, used };
}

test('a saved reset is used by itself only where nothing else brings the work on', async () => {
  const spent: Standing = { left: 0, backInHours: 9, isOwnUse: true };
  // Each case changes the spent account in one respect or sets a second one beside it. With 1
  // percent left, it is the no_headroom cut-off that makes the account count as spent; with 3
  // percent and no cut-off it does not.
  const cases: readonly (readonly [string, Readonly<Record<string, Standing>>, readonly string[]])[] = [
    ['spent, and hours to go', { a: spent }, ['a']],
    ['refused with a little left', { a: { ...spent, left: 1, cutOff: 'no_headroom' } }, ['a']],
    ['not allowed to', { a: { ...spent, isOwnUse: false } }, []],
    ['something left', { a: { ...spent, left: 3 } }, []],
    ['back soon', { a: { ...spent, backInHours: 1 } }, []],
    ['nothing says when it is back', { a: { left: 0, isOwnUse: true } }, []],
    ['none saved up', { a: { ...spent, resets: 0 } }, []],
    ['an old reading', { a: { ...spent, isOld: true } }, []],
    ['signed out', { a: { ...spent, cutOff: 'signed_out' } }, []],
    ['goes on with credits', { a: { ...spent, isOnCredits: true } }, []],
    ['another account serves', { a: spent, b: { left: 20 } }, []],
    ['the other one is spent too', { a: spent, b: { left: 0 } }, ['a']],
  ];
  for (const [name, accounts, expected] of cases) {
    // A new weigher for each case, so that no wait carries over from the one before.
    const { look, used } = weighing(accounts);
    await look();
    assert.deepEqual(used, expected, name);
  }
});

test('no reading from before a use, or of an earlier run, leads to another use', async () => {
  const { look, now, told, used } = weighing({ a: { left: 0, backInHours: 9, isOwnUse: true } });
  // No new reading: fetchedAt is still the 0 that the constructor took as seen.
  await look(false);
  assert.deepEqual(used, []);
  await look();
  // What the provider tells can lag behind.
  await look();
  assert.deepEqual([used, told], [['a'], ['Used a saved reset of a, whose allowance was spent.']]);
  // Time alone brings no second use. An hour later the wait of 30 minutes is over, but only a new
  // reading has the account weighed again.
  now.at += 2 * WEIGH_AGAIN_MS;
  await look(false);
  assert.equal(used.length, 1);
  await look();
  assert.equal(used.length, 2);
});

test('a model that weighs it decides, and without an answer the account waits', async () => {
  for (const [answer, uses] of [
    ['use', 1],
    ['wait', 0],
    ['failed', 0],
  ] as const) {
    // One hour is under the two-hour limit, so a use here can only come from the model's answer.
    const { asked, look, now, used } = weighing({ a: { left: 0, backInHours: 1, isOwnUse: true } }, answer);
    await look();
    assert.equal(used.length, uses, answer);
    assert.deepEqual(asked, [
      {
        'allowance left, in percent': 0,
        'hours until it comes back by itself': 1,
        'saved resets': 2,
        'agents at work': 3,
      },
    ]);
    // What follows is about answers that led to no use: a second look falls within the wait and
    // asks nothing, and at exactly 30 minutes the model is asked again.
    if (uses > 0) continue;
    await look();
    assert.equal(asked.length, 1);
    now.at += WEIGH_AGAIN_MS;
    await look();
    assert.equal(asked.length, 2);
  }
});

test('why none could be used is told once, and tried again later', async () => {
  const { home, look, now, told, used } = weighing({ a: { left: 0, backInHours: 9, isOwnUse: true } });
  home.refusal = 'Install Codex.';
  // Each turn makes one attempt: the first look fails, the second falls within the wait, then the
  // clock passes it. The three refusals have the same words, so they are told once.
  for (let turn = 0; turn < 3; turn += 1) {
    await look();
    await look();
    now.at += WEIGH_AGAIN_MS;
  }
  assert.deepEqual([used.length, told], [3, ['Install Codex.']]);
});
