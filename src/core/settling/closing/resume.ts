import type { TaskRecord } from '../../../shared/records/task.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';

/** Takes up, as whoever asked for them, the settles that the end of the last run cut. */
export function resumePendingSettles({ tasks, settles }: Pick<SettleServiceHost, 'settles' | 'tasks'>): void {
  for (const task of tasks.listLive()) {
    const { id, pendingSettle: pending } = task;
    if (pending === null) continue;
    const { mode, actor, proceedWithOpen = false, continues, head } = pending;
    if ((mode !== 'merge-pr' && mode !== 'land') || (mode === 'merge-pr' && mayHaveLeft(task))) {
      tasks.delivery.setPendingSettle(id, null);
    } else {
      const after = continues && 'continue';
      void settles.reportCardSettle(id, mode, { actor, proceedWithOpen, after, head });
    }
  }
}

/** Its merge request may have left: that is read back, and nothing is sent again. */
function mayHaveLeft({ delivery }: TaskRecord): boolean {
  const { attempt, unsettled = [] } = delivery?.mergeAuthorization ?? {};
  return attempt !== undefined || unsettled.length > 0;
}
