/** Why the Keychain's copy of the login could not be read. */
export const KEYCHAIN_REASONS = [
  'keychain_locked',
  'keychain_access_denied',
  'keychain_needs_grant',
  'keychain_no_interactive_session',
  'keychain_prompt_timeout',
  'keychain_unavailable',
  'keychain_unreadable',
] as const;
export type KeychainReason = (typeof KEYCHAIN_REASONS)[number];

/** The statuses that macOS gives for an item, by its own numbers. */
export const KEYCHAIN_STATUS = {
  itemNotFound: -25_300,
  interactionNotAllowed: -25_308,
  interactionRequired: -25_315,
  authenticationFailed: -25_293,
  cancelled: -128,
} as const;

const BY_STATUS: ReadonlyMap<number, KeychainReason> = new Map([
  [KEYCHAIN_STATUS.interactionNotAllowed, 'keychain_no_interactive_session'],
  [KEYCHAIN_STATUS.interactionRequired, 'keychain_no_interactive_session'],
  [KEYCHAIN_STATUS.cancelled, 'keychain_access_denied'],
  [KEYCHAIN_STATUS.authenticationFailed, 'keychain_access_denied'],
]);

/**
 * Reads a failed answer of the host by its number alone, and by its words only when it has none. Whatever is no
 * report of the Keychain's says that it could not be reached.
 */
export function classifyKeychainValueError(failure: unknown): KeychainReason {
  const { code, message } = Object(failure);
  if (code !== undefined) return BY_STATUS.get(code) ?? 'keychain_unavailable';
  return saysTimedOut(message) ? 'keychain_prompt_timeout' : 'keychain_unavailable';
}

export function saysTimedOut(words: unknown): boolean {
  return typeof words === 'string' && /timed out/i.test(words);
}
