import { errorWords } from '../../../shared/common/errorWords.ts';
import { accountsSavedResetUsedAlone } from '../../../shared/i18n/messages.ts';
import type { AccountRecord } from '../../../shared/records/account.ts';
import type { QuotaSnapshotView } from '../../../shared/records/quota.ts';
import type { AccountReader } from '../../accounts/accountReader.ts';
import type { AccountVault } from '../../accounts/accountVault.ts';
import type { SavedResets } from '../../accounts/savedResets/savedResets.ts';
import { limitingWindow, sensedLeftOf } from '../../quota/spentAllowance.ts';
import type { Decisions } from '../decision.ts';
import { isUseAnswered, type SpentAccount } from './resetQuestion.ts';

/** An allowance that comes back sooner is waited for. */
const WORTH_A_RESET_MS = 2 * 60 * 60_000;
/** How long an account is left alone after it was weighed or used a reset, which readings can be slow to show. */
export const WEIGH_AGAIN_MS = 30 * 60_000;

export interface ResetWeigherOptions {
  readonly accounts: Pick<AccountReader<unknown>, 'get' | 'list' | 'cutOff'> &
    Pick<AccountVault, 'usesSavedResets' | 'servesOnCredits'>;
  readonly savedResets: Pick<SavedResets, 'redeem' | 'isInUse' | 'useEnded'>;
  readonly decisions: Pick<Decisions, 'decide' | 'allowsUse'>;
  readonly quota: {
    latest(): QuotaSnapshotView | undefined;
    /** Reads once more after a read that is under way. */
    refreshAfter(reason: 'interval'): Promise<unknown>;
  };
  /** How many crewmates are at work. */
  readonly working: () => number;
  /** A line for the captain. */
  readonly tell: (words: string) => void;
  readonly now: () => number;
}

/**
 * Uses a saved reset for an account that the captain lets do so: once its allowance is spent and no other account of its
 * provider can serve. What a use brought back is read late, so the account is left alone for a while after each.
 */
export class ResetWeigher {
  readonly #options: ResetWeigherOptions;
  readonly #weighing = new Set<string>();
  readonly #waits = new Map<string, number>();
  /** What kept an account's reset from being used, as the captain was told it last. */
  readonly #told = new Map<string, string>();
  /** When the reading was made that was looked at last: after a read that failed it still stands, and says nothing new. */
  #seen: number | undefined;

  constructor(options: ResetWeigherOptions) {
    this.#options = options;
    const { savedResets, quota, now } = options;
    this.#seen = quota.latest()?.fetchedAt;
    savedResets.useEnded.subscribe((accountId) => {
      this.#waits.set(accountId, now() + WEIGH_AGAIN_MS);
      void quota.refreshAfter('interval');
    });
  }

  /** The allowances were read. */
  look(): void {
    const { accounts, quota } = this.#options;
    const { fetchedAt } = quota.latest() ?? {};
    if (fetchedAt === this.#seen) return;
    this.#seen = fetchedAt;
    for (const { id } of accounts.list()) if (this.#spentNow(id)) void this.#weigh(id);
  }

  /** Work on the account was refused for its allowance, which the last reading may not know yet. */
  spent(accountId: string): void {
    const { accounts, quota } = this.#options;
    if (accounts.usesSavedResets(accountId)) void quota.refreshAfter('interval');
  }

  async #weigh(accountId: string): Promise<void> {
    const { accounts, savedResets, tell, now } = this.#options;
    if (this.#weighing.has(accountId) || (this.#waits.get(accountId) ?? 0) > now()) return;
    this.#weighing.add(accountId);
    this.#waits.set(accountId, now() + WEIGH_AGAIN_MS);
    try {
      const spent = this.#spentNow(accountId);
      // Much can have changed while a model thought about it, the switch too.
      if (!spent || !(await this.#isWorthIt(spent)) || !this.#spentNow(accountId)) return;
      const { label: account = '' } = accounts.get(accountId) ?? {};
      await savedResets.redeem(accountId);
      this.#told.delete(accountId);
      tell(accountsSavedResetUsedAlone({ account }));
    } catch (error) {
      const words = errorWords(error);
      if (this.#told.get(accountId) !== words) tell(words);
      this.#told.set(accountId, words);
    } finally {
      this.#weighing.delete(accountId);
    }
  }

  async #isWorthIt(spent: SpentAccount): Promise<boolean> {
    const { decisions } = this.#options;
    if (decisions.allowsUse('saved-reset')) return isUseAnswered(decisions, spent);
    return spent.backInMs !== undefined && spent.backInMs >= WORTH_A_RESET_MS;
  }

  /** How the account stands, if a saved reset could help it now. */
  #spentNow(accountId: string): SpentAccount | undefined {
    const { accounts, savedResets, quota, working, now } = this.#options;
    const account = accounts.get(accountId);
    const reading = quota.latest()?.providers.find((row) => row.accountId === accountId);
    const resets = reading?.savedResets?.available ?? 0;
    const isFresh = reading?.status === 'ok' && !reading.stale;
    if (!account?.enabled || !isFresh || resets < 1) return undefined;
    if (!accounts.usesSavedResets(accountId) || savedResets.isInUse(accountId)) return undefined;
    if (accounts.servesOnCredits(accountId) || this.#hasSibling(account)) return undefined;
    const cutOff = accounts.cutOff(accountId);
    const spent = reading.windows.filter(({ percentRemaining = 1 }) => percentRemaining <= 0);
    const isSpent = cutOff ? cutOff.class === 'no_headroom' : spent.length > 0;
    if (!isSpent) return undefined;
    const windows = spent.length > 0 ? spent : [limitingWindow(reading.windows)];
    const backAt = [cutOff?.resetsAt, ...windows.map((window) => window?.resetsAtMs)].filter(
      (at) => at !== undefined,
    );
    return {
      resets,
      backInMs: backAt.length === 0 ? undefined : Math.max(...backAt) - now(),
      working: working(),
    };
  }

  #hasSibling({ id, providerId }: Pick<AccountRecord, 'id' | 'providerId'>): boolean {
    const { accounts, quota } = this.#options;
    return accounts
      .list(providerId)
      .some(
        (other) =>
          other.id !== id &&
          other.enabled &&
          accounts.cutOff(other.id) === undefined &&
          (sensedLeftOf(quota.latest(), other.id) ?? 1) > 0,
      );
  }
}
