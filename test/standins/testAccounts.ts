/*
 * Keeps accounts in memory and answers for them both as an account reader and as the source of
 * their allowances. Whether an account serves is worked out at each question from its cut-off, its
 * client and its connection, the cut-off being judged by the clock that was passed in. Listeners
 * hear of changes made through the methods, but nothing is told when only the clock moves.
 */
import type {
  AccountBinding,
  AccountChange,
  AccountReader,
  OfferedModel,
  WithheldReason,
} from '../../src/core/accounts/accountReader.ts';
import { afterSighting } from '../../src/core/accounts/cutOffs.ts';
import { standingCutOff } from '../../src/shared/allowance/standingCutOff.ts';
import { CLAUDE_PROVIDER_ID } from '../../src/shared/providers.ts';
import type { AccountRecord, HeldCutOff } from '../../src/shared/records/account.ts';
import type { CutOff } from '../../src/shared/records/event.ts';
import type { QuotaSnapshotView } from '../../src/shared/records/quota.ts';

export interface TestAccount {
  readonly providerId: string;
  label: string;
  enabled: boolean;
  connected: boolean;
  /** Why the client that serves it can't. */
  client?: 'client_missing' | undefined;
  access?: string;
  via?: AccountBinding['via'];
  cutOff?: HeldCutOff | undefined;
  /** What is left of its allowance, in percent. */
  left?: number;
}

/** Accounts that the test changes as it likes, held by their cut-offs as the vault holds them. */
export class TestAccounts implements AccountReader<string> {
  readonly #accounts = new Map<string, TestAccount>();
  readonly #now: () => number;
  readonly #listeners = new Set<(change: AccountChange) => void>();

  constructor(now: () => number) {
    this.#now = now;
  }

  /** Adds the account under its id, or changes it. */
  set(id: string, change: Partial<TestAccount> & Partial<Pick<TestAccount, 'providerId'>>): void {
    const account = this.#accounts.get(id);
    const fresh = { providerId: 'xai', label: id, enabled: true, connected: true };
    // Defaults give way to what is held, and that to the change: after left is set to 20, a later
    // change of enabled keeps the 20. A key given as undefined overwrites too, which is how mend
    // clears a cut-off.
    this.#accounts.set(id, { ...fresh, ...account, ...change });
    this.#tell(id, account ? 'changed' : 'added');
  }

  remove(id: string): void {
    this.#accounts.delete(id);
    this.#tell(id, 'removed');
  }

  list(providerId?: string): readonly AccountRecord[] {
    return [...this.#accounts]
      .filter(([, account]) => providerId === undefined || account.providerId === providerId)
      .map(([id, account]) => recordOf(id, account));
  }

  get(id: string): AccountRecord | undefined {
    const account = this.#accounts.get(id);
    return account && recordOf(id, account);
  }

  pinnedAccount(): undefined {}

  binding(id: string): AccountBinding | undefined {
    // The provider decides the way in unless the account names one. An unknown id isn't refused:
    // it gets the 'pi-runtime' binding.
    const { providerId, via = providerId === CLAUDE_PROVIDER_ID ? 'default-login' : 'pi-runtime' } =
      this.#accounts.get(id) ?? {};
    return via === 'default-login' ? { via } : { via, authPath: id, modelsPath: id };
  }

  connectedSync(id: string): boolean {
    return this.#accounts.get(id)?.connected === true;
  }

  /**
   * Whether the account is enabled plays no part here; availableModels asks for that separately.
   */
  servesSync(id: string): boolean {
    return this.#accounts.has(id) && this.withheldReason(id) === undefined;
  }

  withheldReason(id: string): WithheldReason | undefined {
    const account = this.#accounts.get(id);
    // The order decides which reason is named: a standing cut-off hides a missing client, and that
    // hides a lost connection. An unknown id counts as 'needs_reauth'.
    return this.cutOff(id)?.class ?? account?.client ?? (account?.connected ? undefined : 'needs_reauth');
  }

  withheldDetail(id: string): string | undefined {
    return this.#accounts.get(id)?.client && 'Claude Code is not installed on this computer.';
  }

  accessOf(id: string): string | undefined {
    return this.#accounts.get(id)?.access;
  }

  cutOff(id: string): HeldCutOff | undefined {
    return standingCutOff({ cutOff: this.#accounts.get(id)?.cutOff }, this.#now());
  }

  async runtimeFor(id: string): Promise<string> {
    return `runtime of ${id}`;
  }

  availableModels(): readonly OfferedModel[] {
    // A set, so two serving accounts of 'xai' still offer a single 'xai-model'.
    const providers = new Set(
      this.list().flatMap(({ id, enabled, providerId }) =>
        enabled && this.servesSync(id) ? providerId : [],
      ),
    );
    return [...providers].map((provider) => ({
      provider,
      id: `${provider}-model`,
      name: provider,
      readsPictures: true,
    }));
  }

  noteCutOff(id: string, cutOff: CutOff): void {
    const account = this.#accounts.get(id);
    if (account === undefined) return;
    const holds = afterSighting(account.cutOff, { cutOff, now: this.#now(), stamp: {} });
    // Compared by identity: if afterSighting hands back the very object that was held, listeners
    // hear nothing.
    if (holds === account.cutOff) return;
    account.cutOff = holds;
    this.#tell(id, 'cut-off');
  }

  /** The cut-off ends, as by a new sign-in. */
  mend(id: string): void {
    this.set(id, { cutOff: undefined });
  }

  onChange(listener: (change: AccountChange) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** What reads the accounts' allowances: each has one window. */
  latest(): QuotaSnapshotView {
    const providers = [...this.#accounts].flatMap(([accountId, { providerId, label, left }]) =>
      left === undefined
        ? []
        : {
            provider: providerId,
            label,
            accountId,
            status: 'ok' as const,
            stale: false,
            windows: [{ id: 'weekly', label: 'Week', percentRemaining: left, resetText: 'resets Fri' }],
          },
    );
    return { generatedAt: '', fetchedAt: this.#now(), providers };
  }

  #tell(accountId: string, what: AccountChange['what']): void {
    // Listeners run before the changing method returns and find the new state: on 'removed', get
    // already gives undefined.
    for (const listener of this.#listeners) listener({ accountId, what });
  }
}

function recordOf(id: string, { providerId, label, enabled }: TestAccount): AccountRecord {
  // The record says nothing of the connection or a cut-off; those are asked through connectedSync
  // and cutOff.
  return { id, providerId, label, enabled, kind: 'subscription_oauth', createdAt: 0 };
}
