import { hasNoChecks, unstartedChecks } from '../../../shared/records/changeChecks.ts';
import { type MergeWaitReason, standingAuthorization } from '../../../shared/records/mergeApproval.ts';
import type { TaskRecord } from '../../../shared/records/task.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';

/**
 * What only the crewmate can end. Failed checks are theirs too, none at all, which they have to declare, and those that a
 * person has to start, whom they ask. Others end by themselves.
 */
const CREWMATES = ['conflict', 'repair', 'guidance'] as const satisfies readonly MergeWaitReason[];

export interface WayIn {
  /** Its merge runs now. */
  readonly delivering: boolean;
  /** It is approved, and goes in once what it waits for has ended, without a word of its crewmate's. */
  readonly inLine: boolean;
}

/** Whether a task's change is on its way in, so that nobody asks its crewmate for more. */
export function onItsWayIn(
  { exclusion }: Pick<SettleServiceHost, 'exclusion'>,
  { id, delivery }: Pick<TaskRecord, 'delivery' | 'id'>,
): WayIn {
  const mode = exclusion.holder(id);
  const approval = standingAuthorization(delivery);
  const { on, head = '' } = approval?.waiting ?? {};
  const isUnstarted = unstartedChecks(delivery?.checks, head).length > 0;
  const waitsForThem = delivery?.ci === 'red' || isUnstarted || hasNoChecks(delivery?.checks, head);
  const isCrewmates = CREWMATES.some((one) => one === on) || (on === 'checks' && waitsForThem);
  // Where its host refuses the merge, somebody has to see to that.
  const isRefused = approval?.reason !== undefined && on === undefined;
  return {
    delivering: mode === 'merge-pr' || mode === 'land',
    inLine: approval !== undefined && !isCrewmates && !isRefused,
  };
}
