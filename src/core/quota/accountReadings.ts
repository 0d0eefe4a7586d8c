import type { QuotaProviderView, QuotaSnapshotView, QuotaWindowView } from '../../shared/records/quota.ts';
import type { AccountVault } from '../accounts/accountVault.ts';
import type { QuotaAccount } from './accountRead.ts';
import { carriedOver, SlowedReads } from './lastReadings.ts';
import { PushedReadings } from './pushedReadings.ts';
import { limitingWindow } from './spentAllowance.ts';

export interface AccountReadingsOptions {
  readonly vault: Pick<AccountVault, 'noteAccepted' | 'noteReading'>;
  readonly latest: () => QuotaSnapshotView | undefined;
  readonly now: () => number;
}

/** What is known of each account's allowance between two reads, and what each read proves. */
export class AccountReadings {
  /** What Claude sessions are told while they work. */
  readonly pushed: PushedReadings;
  readonly #options: AccountReadingsOptions;
  readonly #slowed = new SlowedReads();
  #leftAlone: ReadonlySet<string> = new Set();

  constructor(options: AccountReadingsOptions) {
    this.#options = options;
    this.pushed = new PushedReadings(options.now);
  }

  /** Begins a read: the accounts whose vendor can be asked now. */
  due(accounts: readonly QuotaAccount[]): readonly QuotaAccount[] {
    const now = this.#options.now();
    const isWaiting = ({ accountId }: QuotaAccount) => this.#slowed.isWaiting(accountId, now);
    this.#leftAlone = new Set(accounts.filter(isWaiting).map(({ accountId }) => accountId));
    return accounts.filter((account) => !isWaiting(account));
  }

  /** The rows of the accounts that this read leaves alone, as they stand. */
  leftAlone(readAt: number): readonly QuotaProviderView[] {
    const rows = this.#options.latest()?.providers ?? [];
    return rows
      .filter(({ accountId = '' }) => this.#leftAlone.has(accountId))
      .map((row) => this.#standing({ ...row, stale: false, windows: [] }, readAt));
  }

  /** Takes in what was just read of an account, and answers its row with what is known besides. */
  readonly take = (row: QuotaProviderView, readAt: number): QuotaProviderView => {
    this.#slowed.note(row, readAt);
    if (row.status === 'ok' && row.accountId !== undefined) this.#accepted(row.accountId, row.windows);
    return this.#standing(row, readAt);
  };

  #standing(row: QuotaProviderView, readAt: number): QuotaProviderView {
    return this.pushed.laidOver(carriedOver(row, this.#options.latest(), readAt), readAt);
  }

  /** The vendor took the account's credential and told what is left. */
  #accepted(accountId: string, windows: readonly QuotaWindowView[]): void {
    const { vault } = this.#options;
    vault.noteAccepted(accountId);
    this.pushed.accepted(accountId, windows);
    const left = limitingWindow(windows)?.percentRemaining;
    if (left !== undefined && vault.noteReading(accountId, left)) this.pushed.endRefused(accountId);
  }
}
