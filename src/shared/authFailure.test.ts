/*
 * Pins down how failures are sorted into sign-in trouble, spent credits, a lapsed refresh token
 * and plain failed turns. For Claude a table pairs typed signals with the reading that
 * classifyClaudeSignal should give. The other checks work on words: each kind has examples that
 * must match beside near misses that must not.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type ClaudeReading,
  type ClaudeSignals,
  classifyClaudeSignal,
  isAuthFailureMessage,
  isLapsedRefresh,
  isOutOfCreditsRefusal,
} from './authFailure.ts';

/**
 * The classifier hands this on without comparing it to the clock, so the test doesn't depend on
 * the day it runs.
 */
const RESET = 1_800_000_000_000;
const ok: ClaudeReading = { kind: 'ok' };
const failed: ClaudeReading = { kind: 'turn-failed' };
const signedOut: ClaudeReading = { kind: 'cut-off', cutOff: { class: 'signed_out' } };
const refused: ClaudeReading = { kind: 'cut-off', cutOff: { class: 'refused' } };
/**
 * The reset time belongs to the expected value, so losing it on the way fails the test.
 */
const spent: ClaudeReading = { kind: 'cut-off', cutOff: { class: 'no_headroom', resetsAt: RESET } };

/**
 * Several rows hold two signals at once and so fix the order of the checks. A 401 wins over a
 * rejected window, and a failed sign-in over an abort. A 403 beside authentication_failed is a
 * failed turn, because that error counts by itself just when no status came. A rejected window
 * cuts nothing off while overage is still allowed.
 */
const turns: readonly (readonly [ClaudeSignals, ClaudeReading])[] = [
  [{}, ok],
  [{ resultSubtype: 'success', isError: false }, ok],
  [{ isError: false, rateLimitStatus: 'rejected', resetsAt: RESET }, ok],
  [{ isError: true, terminalReason: 'aborted_streaming' }, ok],
  [{ isError: true, terminalReason: 'aborted_tools' }, ok],
  [
    { isError: true, terminalReason: 'aborted_streaming', assistantError: 'authentication_failed' },
    signedOut,
  ],
  [{ isError: true, terminalReason: 'model_error' }, failed],
  [{ isError: true, assistantError: 'rate_limit' }, failed],
  [
    { isError: true, assistantError: 'rate_limit', rateLimitStatus: 'allowed_warning', resetsAt: RESET },
    failed,
  ],
  [{ isError: true, rateLimitStatus: 'rejected', overageStatus: 'allowed' }, failed],
  [{ isError: true, rateLimitStatus: 'rejected', overageStatus: 'allowed_warning' }, failed],
  [{ isError: true, rateLimitStatus: 'rejected', overageStatus: 'rejected', resetsAt: RESET }, spent],
  [{ isError: true, rateLimitStatus: 'rejected', apiErrorStatus: 401 }, signedOut],
  [{ isError: true, assistantError: 'authentication_failed', apiErrorStatus: 401 }, signedOut],
  [{ isError: true, assistantError: 'authentication_failed', apiErrorStatus: 403 }, failed],
  [{ isError: true, assistantError: 'oauth_org_not_allowed', rateLimitStatus: 'rejected' }, refused],
  [{ isError: true, apiErrorStatus: 403 }, failed],
  [{ isError: true, assistantError: 'overloaded' }, failed],
];

test('only typed signals tell an account that is cut off from a turn that failed or was cut', () => {
  for (const [signals, reading] of turns) {
    // The strict comparison also sees keys that hold undefined, so a missing reset time has to be
    // left out, not set to undefined.
    assert.deepEqual(classifyClaudeSignal(signals), reading, JSON.stringify(signals));
  }
});

test('a sign-in failure is told from words that only sound like one', () => {
  // The first two match by their leading 401, the third by "status code 401", and the others by
  // their wording without a number.
  const signIn = [
    '401 {"type":"error","error":{"type":"authentication_error","message":"invalid x-api-key"}}',
    '401 status code (no body)',
    'Request failed with status code 401',
    'No API key for provider: xai',
    'OAuth refresh failed for openai-codex',
    'Provider is not configured: xai',
  ];
  // Near misses: 401 as a duration, and 4010, where no word ends behind the 401. The word
  // "authentication" isn't enough either.
  const others = [
    '529 {"type":"error","error":{"type":"overloaded_error","message":"Overloaded"}}',
    'The test of the authentication page failed in 401 ms',
    '403 Attention Required! | Cloudflare',
    'connect ECONNREFUSED 127.0.0.1:4010',
  ];
  for (const words of signIn) assert.equal(isAuthFailureMessage(words), true, words);
  for (const words of others) assert.equal(isAuthFailureMessage(words), false, words);
});

test("spent credits are xAI's 402, and a lapsed refresh token is found beneath the runtime's own error", () => {
  assert.equal(isOutOfCreditsRefusal('xai', '402 Payment Required'), true);
  assert.equal(isOutOfCreditsRefusal('xai', 'xai API error (402): {"message":"Spent."}'), true);
  // The same words as the first check: the provider alone makes the difference.
  assert.equal(isOutOfCreditsRefusal('openrouter', '402 Payment Required'), false);
  assert.equal(isOutOfCreditsRefusal('xai', '429 Too Many Requests'), false);
  // The outer message matches nothing in the pattern for lapsed tokens, so a true answer has to
  // come from the cause.
  const wrapped = (words: string) =>
    new Error('OAuth refresh failed for kimi-coding', { cause: new Error(words) });
  assert.equal(isLapsedRefresh(wrapped('Kimi Code token refresh unauthorized (status 401)')), true);
  // A 503 says nothing about the token, so no new sign-in is asked for.
  assert.equal(isLapsedRefresh(wrapped('Kimi Code token refresh failed with status 503')), false);
  // Here the 401 counts because it follows the parenthesis directly, in the next check because it
  // leads the message.
  assert.equal(isLapsedRefresh(wrapped('OpenAI Codex token refresh failed (401): refused')), true);
  assert.equal(isLapsedRefresh(wrapped('401 Unauthorized: Bad credentials')), true);
  assert.equal(isLapsedRefresh(wrapped('OpenAI Codex token refresh error: fetch failed')), false);
});
