import type { SessionClock } from '../clock/sessionClock.ts';
import type { CoreEventBus } from '../events.ts';
import type { AppDatabase } from '../storage/database.ts';
import { PanelMountsHolder } from './building/panelMountsHolder.ts';
import { sliceOfStore } from './handlers.ts';
import { PersonalStore } from './personalStore.ts';

export interface PersonalGround {
  readonly db: AppDatabase;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly events: Pick<CoreEventBus, 'emit'>;
}

/** What belongs to panels that aren't the app's own, and what all panels keep. */
export function createPersonal({ db, ticker, events }: PersonalGround) {
  const personalStore = new PersonalStore({ db, now: ticker.now });
  personalStore.subscribe((panel, key) => events.emit('amx:plugins:db', { ...sliceOfStore(panel), key }));
  return { personalStore, panelMounts: new PanelMountsHolder() };
}
