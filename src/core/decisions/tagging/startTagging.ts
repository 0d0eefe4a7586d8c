/*
 * Connects the tagger and the checks to the app's events and leaves their undoing to the closing
 * stack. A created task or a change of the decision settings wakes the tagger, and a regular tick
 * lets it retry.
 */
import type { SessionClock } from '../../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../../clock/ticker.ts';
import type { CoreEventBus } from '../../events.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { TagChecks } from './tagChecks.ts';
import type { TaskTagger } from './taskTagger.ts';

export interface StartedTagging {
  readonly taskTagger: TaskTagger;
  readonly tagChecks: TagChecks;
  readonly tasks: Pick<TaskService, 'onChange'>;
  readonly events: Pick<CoreEventBus, 'subscribe'>;
  readonly ticker: Pick<SessionClock, 'register'>;
  readonly closing: AsyncDisposableStack;
}

/** Has each new task looked at, and the captain's switch heard at once. */
export function startTagging({
  taskTagger,
  tagChecks,
  tasks,
  events,
  ticker,
  closing,
}: StartedTagging): void {
  // The stack undoes in reverse order, so what is deferred first runs last: the tick and both
  // subscriptions are gone before the two are stopped, and nothing from here wakes the tagger
  // again.
  closing.defer(() => Promise.all([taskTagger.stop(), tagChecks.stop()]).then(() => {}));
  closing.defer(
    tasks.onChange(({ events: lines }) => {
      if (lines.some(({ kind }) => kind === 'created')) taskTagger.wake();
    }),
  );
  closing.defer(
    events.subscribe((...[channel]) => {
      if (channel === 'amx:decisions:changed') taskTagger.wake();
    }),
  );
  closing.defer(ticker.register('task-tags', TICK_PERIOD_MS, () => taskTagger.retry()));
}
