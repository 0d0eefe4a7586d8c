/*
 * Checks the vendor readers and parsers against made-up answers, without any network. A stub takes
 * the place of the HTTP function and hands back a chosen body and status, so each test follows an
 * answer through status handling and parsing to the finished row. Where a reader must not send a
 * request at all, the stub fails the test when called.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { QuotaAnswer } from '../quotaHttp.ts';
import { parseClaudeUsage } from './claude.ts';
import { parseCodexUsage, readCodexUsage } from './codex.ts';
import { fetchGrokQuota, GROK_NO_WINDOW_DETAIL } from './grok.ts';
import { readOpenCodeGoUsage } from './openCodeGo.ts';

/**
 * A fixed moment, so that resets counted from now come out as exact numbers.
 */
const NOW = 1_800_000_000_000;
const HOUR_S = 3_600;
const key = { apiKey: 'k', usingOAuth: false };

/**
 * The stub ignores the address and headers it is called with, so these tests say nothing about
 * what a reader sends.
 */
const answering =
  (json: unknown, status = 200) =>
  async (): Promise<QuotaAnswer> => ({ status, json, headers: {} });

test("Codex's windows are named by their length, and by their place only without one", () => {
  const window = (used: number, length?: number, reset?: number) => ({
    used_percent: used,
    limit_window_seconds: length,
    reset_after_seconds: reset,
  });
  const read = (primary: unknown, secondary: unknown) =>
    parseCodexUsage(
      { plan_type: 'plus', rate_limit: { primary_window: primary, secondary_window: secondary } },
      NOW,
    ).windows.map(({ id, label, percentRemaining }) => [id, label, percentRemaining]);
  // These come to 18,000 and 604,800 seconds, the lengths that the name table lists.
  const [session, week] = [5 * HOUR_S, 168 * HOUR_S];
  assert.deepEqual(read(window(26, session), window(40, week)), [
    ['five_hour', 'session', 74],
    ['weekly', 'weekly', 60],
  ]);
  // No length is given here, so the place alone names each window.
  assert.deepEqual(read(window(10), window(20)), [
    ['five_hour', 'session', 90],
    ['weekly', 'weekly', 80],
  ]);
  assert.deepEqual(read(window(1, 3 * 86_400), null), [['window_259200', '3d', 99]]);
  // A week in the primary place must still be called weekly. The whole object is compared, so a
  // `plan` key holding undefined would fail as well.
  assert.deepEqual(
    parseCodexUsage(
      { rate_limit: { primary_window: window(3, week, 518_400), secondary_window: null } },
      NOW,
    ),
    {
      windows: [
        {
          id: 'weekly',
          label: 'weekly',
          percentRemaining: 97,
          windowSeconds: week,
          resetsAtMs: NOW + 518_400_000,
        },
      ],
    },
  );
  // A body that is no record gives an empty list, not an error.
  assert.deepEqual(parseCodexUsage('an apology', NOW), { windows: [] });
});

test('a page in the place of an answer proves nothing of the sign-in or of what is left', async () => {
  // The status is 200 here, so it is the missing body alone that makes the row unavailable.
  const page = await readCodexUsage(answering(undefined), key, NOW);
  assert.deepEqual(page, { status: 'unavailable', reason: 'vendor_error', windows: [] });
});

test('Codex tells of its credits and saved resets as well', async () => {
  const read = async (more: object) => {
    const { credits, savedResets } = await readCodexUsage(answering(more), key, NOW);
    return [credits?.state, credits?.balance, savedResets?.available];
  };
  const credits = (has_credits: boolean, more = {}) => ({ credits: { has_credits, ...more } });
  assert.deepEqual(await read({}), [undefined, undefined, undefined]);
  assert.deepEqual(await read({ rate_limit_reset_credits: { available_count: 2 } }), [
    undefined,
    undefined,
    2,
  ]);
  // The balance of "0" is left out, because `has_credits` being false settles the state first.
  assert.deepEqual(await read(credits(false, { balance: '0' })), ['none', undefined, undefined]);
  assert.deepEqual(await read(credits(true, { balance: '12.50' })), ['balance', '12.50', undefined]);
  assert.deepEqual(await read(credits(true)), ['available', undefined, undefined]);
  // `has_credits` is true as well, which pins down that unlimited is checked before it.
  assert.deepEqual(await read(credits(true, { unlimited: true })), ['unlimited', undefined, undefined]);
});

