const SECOND_MS = 1000;
const MINUTE_SECONDS = 60;
const HOUR_SECONDS = 60 * MINUTE_SECONDS;
const DAY_SECONDS = 24 * HOUR_SECONDS;

/** How long ago something was, short enough for a line's margin: "now", "3m", "5h" or "1d". */
export function feedRelativeAge(at: number, now: number = Date.now()): string {
  const seconds = Math.max(0, Math.floor((now - at) / SECOND_MS));
  if (seconds < MINUTE_SECONDS) return 'now';
  if (seconds < HOUR_SECONDS) return `${Math.floor(seconds / MINUTE_SECONDS)}m`;
  if (seconds < DAY_SECONDS) return `${Math.floor(seconds / HOUR_SECONDS)}h`;
  return `${Math.floor(seconds / DAY_SECONDS)}d`;
}
