import { ownsBatches } from '../../shared/records/batch.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../clock/ticker.ts';
import type { RepoRegistry } from '../projects/repoRegistry.ts';
import type { Batches } from './batches.ts';
import { CONTRIBUTION_WORDS } from './batchWords.ts';

export interface StartedBatches {
  readonly batches: Batches;
  readonly repoRegistry: Pick<RepoRegistry, 'beforeDelivery'>;
  readonly ticker: Pick<SessionClock, 'register'>;
  readonly closing: AsyncDisposableStack;
}

/** Looks at the projects' batches by the clock, and ends those of a project whose changes go another way. */
export function startBatches({ batches, repoRegistry, ticker, closing }: StartedBatches): void {
  closing.defer(() => batches.close());
  closing.defer(ticker.register('batches', TICK_PERIOD_MS, () => batches.pass()));
  repoRegistry.beforeDelivery(async (repo, { delivery, isMoved }) => {
    const forgeKind = repo.host?.kind ?? null;
    if (delivery === 'queue-pr' && repo.contribution?.destination && !isMoved) {
      throw new Error(CONTRIBUTION_WORDS);
    }
    if (ownsBatches(repo.delivery, { forgeKind })) await batches.leave(repo.id, isMoved);
    else if (ownsBatches(delivery, { forgeKind })) await batches.refuseSquashOnly(repo.id);
  });
}
