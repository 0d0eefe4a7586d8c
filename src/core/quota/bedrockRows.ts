/*
 * Builds quota rows for Bedrock accounts out of this computer's own estimate of the month's spend,
 * without asking a vendor. The spend becomes a sentence first, and the account's state then
 * decides the status and reason shown beside it. That sentence is part of the detail in each
 * state, so a sign-in or profile problem doesn't hide what was spent.
 */
import { formatDollars } from '../../shared/i18n/language.ts';
import {
  quotaProfileUnavailable,
  quotaSpendPartly,
  quotaSpendThisMonth,
  quotaSpendUnknown,
} from '../../shared/i18n/messages.ts';
import { BEDROCK_PROVIDER_ID, providerOf } from '../../shared/providers.ts';
import type { AccountRecord } from '../../shared/records/account.ts';
import type { QuotaProviderView } from '../../shared/records/quota.ts';
import type { AccountReader } from '../accounts/accountReader.ts';
import { VENDOR_REJECTED } from './vendors/vendorReading.ts';

export const BEDROCK_PROFILE_UNAVAILABLE = 'bedrock_profile_unavailable';

/** What an account's requests of a month came to; partial when some of them had no price. */
export interface SpendEstimate {
  /**
   * Null means that no sum can be told, and partial is then ignored. A cost of 0 is a known sum
   * and is shown as an amount.
   */
  readonly cost: number | null;
  readonly partial: boolean;
}

export interface BedrockRowsOptions {
  readonly accounts: Pick<AccountReader<unknown>, 'list' | 'cutOff'>;
  readonly monthlyEstimate: (accountId: string, now: number) => SpendEstimate;
  /** Whether the account's AWS profile can't be used now. */
  readonly isProfileUnavailable: (accountId: string) => boolean;
}

/** The rows of Amazon Bedrock's accounts, which have no allowance: they tell what was spent. */
export function bedrockRows(options: BedrockRowsOptions, now: number): readonly QuotaProviderView[] {
  const { accounts, monthlyEstimate } = options;
  return accounts.list(BEDROCK_PROVIDER_ID).map((account) => ({
    provider: BEDROCK_PROVIDER_ID,
    label: providerOf(BEDROCK_PROVIDER_ID)?.name ?? BEDROCK_PROVIDER_ID,
    accountId: account.id,
    accountLabel: account.label,
    stale: false,
    windows: [],
    ...stateOf(account, formatBedrockSpend(monthlyEstimate(account.id, now)), options),
  }));
}

export function formatBedrockSpend({ cost, partial }: SpendEstimate): string {
  if (cost === null) return quotaSpendUnknown();
  // With a cost of 12.5 and partial set, the wording for a partly known sum is chosen and given
  // the formatted 12.5.
  return (partial ? quotaSpendPartly : quotaSpendThisMonth)({ cost: formatDollars(cost) });
}

function stateOf(
  { id }: AccountRecord,
  spend: string,
  { accounts, isProfileUnavailable }: BedrockRowsOptions,
): Pick<QuotaProviderView, 'status' | 'reason' | 'detail'> {
  // Checked before the profile: an account that is both signed out and without a usable profile
  // asks for a sign-in.
  if (accounts.cutOff(id)?.class === 'signed_out') {
    return { status: 'auth_required', reason: VENDOR_REJECTED, detail: spend };
  }
  if (!isProfileUnavailable(id)) return { status: 'not_measured', detail: spend };
  const detail = `${quotaProfileUnavailable()} ${spend}`;
  return { status: 'unavailable', reason: BEDROCK_PROFILE_UNAVAILABLE, detail };
}
