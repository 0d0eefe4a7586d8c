import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { StandInClaude } from '../../../test/standins/claude/standIn.ts';
import type { CutOffClass } from '../../shared/records/event.ts';
import type { QuotaProviderView, QuotaSnapshotView } from '../../shared/records/quota.ts';
import type { RenewalOutcome } from '../accounts/accountBackend.ts';
import { AccountCredentials } from './accountCredentials.ts';
import { BEDROCK_PROFILE_UNAVAILABLE, bedrockRows } from './bedrockRows.ts';
import { createHomeQuota } from './createHomeQuota.ts';
import { createQuotaGates } from './quotaGates.ts';
import { QuotaService } from './quotaService.ts';

const NOW = 1_800_000_000_000;

const record = (id: string, providerId: string, enabled = true) =>
  ({ id, providerId, label: id, kind: 'subscription_oauth', enabled, createdAt: 0 }) as const;

/**
 * A snapshot with a single row, for account 'a' of codex unless the argument overrides it.
 */
function snapshotOf(row: Partial<QuotaProviderView>): QuotaSnapshotView {
  const whole = {
    provider: 'codex',
    label: 'Codex',
    accountId: 'a',
    status: 'ok',
    stale: false,
    windows: [],
  } as const;
  return { generatedAt: '', fetchedAt: NOW, providers: [{ ...whole, windows: [], ...row }] };
}

test('credits that answer end the hold of a spent allowance, once the person lets them', async () => {
  // The service's read and its kept reading both return whatever this variable holds at the time
  // of the call.
  let next = snapshotOf({ credits: { state: 'none' } });
  let isOn = false;
  let isHeld = true;
  const quota = new QuotaService({
    read: async () => ({ snapshot: next, catalog: { generatedAt: '', models: [] } }),
    kept: { latest: () => next, record: () => {} },
    broadcast: () => {},
    // A row is marked as going on with credits only while the person allows it and no hold is
    // left.
    servesOnCredits: () => isOn && !isHeld,
  });
  const cleared: string[] = [];
  const notes: unknown[] = [];
  const { homeQuota } = createHomeQuota({
    quota,
    accounts: {
      get: () => undefined,
      setKeepGoingOnCredits: (_, on) => {
        isOn = on;
      },
      noteCreditsAvailable: () => {
        // Reports true only when this call ended a hold. A second call finds isHeld false and
        // returns false.
        const ends = isOn && isHeld;
        isHeld &&= !ends;
        return ends;
      },
    },
    cards: {
      // Spreading the untyped empty object lets one method pass for the whole set of host cards.
      snapshot: () => [],
      hostCards: { ...Object.create(null), clearAuthDecisionCard: (id: string) => void cleared.push(id) },
    },
    steerwright: { onQuotaRefreshed: () => {} },
    supervisor: { members: { starting: { sweepGates: () => {} } } },
    resetWeigher: { look() {} },
    broadcastEvent: (event) => void notes.push('text' in event && event.text),
  });
  const refresh = async (state: string) => {
    next = snapshotOf({ credits: { state } });
    const read = await quota.refresh('interval');
    // The followers are called by hand here, with the reading just made.
    if (read) homeQuota.followers().readCreditCards(read);
    return quota.latest()?.providers[0]?.keepGoingOnCredits;
  };
  // The kept reading said 'none', so 'available' is a change and yields a note. The person has not
  // agreed yet, so the hold stays and the row is unmarked.
  assert.equal(await refresh('available'), undefined);
  assert.deepEqual([notes, isHeld], [['Codex credits are available on Codex.'], true]);
  // Agreeing takes effect at once: the hold ends and the latest snapshot shows the mark without
  // another reading.
  homeQuota.setKeepGoingOnCredits('a', true);
  assert.deepEqual([isHeld, quota.latest()?.providers[0]?.keepGoingOnCredits], [false, true]);
  // The hold is put back by hand. A repeated 'available' is no change, so nothing lifts it.
  isHeld = true;
  assert.equal(await refresh('available'), undefined, 'nothing changed');
  // An unknown state is skipped and leaves the last known answer in place. Then 'none' and
  // 'balance' are one change each, which brings the notes from one to three, and the second lifts
  // the hold.
  await refresh('unknown');
  await refresh('none');
  assert.equal(await refresh('balance'), true);
  assert.equal(notes.length, 3);
  // The reading asks for a sign-in. Once the person has signed in, that old row must no longer say
  // so.
  next = snapshotOf({ status: 'auth_required' });
  await quota.refresh('interval');
  homeQuota.signedIn('a');
  assert.equal(quota.latest()?.providers[0]?.status, 'error', 'what was read before raises no card again');
  assert.deepEqual(cleared, ['card-account-sign-in-a'], 'whether or not the next reading works');
});

test("Bedrock's accounts tell what was spent, and what keeps them from serving", () => {
  const classes: Readonly<Record<string, CutOffClass>> = { out: 'signed_out' };
  const rows = bedrockRows(
    {
      accounts: {
        list: () => ['out', 'profile', 'sound'].map((id) => record(id, 'amazon-bedrock')),
        cutOff: (id) => (classes[id] ? { class: classes[id], since: 0 } : undefined),
      },
      // A null cost becomes "No known cost", and a partial sum of 12.5 becomes "At least $12.50".
      monthlyEstimate: (id) => ({ cost: id === 'sound' ? 12.5 : null, partial: true }),
      isProfileUnavailable: (id) => id === 'profile',
    },
    NOW,
  );
  assert.deepEqual(
    rows.map(({ status, reason, detail }) => [status, reason, detail]),
    [
      ['auth_required', 'vendor_rejected', 'No known cost this month'],
      [
        'unavailable',
        BEDROCK_PROFILE_UNAVAILABLE,
        "This account's AWS profile can't be used now. No known cost this month",
      ],
      ['not_measured', undefined, 'At least $12.50 this month'],
    ],
  );
});

