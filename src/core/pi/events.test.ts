/*
 * Checks, on plain objects and without a network, how runtime events and message counts become
 * session events, at what size a conversation is shortened, and which refusals count as a spent
 * allowance. Messages come from one builder and refusals are given as a status, headers and words,
 * with the present time passed in. Rules set for a connection live outside the tests and last
 * until they are set again, so the test that sets one also clears it. The comparisons are strict:
 * an empty object, an absent key and undefined are three different answers.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AssistantMessage } from '@earendil-works/pi-ai';
import type { AgentSessionEvent } from '@earendil-works/pi-coding-agent';
import { SESSION_COMPACTION } from '../session/compaction.ts';
import { compactionBudget } from './compactionBudget.ts';
import { customCompaction, setCustomCompaction } from './customCompaction.ts';
import { zwEventsFromPiEvent } from './events.ts';
import { spentAllowance } from './spentAllowance.ts';
import { usageFromMessage } from './usage.ts';

/**
 * The same missing count is treated differently by provider: for this one it gives an empty usage,
 * for "openai" it gives no usage at all.
 */
const CUSTOM = 'zw-custom-0123456789abcdef';
/**
 * NaN has the type of a number, so a missing count passes the type check and has to be looked for
 * on purpose.
 */
const UNCOUNTED = Number.NaN;

/**
 * Counts are laid over zeros, and the cost comes after them, so only `total` can set what was
 * charged.
 */
function message(provider: string, counts: Partial<AssistantMessage['usage']>, total = 0): AssistantMessage {
  const cost = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total };
  const usage = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, totalTokens: 0, ...counts, cost };
  return {
    role: 'assistant',
    content: [],
    api: 'openai-completions',
    provider,
    model: 'm',
    usage,
    stopReason: 'stop',
    timestamp: 0,
  };
}

// An empty usage and an undefined one mean different things downstream: the first still puts a
// usage on the "turn_end" event, the second leaves the key out.
test('usage tells what was charged, and never makes up a count', () => {
  const uncounted = message(CUSTOM, { input: UNCOUNTED, output: UNCOUNTED }, UNCOUNTED);
  for (const stopReason of ['stop', 'toolUse', 'error', 'aborted'] as const) {
    assert.deepEqual(usageFromMessage({ ...uncounted, stopReason }), {}, stopReason);
  }
  const none = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };
  // A status or an error code in the diagnostic is enough on its own to withhold the usage. The
  // same failed message without a diagnostic keeps its zeros, as the case above these two shows.
  const refusedBy = (details: Record<string, string | number>) => ({
    ...message('amazon-bedrock', {}),
    stopReason: 'error' as const,
    diagnostics: [{ type: 'bedrock_response_failure', timestamp: 0, details }],
  });
  const cases: readonly [AssistantMessage, ReturnType<typeof usageFromMessage>][] = [
    [message(CUSTOM, {}, UNCOUNTED), {}],
    [message('openai', { input: UNCOUNTED }), undefined],
    [
      message('openai', { input: 5, output: 2, reasoning: 1 }, 0.25),
      { ...none, input: 5, output: 2, reasoning: 1, cost: 0.25 },
    ],
    [{ ...message('amazon-bedrock', {}), stopReason: 'error' }, none],
    [refusedBy({ status: 403 }), undefined],
    [refusedBy({ errorCode: 'ThrottlingException' }), undefined],
    [message('amazon-bedrock', { input: 25 }), { ...none, input: 25 }],
  ];
  for (const [given, expected] of cases) assert.deepEqual(usageFromMessage(given), expected);
});

test('a failed answer fails the turn before its end, and only a shortening that worked is told', () => {
  const failed = {
    ...message(CUSTOM, { input: UNCOUNTED }),
    stopReason: 'error' as const,
    errorMessage: 'upstream 500',
  };
  // The order counts as much as the content: the failure comes first, then the end. The NaN input
  // of a custom provider leaves an empty usage there.
  assert.deepEqual(zwEventsFromPiEvent({ type: 'turn_end', message: failed, toolResults: [] }, 't1'), [
    { type: 'turn_failed', taskId: 't1', error: 'upstream 500' },
    { type: 'turn_end', taskId: 't1', usage: {} },
  ]);
  // With no result there is no summary to count, so the closing event below has no usage key.
  const end = {
    type: 'compaction_end',
    reason: 'threshold',
    result: undefined,
    aborted: false,
    willRetry: false,
  } as const;
  // Every "compaction_end" also yields a "tool_end"; the filter leaves only the word that the
  // conversation became shorter.
  const folded = (event: AgentSessionEvent) =>
    zwEventsFromPiEvent(event, 't1').filter(({ type }) => type === 'context_compacted');
  assert.deepEqual(folded(end), [{ type: 'context_compacted' }]);
  assert.deepEqual(folded({ ...end, willRetry: true }), [{ type: 'context_compacted', turn: 'goes-on' }]);
  assert.deepEqual(folded({ ...end, aborted: true }), []);
  assert.deepEqual(folded({ ...end, errorMessage: 'Summary failed' }), []);
  // A failed shortening still closes its tool call, or the call would stay open for whoever
  // follows the events.
  const [call] = zwEventsFromPiEvent({ ...end, errorMessage: 'Summary failed' }, 't1');
  assert.deepEqual(call, {
    type: 'tool_end',
    taskId: 't1',
    callId: 't1:compaction',
    toolName: 'compact_context',
    isError: true,
  });
});

