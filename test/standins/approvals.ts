import type { MergeAuthorization, MergeRepairStep } from '../../src/shared/records/mergeApproval.ts';

/** The captain's kept click on the merge card of pull request 7, at version "v1". */
export function approval(more: Partial<MergeAuthorization> = {}): MergeAuthorization {
  return {
    id: 'approval-1',
    version: 1,
    status: 'standing',
    issuer: 'captain',
    at: 0,
    approvedHead: 'v1',
    lineage: [],
    card: { id: 'card-t1-merge', offerId: 'offer-1', actionId: 'merge' },
    target: {
      prNumber: 7,
      owner: 'acme',
      name: 'web',
      host: 'github.com',
      delivery: 'direct-pr',
      branch: 'zw/task-t1',
      repoId: 'alpha',
    },
    generation: 1,
    ...more,
  };
}

/** An accepted repair that left the work as it was. */
export function repair(toHead: string, more: Partial<MergeRepairStep> = {}): MergeRepairStep {
  return {
    fromHead: 'v1',
    toHead,
    newBase: 'main-2',
    impact: 'none',
    changedPaths: [],
    evidence: 'Only the base moved.',
    generation: 1,
    at: 0,
    ...more,
  };
}
