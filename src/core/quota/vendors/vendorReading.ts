import type { QuotaProviderView } from '../../../shared/records/quota.ts';
import { asRecord } from '../fields.ts';
import type { QuotaAnswer, QuotaHttp } from '../quotaHttp.ts';

/** What a reader is given of an account's sign-in. */
export interface QuotaCredential {
  readonly apiKey?: string;
  /** A subscription's sign-in, not a key. */
  readonly usingOAuth: boolean;
}

/** What a read says of an account: its row without who it is of. */
export type RowOutcome = Pick<QuotaProviderView, 'status' | 'windows'> &
  Partial<Pick<QuotaProviderView, 'reason' | 'retryAfter' | 'plan' | 'detail' | 'credits' | 'savedResets'>>;

/** Asks one vendor what an account has left; rejects when the vendor can't be reached. */
export type VendorReader = (http: QuotaHttp, credential: QuotaCredential, now: number) => Promise<RowOutcome>;

/** The vendor's own refusal of the credential, which alone shows that it is bad. */
export const VENDOR_REJECTED = 'vendor_rejected';

/**
 * Reads an accepted answer with `parse`. Every other one says only what its status says, and one that is no record, as a
 * page that stands in while a service is down, says nothing.
 */
export function outcomeOf(
  { status, json, retryAfter }: QuotaAnswer,
  parse: (json: unknown) => RowOutcome,
): RowOutcome {
  switch (status) {
    case 200:
      return asRecord(json) ? parse(json) : unreadAnswer();
    case 401:
      return { status: 'auth_required', reason: VENDOR_REJECTED, windows: [] };
    case 429:
      return {
        status: 'rate_limited',
        reason: 'rate_limited',
        windows: [],
        ...(retryAfter !== undefined && { retryAfter }),
      };
    default:
      return unreadAnswer();
  }
}

function unreadAnswer(): RowOutcome {
  return { status: 'unavailable', reason: 'vendor_error', windows: [] };
}

export function bearer({ apiKey = '' }: QuotaCredential): { readonly authorization: string } {
  return { authorization: `Bearer ${apiKey}` };
}
