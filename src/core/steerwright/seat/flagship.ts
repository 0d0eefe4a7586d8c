import { classifyProviderWindows } from '../../../shared/allowance/windows.ts';
import { formatDateTime } from '../../../shared/i18n/language.ts';
import { type SaidPart, said, saidPart } from '../../../shared/i18n/said.ts';
import {
  CLAUDE_PROVIDER_ID,
  isCustomApiProvider,
  providerOf,
  providerServesRole,
} from '../../../shared/providers.ts';
import type { AccountRecord } from '../../../shared/records/account.ts';
import type { CutOffClass } from '../../../shared/records/event.ts';
import type { AccountReader, QuotaReader } from '../../accounts/accountReader.ts';
import type { SessionBinding } from '../../session/contract.ts';
import type { SettingsStore } from '../../storage/settings/settingsStore.ts';

/** Opens the words of a turn that no model can serve; whoever sorts failures takes them for a missing sign-in. */
export const NO_SIGNED_IN_MODEL = 'No signed-in model';

/** From here on a time of day alone no longer says when. */
const WITHIN_THE_DAY_MS = 20 * 60 * 60_000;

/** Why a seat on an account has to wait: its provider cut it off, or the client that serves it is missing. */
export interface SeatPause {
  readonly class: CutOffClass | 'client';
  /** When a spent allowance comes back. */
  readonly resetsAt?: number | undefined;
}

export interface SeatAccount {
  readonly id: string;
  readonly label: string;
}

export interface FlagshipOptions<Runtime> {
  readonly vault: AccountReader<Runtime>;
  readonly settings: Pick<SettingsStore, 'getSteerwrightAccount' | 'setSteerwrightAccount'>;
  readonly quota: QuotaReader;
  /** The runtime of a provider that has no account. */
  readonly baseRuntime: () => Promise<Runtime>;
  readonly now: () => number;
}

/**
 * Picks the account that the steerwright's seat stands on. It keeps nothing but the saved pick: every answer is read
 * afresh. A pick stays for as long as its account is there and turned on, also while that can't serve.
 */
export class Flagship<Runtime> {
  readonly #options: FlagshipOptions<Runtime>;

  constructor(options: FlagshipOptions<Runtime>) {
    this.#options = options;
  }

  /** What a session on a model of this provider runs on: without an account, the base runtime. */
  async resolveBinding(providerId: string): Promise<SessionBinding<Runtime>> {
    const { vault, baseRuntime } = this.#options;
    const accountId = this.accountOf(providerId)?.id;
    if (accountId !== undefined && this.isEligible(accountId)) this.#save(accountId);
    if (providerId === CLAUDE_PROVIDER_ID) {
      if (accountId === undefined) throw new Error(`${NO_SIGNED_IN_MODEL} can answer your steerwright.`);
      return { backend: 'claude', accountId };
    }
    if (accountId !== undefined) {
      return { backend: 'pi', runtime: await vault.runtimeFor(accountId), accountId };
    }
    this.#save(null);
    return { backend: 'pi', runtime: await baseRuntime() };
  }

