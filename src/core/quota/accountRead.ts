import { type QuotaHttp, QuotaTransportError } from './quotaHttp.ts';
import {
  type QuotaCredential,
  type RowOutcome,
  VENDOR_REJECTED,
  type VendorReader,
} from './vendors/vendorReading.ts';

/** An account whose allowance is read. */
export interface QuotaAccount {
  readonly accountId: string;
  readonly accountLabel: string;
  /** The provider as allowance readings name it. */
  readonly quotaId: string;
  /** The provider as sessions name it. */
  readonly piId: string;
  readonly providerLabel: string;
}

/** What became of a credential that its vendor refused. */
export interface QuotaRenewal {
  /** "unreadable": nobody can tell whether there is a new one. */
  readonly outcome: 'renewed' | 'unreadable' | (string & {});
  /** The new credential of a renewed one. */
  readonly auth?: QuotaCredential;
}

export interface ResolveOptions {
  /** The person asked for this read, so that the system may ask them in turn. */
  readonly allowPrompt: boolean;
}

/** What the reads are given about accounts. */
export interface QuotaAuth {
  readonly accounts: () => readonly QuotaAccount[];
  /** The credential for a read, or nothing. */
  readonly resolve: (accountId: string, options: ResolveOptions) => Promise<QuotaCredential | undefined>;
  /** Why there was none. */
  readonly unresolved?: (accountId: string) => RowOutcome;
  readonly renew?: (accountId: string) => Promise<QuotaRenewal>;
}

export interface AccountRead {
  readonly auth: QuotaAuth;
  readonly http: QuotaHttp;
  readonly reader: VendorReader;
  readonly now: number;
  readonly allowPrompt: boolean;
}

/**
 * Reads what one account has left. Its credential is renewed only once the vendor itself has refused it, and only what
 * proves that it is bad asks for a new sign-in.
 */
export async function readAccount(
  { accountId }: Pick<QuotaAccount, 'accountId'>,
  { auth, http, reader, now, allowPrompt }: AccountRead,
): Promise<RowOutcome> {
  const credential = await auth.resolve(accountId, { allowPrompt });
  if (credential === undefined) {
    return auth.unresolved?.(accountId) ?? unread('signed_out');
  }
  const ask = async (used: QuotaCredential): Promise<RowOutcome> => {
    try {
      return await reader(http, used, now);
    } catch (error) {
      const failure = error instanceof QuotaTransportError ? error.failure : undefined;
      if (failure === 'timeout' || failure === 'network') return unread(failure);
      throw error;
    }
  };
  const first = await ask(credential);
  if (first.reason !== VENDOR_REJECTED || auth.renew === undefined) return first;
  const renewal = await auth.renew(accountId).catch((): QuotaRenewal => ({ outcome: 'unreadable' }));
  if (renewal.outcome === 'unreadable') return unread('renewal_failed');
  if (renewal.outcome !== 'renewed' || renewal.auth === undefined) return first;
  const second = await ask(renewal.auth);
  return second.reason === VENDOR_REJECTED ? { ...second, reason: 'rejected_after_renewal' } : second;
}

/** Nothing was read, which proves nothing. */
export function unread(reason: string): RowOutcome {
  return { status: 'unavailable', reason, windows: [] };
}
