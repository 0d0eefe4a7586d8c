/*
 * Runs Flagship against an in-memory settings database and a set of test accounts, with time held
 * still. Each test builds its own fixture, then changes accounts or the saved pick and asks the
 * same Flagship again, so the answers must follow the current state. Cut-offs and settings carry
 * over from step to step within a test, which makes the order of the assertions matter.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestAccounts } from '../../../../test/standins/testAccounts.ts';
import { wordedLine } from '../../../shared/i18n/said.ts';
import { openInMemoryDatabase } from '../../storage/database.ts';
import { SettingsStore } from '../../storage/settings/settingsStore.ts';
import { Flagship } from './flagship.ts';

const NOW = 1_800_000_000_000;
const HOUR_MS = 3_600_000;
const CLAUDE = 'anthropic-claude';
const CODEX = 'openai-codex';
/**
 * No fixture has an account for this id, yet it is expected to be served, so it must keep a form
 * that isCustomApiProvider accepts.
 */
const CUSTOM = 'zw-custom-0123456789abcdef';

/**
 * The vault doubles as the quota reader, so an account's `left` is what headroom reports. Vault
 * and Flagship share one clock, and a missing `saved` is stored as null.
 */
function flagshipOver(
  accounts: Readonly<Record<string, Parameters<TestAccounts['set']>[1]>>,
  saved?: string,
) {
  const vault = new TestAccounts(() => NOW);
  for (const [id, account] of Object.entries(accounts)) vault.set(id, account);
  const settings = new SettingsStore(openInMemoryDatabase());
  settings.setSteerwrightAccount(saved ?? null);
  const baseRuntime = async () => 'base';
  const flagship = new Flagship({ vault, settings, quota: vault, baseRuntime, now: () => NOW });
  return { flagship, vault, settings };
}

test('the pick among the accounts of a provider is made once, and then kept', async () => {
  const grok = { providerId: 'xai' };
  // In the second case the saved account belongs to another provider, so it isn't found among the
  // xai ones and is overwritten by `a`. In the third no xai account exists: the base runtime is
  // bound and the save is cleared. In the fourth 80 percent beats 12.
  const cases = [
    { saved: 'a', accounts: { a: grok, b: { ...grok, left: 99 } }, bound: 'a' },
    { saved: 'codex', accounts: { codex: { providerId: CODEX }, a: grok }, bound: 'a' },
    { saved: 'codex', accounts: { codex: { providerId: CODEX } }, bound: undefined },
    { accounts: { a: { ...grok, left: 12 }, b: { ...grok, left: 80 } }, bound: 'b' },
    { accounts: { a: { ...grok, enabled: false }, b: grok }, bound: 'b' },
    { accounts: {}, bound: undefined },
  ];
  for (const { saved, accounts, bound } of cases) {
    const { flagship, settings } = flagshipOver(accounts, saved);
    const binding = await flagship.resolveBinding('xai');
    const runtime = bound === undefined ? 'base' : `runtime of ${bound}`;
    // Strict equality tells a missing key from an undefined one, so `accountId` is spread in only
    // when an account is bound.
    assert.deepEqual(binding, { backend: 'pi', runtime, ...(bound && { accountId: bound }) });
    assert.equal(settings.getSteerwrightAccount(), bound ?? null);
  }
  const { flagship, vault, settings } = flagshipOver({ a: grok, b: grok }, 'a');
  // The refusal makes `a` ineligible, but accountOf looks for the saved id before it ranks by
  // eligibility, so `b` isn't taken.
  vault.noteCutOff('a', { class: 'refused' });
  assert.equal((await flagship.resolveBinding('xai')).accountId, 'a', 'an account that only waits is kept');
  assert.equal(settings.getSteerwrightAccount(), 'a');
});

test("the Claude seat stands on this computer's own login alone", async () => {
  const { flagship, vault, settings } = flagshipOver({
    inProcess: { providerId: CLAUDE, via: 'pi-runtime' },
    login: { providerId: CLAUDE },
    grok: { via: 'default-login' },
  });
  // `inProcess` and `grok` each have the access that the other's provider needs, so neither fits
  // the seat.
  const eligible = () => ['inProcess', 'login', 'grok'].filter((id) => flagship.isEligible(id));
  assert.deepEqual(eligible(), ['login']);
  assert.deepEqual(await flagship.resolveBinding(CLAUDE), { backend: 'claude', accountId: 'login' });
  assert.equal(settings.getSteerwrightAccount(), 'login');

  settings.setSteerwrightAccount(null);
  vault.set('login', { client: 'client_missing' });
  // With nothing saved and nothing eligible, accountOf falls back to the first fitting account. It
  // is bound but not saved, because only an eligible account is written.
  assert.deepEqual(await flagship.resolveBinding(CLAUDE), { backend: 'claude', accountId: 'login' });
  assert.deepEqual([settings.getSteerwrightAccount(), flagship.pause('login')], [null, { class: 'client' }]);
  assert.deepEqual(eligible(), []);
  vault.set('login', { client: undefined });
  for (const cutOff of [
    { class: 'no_headroom', resetsAt: NOW + HOUR_MS },
    { class: 'signed_out' },
    { class: 'refused' },
  ] as const) {
    vault.noteCutOff('login', cutOff);
    assert.deepEqual(flagship.pause('login')?.class, cutOff.class);
  }
  vault.remove('login');
  vault.noteCutOff('inProcess', { class: 'refused' });
  // The account that remains doesn't fit the seat, and Claude has no base runtime to fall back on,
  // so the call rejects.
  await assert.rejects(flagship.resolveBinding(CLAUDE), /^Error: No signed-in model/);
});

