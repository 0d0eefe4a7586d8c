import type { ModelsCatalogView, QuotaSnapshotView } from '../../shared/records/quota.ts';

/** "startup": the core's first read. "interval": the clock's. "demand": the person asked, and may be asked in turn. */
export type RefreshReason = 'startup' | 'interval' | 'demand';

/** The one keeper of what the accounts have left, as the rest of the core reads it. */
export interface Quota {
  /** The latest reading, also of an earlier run; a failed read never clears it. */
  latest(): QuotaSnapshotView | undefined;
  latestModels(): ModelsCatalogView | undefined;
  /** Settles with the reading that the refresh ended with: the last one when it failed. */
  refresh(reason: RefreshReason): Promise<QuotaSnapshotView | undefined>;
}

/** What a task can wait for: a provider's allowance, or "bucket:" and the name of a level of models. */
export interface QuotaGates {
  /** Whether waiting for this can ever end. */
  quotaGateRefValid(ref: string): boolean;
  /** Whether one account of the scope serves now and isn't read as spent. */
  quotaGateCleared(ref: string): boolean;
}
