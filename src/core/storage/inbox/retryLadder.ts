/** How many attempts a row on a task's lane gets. */
export const INBOX_ATTEMPT_MAX = 3;
/** How many refusals in the same words make a lane stuck. */
export const STUCK_REFUSAL_LIMIT = 5;
/** From the beginning of an attempt that was given back to the next one. */
export const INBOX_GRACE_MS = 90_000;
/** The wait after a first failure of the provider; each further one doubles it. */
export const INBOX_BACKOFF_MS = 90_000;
const LONGEST_BACKOFF_MS = 15 * 60_000;

/** The wait after this many failures of the provider in a row. */
export function inboxBackoffMs(failures: number): number {
  return Math.min(INBOX_BACKOFF_MS * 2 ** (failures - 1), LONGEST_BACKOFF_MS);
}
