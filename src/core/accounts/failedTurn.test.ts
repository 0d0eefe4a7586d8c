/*
 * Feeds failed turns into noteFailedTurn and compares both its answer and the cut-off that the
 * account then holds. For xai the words of the error can be enough; for anthropic-claude it takes
 * a typed cut-off.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestAccounts } from '../../../test/standins/testAccounts.ts';
import { type FailedTurn, noteFailedTurn } from './failedTurn.ts';

const NOW = 1_800_000_000_000;
const spent = { class: 'no_headroom', resetsAt: NOW + 1 } as const;

test('a failed turn cuts its account off where it speaks of the account, and nowhere else', () => {
  const cases: readonly [providerId: string, FailedTurn, holds: string | undefined][] = [
    ['xai', { error: '401 Incorrect API key provided' }, 'signed_out'],
    ['xai', { error: '429 slow down', cutOff: spent }, 'no_headroom'],
    ['xai', { error: 'upstream 500' }, undefined],
    // Its words may be a firewall's.
    ['anthropic-claude', { error: '401 Unauthorized' }, undefined],
    ['anthropic-claude', { error: 'No.', cutOff: { class: 'refused' } }, 'refused'],
  ];
  for (const [providerId, failure, holds] of cases) {
    // Each case gets fresh accounts, since a cut-off kept from the one before could outrank the
    // next.
    const accounts = new TestAccounts(() => NOW);
    accounts.set('a', { providerId });
    assert.equal(noteFailedTurn(accounts, 'a', failure)?.class, holds, failure.error);
    assert.equal(accounts.cutOff('a')?.class, holds);
  }
});
