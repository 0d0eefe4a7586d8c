import {
  batchesPanelClosed,
  batchesPanelHeldChecks,
  batchesPanelHeldWay,
  batchesPanelMerged,
  batchesPanelOpen,
  batchesPanelRepair,
  type ReadResult,
} from '@ambrovex/contracts';

export type ProjectBatches = ReadResult<'projects.batches'>[number];
export type OpenBatch = NonNullable<ProjectBatches['open']>;

/** How an open batch stands: what holds it, with whoever repairs that, or how many changes its checks run on. */
export function standingOf({ hold, members, repair }: OpenBatch): string {
  if (!hold) return batchesPanelOpen({ count: members.length });
  const held =
    hold.reason === 'checks'
      ? batchesPanelHeldChecks({ checks: hold.checks.join(', ') })
      : (hold.detail ?? batchesPanelHeldWay());
  return repair ? `${held} ${batchesPanelRepair({ key: repair.key })}` : held;
}

export function endOf({ label, outcome }: ProjectBatches['finished'][number]): string {
  return (outcome === 'merged' ? batchesPanelMerged : batchesPanelClosed)({ label });
}
