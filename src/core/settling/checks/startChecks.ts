import type { SessionClock } from '../../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../../clock/ticker.ts';
import type { CrewToolPart } from '../../crew/crewCore.ts';
import { deliverableOf } from '../../crew/workShape.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { ChangeChecks } from './changeChecks.ts';
import { CheckWatcher } from './checkWatcher.ts';

export interface ChecksStart {
  readonly changeChecks: ChangeChecks;
  readonly crewServes: (part: CrewToolPart) => void;
  readonly ticker: Pick<SessionClock, 'register'>;
  readonly closing: AsyncDisposableStack;
}

/** Gives crewmates the tool for their checks, and watches what they left running from now on. */
export function startChecks(
  settling: SettleServiceHost,
  { changeChecks, crewServes, ticker, closing }: ChecksStart,
): void {
  crewServes((task) => {
    // An answer has no change, and work without a project none that anybody checks.
    if (task.repoId === null || deliverableOf(task) === 'answer') return {};
    return { onCheckChange: (declared) => changeChecks.checkForCrew(task.id, declared) };
  });
  const watcher = new CheckWatcher(settling, changeChecks);
  closing.defer(() => watcher.end());
  closing.defer(ticker.register('check-watch', TICK_PERIOD_MS, (now) => watcher.pass(now)));
}
