/*
 * Each member here is a Pick of the few methods that the checks call, and classes in this folder
 * narrow it again with a Pick of their own. A test can therefore pass a small object literal
 * instead of whole services.
 */
import type { CrewSteer } from '../../crew/turns/steer.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { Approvals, ChangeMerges, Changes, Publishing } from '../settlingCore.ts';

/** What the checks of changes reach of the home. */
export interface ChecksHost
  extends Pick<
    SettleServiceHost,
    'batches' | 'declareNoChecks' | 'forgeOf' | 'now' | 'repoOf' | 'reviewing' | 'tasks'
  > {
  readonly changes: Pick<Changes, 'locate'>;
  readonly approvals: Pick<Approvals, 'coveredRefusal' | 'promoteQueued'>;
  readonly merges: Pick<ChangeMerges, 'reconcileMerged'>;
  readonly publishing: Pick<Publishing, 'renewStory'>;
  readonly inbox: Pick<InboxStore, 'woken'>;
  readonly crew: { readonly steer: Pick<CrewSteer, 'keep'> };
}
