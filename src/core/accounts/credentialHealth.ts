import type { AccountStatus } from '../../shared/records/account.ts';
import type { CredentialHealth } from './accountBackend.ts';
import type { WithheldReason } from './accountReader.ts';

/** The reason of a credential whose renewal has lapsed: only a new sign-in helps. */
export const REFRESH_TOKEN_LAPSED = 'refresh_token_lapsed';

/**
 * How long before its expiry a credential is renewed. Whoever keeps a login renews it when it is used in its last five
 * minutes, and not before, however it is asked.
 */
export const CREDENTIAL_RENEW_LEAD_MS = 4 * 60_000;

/** The connected badge of a reading: whatever is no proof of a sign-out stays connected. */
export function statusFromHealth(health: CredentialHealth): AccountStatus {
  const { state, stamp: _, reason, ...rest } = health;
  if (state === 'unsigned') return { connected: false };
  if (state === 'needs_reauth') {
    const isLapsed = reason === undefined || reason === REFRESH_TOKEN_LAPSED;
    return { connected: false, reason: isLapsed ? 'unrenewable' : reason };
  }
  return { connected: true, ...rest, ...(reason === undefined ? {} : { reason }) };
}

export function isConnectedHealth({ state }: CredentialHealth): boolean {
  return state !== 'unsigned' && state !== 'needs_reauth';
}

export function isNeedsReauthHealth({ state }: CredentialHealth): boolean {
  return state === 'needs_reauth';
}

/** Reasons that installing or updating the client mends, and no sign-in. */
export function isNonTerminalFailureReason(
  reason: string | undefined,
): reason is 'client_missing' | 'client_outdated' {
  return reason === 'client_missing' || reason === 'client_outdated';
}

/** What of a reading keeps models from being asked for. A login that only this app can't read still serves. */
export function withheldByHealth(health: CredentialHealth): WithheldReason | undefined {
  if (!isConnectedHealth(health)) return 'needs_reauth';
  return isNonTerminalFailureReason(health.reason) ? health.reason : undefined;
}

export function classifyExpiry(expiresAt: number | undefined, now: number): 'healthy' | 'expiring' {
  return expiresAt !== undefined && expiresAt - CREDENTIAL_RENEW_LEAD_MS <= now ? 'expiring' : 'healthy';
}
