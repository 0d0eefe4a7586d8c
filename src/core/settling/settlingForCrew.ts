import { standingAuthorization } from '../../shared/records/mergeApproval.ts';
import type { SettlingForCrew } from '../crew/crewCore.ts';
import type { ClosingNotes } from './closing/closingNotes.ts';
import type { SettleServiceHost } from './settleServiceHost.ts';
import { onItsWayIn } from './verdict/onItsWayIn.ts';

/** What a close keeps that the captain pressed on the task's record. */
const CLOSED_BY_CAPTAIN = 'The captain closed it as done.';

export function settlingForCrew(
  settling: Pick<SettleServiceHost, 'approvals' | 'doneCloses' | 'drops' | 'exclusion'>,
  closingNotes: ClosingNotes,
): SettlingForCrew {
  return {
    async closeDone(taskId) {
      const ask = { actor: 'captain', why: 'finished', evidence: CLOSED_BY_CAPTAIN } as const;
      const { ok, text } = await settling.doneCloses.close(taskId, ask);
      return ok ? undefined : text;
    },
    async dropWhole(taskId) {
      const { ok, text } = await settling.drops.drop(taskId, { actor: 'captain', confirm: true });
      return ok ? undefined : text;
    },
    holdForGuidance: (taskId) => settling.approvals.holdForGuidance(taskId),
    onItsWayIn: (task) => onItsWayIn(settling, task),
    endApprovals({ id, delivery }) {
      if (standingAuthorization(delivery)) {
        settling.approvals.endAuthorization(id, 'invalidated', 'its task was closed');
      }
    },
    placeOutcome: (task) => closingNotes.place(task),
  };
}
