import { type MergeRepairStep, standingAuthorization } from '../../../shared/records/mergeApproval.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import { differingPaths } from './readChange.ts';

/** Moves the standing approval on to the repaired version, and with it a passed review of what the update left alone. */
export function acceptRepair(
  { tasks, approvals }: Pick<SettleServiceHost, 'approvals' | 'tasks'>,
  taskId: string,
  repair: MergeRepairStep,
): void {
  const step: MergeRepairStep = { ...repair, impact: 'none' };
  tasks.atomic(() => {
    const { lineage = [] } = standingAuthorization(tasks.get(taskId)?.delivery) ?? {};
    // Failures that the captain passed were those of one version.
    const moved = { lineage: [...lineage, step], undecided: undefined, passedChecks: undefined };
    if (!approvals.patchStanding(taskId, { ...moved, waiting: undefined, retryAt: undefined })) return;
    const {
      reviewVerdict,
      reviewSha,
      reviewCarrySha,
      versionReadings = [],
    } = tasks.get(taskId)?.delivery ?? {};
    const isPassed = reviewVerdict === 'pass' && [reviewSha, reviewCarrySha].includes(step.fromHead);
    const [before, after] = [step.fromHead, step.toHead].map((head) =>
      versionReadings.find((reading) => reading.head === head),
    );
    if (isPassed && before && after && differingPaths(before, after).length === 0) {
      tasks.delivery.recordChangeEvidence(taskId, { reviewCarrySha: step.toHead });
    }
    const text = `The captain's merge approval now covers the repaired version ${step.toHead}.`;
    tasks.note(taskId, text, { news: true, data: { mergeRepair: step } });
  });
}