test('what could take the place of an account is one of its provider with allowance left, else another provider', () => {
  const { flagship, vault } = flagshipOver({
    spent: { providerId: CODEX, left: 0 },
    fresh: { providerId: CODEX, left: 46, label: 'Work' },
    unread: { providerId: CODEX },
    login: { providerId: CLAUDE },
  });
  assert.deepEqual([flagship.headroom('spent'), flagship.headroom('unread')], [0, undefined]);
  assert.equal(flagship.resetText('spent'), 'resets Fri');
  // `unread` has no reading, which sibling counts as 0, so only `fresh` with 46 qualifies.
  assert.deepEqual(flagship.sibling('spent'), { id: 'fresh', label: 'Work' });
  assert.equal(flagship.sibling('fresh'), undefined, 'what was never measured is none');
  assert.equal(flagship.sibling('login'), undefined);
  const claude = { providerId: CLAUDE, providerName: 'Claude' };
  // Unlike sibling, this needs no reading: `login` is unmeasured but eligible.
  assert.deepEqual(flagship.otherProviderOption(CODEX), claude);
  vault.noteCutOff('login', { class: 'refused' });
  assert.equal(flagship.otherProviderOption(CODEX), undefined);
});

test('a provider serves the steerwright while one of its accounts does', () => {
  const { flagship, vault } = flagshipOver({ login: { providerId: CLAUDE }, a: {} });
  const serving = () =>
    [CLAUDE, 'xai', CODEX, CUSTOM, 'cursor', 'anthropic'].filter((id) => flagship.servesSteerwright(id));
  assert.deepEqual(serving(), [CLAUDE, 'xai', CUSTOM]);
  vault.noteCutOff('login', { class: 'refused' });
  vault.noteCutOff('a', { class: 'no_headroom', resetsAt: NOW + HOUR_MS });
  assert.deepEqual(serving(), [CUSTOM]);
  // keepsModel asks only whether an account exists, not whether it is eligible, so CODEX drops out
  // for having none.
  const kept = [CLAUDE, 'xai', CODEX, CUSTOM, 'cursor'].filter((id) => flagship.keepsModel(id));
  assert.deepEqual(kept, [CLAUDE, 'xai', CUSTOM], 'a pick outlives the time in which its account waits');
});

test("why an account can't serve is said in the person's words", () => {
  const { flagship, vault } = flagshipOver({ login: { providerId: CLAUDE }, a: { label: 'Ship' } });
  const reason = (id: string) => {
    const why = flagship.ineligibilityReason(id);
    // Time formatting may put a special space before AM or PM; plain spaces let the patterns below
    // match.
    return why && wordedLine(why).replace(/\s/g, ' ');
  };
  assert.deepEqual([reason('login'), reason('nobody')], [undefined, undefined]);
  vault.set('login', { client: 'client_missing' });
  assert.equal(reason('login'), 'Claude Code is not installed on this computer.');
  vault.set('login', { client: undefined });
  vault.noteCutOff('login', { class: 'refused' });
  assert.equal(reason('login'), 'Claude is not answering your steerwright right now.');
  vault.noteCutOff('a', { class: 'no_headroom', resetsAt: NOW + HOUR_MS });
  assert.match(reason('a') ?? '', /^Your Grok allowance is used up until \d+:\d\d [AP]M\.$/);
  // 100 hours is past the 20-hour limit, so the day is named too. The moment falls at noon UTC,
  // which keeps that day the same in most time zones.
  vault.set('a', { cutOff: { class: 'no_headroom', since: NOW, resetsAt: NOW + 100 * HOUR_MS } });
  assert.match(reason('a') ?? '', /used up until Jan 19, 2027, /);
  vault.noteCutOff('a', { class: 'signed_out' });
  assert.match(reason('a') ?? '', /could not reach Grok, which needs you to sign in again/);
  // The sign-in cut-off still stands, but being turned off is checked first, and that sentence
  // names the account's label instead of its provider.
  vault.set('a', { enabled: false });
  assert.equal(reason('a'), 'Ship is turned off.');
});
