/*
 * Runs the fetcher against scripted sign-ins, a scripted vendor and a fixed clock, with the real
 * Codex reader between them, so that each expected row has passed through the whole path from
 * credential to row. The first test scripts one account at a time and compares its row and the
 * credentials that were sent. The second reads three accounts side by side to check order,
 * isolation and who may be prompted. The last leaves the fetcher out and gives rows straight to
 * the catalog builder, to see which account it ranks first.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { QuotaProviderView, QuotaWindowView } from '../../shared/records/quota.ts';
import type { QuotaAccount, QuotaAuth, QuotaRenewal } from './accountRead.ts';
import { buildModelsCatalog } from './modelsCatalog.ts';
import { createQuotaFetcher } from './quotaFetcher.ts';
import { type QuotaAnswer, QuotaTransportError } from './quotaHttp.ts';
import { readCodexUsage } from './vendors/codex.ts';
import type { RowOutcome } from './vendors/vendorReading.ts';

/**
 * The clock in milliseconds. It stands still, so a reset can be put exactly one millisecond before
 * it.
 */
const NOW = 1_800_000_000_000;

/**
 * The two provider ids differ on purpose: the fetcher picks the reader by `piId`, while the row
 * that comes out carries `quotaId`.
 */
const account = (accountId: string): QuotaAccount => ({
  accountId,
  accountLabel: accountId,
  quotaId: 'codex',
  piId: 'openai-codex',
  providerLabel: 'Codex',
});

/**
 * A number is the status that the vendor answers with; an error is thrown in place of an answer.
 */
type Answer = number | QuotaTransportError;

/** Reads one account whose vendor gives these answers in turn. */
async function readOne(answers: readonly Answer[], auth: Partial<QuotaAuth> = {}) {
  // Answers are taken off the front, so this works on a copy and leaves the caller's list whole:
  // its length is compared later.
  const left = [...answers];
  // The authorization header of each request in order, which shows both how often the vendor was
  // asked and with which credential.
  const asked: (string | undefined)[] = [];
  const read = createQuotaFetcher({
    auth: {
      accounts: () => [account('a')],
      resolve: async () => ({ apiKey: 'old', usingOAuth: true }),
      ...auth,
    },
    http: async (_, { headers } = {}): Promise<QuotaAnswer> => {
      asked.push(headers?.authorization);
      // A throw from here lands in the fetcher, which turns a rejected account read into a row.
      // One request too many can therefore show up as a wrong row instead of this message.
      const status = left.shift() ?? assert.fail('The vendor is asked once too often.');
      if (status instanceof Error) throw status;
      // Spreading `false` adds nothing, so only a 429 names a time to retry after.
      return { status, json: {}, headers: {}, ...(status === 429 && { retryAfter: '60' }) };
    },
    readers: () => readCodexUsage,
    models: () => [],
    now: () => NOW,
  });
  // Without a reason the read counts as "interval", so nothing here may prompt.
  const [row] = (await read()).snapshot.providers;
  return { row: [row?.status, row?.reason], retryAfter: row?.retryAfter, asked };
}

test('a credential is renewed only after its vendor refused it, and only proof asks for a sign-in', async () => {
  const renewed: QuotaRenewal = { outcome: 'renewed', auth: { apiKey: 'new', usingOAuth: true } };
  // Each case holds the vendor's answers, what the renewal gives and the row expected. With [401,
  // 401] the renewed credential is refused too, which proves that a sign-in is needed. A renewal
  // that throws or is unreadable proves nothing about the credential, so the row is merely
  // unavailable.
  const cases: readonly [readonly Answer[], QuotaRenewal | Error | undefined, unknown][] = [
    [[401, 200], renewed, ['ok', undefined]],
    [[401, 401], renewed, ['auth_required', 'rejected_after_renewal']],
    [[401, 429], renewed, ['rate_limited', 'rate_limited']],
    [[401], { outcome: 'unsupported' }, ['auth_required', 'vendor_rejected']],
    [[401], { outcome: 'withheld' }, ['auth_required', 'vendor_rejected']],
    [[401], { outcome: 'unreadable' }, ['unavailable', 'renewal_failed']],
    [[401], new Error('offline'), ['unavailable', 'renewal_failed']],
    [[401], undefined, ['auth_required', 'vendor_rejected']],
  ];
  for (const [answers, renewal, row] of cases) {
    const renew = async () => {
      if (renewal instanceof Error) throw renewal;
      return renewal ?? assert.fail();
    };
    // For the case without a renewal this passes undefined, the default `{}` steps in, and the
    // auth has no `renew` at all.
    const read = await readOne(answers, renewal && { renew });
    assert.deepEqual(read.row, row);
    // One answer leaves just "Bearer old", two leave both. The vendor is thus asked again only
    // with a renewed credential, and no more than once.
    assert.deepEqual(read.asked, ['Bearer old', 'Bearer new'].slice(0, answers.length));
  }

  // Any answer but a refusal must leave the credential alone, including a rate limit and a request
  // that never got through.
  const renew = async () => assert.fail('Nothing was refused.');
  const plain: readonly [Answer, unknown][] = [
    [200, ['ok', undefined]],
    [500, ['unavailable', 'vendor_error']],
    [429, ['rate_limited', 'rate_limited']],
    [new QuotaTransportError('timeout'), ['unavailable', 'timeout']],
    [new QuotaTransportError('network'), ['unavailable', 'network']],
    [new QuotaTransportError('oversized'), ['unavailable', 'sensor_error']],
  ];
  for (const [answer, row] of plain) assert.deepEqual((await readOne([answer], { renew })).row, row);
  assert.equal((await readOne([429])).retryAfter, '60');

  for (const [status, reason] of [
    ['auth_required', 'refresh_token_lapsed'],
    ['unavailable', 'keychain_no_interactive_session'],
  ] as const) {
    // With no credential to send, the row takes its status and reason from `unresolved`. The list
    // of answers is empty and `asked` must stay so, since the vendor isn't to be contacted.
    const unresolved = (): RowOutcome => ({ status, reason, windows: [] });
    const read = await readOne([], { resolve: async () => undefined, unresolved, renew });
    assert.deepEqual([read.row, read.asked], [[status, reason], []]);
  }
});

