/*
 * Decides from an account's record and an outside wait whether it can answer, and gives one
 * sentence to say of it.
 */
import { accountsConnected, accountsUnavailable } from '../../../shared/i18n/messages.ts';
import { providerOf } from '../../../shared/providers.ts';
import type { AccountView } from '../../../shared/records/account.ts';

/** What is said of a connected account, and whether it can't answer yet. */
export function whyUnavailable(
  { providerId, detail, cutOff, enabled }: AccountView,
  isAwaited: boolean,
): { readonly why: string; readonly unavailable: boolean } {
  const provider = providerOf(providerId)?.name ?? providerId;
  // A detail is said in place of either general sentence, and any detail makes the account
  // unavailable, even an enabled one.
  const unavailable = isAwaited || detail !== undefined || cutOff !== undefined || !enabled;
  return {
    why: detail ?? (unavailable ? accountsUnavailable({ provider }) : accountsConnected({ provider })),
    unavailable,
  };
}