test('what waits for an allowance goes on as soon as one account of its scope serves', () => {
  // Both variables are read by the gates at each call, so changing them below changes the answers.
  const withheld = new Set<string>();
  let latest: QuotaSnapshotView | undefined;
  const { quotaGateRefValid, quotaGateCleared } = createQuotaGates({
    accounts: {
      list: () => [record('a', 'openai-codex'), record('b', 'openai-codex'), record('off', 'xai', false)],
      connectedSync: () => true,
      servesSync: (id) => !withheld.has(id),
      modelsOf: () => [{ provider: 'openai-codex', id: 'sol', name: 'Sol', readsPictures: true }],
    },
    unbound: () => [],
    levels: () => () => ['high'],
    quota: { latest: () => latest },
    now: () => NOW,
  });
  const refs = ['codex', 'openai-codex', 'bucket:high', 'bucket:low', 'bucket:all', 'grok', 'nobody'];
  // The levels offered are just 'high', so the bucket 'low' is no valid reference. The one xai
  // account is disabled, which leaves 'grok' without an account.
  assert.deepEqual(refs.map(quotaGateRefValid), [true, true, true, false, false, false, false]);
  const cleared = () => ['codex', 'bucket:high', 'grok'].map(quotaGateCleared);
  assert.deepEqual(cleared(), [true, true, false], 'unread is not spent');
  // With 'b' withheld everything rests on 'a', whose weekly window has 0 percent left. A single
  // percent is enough to open the gates again.
  withheld.add('b');
  latest = snapshotOf({ windows: [{ id: 'weekly', label: 'weekly', percentRemaining: 0 }] });
  assert.deepEqual(cleared(), [false, false, false]);
  latest = snapshotOf({ windows: [{ id: 'weekly', label: 'weekly', percentRemaining: 1 }] });
  assert.deepEqual(cleared(), [true, true, false]);
});

test("an account's credential is its own, and Claude's is the computer's login", async (t) => {
  const claude = new StandInClaude();
  t.after(() => claude.remove());
  // The telling 401 sits in the cause, not in the outer message, so the lapse is recognised only
  // by looking into the cause.
  const lapsed = new Error('Refresh failed', {
    cause: new Error('Kimi Code token refresh unauthorized (status 401)'),
  });
  let renewal: RenewalOutcome | Error = { outcome: 'unchanged' };
  const read: unknown[] = [];
  let isLapsed = false;
  const credentials = new AccountCredentials({
    vault: {
      list: () => [
        record('c', 'anthropic-claude'),
        record('k', 'kimi-coding'),
        record('off', 'xai', false),
        record('o', 'openrouter'),
      ],
      get: (id) => record(id, id === 'c' ? 'anthropic-claude' : 'kimi-coding'),
      noteCredentialRead: (...noted) => void read.push(noted[2]),
      health: async () => ({ state: isLapsed ? 'needs_reauth' : 'healthy' }),
      resolveForQuota: async () => {
        // Once the vault's health asks for a new sign-in, resolving must stop before it gets here.
        assert(!isLapsed, 'its provider is left alone');
        throw lapsed;
      },
      renew: async () => {
        if (renewal instanceof Error) throw renewal;
        return renewal;
      },
    },
    claudeConfigDir: claude.configDir,
    now: () => NOW,
  });
  // The disabled account and the openrouter one are left out of the list.
  assert.deepEqual(
    credentials.accounts().map(({ accountId, quotaId }) => [accountId, quotaId]),
    [
      ['c', 'claude'],
      ['k', 'kimi-coding'],
    ],
  );
  const resolve = (accountId: string) => credentials.resolve(accountId, { allowPrompt: false });
  assert.equal(await resolve('k'), undefined);
  assert.equal(credentials.unresolved('k').reason, 'refresh_token_lapsed');
  isLapsed = true;
  assert.equal(await resolve('k'), undefined);
  assert.equal(credentials.unresolved('k').reason, 'refresh_token_lapsed');
  // No login file has been written yet, so Claude's account is unavailable.
  assert.deepEqual([await resolve('c'), credentials.unresolved('c').status], [undefined, 'unavailable']);

  // Writes the login file as Claude keeps it, with an expiry chosen by the test.
  const save = (expiresAt: number) => {
    mkdirSync(claude.configDir, { recursive: true });
    const claudeAiOauth = { accessToken: 'token', refreshToken: 'r', expiresAt };
    writeFileSync(join(claude.configDir, '.credentials.json'), JSON.stringify({ claudeAiOauth }));
  };
  // One millisecond before expiry the login still counts, and one millisecond after it, further
  // down, it doesn't.
  save(NOW + 1);
  assert.deepEqual(await resolve('c'), { apiKey: 'token', usingOAuth: true });
  // Of the four attempts so far only the one that found a credential was noted.
  assert.equal(read.length, 1);
  assert.equal((await credentials.renew('c')).outcome, 'unchanged');
  renewal = { outcome: 'renewed' };
  // A renewal that succeeded hands back the login read from the file.
  assert.deepEqual((await credentials.renew('c')).auth, { apiKey: 'token', usingOAuth: true });
  renewal = { outcome: 'unchanged' };
  save(NOW - 1);
  assert.equal((await credentials.renew('c')).outcome, 'unreadable', 'a login that ran out is not refused');
  renewal = lapsed;
  assert.equal((await credentials.renew('k')).outcome, 'lapsed');
  // An error that doesn't speak of a lapsed login is passed on to the caller instead of becoming
  // an outcome.
  renewal = new Error('fetch failed');
  await assert.rejects(credentials.renew('k'));
});
