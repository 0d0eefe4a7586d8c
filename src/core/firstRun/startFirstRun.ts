/*
 * Ties the first-run service to the events that move it on, then reconciles once, so that a
 * steerwright who can already answer at the start needn't wait for an account change.
 */
import type { AccountReader } from '../accounts/accountReader.ts';
import type { Listeners } from '../common/listeners.ts';
import { type AccountFollowers, accountsChanged } from '../fanOuts.ts';
import type { FirstRunService } from './firstRun.ts';

export interface StartedFirstRun extends AccountFollowers {
  readonly firstRun: FirstRunService;
  readonly accounts: Pick<AccountReader<unknown>, 'onChange'>;
  readonly captainTurns: Pick<Listeners<[]>, 'subscribe'>;
  readonly crewmateStarts: Pick<Listeners<[taskId: string]>, 'subscribe'>;
  readonly closing: AsyncDisposableStack;
}

export function startFirstRun(services: StartedFirstRun): void {
  const { firstRun, accounts, captainTurns, crewmateStarts, closing } = services;
  captainTurns.subscribe(() => firstRun.noteCaptainTurn());
  crewmateStarts.subscribe((taskId) => firstRun.noteCrewmateStart(taskId));
  // `services` is itself the followers' object, and the closing stack takes what `onChange`
  // returns.
  closing.defer(accounts.onChange(() => accountsChanged(services)));
  firstRun.reconcile();
}
