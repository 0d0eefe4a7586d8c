/*
 * Checks the account choice as a pure function, with candidates made in memory. A table pairs
 * candidates and policy with the expected account and phrases from the reasons, and one loop turns
 * each entry into a test that runs with the list in both directions. A separate test covers near
 * ties among three accounts, where comparing them pair by pair would not give one clear answer.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type AccountCandidate, type AccountPolicyInput, selectAccount } from './selectAccount.ts';

/**
 * Without a second argument the percentage is left out altogether, which means unknown and still
 * eligible. A 0 means spent, so the two must not be mixed up.
 */
const account = (label: string, left?: number, more: Partial<AccountCandidate> = {}): AccountCandidate => ({
  accountId: label,
  label,
  enabled: true,
  ...(left !== undefined && { effectivePercentRemaining: left }),
  ...more,
});

/**
 * Takes over the policy fields, so a case can set a pin, a reserved account or a ranking under the
 * names that selectAccount reads.
 */
interface Case extends Omit<AccountPolicyInput, 'candidates'> {
  readonly of: readonly AccountCandidate[];
  readonly picks: string | undefined;
  readonly saying: readonly string[];
}

/**
 * Many cases set two rules against each other. A with 51 left beats B with 60 because priority 4.2
 * against 1.1 is weighed before headroom. Under spend-groups, Long wins with the lower priority,
 * 0.2498 against 0.6257, because it lasts until its reset and so is in the better group.
 */
const CASES: Readonly<Record<string, Case>> = {
  'the most headroom': {
    of: [account('Personal', 31), account('Work #2', 72)],
    picks: 'Work #2',
    saying: ['picked Work #2: most headroom (72% left)'],
  },
  'the pin, whatever it has left': {
    of: [account('Pinned one', 20), account('Other', 90)],
    pinnedAccountId: 'Pinned one',
    picks: 'Pinned one',
    saying: ['picked Pinned one: pinned'],
  },
  'no pin that is spent': {
    of: [account('Pinned', 0), account('Other', 40)],
    pinnedAccountId: 'Pinned',
    picks: 'Other',
    saying: ['is exhausted'],
  },
  'nobody who is off or signed out': {
    of: [
      account('Off', 90, { enabled: false }),
      account('Dead', 80, { connected: false }),
      account('On', 10),
    ],
    pinnedAccountId: 'Dead',
    picks: 'On',
    saying: ['skipped Off: disabled', 'skipped Dead: needs sign in'],
  },
  'a reading before none': {
    of: [account('Mystery'), account('Known', 12)],
    picks: 'Known',
    saying: ['Mystery: quota unknown, stays eligible'],
  },
  'unread ones in turn': {
    of: [
      account('Later', undefined, { lastSelectedAt: 200 }),
      account('Earlier', undefined, { lastSelectedAt: 100 }),
      account('Never'),
    ],
    picks: 'Never',
    saying: ['rotating least recently used'],
  },
  'an unread one before a spent one': {
    of: [account('Empty', 0), account('Mystery')],
    picks: 'Mystery',
    saying: ['skipped Empty: exhausted'],
  },
  'whatever leaves the steerwright its own': {
    of: [account('Personal', 95), account('Other', 30)],
    protect: { accountId: 'Personal' },
    picks: 'Other',
    saying: ['skipped Personal: reserved for the steerwright'],
  },
  "the steerwright's own where there is no other": {
    of: [account('Personal', 12), account('Spent', 0)],
    protect: { accountId: 'Personal' },
    picks: 'Personal',
    saying: ['only candidate'],
  },
  'what would expire unused': {
    of: [account('A', 51, { spendPriority: 4.2 }), account('B', 60, { spendPriority: 1.1 })],
    picks: 'A',
    saying: ['spend priority 4.20'],
  },
  'a known priority, however low, before none': {
    of: [account('A', 80), account('B', 49, { spendPriority: -0.4 })],
    picks: 'B',
    saying: ['spend priority -0.40'],
  },
  'for a decision, what lasts': {
    of: [
      account('Short', 25, { spendPriority: 0.6257, lastsThroughReset: false }),
      account('Long', 99, { spendPriority: 0.2498, lastsThroughReset: true }),
    ],
    ranking: 'spend-groups',
    picks: 'Long',
    saying: ['lasts until its reset'],
  },
  'nobody when all are spent': {
    of: [account('Empty', 0)],
    picks: undefined,
    saying: ['skipped Empty: exhausted'],
  },
};

// What remains after the three expectations is the policy, handed on unchanged.
for (const [name, { of, picks, saying, ...input }] of Object.entries(CASES)) {
  test(`an account is picked: ${name}`, () => {
    for (const candidates of [of, of.toReversed()]) {
      const { accountId, reasons } = selectAccount({ candidates, ...input });
      assert.equal(accountId, picks);
      // Escaped because phrases such as "(72% left)" hold characters that a pattern would read as
      // syntax. The reasons are joined, so a phrase may stand in any of them.
      for (const words of saying) assert.match(reasons.join('\n'), new RegExp(RegExp.escape(words)));
    }
  });
}

test('accounts with about as much left take turns, in whatever order they are listed', () => {
  // The distance is measured from the highest, 60. b is 4 below and stays, c is 8 below and drops
  // out although it was used longest ago. Between a and b the older use wins, 2 against 3, so b
  // serves. Pair by pair, c would tie with b and b with a, and the outcome could hang on the
  // order.
  const [a, b, c] = [
    account('a', 60, { lastSelectedAt: 3 }),
    account('b', 56, { lastSelectedAt: 2 }),
    account('c', 52, { lastSelectedAt: 1 }),
  ];
  for (const candidates of [
    [a, b, c],
    [c, b, a],
    [b, c, a],
  ]) {
    assert.equal(selectAccount({ candidates }).accountId, 'b');
  }
});
