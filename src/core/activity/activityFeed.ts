import { handlers } from '../dispatcher/handlers.ts';
import type { CoreEventBus } from '../events.ts';
import type { ActivityStore } from '../storage/activityStore.ts';

/**
 * Keeps the line of every event that has one. Subscribed before any window, it holds the line by the time a window
 * hears of the event and asks for the feed.
 */
export function keepActivity({ subscribe }: CoreEventBus, store: ActivityStore): ActivityStore {
  subscribe((channel, payload) => {
    if (channel !== 'amx:event') return;
    try {
      store.record(payload);
    } catch (error) {
      console.error('[activity] A line could not be kept:', error);
    }
  });
  return store;
}

export function activityHandlers(store: ActivityStore) {
  return handlers({ 'amx:feed:recent': () => store.recent() });
}
