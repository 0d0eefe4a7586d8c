import { standingAuthorization } from '../../../shared/records/mergeApproval.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';

/** Goes on with an approved merge as soon as whoever judges its repair has reported. */
export function followAssessments({ tasks, kept }: Pick<SettleServiceHost, 'kept' | 'tasks'>): () => void {
  return tasks.onChange(({ events }) => {
    for (const { taskId, kind } of events) {
      const parentId = kind === 'report' ? tasks.get(taskId)?.parentId : undefined;
      const builder = parentId ? tasks.get(parentId) : undefined;
      const assessor = standingAuthorization(builder?.delivery)?.undecided?.assessment.taskId;
      if (builder === undefined || assessor !== taskId) continue;
      // Behind the write that told of it.
      queueMicrotask(() => {
        kept
          .runMergeAuthorization(builder.id)
          .catch((error: unknown) => console.error('[settle] a kept merge approval could not run:', error));
      });
    }
  });
}
