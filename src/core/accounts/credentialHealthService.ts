import { singleFlight } from '../common/singleFlight.ts';
import type { CredentialHealth, RenewalOutcome, RenewReason } from './accountBackend.ts';

/** After so many renewals without a sound reading the credential is left to whoever uses it next. */
export const CREDENTIAL_RENEW_MAX_ATTEMPTS = 5;

export interface CredentialHealthHost {
  /** The ids of the accounts that are switched on. */
  listEnabled(): readonly string[];
  /** A fresh reading. */
  health(accountId: string): Promise<CredentialHealth>;
  renew(accountId: string, reason: RenewReason): Promise<RenewalOutcome>;
}

export interface CredentialHealthOptions {
  readonly host: CredentialHealthHost;
  readonly maxAttempts?: number;
}

/**
 * Renews credentials ahead of their expiry. It takes no renewal's word for it: the next reading tells what became of
 * the credential, and a sound one starts the count of attempts again.
 */
export class CredentialHealthService {
  readonly #host: CredentialHealthHost;
  readonly #maxAttempts: number;
  readonly #attempts = new Map<string, number>();
  readonly #look = singleFlight((accountId: string) => this.#lookAfter(accountId));

  constructor({ host, maxAttempts = CREDENTIAL_RENEW_MAX_ATTEMPTS }: CredentialHealthOptions) {
    this.#host = host;
    this.#maxAttempts = maxAttempts;
  }

  /** One pass; an account that the last pass still works on is left to it. */
  async tick(): Promise<void> {
    await Promise.all(this.#host.listEnabled().map((accountId) => this.#look(accountId)));
  }

  async #lookAfter(accountId: string): Promise<void> {
    try {
      const { state } = await this.#host.health(accountId);
      if (state === 'healthy') this.#attempts.delete(accountId);
      if (state !== 'expiring') return;
      const attempts = this.#attempts.get(accountId) ?? 0;
      if (attempts >= this.#maxAttempts) return;
      this.#attempts.set(accountId, attempts + 1);
      await this.#host.renew(accountId, 'expires_soon');
    } catch {
      // The next reading is the truth.
    }
  }
}
