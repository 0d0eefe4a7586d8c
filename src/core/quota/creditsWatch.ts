import { quotaCreditsBack, quotaCreditsGone } from '../../shared/i18n/messages.ts';
import type { QuotaProviderView, QuotaSnapshotView } from '../../shared/records/quota.ts';

/** The states in which a provider serves on once an allowance is spent. */
const ANSWERING: ReadonlySet<string> = new Set(['available', 'balance', 'unlimited', 'on', 'in_use']);

export interface CreditsChange {
  /** The accounts whose credits turned available. */
  readonly available: readonly string[];
  /** A line for the person about each change. */
  readonly lines: readonly string[];
}

/** Whether credits would answer; nothing when that is unknown. */
export function creditsAnswer({ credits }: Pick<QuotaProviderView, 'credits'>): boolean | undefined {
  return credits === undefined || credits.state === 'unknown' ? undefined : ANSWERING.has(credits.state);
}

/** Follows whether the accounts' credits would answer. What is seen for the first time is no change. */
export class CreditsWatch {
  readonly #answered = new Map<string, boolean>();

  constructor(earlier: QuotaSnapshotView | undefined) {
    if (earlier) this.compare(earlier);
  }

  compare({ providers }: QuotaSnapshotView): CreditsChange {
    const changed = providers.flatMap((row) => {
      const { accountId } = row;
      const answers = creditsAnswer(row);
      if (accountId === undefined || answers === undefined) return [];
      const before = this.#answered.get(accountId);
      this.#answered.set(accountId, answers);
      return before === undefined || before === answers ? [] : { row, accountId, answers };
    });
    return {
      available: changed.flatMap(({ accountId, answers }) => (answers ? accountId : [])),
      lines: changed.map(({ row: { label: provider, accountLabel: account = provider }, answers }) =>
        (answers ? quotaCreditsBack : quotaCreditsGone)({ provider, account }),
      ),
    };
  }
}
