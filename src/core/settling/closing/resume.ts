import type { TaskRecord } from '../../../shared/records/task.ts';
import { returnRefused } from '../cards/returnedCards.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';

type Host = Pick<SettleServiceHost, 'cards' | 'crew' | 'settles' | 'tasks'>;

/** Takes up, as whoever asked for them, the settles that the end of the last run cut. */
export function resumePendingSettles(host: Host): void {
  const { crew, settles, tasks } = host;
  for (const task of tasks.listLive()) {
    const { id, pendingSettle: pending } = task;
    if (pending === null) continue;
    const { mode, actor, proceedWithOpen = false, continues, head } = pending;
    if ((mode !== 'merge-pr' && mode !== 'land') || (mode === 'merge-pr' && mayHaveLeft(task))) {
      tasks.delivery.setPendingSettle(id, null);
    } else {
      const after = continues && 'continue';
      const clicked = actor === 'captain' ? task.delivery?.mergeClick?.cardId : undefined;
      void settles.reportCardSettle(id, mode, { actor, proceedWithOpen, after, head }).then((outcome) => {
        if (clicked !== undefined && !crew.sessions.isClosing) returnRefused(host, clicked, outcome);
      });
    }
  }
}

/** Its merge request may have left: that is read back, and nothing is sent again. */
function mayHaveLeft({ delivery }: TaskRecord): boolean {
  const { attempt, unsettled = [] } = delivery?.mergeAuthorization ?? {};
  return attempt !== undefined || unsettled.length > 0;
}
