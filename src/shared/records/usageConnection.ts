// Waits for reports of usage to a company.

/** Why a connection for usage reports was not saved; the form has words for each. */
export const USAGE_CONNECTION_PROBLEMS = [
  /** The address cannot be used. */
  'address',
  /** Plain http to somewhere away from this computer. */
  'plain-http',
  'not-found',
  /** It points somewhere the app does not connect to. */
  'destination',
  /** A header that the app does not send. */
  'header',
  /** A new header without a value. */
  'header-value',
  /** This computer keeps no secrets. */
  'no-secrets',
  'secrets-locked',
] as const;
export type UsageConnectionProblem = (typeof USAGE_CONNECTION_PROBLEMS)[number];
