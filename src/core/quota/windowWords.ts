import { paceForWindow } from '../../shared/allowance/signals.ts';
import { formatDateTime, formatTime } from '../../shared/i18n/language.ts';
import { quotaResets } from '../../shared/i18n/messages.ts';
import type { QuotaWindowView } from '../../shared/records/quota.ts';

/** From here on a time of day alone no longer says when. */
const WITHIN_THE_DAY_MS = 20 * 60 * 60_000;

/** The window with its pace, and with the person's words for when it comes back. */
export function withWords(window: QuotaWindowView, now: number): QuotaWindowView {
  const pace = paceForWindow(window, now);
  const { resetsAtMs } = window;
  return {
    ...window,
    ...(pace && { pace }),
    ...(resetsAtMs !== undefined && { resetText: resetWords(resetsAtMs, now) }),
  };
}

function resetWords(resetsAt: number, now: number): string {
  const isSoon = resetsAt - now < WITHIN_THE_DAY_MS;
  return quotaResets({ time: isSoon ? formatTime(resetsAt) : formatDateTime(resetsAt) });
}
