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
  readonly #logins = new Map<string, string>();
  /** The accounts whose last reading was of another login. */
  readonly #unread = new Set<string>();

  constructor(options: AccountReadingsOptions) {
    this.#options = options;
    this.pushed = new PushedReadings(options.now);
  }

  /** Another login has an allowance of its own: what is known of the one before says nothing of it. */
  readonly sawLogin = (accountId: string, login: string | undefined): void => {
    if (login === undefined) return;
    const before = this.#logins.get(accountId) ?? login;
    this.#logins.set(accountId, login);
    if (before === login) return;
    this.pushed.forget(accountId);
    this.#unread.add(accountId);
  };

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
    const isOfAnother = this.#unread.has(row.accountId ?? '');
    const known = isOfAnother ? row : carriedOver(row, this.#options.latest(), readAt);
    return this.pushed.laidOver(known, readAt);
  }

  /** The vendor took the account's credential and told what is left. */
  #accepted(accountId: string, windows: readonly QuotaWindowView[]): void {
    const { vault } = this.#options;
    this.#unread.delete(accountId);
    vault.noteAccepted(accountId);
    this.pushed.accepted(accountId, windows);
    const left = limitingWindow(windows)?.percentRemaining;
    if (left !== undefined && vault.noteReading(accountId, left)) this.pushed.endRefused(accountId);
  }
}
