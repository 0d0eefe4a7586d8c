import { join } from 'node:path';
import { standingCutOff } from '../../shared/allowance/standingCutOff.ts';
import { cutText } from '../../shared/common/cutText.ts';
import { type NewestAnswer, newestAnswer } from '../../shared/common/newestAnswer.ts';
import { sameValue } from '../../shared/common/sameValue.ts';
import { accountGone, accountNoCredits, accountNoSavedResets } from '../../shared/i18n/messages.ts';
import { sellsCredits, takesSavedReset } from '../../shared/providers.ts';
import {
  ACCOUNT_LABEL_MAX,
  type AccountRecord,
  type AccountStatus,
  type AccountView,
  type CredentialStamp,
  type HeldCutOff,
  type ProviderView,
} from '../../shared/records/account.ts';
import type { CutOff } from '../../shared/records/event.ts';
import { pathSegment } from '../common/pathSegment.ts';
import { throwLater } from '../common/throwLater.ts';
import type {
  AccountBackend,
  AccountRef,
  CredentialHealth,
  RenewalOutcome,
  RenewReason,
} from './accountBackend.ts';
import type { AccountBinding, AccountChange, WithheldReason } from './accountReader.ts';
import {
  isConnectedHealth,
  isNeedsReauthHealth,
  statusFromHealth,
  withheldByHealth,
} from './credentialHealth.ts';
import { afterAccepted, afterCredentialRead, afterReading, afterSighting, afterSignIn } from './cutOffs.ts';
import { buildProviderViews } from './providerViews.ts';
import { AccountRegistry, type SavedAccount } from './registry.ts';

export interface AccountStandingsOptions {
  readonly accountsDir: string;
  readonly now: () => number;
  /** The backend that signs accounts of a provider in. */
  readonly backendOf: (providerId: string) => AccountBackend;
}

/** What the latest reading of an account's allowance says of a spent one. */
export interface AllowanceHold {
  /** When it comes back, for a refusal that names no time. */
  readonly resetsAt?: number;
  readonly leftPercent?: number;
}

/** Answers nothing without a reading. */
export type HeldAgainst = (account: AccountRecord, cutOff: CutOff) => AllowanceHold | undefined;

/** What is taken for a credential that can't be read, or was not read yet: it is there. */
const UNKNOWN: CredentialHealth = { state: 'degraded', reason: 'unknown' };

/**
 * How the person's accounts stand: who they are, whether they are signed in, and what keeps them from serving. All of it
 * is answered from memory, so that a cut-off holds in the very moment in which it was noted.
 */
export class AccountStandings {
  protected readonly registry: AccountRegistry;
  protected readonly now: () => number;
  readonly #options: AccountStandingsOptions;
  readonly #reads = new Map<string, CredentialHealth>();
  readonly #readOrder = new Map<string, NewestAnswer>();
  readonly #renewals = new Map<string, Promise<RenewalOutcome>>();
  readonly #listeners = new Set<(change: AccountChange) => void>();
  #heldAgainst: HeldAgainst = () => undefined;

  constructor(options: AccountStandingsOptions) {
    this.#options = options;
    this.now = options.now;
    this.registry = new AccountRegistry(options.accountsDir);
  }

  /** Hands over the readings that spent allowances are held against. */
  holdAgainstReadings(heldAgainst: HeldAgainst): void {
    this.#heldAgainst = heldAgainst;
  }

  /** Also true when the list of accounts can't be read. */
  mayHoldAccounts(): boolean {
    return this.registry.mayHoldAccounts;
  }

  list(providerId?: string): readonly AccountRecord[] {
    const accounts = this.registry.list();
    return providerId === undefined ? accounts : accounts.filter((one) => one.providerId === providerId);
  }

  get(accountId: string): AccountRecord | undefined {
    return this.registry.get(accountId);
  }

  /** The account that goes first among its provider's. */
  pinnedAccount(providerId: string): string | undefined {
    return this.registry.pinOf(providerId);
  }

  binding(accountId: string): AccountBinding | undefined {
    const account = this.get(accountId);
    return account && this.backendFor(account).binding(this.refTo(account));
  }