  /**
   * The account that a seat on a model of this provider stands on, whether or not it can serve now: the saved one, else
   * the one with the most allowance left. Without a provider, that of any account.
   */
  accountOf(providerId?: string): AccountRecord | undefined {
    const { vault, settings } = this.#options;
    const own = vault.list(providerId).filter((account) => account.enabled && this.#fitsSeat(account));
    const saved = settings.getSteerwrightAccount();
    return own.find(({ id }) => id === saved) ?? this.#best(own) ?? own[0];
  }

  /** Whether the account can seat the steerwright now. */
  isEligible(accountId: string): boolean {
    const { vault } = this.#options;
    const account = vault.get(accountId);
    return (
      account?.enabled === true &&
      this.#fitsSeat(account) &&
      vault.connectedSync(accountId) &&
      vault.servesSync(accountId)
    );
  }

  /** Why a seat on this account has to wait; nothing when the account serves it. */
  pause(accountId: string): SeatPause | undefined {
    const { vault } = this.#options;
    const reason = vault.withheldReason(accountId);
    if (reason === 'client_missing' || reason === 'client_outdated') return { class: 'client' };
    const cutOff = vault.cutOff(accountId);
    if (cutOff) return { class: cutOff.class, resetsAt: cutOff.resetsAt };
    const isSignedIn = reason === undefined && vault.connectedSync(accountId);
    return isSignedIn ? undefined : { class: 'signed_out' };
  }

  /** What is left of the account's allowance, in percent; nothing without a whole reading. */
  headroom(accountId: string): number | undefined {
    return this.#tightestWindow(accountId)?.percentRemaining;
  }

  /** When the allowance that limits the account comes back, as its reading words it. */
  resetText(accountId: string): string | undefined {
    return this.#tightestWindow(accountId)?.resetText;
  }

  /** Another account of the same provider that has allowance left. A computer has one Claude login, and so no other. */
  sibling(accountId: string): SeatAccount | undefined {
    const { vault } = this.#options;
    const providerId = vault.get(accountId)?.providerId;
    if (providerId === undefined || providerId === CLAUDE_PROVIDER_ID) return undefined;
    const others = vault
      .list(providerId)
      .filter(({ id }) => id !== accountId && (this.headroom(id) ?? 0) > 0);
    const best = this.#best(others);
    return best && { id: best.id, label: best.label };
  }

  /** Another provider that could take the seat. */
  otherProviderOption(
    providerId: string,
  ): { readonly providerId: string; readonly providerName: string } | undefined {
    const others = this.#options.vault.list().filter((account) => account.providerId !== providerId);
    const best = this.#best(others);
    return best && { providerId: best.providerId, providerName: providerNameOf(best) };
  }

  /** Whether a model of this provider can answer the steerwright now. */
  servesSteerwright(providerId: string): boolean {
    if (!providerServesRole(providerId, 'steerwright')) return false;
    const accounts = this.#options.vault.list(providerId);
    return accounts.length === 0
      ? isCustomApiProvider(providerId)
      : accounts.some(({ id }) => this.isEligible(id));
  }

  /** Whether the captain's pick of a model of this provider stands, also while its account only waits. */
  keepsModel(providerId: string): boolean {
    const isThere = isCustomApiProvider(providerId) || this.#options.vault.list(providerId).length > 0;
    return isThere && providerServesRole(providerId, 'steerwright');
  }

  /** Why the account can't answer the steerwright, in a sentence for the person. */
  ineligibilityReason(accountId: string): SaidPart | undefined {
    const { vault, now } = this.#options;
    const account = vault.get(accountId);
    if (account === undefined || this.isEligible(accountId)) return undefined;
    if (!account.enabled) return saidPart(said('steerwrightAccountOff', { account: account.label }));
    const provider = providerNameOf(account);
    const { class: why, resetsAt } = this.pause(accountId) ?? {};
    if (why === 'signed_out') return saidPart(said('steerwrightNeedsSignIn', { provider }));
    if (why === 'no_headroom' && resetsAt !== undefined) {
      const isSoon = resetsAt - now() < WITHIN_THE_DAY_MS;
      const time = isSoon ? { time: resetsAt } : formatDateTime(resetsAt);
      return saidPart(said('steerwrightAllowanceSpent', { provider, time }));
    }
    const detail = why === 'client' ? vault.withheldDetail(accountId) : undefined;
    return saidPart(detail ?? said('steerwrightProviderQuiet', { provider }));
  }

  /** Where the account has its access to Claude from, where that isn't a sign-in. */
  accessOf({ id }: Pick<AccountRecord, 'id'>): string | undefined {
    return this.#options.vault.accessOf(id);
  }

  /** The Claude seat runs on the computer's own login, and every other through the in-process runtime. */
  #fitsSeat({ id, providerId }: AccountRecord): boolean {
    const wanted = providerId === CLAUDE_PROVIDER_ID ? 'default-login' : 'pi-runtime';
    return providerServesRole(providerId, 'steerwright') && this.#options.vault.binding(id)?.via === wanted;
  }

  /** Of those that can serve, the one with the most measured allowance; among equals the one that the person prefers. */
  #best(accounts: readonly AccountRecord[]): AccountRecord | undefined {
    const { vault } = this.#options;
    const isPinned = ({ id, providerId }: AccountRecord) => vault.pinnedAccount(providerId) === id;
    const [best] = accounts
      .filter(({ id }) => this.isEligible(id))
      .toSorted(
        (one, other) =>
          (this.headroom(other.id) ?? -1) - (this.headroom(one.id) ?? -1) ||
          Number(isPinned(other)) - Number(isPinned(one)),
      );
    return best;
  }

  #tightestWindow(accountId: string) {
    const row = this.#options.quota.latest()?.providers.find((one) => one.accountId === accountId);
    if (row === undefined) return undefined;
    const { bounding } = classifyProviderWindows(row.provider, row.windows);
    const measured = bounding.flatMap(({ percentRemaining, resetText }) =>
      percentRemaining === undefined ? [] : { percentRemaining, resetText },
    );
    if (measured.length < bounding.length) return undefined;
    return measured.toSorted((one, other) => one.percentRemaining - other.percentRemaining)[0];
  }

  /** A write waits for the disk, and most turns stand where the last one did. */
  #save(accountId: string | null): void {
    const { settings } = this.#options;
    if (settings.getSteerwrightAccount() !== accountId) settings.setSteerwrightAccount(accountId);
  }
}

/** The provider as the person knows it; an endpoint of their own has only the name of its account. */
export function providerNameOf({ providerId, label }: Pick<AccountRecord, 'providerId' | 'label'>): string {
  return providerOf(providerId)?.name ?? label;
}
