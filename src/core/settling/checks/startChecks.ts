/*
 * Builds the two watchers of this folder that work by the clock, registers their passes with the
 * ticker, and puts their ending on the closing stack. The settling services must exist before the
 * call, since their functions are taken from them here.
 */
import type { SessionClock } from '../../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../../clock/ticker.ts';
import type { RepoRegistry } from '../../projects/repoRegistry.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { ChangeChecks } from './changeChecks.ts';
import { CheckWatcher } from './checkWatcher.ts';
import { TeamQueueLeft } from './teamQueueLeft.ts';

export interface ChecksStart {
  readonly repoRegistry: Pick<RepoRegistry, 'list'>;
  readonly changeChecks: ChangeChecks;
  readonly ticker: Pick<SessionClock, 'register'>;
  readonly closing: AsyncDisposableStack;
}

/** Watches the checks that crewmates left running from now on. */
export function startChecks(
  settling: SettleServiceHost,
  { repoRegistry, changeChecks, ticker, closing }: ChecksStart,
): void {
  const queueLeft = new TeamQueueLeft({
    projects: () => repoRegistry.list(),
    forgeOf: settling.forgeOf,
    notify: settling.notify,
    hostCards: settling.cards.hostCards,
  });
  closing.defer(ticker.register('team-queue-left', TICK_PERIOD_MS, () => queueLeft.pass()));
  const watcher = new CheckWatcher(settling, changeChecks);
  closing.defer(() => watcher.end());
  // An AsyncDisposableStack runs its callbacks last to first: the check-watch pass is unregistered
  // before watcher.end runs, so that order of the defer calls matters.
  closing.defer(ticker.register('check-watch', TICK_PERIOD_MS, (now) => watcher.pass(now)));
}
