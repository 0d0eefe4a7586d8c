/*
 * Starts the upkeep that runs beside the tasks and puts the undoing of each step on one disposal
 * stack. That stack unwinds in reverse, so what starts last here ends first.
 */
import type { ZwEvent } from '../../shared/records/event.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { tellActivity } from './activity.ts';
import type { ClosedCopies } from './closedCopies.ts';
import type { ClosedTaskFiles } from './leftovers.ts';
import type { TaskService } from './taskService.ts';

/** How often a working copy that had to stay is tried again. */
const RETRY_PERIOD_MS = 10 * 60_000;

/** Tasks grow old also while none is closed. */
const FILES_PERIOD_MS = 24 * 60 * 60_000;

export interface StartedTasks {
  readonly tasks: Pick<TaskService, 'bootEvents' | 'onChange'>;
  readonly closedCopies: ClosedCopies;
  readonly closedTaskFiles: ClosedTaskFiles;
  readonly ticker: Pick<SessionClock, 'register'>;
  readonly broadcastEvent: (event: ZwEvent) => void;
  readonly closing: AsyncDisposableStack;
}

export function startTasks({
  tasks,
  closedCopies,
  closedTaskFiles,
  ticker,
  broadcastEvent,
  closing,
}: StartedTasks): void {
  closing.defer(tellActivity(tasks, broadcastEvent));
  closing.defer(() => closedCopies.stop());
  // The watch begins now; what it returns is deferred to end it. At closing the timer goes first,
  // then this watch, then stop().
  closing.defer(closedCopies.watch());
  closing.defer(ticker.register('closed working copies', RETRY_PERIOD_MS, () => closedCopies.retry()));
  // Deferred before the watch and the timer, so it runs after both have ended.
  closing.defer(() => closedTaskFiles.settled());
  closing.defer(closedTaskFiles.watch());
  closing.defer(ticker.register('closed task files', FILES_PERIOD_MS, () => closedTaskFiles.ask()));
}
