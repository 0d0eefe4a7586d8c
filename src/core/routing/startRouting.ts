/*
 * Passes each snapshot that the quota service publishes on to the placed-work scores, under the
 * local machine's id, until the given stack is disposed and the subscription ends with it.
 */
import type { QuotaService } from '../quota/quotaService.ts';
import { LOCAL_MACHINE_ID } from '../session/contract.ts';
import type { PlacedWorkScores } from './placedWorkScores.ts';

export interface StartedRouting {
  readonly quota: Pick<QuotaService, 'refreshed'>;
  readonly placedWork: Pick<PlacedWorkScores, 'observe'>;
  readonly closing: AsyncDisposableStack;
}

/** Has the prices of allowances learned from each reading. */
export function startRouting({ quota, placedWork, closing }: StartedRouting): void {
  closing.defer(
    quota.refreshed.subscribe((snapshot) => {
      // A refresh may carry no snapshot; there is nothing to learn from it.
      if (snapshot) placedWork.observe(LOCAL_MACHINE_ID, snapshot);
    }),
  );
}
