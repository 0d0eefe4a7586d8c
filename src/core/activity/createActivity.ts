/*
 * Ties the store that records events and the follower of the newest run to one event bus, the
 * recorder first.
 */
import type { SessionClock } from '../clock/sessionClock.ts';
import type { CoreEventBus } from '../events.ts';
import { ActivityStore } from '../storage/activityStore.ts';
import type { AppDatabase } from '../storage/database.ts';
import { keepActivity } from './activityFeed.ts';
import { followActivityRun } from './activityRun.ts';

export interface ActivityGround {
  readonly db: AppDatabase;
  readonly events: CoreEventBus;
  readonly ticker: Pick<SessionClock, 'now'>;
}

/** What happened, line by line, and the run whose line is the newest. */
export function createActivity({ db, events, ticker }: ActivityGround) {
  // `ticker.now` is handed over detached from its ticker, so it must work without its own `this`.
  return {
    activity: keepActivity(events, new ActivityStore(db, ticker.now)),
    activityRun: followActivityRun(events),
  };
}
