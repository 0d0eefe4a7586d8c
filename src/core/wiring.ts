import type { CoreServices } from './services.ts';
import { tellActivity } from './tasks/activity.ts';

/**
 * Hands over the halves that services could not be built with, in one named hook each, and then sets the home going. What
 * one event sets off in several services is put together in `fanOuts.ts`.
 */
export function wireServices(
  { broadcastEvent, tasks, ticker }: CoreServices,
  closing: AsyncDisposableStack,
): void {
  closing.defer(tellActivity(tasks, broadcastEvent));
  closing.defer(() => ticker.stop());
  ticker.start();
}