test('a conversation is shortened past its point, which follows the window and the rule', () => {
  // Gives the size at which shortening starts: the window less the reserve. A window of 200,000
  // with a reserve of 16,384 gives 183,616.
  const trigger = (contextWindow: number, rule = {}, tiers: number[] = []) => {
    const cost = { input: 1, output: 1, cacheRead: 0, cacheWrite: 0 };
    // Each step repeats the base prices, so only the threshold where it begins can move the point.
    const steps = tiers.map((inputTokensAbove) => ({ ...cost, inputTokensAbove }));
    const model = { provider: 'p', id: 'm', contextWindow, cost: { ...cost, tiers: steps } };
    const budget = compactionBudget(model, rule);
    // What is kept must be smaller than the point itself, or a shortened conversation would be due
    // for shortening again at once.
    assert(budget.keepRecentTokens < contextWindow - budget.reserveTokens);
    return contextWindow - budget.reserveTokens;
  };
  const explicit = { maxContextTokens: 300_000 };
  // The lower of two bounds wins: 300,000 lies under 983,616 but over 183,616, so the explicit
  // rule matters only in the large window. The session's rule stops at the price step of 272,000,
  // while an explicit size goes past it. Windows of 16,384 and 8,192 cannot spare the usual
  // reserve and give up half instead.
  const cases: readonly [number, number][] = [
    [trigger(1_000_000, explicit), 300_000],
    [trigger(200_000, explicit), 183_616],
    [trigger(128_000, explicit), 111_616],
    [trigger(1_000_000), 983_616],
    [trigger(1_000_000, SESSION_COMPACTION, [272_000]), 272_000],
    [trigger(1_000_000, explicit, [272_000]), 300_000],
    [trigger(20_000), 3_616],
    [trigger(16_384), 8_192],
    [trigger(8_192), 4_096],
  ];
  for (const [actual, expected] of cases) assert.equal(actual, expected);
});

test('a connection states how its models are shortened, until it states nothing', () => {
  const model = { provider: CUSTOM, id: 'small', contextWindow: 20_000 };
  setCustomCompaction(CUSTOM, [
    ['small', { reserveTokens: 4_000, keepRecentTokens: 2_000 }],
    ['other', {}],
  ]);
  // Without the connection's own rule this window would reserve 16,384, as the 20,000 case of the
  // test before shows.
  assert.deepEqual(compactionBudget(model), { reserveTokens: 4_000, keepRecentTokens: 2_000 });
  assert.equal(customCompaction(CUSTOM, 'other'), undefined);
  // An empty rule takes back the one set earlier for the same model, which also leaves nothing
  // behind for other tests.
  setCustomCompaction(CUSTOM, [['small', {}]]);
  assert.equal(customCompaction(CUSTOM, 'small'), undefined);
});

test('a refusal that names a reset over a minute ahead is a spent allowance', () => {
  // A fixed time is handed in, so the expected reset is exact to the millisecond and does not
  // depend on the clock.
  const now = Date.UTC(2030, 0, 1);
  const hour = now + 3_600_000;
  const at = (resetsAt: number) => ({ class: 'no_headroom', resetsAt });
  const refused = (headers: Record<string, string>, status = 429) => ({ status, headers });
  // The same hour is told as seconds, a date, milliseconds, an epoch time, a duration and plain
  // words. A "retry-after" of 20 seconds overrules the later "x-ratelimit-reset", but not a longer
  // reset in the words. Status 503 is no spent allowance even with an hour named, whereas words
  // alone suffice when there was no response.
  const cases: readonly [Parameters<typeof spentAllowance>[0], string, ReturnType<typeof at> | undefined][] =
    [
      [refused({ 'retry-after': '3600' }), '', at(hour)],
      [refused({ 'retry-after': new Date(hour).toUTCString() }, 402), '', at(hour)],
      [refused({ 'retry-after-ms': '3600000' }), '', at(hour)],
      [refused({ 'x-ratelimit-reset': String(hour / 1_000) }), '', at(hour)],
      [refused({}), `429: {"error":{"resets_at":${hour / 1_000}}}`, at(hour)],
      [undefined, '429: {"error":{"resets_in_seconds":3600}}', at(hour)],
      [refused({ 'x-ratelimit-reset': '1h0m0s' }), '', at(hour)],
      [undefined, 'You have hit your ChatGPT usage limit (plus plan). Try again in ~60 min.', at(hour)],
      [refused({ 'retry-after': '20' }), '{"resets_in_seconds":3600}', at(hour)],
      [refused({ 'retry-after': '20', 'x-ratelimit-reset': String(hour / 1_000) }), '', undefined],
      [refused({}), 'Too many requests', undefined],
      [refused({ 'retry-after': '3600' }, 503), '', undefined],
      [undefined, 'no such model', undefined],
    ];
  for (const [response, words, expected] of cases) {
    // Many cases have no words, so the response itself then names the one that failed.
    assert.deepEqual(spentAllowance(response, words, now), expected, words || JSON.stringify(response));
  }
});
