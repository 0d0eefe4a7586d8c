/*
 * Pins down how account rows, meters, verdicts and credit lines are worked out from plain data.
 * Two builders give a healthy account and a healthy reading, and each case changes only the fields
 * it is about. The clock is passed in as a fixed number, so times and ages come out the same on
 * each run. The expected texts are the English messages, so rewording one of them can fail a test
 * here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AccountView } from '../../../../shared/records/account.ts';
import type { QuotaProviderView } from '../../../../shared/records/quota.ts';
import { rowKind, rowView } from './accountRow.ts';
import { creditsLine, savedResetsLine } from './credits.ts';
import { quotaMicroMeterLook } from './quotaMeter.ts';
import { measuredAgeText, verdictFor } from './quotaVerdict.ts';

const NOW = 1_800_000_000_000;
const HOUR_MS = 3_600_000;

/**
 * With no change this is an enabled, connected Claude account without a cut-off, which together
 * with the plain reading below gives the kind 'ok'.
 */
function account(change: Partial<AccountView> = {}): AccountView {
  return {
    id: 'a',
    providerId: 'anthropic-claude',
    kind: 'subscription_oauth',
    label: 'Personal',
    enabled: true,
    createdAt: 0,
    connected: true,
    pinned: false,
    ...change,
  };
}

/**
 * The one window has no reset time, so a clock mark can't be worked out from it.
 */
function reading(change: Partial<QuotaProviderView> = {}): QuotaProviderView {
  const window = { id: 'five_hour', label: '5 hours', percentRemaining: 50 };
  return { provider: 'claude', label: 'Claude', status: 'ok', stale: false, windows: [window], ...change };
}

test('a meter turns with what is left, and is dim when the reading is old or missing', () => {
  // The samples sit on both sides of each threshold. The bar is 'danger' at 10 and 'ok' from 11,
  // while the figure turns later: 'danger' up to 19, 'warn' from 20 to 49, and 'fg-1' at 50.
  const looks = [10, 11, 19, 20, 49, 50].map((percentRemaining) => {
    const { bar, figure } = quotaMicroMeterLook({ percentRemaining, pace: 'on_pace' });
    return [bar, figure];
  });
  assert.deepEqual(looks, [
    ['danger', 'danger'],
    ['ok', 'danger'],
    ['ok', 'danger'],
    ['ok', 'warn'],
    ['ok', 'warn'],
    ['ok', 'fg-1'],
  ]);
  // An old reading keeps its number but loses its warning colour, even at 5 percent, and a clock
  // of 130 is held at 100.
  const old = quotaMicroMeterLook({ percentRemaining: 5, stale: true, clockPercent: 130 });
  assert.deepEqual(old, { fill: 5, bar: 'idle', figure: 'fg-3', text: '5%', clock: 100 });
  // The strict comparison also counts keys, so a look without a clock must leave the key out, not
  // set it to undefined.
  assert.deepEqual(quotaMicroMeterLook({}), { fill: 0, bar: 'plain', figure: 'fg-3', text: '–' });
});

test('an account is read by the first thing that keeps it from answering', () => {
  // The order of precedence shows where a case has several causes: the first account is disabled,
  // disconnected and asked to sign in, yet reads as 'paused'. Likewise a stale reading with an
  // error is 'stale'.
  const cases: readonly (readonly [Partial<AccountView>, QuotaProviderView | undefined, string])[] = [
    [{ enabled: false, connected: false }, reading({ status: 'auth_required' }), 'paused'],
    [{}, reading({ status: 'auth_required' }), 'auth'],
    [{ needsReauth: true, connected: false }, undefined, 'auth'],
    [{ providerId: 'amazon-bedrock', cutOff: { class: 'signed_out', since: 0 } }, undefined, 'auth'],
    [{ connected: false }, undefined, 'disconnected'],
    [{}, undefined, 'pending'],
    [{ providerId: 'openrouter' }, undefined, 'no_row'],
    [{}, reading({ stale: true, status: 'error' }), 'stale'],
    [{}, reading({ windows: [] }), 'no_data'],
    [{}, reading({ status: 'rate_limited' }), 'rate_limited'],
    [{}, reading(), 'ok'],
  ];
  for (const [change, row, kind] of cases) assert.equal(rowKind(account(change), row), kind);
});

