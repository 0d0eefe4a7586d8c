/*
 * Narrows the settling services to the calls that crew code makes on them. Closing and dropping
 * share one convention: undefined means that it went through, and a string holds the words for why
 * it did not. The service's own outcome objects stay behind this boundary.
 */
import { standingAuthorization } from '../../shared/records/mergeApproval.ts';
import type { SettlingForCrew } from '../crew/crewCore.ts';
import type { ClosingNotes } from './closing/closingNotes.ts';
import type { SettleServiceHost } from './settleServiceHost.ts';
import type { SettleOutcome } from './settlingCore.ts';
import { onItsWayIn } from './verdict/onItsWayIn.ts';

/** What a close keeps that the captain pressed on the task's record. */
const CLOSED_BY_CAPTAIN = 'The captain closed it as done.';
const DROPPED = { actor: 'captain', confirm: true } as const;

export function settlingForCrew(
  settling: Pick<SettleServiceHost, 'approvals' | 'doneCloses' | 'drops' | 'exclusion' | 'settles'>,
  closingNotes: ClosingNotes,
): SettlingForCrew {
  // Both drops have begun by the time this awaits them. A refusal returns before the wake, so a
  // task that was not dropped wakes nobody as if it had been.
  const dropped = async (taskId: string, drop: Promise<SettleOutcome>) => {
    const outcome = await drop;
    if (!outcome.ok) return outcome.text;
    settling.settles.wakeOnSettle(taskId, 'discard', outcome);
    return undefined;
  };
  return {
    async closeDone(taskId) {
      const ask = { actor: 'captain', why: 'finished', evidence: CLOSED_BY_CAPTAIN } as const;
      const { ok, text } = await settling.doneCloses.close(taskId, ask);
      return ok ? undefined : text;
    },
    requestDiscard: (taskId) => dropped(taskId, settling.settles.settleTask(taskId, 'discard', DROPPED)),
    dropWhole: (taskId) => dropped(taskId, settling.drops.drop(taskId, DROPPED)),
    holdForGuidance: (taskId) => settling.approvals.holdForGuidance(taskId),
    onItsWayIn: (task) => onItsWayIn(settling, task),
    // Touches approvals only where an authorization still stands, so closing a task without one
    // records no invalidation.
    endApprovals({ id, delivery }) {
      if (standingAuthorization(delivery)) {
        settling.approvals.endAuthorization(id, 'invalidated', 'its task was closed');
      }
    },
    placeOutcome: (task) => closingNotes.place(task),
  };
}
