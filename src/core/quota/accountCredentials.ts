import { isLapsedRefresh } from '../../shared/authFailure.ts';
import { quotaEntryForPiProvider } from '../../shared/modelNames.ts';
import { CLAUDE_PROVIDER_ID, providerOf } from '../../shared/providers.ts';
import type { AccountVault } from '../accounts/accountVault.ts';
import { REFRESH_TOKEN_LAPSED } from '../accounts/credentialHealth.ts';
import type { KeychainReason } from '../claude/login/keychainReason.ts';
import { claudeCredentialStamp, readClaudeStore } from '../claude/login/store.ts';
import type { HostKeychain } from '../host.ts';
import { type QuotaAccount, type QuotaAuth, type QuotaRenewal, unread } from './accountRead.ts';
import type { QuotaCredential, RowOutcome } from './vendors/vendorReading.ts';

export interface AccountCredentialsOptions {
  readonly vault: Pick<
    AccountVault,
    'get' | 'health' | 'list' | 'noteCredentialRead' | 'renew' | 'resolveForQuota'
  >;
  /** The folder of the computer's Claude login. */
  readonly claudeConfigDir: string;
  readonly keychain?: HostKeychain | undefined;
  /** Hears of the login that an account's credential is of, where that is known. */
  readonly sawLogin?: (accountId: string, login: string | undefined) => void;
  readonly now: () => number;
}

/** The accounts whose allowance can be read, with their credentials as they are kept on this computer. */
export class AccountCredentials implements Required<QuotaAuth> {
  readonly #options: AccountCredentialsOptions;
  /** Why the last look for an account's credential found none. */
  readonly #missing = new Map<string, RowOutcome>();

  constructor(options: AccountCredentialsOptions) {
    this.#options = options;
  }

  /** One that is turned off is left alone. */
  readonly accounts = (): readonly QuotaAccount[] =>
    this.#options.vault.list().flatMap(({ id, label, enabled, providerId }) => {
      const quotaId = quotaEntryForPiProvider(providerId)?.quotaId;
      if (!enabled || quotaId === undefined) return [];
      const providerLabel = providerOf(providerId)?.name ?? providerId;
      return { accountId: id, accountLabel: label, quotaId, piId: providerId, providerLabel };
    });

  readonly resolve: QuotaAuth['resolve'] = async (accountId, { allowPrompt }) => {
    this.#missing.delete(accountId);
    const claudeDir = this.#claudeStoreDirOf(accountId);
    if (claudeDir !== undefined) return this.#claudeCredential(accountId, claudeDir, allowPrompt);
    const { vault } = this.#options;
    try {
      // A renewal that was refused for good isn't asked for again and again.
      const { state } = await vault.health(accountId);
      if (state !== 'needs_reauth') return await vault.resolveForQuota(accountId);
    } catch (error) {
      if (!isLapsedRefresh(error)) throw error;
    }
    this.#missing.set(accountId, { status: 'auth_required', reason: REFRESH_TOKEN_LAPSED, windows: [] });
    return undefined;
  };

  readonly unresolved = (accountId: string): RowOutcome =>
    this.#missing.get(accountId) ?? unread('signed_out');

  /** Has a credential renewed that its vendor refused. */
  readonly renew = async (accountId: string): Promise<QuotaRenewal> => {
    try {
      const { outcome } = await this.#options.vault.renew(accountId, 'vendor_rejected');
      if (outcome !== 'renewed')
        return (await this.#hasExpired(accountId)) ? { outcome: 'unreadable' } : { outcome };
    } catch (error) {
      // Whoever renews it says that only a new sign-in helps.
      if (isLapsedRefresh(error)) return { outcome: 'lapsed' };
      throw error;
    }
    const auth = await this.resolve(accountId, { allowPrompt: false });
    return auth === undefined ? { outcome: 'unreadable' } : { outcome: 'renewed', auth };
  };

  /** Where the login of a Claude account lies: the computer's own, and never the account's folder. */
  #claudeStoreDirOf(accountId: string): string | undefined {
    const { vault, claudeConfigDir } = this.#options;
    return vault.get(accountId)?.providerId === CLAUDE_PROVIDER_ID ? claudeConfigDir : undefined;
  }

  async #claudeCredential(
    accountId: string,
    configDir: string,
    allowPrompt: boolean,
  ): Promise<QuotaCredential | undefined> {
    const { vault, keychain, sawLogin, now } = this.#options;
    const read = await readClaudeStore(configDir, { keychain, allowPrompt, now: now() });
    if (read.state !== 'present') {
      if (read.state === 'unreadable') this.#missing.set(accountId, keychainFailureOutcome(read.reason));
      return undefined;
    }
    const { label } = read.identity;
    const stamp = claudeCredentialStamp(read);
    vault.noteCredentialRead(accountId, stamp, label === undefined ? {} : { label });
    sawLogin?.(accountId, stamp.login);
    return { apiKey: read.auth.accessToken, usingOAuth: true };
  }

  /** The Claude client renews its login itself, and one that only ran out meanwhile is no refused one. */
  async #hasExpired(accountId: string): Promise<boolean> {
    const configDir = this.#claudeStoreDirOf(accountId);
    if (configDir === undefined) return false;
    const { keychain, now } = this.#options;
    const read = await readClaudeStore(configDir, { keychain, now: now() });
    return read.state === 'present' && (read.auth.expiresAt ?? Number.POSITIVE_INFINITY) <= now();
  }
}

/** A login that can't be read now proves nothing. */
function keychainFailureOutcome(reason: KeychainReason | undefined): RowOutcome {
  return unread(reason ?? 'login_unreadable');
}
