import { startAccounts } from './accounts/startAccounts.ts';
import { accountsChanged } from './fanOuts.ts';
import type { CoreServices } from './services.ts';
import { startSteerwright } from './steerwright/startSteerwright.ts';
import { tellActivity } from './tasks/activity.ts';

/**
 * Hands over the halves that services could not be built with, in one named hook each, and then sets the home going. What
 * one event sets off in several services is put together in `fanOuts.ts`.
 */
export function wireServices(services: CoreServices, closing: AsyncDisposableStack): void {
  const { accounts, broadcastEvent, firstRun, modelsChanged, steerwright, tasks, ticker } = services;
  closing.defer(tellActivity(tasks, broadcastEvent));
  accounts.keepOffDuringSignIn((accountId) => steerwright.holdSeatFor(accountId));
  startAccounts(services, () => accountsChanged({ firstRun, steerwright, modelsChanged }), closing);
  startSteerwright(services, closing);
  firstRun.reconcile();
  closing.defer(() => ticker.stop());
  ticker.start();
}