test('accounts are read at once, keep their order, and cost each other nothing', async (t) => {
  // The overlay below throws for one account, which the fetcher logs; this keeps the test's output
  // quiet.
  t.mock.method(console, 'error', () => {});
  const started: string[] = [];
  // Resolved once the third account has started. The first account waits for it, so accounts read
  // one after another would never get past "slow".
  const all = Promise.withResolvers<void>();
  const prompts: boolean[] = [];
  const read = createQuotaFetcher({
    auth: {
      accounts: () => ['slow', 'broken', 'quick'].map(account),
      resolve: async (accountId, { allowPrompt }) => {
        prompts.push(allowPrompt);
        started.push(accountId);
        // The second read counts on from three to six. By then the promise has long been resolved,
        // so "slow" no longer waits and resolving again does nothing.
        if (started.length % 3 === 0) all.resolve();
        if (accountId === 'broken') throw new Error('no such file');
        if (accountId === 'slow') await all.promise;
        return { usingOAuth: true };
      },
    },
    http: async () => ({ status: 200, headers: {}, json: { plan_type: 'pro' } }),
    readers: () => readCodexUsage,
    models: () => [],
    now: () => NOW,
    // Covers the three ways an overlay can end: it throws and the row stays as read, it answers a
    // row that replaces the first, or it answers undefined and the row stays.
    overlay(row) {
      if (row.accountId === 'slow') throw new Error('The disk is full.');
      return row.accountId === 'quick' ? { ...row, plan: 'laid over' } : undefined;
    },
    pushed: () => [
      {
        provider: 'amazon-bedrock',
        label: 'Amazon Bedrock',
        status: 'not_measured',
        stale: false,
        windows: [],
      },
    ],
  });
  const { snapshot } = await read('demand');
  // "slow" settles late and still comes first, as rows follow the order of the accounts. The
  // pushed row has no account and goes after them.
  assert.deepEqual(
    snapshot.providers.map(({ accountId, status, reason, plan, stale }) => [
      accountId,
      status,
      reason,
      plan,
      stale,
    ]),
    [
      ['slow', 'ok', undefined, 'pro', false],
      ['broken', 'unavailable', 'sensor_error', undefined, false],
      ['quick', 'ok', undefined, 'laid over', false],
      [undefined, 'not_measured', undefined, undefined, false],
    ],
  );
  await read('startup');
  // Three accounts for each of two reads: a prompt is allowed on "demand" and not on "startup".
  assert.deepEqual(prompts, [true, true, true, false, false, false]);
});

test('the catalog has each model with the account that would serve it first, and unread is not zero', () => {
  const row = (
    accountId: string,
    left: number | undefined,
    more: Partial<QuotaProviderView> = {},
  ): QuotaProviderView => {
    // An undefined `left` omits the percentage altogether, which is how a window says that it
    // wasn't read, as opposed to 0 for spent.
    const window: QuotaWindowView = {
      id: 'weekly',
      label: 'weekly',
      ...(left !== undefined && { percentRemaining: left }),
    };
    return {
      provider: 'codex',
      label: 'Codex',
      accountId,
      status: 'ok',
      stale: false,
      windows: [window],
      ...more,
    };
  };
  // Gives the account ranked first for the one Codex model and what it has left. The openrouter
  // model must drop out, and the other is listed under "codex", not under its provider id in
  // sessions.
  const leftOf = (...rows: readonly QuotaProviderView[]) => {
    const models = [
      { provider: 'openai-codex', id: 'gpt-6.1-sol', name: 'Sol' },
      { provider: 'openrouter', id: 'any', name: 'Any' },
    ];
    const [model, ...others] = buildModelsCatalog(models, rows, new Date(NOW).toISOString()).models;
    assert.deepEqual([model?.provider, others], ['codex', []], 'only what has an allowance');
    return [model?.accountId, model?.effectivePercentRemaining];
  };
  const signedOut = row('out', undefined, { status: 'auth_required', windows: [] });
  // A model stays listed when no account has been read; it just names none.
  assert.deepEqual(leftOf(), [undefined, undefined]);
  assert.deepEqual(leftOf(row('spent', 0)), ['spent', 0]);
  assert.deepEqual(leftOf(row('spent', 0), row('low', 5), row('full', 80)), ['full', 80]);
  // Unread beats spent, since that account may still have something left, but no percentage is
  // made up for it.
  assert.deepEqual(leftOf(row('spent', 0), row('unread', undefined)), ['unread', undefined]);
  // A spent account still outranks one that is signed out, although the latter comes first in the
  // rows.
  assert.deepEqual(leftOf(signedOut, row('spent', 0)), ['spent', 0]);
  // Both have 0 left, so the switch for credits decides.
  assert.deepEqual(leftOf(row('spent', 0), row('credits', 0, { keepGoingOnCredits: true })), ['credits', 0]);
  // The reset lies one millisecond back, so the 0 no longer holds and what is left is unknown.
  const past = [{ id: 'weekly', label: 'weekly', percentRemaining: 0, resetsAtMs: NOW - 1 }];
  assert.deepEqual(leftOf(row('back', 0, { windows: past })), ['back', undefined], 'it has reset since');
});
