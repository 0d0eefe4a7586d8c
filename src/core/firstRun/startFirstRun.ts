import type { AccountReader } from '../accounts/accountReader.ts';
import type { Listeners } from '../common/listeners.ts';
import { type AccountFollowers, accountsChanged } from '../fanOuts.ts';
import type { FirstRunService } from './firstRun.ts';

export interface StartedFirstRun extends AccountFollowers {
  readonly firstRun: FirstRunService;
  readonly accounts: Pick<AccountReader<unknown>, 'onChange'>;
  readonly captainTurns: Pick<Listeners<[]>, 'subscribe'>;
  readonly closing: AsyncDisposableStack;
}

export function startFirstRun(services: StartedFirstRun): void {
  const { firstRun, accounts, captainTurns, closing } = services;
  captainTurns.subscribe(() => firstRun.noteCaptainTurn());
  closing.defer(accounts.onChange(() => accountsChanged(services)));
  firstRun.reconcile();
}