  providers(): readonly ProviderView[] {
    return buildProviderViews(this.#options.backendOf);
  }

  async views(): Promise<readonly AccountView[]> {
    const views = await Promise.all(this.list().map(({ id }) => this.view(id)));
    return views.flatMap((view) => view ?? []);
  }

  /** An account as lists show it, its credential read afresh; nothing for one that is gone. */
  async view(accountId: string): Promise<AccountView | undefined> {
    if (this.get(accountId) === undefined) return undefined;
    const health = await this.health(accountId, { fresh: true });
    const account = this.registry.get(accountId);
    if (account === undefined) return undefined;
    const { ownName: _, cutOff: __, ...record } = account;
    const cutOff = this.cutOff(accountId);
    return {
      ...record,
      ...statusFromHealth(health),
      pinned: this.pinnedAccount(account.providerId) === accountId,
      ...(cutOff && { cutOff }),
      ...(isNeedsReauthHealth(health) && { needsReauth: true }),
    };
  }

  rename(accountId: string, label: string): void {
    this.#save({ ...this.known(accountId), label, ownName: true });
  }

  setEnabled(accountId: string, enabled: boolean): void {
    this.#save({ ...this.known(accountId), enabled });
  }

  /** Puts an account first among its provider's. */
  setPin(accountId: string): void {
    this.registry.pin(this.known(accountId).providerId, accountId);
    this.announce({ accountId, what: 'changed' });
  }

  /** How the account's credential stands, as last read unless a fresh reading is asked for. */
  async health(accountId: string, { fresh = false } = {}): Promise<CredentialHealth> {
    const account = this.known(accountId);
    const read = (fresh ? undefined : this.#reads.get(accountId)) ?? (await this.#read(account));
    const isRefused = this.cutOff(accountId)?.class === 'refused' && isConnectedHealth(read);
    return isRefused ? { ...read, state: 'degraded', reason: 'refused' } : read;
  }

  async status(accountId: string): Promise<AccountStatus> {
    return statusFromHealth(await this.health(accountId));
  }

  /** Has the account's credential renewed, once however many ask meanwhile. A refused login never is. */
  renew(accountId: string, reason: RenewReason): Promise<RenewalOutcome> {
    const running = this.#renewals.get(accountId);
    if (running !== undefined) return running;
    const renewal = this.#renew(accountId, reason).finally(() => this.#renewals.delete(accountId));
    this.#renewals.set(accountId, renewal);
    return renewal;
  }

  connectedSync(accountId: string): boolean {
    return this.get(accountId) !== undefined && isConnectedHealth(this.#reads.get(accountId) ?? UNKNOWN);
  }

  servesSync(accountId: string): boolean {
    return this.get(accountId) !== undefined && this.withheldReason(accountId) === undefined;
  }

  withheldReason(accountId: string): WithheldReason | undefined {
    const cutOff = this.cutOff(accountId);
    if (cutOff) return cutOff.class;
    const read = this.#reads.get(accountId);
    if (read === undefined) return undefined;
    const isOwnStore = this.binding(accountId)?.via === 'pi-runtime';
    return isOwnStore && read.reason === UNKNOWN.reason ? 'unreadable' : withheldByHealth(read);
  }

  withheldDetail(accountId: string): string | undefined {
    return this.servesSync(accountId) ? undefined : this.#reads.get(accountId)?.detail;
  }

  accessOf(accountId: string): string | undefined {
    return this.#reads.get(accountId)?.access;
  }

  cutOff(accountId: string): HeldCutOff | undefined {
    return standingCutOff(this.get(accountId) ?? {}, this.now());
  }

  noteCutOff(accountId: string, cutOff: CutOff, seen: { readonly leftPercent?: number } = {}): void {
    const account = this.get(accountId);
    if (account === undefined) return;
    const { resetsAt, leftPercent } =
      (cutOff.class === 'no_headroom' && this.#heldAgainst(account, cutOff)) || {};
    const stamp = this.#reads.get(accountId)?.stamp ?? {};
    const sighting = { cutOff: { resetsAt, ...cutOff }, now: this.now(), stamp, leftPercent, ...seen };
    this.#hold(accountId, (held) => afterSighting(held, sighting));
  }

  /** The least that an accepted reading has left, in percent. Answers whether a spent allowance came back by it. */
  noteReading(accountId: string, leftPercent: number): boolean {
    return this.#hold(accountId, (held) => afterReading(held, leftPercent));
  }

  /** The provider's credits answer. Answers whether a spent allowance goes on with them. */
  noteCreditsAvailable(accountId: string): boolean {
    if (!this.keepsGoingOnCredits(accountId)) return false;
    return this.#hold(accountId, (held) => (held?.class === 'no_headroom' ? undefined : held));
  }

  /** What the reader of an allowance saw of the login. */
  noteCredentialRead(
    accountId: string,
    stamp: CredentialStamp,
    { label }: { readonly label?: string } = {},
  ): void {
    const account = this.registry.get(accountId);
    if (account) this.#applyRead(account, stamp, label);
  }

  /** The provider just accepted the account's credential. */
  noteAccepted(accountId: string): void {
    this.#hold(accountId, afterAccepted);
  }

  setKeepGoingOnCredits(accountId: string, on: boolean): void {
    const { keepGoingOnCredits: _, ...account } = this.known(accountId);
    if (!sellsCredits(account.providerId)) throw new Error(accountNoCredits());
    this.#save({ ...account, ...(on && { keepGoingOnCredits: true }) });
  }

  keepsGoingOnCredits(accountId: string): boolean {
    return this.get(accountId)?.keepGoingOnCredits === true;
  }

  servesOnCredits(accountId: string): boolean {
    return this.keepsGoingOnCredits(accountId) && this.cutOff(accountId) === undefined;
  }

  setUseSavedResets(accountId: string, on: boolean): void {
    const { useSavedResets: _, ...account } = this.known(accountId);
    if (!takesSavedReset(account.providerId)) throw new Error(accountNoSavedResets());
    this.#save({ ...account, ...(on && { useSavedResets: true }) });
  }

  usesSavedResets(accountId: string): boolean {
    return this.get(accountId)?.useSavedResets === true;
  }

  onChange(listener: (change: AccountChange) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** A listener that fails keeps nobody else from hearing. */
  protected announce(change: AccountChange): void {
    for (const listener of [...this.#listeners]) {
      try {
        listener(change);
      } catch (error) {
        throwLater(error);
      }
    }
  }

  protected known(accountId: string): SavedAccount {
    const account = this.registry.get(accountId);
    if (account === undefined) throw new Error(accountGone());
    return account;
  }

  protected backendFor({ providerId }: Pick<AccountRecord, 'providerId'>): AccountBackend {
    return this.#options.backendOf(providerId);
  }

  protected refTo({ id, providerId }: Pick<AccountRecord, 'id' | 'providerId'>): AccountRef {
    const dir = join(this.#options.accountsDir, pathSegment(providerId), pathSegment(id));
    return { providerId, accountId: id, dir };
  }

  /** The person signed in on the account. */
  protected async noteSignIn(accountId: string): Promise<void> {
    const { stamp = {} } = await this.health(accountId, { fresh: true });
    this.#hold(accountId, (held) => afterSignIn(held, stamp));
  }

  async #read(account: SavedAccount): Promise<CredentialHealth> {
    const { id } = account;
    const order = this.#readOrder.get(id) ?? newestAnswer();
    this.#readOrder.set(id, order);
    const isNewest = order.begin();
    const read = await this.backendFor(account)
      .health(this.refTo(account))
      .catch(() => UNKNOWN);
    const now = this.registry.get(id);
    if (now === undefined || !isNewest()) return read;
    const before = this.#reads.get(id) ?? UNKNOWN;
    this.#reads.set(id, read);
    try {
      this.#applyRead(now, read.stamp ?? {}, read.identity?.label);
    } catch (error) {
      // As on a full disk; the next reading tells the same.
      console.error('[accounts] What was read of an account could not be saved:', error);
    }
    if (!sameValue(statusFromHealth(before), statusFromHealth(read))) {
      this.announce({ accountId: id, what: 'changed' });
    }
    return read;
  }

  async #renew(accountId: string, reason: RenewReason): Promise<RenewalOutcome> {
    const account = this.known(accountId);
    if (this.cutOff(accountId)?.class === 'refused') return { outcome: 'withheld' };
    try {
      return await this.backendFor(account).renew(this.refTo(account), reason);
    } finally {
      if (this.get(accountId)) await this.#read(account);
    }
  }

  /** An account follows the name of its login until the person names it. */
  #applyRead(account: SavedAccount, stamp: CredentialStamp, loginName: string | undefined): void {
    const label = loginName && !account.ownName ? cutText(loginName, ACCOUNT_LABEL_MAX) : account.label;
    if (label !== account.label) this.#save({ ...account, label });
    this.#hold(account.id, (held) => afterCredentialRead(held, stamp));
  }

  /** Replaces what the account is held by; answers whether that ended a cut-off which still stood. */
  #hold(accountId: string, next: (held: HeldCutOff | undefined) => HeldCutOff | undefined): boolean {
    const account = this.registry.get(accountId);
    if (account === undefined) return false;
    const { cutOff: held, ...free } = account;
    const standing = this.cutOff(accountId);
    const holding = next(standing);
    if (holding === held) return false;
    this.registry.note({ ...free, ...(holding && { cutOff: holding }) });
    const hasChanged = holding?.class !== held?.class || holding?.since !== held?.since;
    if (hasChanged) this.announce({ accountId, what: 'cut-off' });
    return standing !== undefined && holding === undefined;
  }

  #save(account: SavedAccount): void {
    if (sameValue(account, this.registry.get(account.id))) return;
    this.registry.replace(account);
    this.announce({ accountId: account.id, what: 'changed' });
  }
}
