/*
 * Answers two quota requests: one hands out the latest snapshot, or null if there is none, the
 * other reads anew on demand and fails with a message when nothing came back.
 */
import { quotaUnread } from '../../shared/i18n/messages.ts';
import { handlers } from '../dispatcher/handlers.ts';
import type { Quota } from './quota.ts';

export function quotaHandlers(quota: Pick<Quota, 'latest' | 'refresh'>) {
  return handlers({
    'amx:quota:snapshot': () => quota.latest() ?? null,
    'amx:quota:refresh': async () => {
      const snapshot = await quota.refresh('demand');
      if (snapshot === undefined) throw new Error(quotaUnread());
      return snapshot;
    },
  });
}