test('a row says what to do, and a Claude login that was never there is no failure', () => {
  const first = rowView(account({ connected: false }), undefined, NOW);
  assert.deepEqual([first.dot, first.dotLabel, first.stateTone], ['ring', 'not signed in yet', undefined]);
  const out = rowView(account({ connected: false, providerId: 'openrouter' }), undefined, NOW);
  assert.deepEqual([out.dot, out.stateText, out.signIn], ['danger', 'Sign in again.', true]);
  const aws = account({ providerId: 'amazon-bedrock' });
  const profile = rowView(aws, reading({ status: 'unavailable', detail: 'It ran out.' }), NOW);
  assert.deepEqual([profile.dot, profile.stateText, profile.signIn], ['warn', 'It ran out.', true]);
  // Each call pairs a cut-off with a healthy reading, so what differs from a plain row comes from
  // the cut-off alone.
  const held = (className: 'no_headroom' | 'refused' | 'signed_out', detail?: string) =>
    rowView(account({ cutOff: { class: className, since: 0 }, ...(detail && { detail }) }), reading(), NOW);
  assert.deepEqual(
    [held('refused').stateText, held('refused').signIn],
    ['This sign-in is being refused.', false],
  );
  assert.deepEqual(
    [held('signed_out', 'Ask your administrator.').stateText, held('signed_out').signIn],
    ['Ask your administrator.', true],
  );
  // The access field is what sets this case apart: the same signed-out cut-off now gives other
  // words and another button label.
  const given = { access: 'claude-settings', cutOff: { class: 'signed_out', since: 0 } } as const;
  const refused = rowView(account(given), reading(), NOW);
  assert.deepEqual(
    [refused.signInLabel, /Claude Code settings/.test(refused.stateText ?? '')],
    ['Try again', true],
  );
  assert.equal(held('no_headroom').dot, 'ok', 'a spent allowance is told by its meters');
});

test('the verdict follows the scope that runs out first', () => {
  const window = (id: string, percentRemaining: number, hoursLeft: number) => ({
    id,
    label: id,
    percentRemaining,
    resetsAtMs: NOW + hoursLeft * HOUR_MS,
    windowSeconds: 5 * 3600,
  });
  // Fixes the kind at 'ok', so the verdict depends on the windows alone.
  const verdict = (...windows: QuotaProviderView['windows']) => verdictFor('ok', reading({ windows }), NOW);
  assert.deepEqual(verdict(window('five_hour', 90, 2.5)), { text: 'on pace ✓', tone: 'ok' });
  assert.deepEqual(verdict(window('five_hour', 0, 2.5)), { text: 'empty now', tone: 'danger' });
  // Half of the five hours is gone and 75 percent is used, which is 30 percent an hour. The
  // remaining 25 percent lasts 25 / 30 of an hour, or 50 minutes, well before the reset in 2.5
  // hours.
  assert.deepEqual(verdict(window('five_hour', 25, 2.5)), { text: 'empty in 50m', tone: 'danger' });
  // Both windows are halfway through, but only the second is being used up too fast, so its 50
  // minutes decide the verdict.
  const models = [window('model:a:5h', 90, 2.5), window('model:b:5h', 25, 2.5)];
  assert.equal(verdict(...models)?.text, 'empty in 50m');
  // The fallback window only satisfies the type of an indexed read; the array has a first entry. A
  // model's window alone gives the text without the check mark.
  assert.equal(verdict(models[0] ?? window('', 0, 0))?.text, 'on pace');
  const old = reading({ stale: true, measuredAt: NOW - HOUR_MS });
  assert.deepEqual(verdictFor('stale', old, NOW), { text: 'as of 1h ago', tone: 'warn' });
  // The ages step over each change of unit: 59 minutes stay minutes, 60 become one hour, and 1440
  // become one day.
  const ages = [0, 59, 60, 24 * 60].map((minutes) => measuredAgeText(NOW - minutes * 60_000, NOW));
  assert.deepEqual(ages, ['as of just now', 'as of 59m ago', 'as of 1h ago', 'as of 1d ago']);
});

test('credits and saved resets are told only where they can be changed', () => {
  assert.equal(creditsLine('claude', { state: 'off' }), 'Extra usage off · change it on claude.ai');
  const balance = { state: 'balance', balance: '$12' };
  // With the third argument set, the second half says that work keeps going and no longer names
  // the site.
  assert.equal(creditsLine('codex', balance, true), 'Credits: $12 left · keeps going on credits');
  assert.equal(creditsLine('codex', { state: 'unknown' }), undefined);
  // This provider has no site to send the person to, so there is no line even though the state is
  // a known word.
  assert.equal(creditsLine('grok', { state: 'on' }), undefined);
  assert.equal(savedResetsLine('codex', { available: 1 }), '1 saved reset on chatgpt.com');
  assert.equal(savedResetsLine('codex', { available: 0 }), undefined);
  assert.equal(savedResetsLine('claude', { available: 1 }), undefined);
});
