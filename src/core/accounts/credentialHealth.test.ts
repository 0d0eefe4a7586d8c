/*
 * Checks how a credential's reading turns into the connected badge and into the reason for
 * withholding its models, and from which moment a credential counts as expiring.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  CREDENTIAL_RENEW_LEAD_MS,
  classifyExpiry,
  REFRESH_TOKEN_LAPSED,
  statusFromHealth,
  withheldByHealth,
} from './credentialHealth.ts';

test('only a proven sign-out shows as one, and a missing client withholds a login that is there', () => {
  const missing = { state: 'degraded', reason: 'client_missing', detail: 'Install it.' } as const;
  // Each row holds a reading, the badge expected from it, and the reason its models are withheld,
  // where undefined means that they are still served.
  const cases = [
    [{ state: 'unsigned' }, { connected: false }, 'needs_reauth'],
    [{ state: 'needs_reauth' }, { connected: false, reason: 'unrenewable' }, 'needs_reauth'],
    [
      { state: 'needs_reauth', reason: REFRESH_TOKEN_LAPSED },
      { connected: false, reason: 'unrenewable' },
      'needs_reauth',
    ],
    [{ state: 'needs_reauth', reason: 'revoked' }, { connected: false, reason: 'revoked' }, 'needs_reauth'],
    [missing, { connected: true, reason: 'client_missing', detail: 'Install it.' }, 'client_missing'],
    [{ state: 'degraded', reason: 'unknown' }, { connected: true, reason: 'unknown' }, undefined],
    [
      { state: 'expiring', authType: 'oauth', stamp: { written: 'w' } },
      { connected: true, authType: 'oauth' },
      undefined,
    ],
  ] as const;
  for (const [health, status, withheld] of cases) {
    assert.deepEqual([statusFromHealth(health), withheldByHealth(health)], [status, withheld]);
  }
});

test('a credential is due for renewal shortly before it expires, and from then on', () => {
  // Takes the time left at a fixed now. With a lead of 240,000 ms, 240,001 left is still healthy,
  // while exactly 240,000 is already expiring.
  const at = (left: number) => classifyExpiry(1_000_000 + left, 1_000_000);
  assert.deepEqual([CREDENTIAL_RENEW_LEAD_MS + 1, CREDENTIAL_RENEW_LEAD_MS, -1].map(at), [
    'healthy',
    'expiring',
    'expiring',
  ]);
  // Without a known expiry there is nothing to renew ahead of, so it reads as healthy.
  assert.equal(classifyExpiry(undefined, 0), 'healthy');
});
