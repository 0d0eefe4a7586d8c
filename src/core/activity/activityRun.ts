import { changesFeed, feedRunOf } from '../../shared/words/feed.ts';
import type { CoreEventBus } from '../events.ts';

/** Follows which run of steps has Activity's newest line; none when that line is no run's. */
export function followActivityRun({ subscribe }: CoreEventBus): () => string | undefined {
  let newest: string | undefined;
  subscribe((channel, payload) => {
    if (channel !== 'amx:event' || !changesFeed(payload)) return;
    const run = feedRunOf(payload);
    newest = run?.withdrawn ? undefined : run?.id;
  });
  return () => newest;
}
