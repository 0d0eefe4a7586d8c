import {
  type AllowanceLeft,
  allowanceSpent,
  type BandRank,
  bandOf,
  compareBandRank,
} from '../../shared/allowance/bands.ts';
import { compareNames, firstBy, mostBy, narrow, type Rule } from './narrowing.ts';

/** Accounts whose headroom differs by no more points than this have as much left as one another. */
const TIE_DELTA = 5;

/** One account that could serve. What is absent is unknown, never zero. */
export interface AccountCandidate extends AllowanceLeft {
  readonly accountId: string;
  readonly label: string;
  readonly enabled: boolean;
  /** False when it is known to need a new sign-in. */
  readonly connected?: boolean;
  /** How far the allowance is on its way to expire unused. */
  readonly spendPriority?: number | undefined;
  /** Whether it lasts until its reset, with the work that is placed on it. */
  readonly lastsThroughReset?: boolean;
  readonly lastSelectedAt?: number;
}

/** "bands" ranks an account as its model is ranked; "spend-groups" first spends what would expire. */
export type AccountRanking = 'bands' | 'spend-groups';

export interface AccountPolicyInput {
  readonly candidates: readonly AccountCandidate[];
  /** The account that the captain put first among the provider's. */
  readonly pinnedAccountId?: string | undefined;
  /** The account that the steerwright thinks with, which others leave alone as long as they can. */
  readonly protect?: { readonly accountId: string } | undefined;
  readonly ranking?: AccountRanking;
}

export interface AccountFact {
  readonly accountId: string;
  readonly status: string;
  readonly lastsThroughReset?: boolean;
}

export interface SelectedAccount {
  /** Absent when none can serve. */
  readonly accountId?: string;
  readonly reasons: readonly string[];
  readonly candidates: readonly AccountFact[];
  /** The captain's own order decided. */
  readonly pinned: boolean;
}

export function isExhausted(candidate: AllowanceLeft): boolean {
  return allowanceSpent(candidate);
}

/** Picks the account that serves, and says why. It reads and writes nothing. */
export function selectAccount(input: AccountPolicyInput): SelectedAccount {
  const { candidates, pinnedAccountId, protect, ranking = 'bands' } = input;
  const reasons: string[] = [];
  const statuses = new Map<string, string>();
  const skip = ({ accountId, label }: AccountCandidate, why: string) => {
    reasons.push(`skipped ${label}: ${why}`);
    statuses.set(accountId, `skipped: ${why}`);
    return false;
  };
  const decided = (accountId: string | undefined, isPinned = false): SelectedAccount => ({
    ...(accountId !== undefined && { accountId }),
    reasons,
    candidates: candidates.map((one) => ({
      accountId: one.accountId,
      status: statuses.get(one.accountId) ?? 'eligible',
      ...(one.lastsThroughReset !== undefined && { lastsThroughReset: one.lastsThroughReset }),
    })),
    pinned: isPinned,
  });

  const signedIn = candidates.filter((one) => {
    if (!one.enabled) return skip(one, 'disabled');
    return one.connected === false ? skip(one, 'needs sign in') : true;
  });
  const pinned = signedIn.find(({ accountId }) => accountId === pinnedAccountId);
  if (pinned && !isExhausted(pinned)) {
    reasons.push(`picked ${pinned.label}: pinned`);
    return decided(pinned.accountId, true);
  }
  if (pinned) reasons.push(`the pinned account ${pinned.label} is exhausted`);
  const able = signedIn.filter((one) => !isExhausted(one) || skip(one, 'exhausted'));
  const open = able.filter(
    (one) =>
      one.accountId !== protect?.accountId || able.length === 1 || skip(one, 'reserved for the steerwright'),
  );
  const measured = open.filter(isMeasured);
  for (const { label } of open.filter((one) => !isMeasured(one))) {
    reasons.push(`${label}: quota unknown, stays eligible`);
  }
  const found =
    measured.length > 0 ? narrow(measured, rankingRules(ranking)) : narrow(open, [LEAST_RECENT, BY_NAME]);
  if (found === undefined) return decided(undefined);
  const { winner, by } = found;
  const why = open.length === 1 ? 'only candidate' : decisive(winner, by.at(-1));
  reasons.push(`picked ${winner.label}: ${why}`);
  return decided(winner.accountId);
}

type AccountRule = 'group' | 'band' | 'priority' | 'lasting' | 'headroom' | 'recency' | 'name';
type Facts = Rule<AccountCandidate, AccountRule>;

const LEAST_RECENT: Facts = {
  name: 'recency',
  best: mostBy(({ lastSelectedAt = 0 }) => -lastSelectedAt),
};
const BY_NAME: Facts = {
  name: 'name',
  best: firstBy((one, other) => compareNames(one.accountId, other.accountId)),
};

const byRank = (name: AccountRule, fact: (one: AccountCandidate) => Partial<BandRank>): Facts => ({
  name,
  best: firstBy((one, other) =>
    compareBandRank({ band: 'room', ...fact(one) }, { band: 'room', ...fact(other) }),
  ),
});

/** One fact of `compareBandRank` at a time, so that the reason can name the one that decided. */
const BANDS: readonly Facts[] = [
  byRank('band', (one) => ({ band: bandOf(one) })),
  byRank('priority', ({ spendPriority }) => ({ spendPriority })),
  byRank('lasting', ({ lastsThroughReset }) => ({
    runway: lastsThroughReset === false ? 'projected_exhaustion' : 'through_reset',
  })),
];

const SPEND_GROUPS: readonly Facts[] = [
  {
    name: 'group',
    best: mostBy(({ spendPriority, lastsThroughReset }) => {
      if (spendPriority === undefined) return 0;
      return lastsThroughReset === false ? 1 : 2;
    }),
  },
  byRank('priority', ({ spendPriority }) => ({ spendPriority })),
];

const MOST_HEADROOM: Facts = {
  name: 'headroom',
  best: (field) => {
    const most = Math.max(...field.map(headroom));
    return field.filter((one) => most - headroom(one) <= TIE_DELTA);
  },
};

function rankingRules(ranking: AccountRanking): readonly Facts[] {
  return [...(ranking === 'bands' ? BANDS : SPEND_GROUPS), MOST_HEADROOM, LEAST_RECENT, BY_NAME];
}

function headroom({ effectivePercentRemaining = 0 }: AccountCandidate): number {
  return effectivePercentRemaining;
}

function isMeasured({ effectivePercentRemaining }: AccountCandidate): boolean {
  return effectivePercentRemaining !== undefined;
}

function decisive(winner: AccountCandidate, by: AccountRule | undefined): string {
  switch (by) {
    case 'band':
      return `spend band ${bandOf(winner)}`;
    case 'priority':
      return `spend priority ${winner.spendPriority?.toFixed(2)}`;
    case 'group':
    case 'lasting':
      return winner.spendPriority === undefined
        ? 'lasts until its reset'
        : `lasts until its reset, spend priority ${winner.spendPriority.toFixed(2)}`;
    case 'headroom':
      return `most headroom (${winner.effectivePercentRemaining}% left)`;
    case 'recency':
      return isMeasured(winner) ? 'least recently used' : 'rotating least recently used';
    case 'name':
      return 'equal to the others, rotating least recently used';
    default:
      return 'the only one with a reading';
  }
}