test("Claude's percents are whole ones, and only known entries are allowances", () => {
  const left = (utilization: number) =>
    parseClaudeUsage({ five_hour: { utilization, resets_at: null } }).windows[0]?.percentRemaining;
  // A utilization of 0.5 means half a percent, not half the allowance, so 99.5 is left. At 130 the
  // rest stops at 0 and doesn't go negative.
  assert.deepEqual([0, 0.5, 1, 2, 100, 130].map(left), [100, 99.5, 99, 98, 0, 0]);
  const resets_at = '2027-01-15T08:00:00Z';
  // Only `five_hour` may come through: `extra_usage` has the same fields as a window but is not in
  // the list of allowances.
  const { windows } = parseClaudeUsage({
    five_hour: { utilization: 4, resets_at },
    iguana_necktie: { utilization: 9, resets_at },
    extra_usage: { is_enabled: false, utilization: 50, resets_at },
    limits: [{ percent: 4 }],
  });
  assert.deepEqual(
    windows.map(({ id, resetsAtMs }) => [id, resetsAtMs]),
    [['five_hour', Date.parse(resets_at)]],
  );
});

test("an xAI key's credits are a share of their limit, or not measured", async () => {
  const notMeasured = { status: 'not_measured', windows: [], detail: GROK_NO_WINDOW_DETAIL() };
  const read = (remaining_credits?: number, credit_limit?: number) =>
    fetchGrokQuota(answering({ remaining_credits, credit_limit }), key);
  const left = async (remaining: number, limit: number) =>
    (await read(remaining, limit)).windows[0]?.percentRemaining;
  // 40 of 80 is 50 percent; 90 of 80 would be 112.5 and is held at 100.
  assert.deepEqual([await left(40, 80), await left(90, 80), await left(0, 80)], [50, 100, 0]);
  // Missing numbers and a limit of 0 both end as not measured, the latter before any division.
  assert.deepEqual([await read(), await read(5, 0)], [notMeasured, notMeasured]);
  const unasked = async () => assert.fail('No address tells of a subscription.');
  assert.deepEqual(await fetchGrokQuota(unasked, { ...key, usingOAuth: true }), notMeasured);
});

test('OpenCode Go is read where its address is set', async () => {
  // The variable carries a prefix that the reader's own setting name lacks, so the lookup has to
  // bridge the two.
  const read = readOpenCodeGoUsage({ AMBROVEX_OPENCODE_GO_USAGE_URL: 'https://go.example/usage' });
  const resetsAt = '2027-01-15T08:00:00Z';
  // The weekly entry lacks a reset time and keeps its percent; the null monthly one disappears.
  const usage = { rolling: { status: 'ok', percent: 25, resetsAt }, weekly: { percent: 50 }, monthly: null };
  const { windows } = await read(answering({ usage }), key, NOW);
  assert.deepEqual(
    windows.map(({ id, percentRemaining, resetsAtMs }) => [id, percentRemaining, resetsAtMs]),
    [
      ['rolling', 75, Date.parse(resetsAt)],
      ['weekly', 50, undefined],
    ],
  );
  // This error type together with the 403 gives not measured; either one alone would not.
  const error = { type: 'EntitlementError', message: 'OpenCode Go subscription required.' };
  assert.equal((await read(answering({ error }, 403), key, NOW)).status, 'not_measured');
  const unasked = async () => assert.fail('There is no address.');
  assert.equal((await readOpenCodeGoUsage({})(unasked, key, NOW)).status, 'not_measured');
});
