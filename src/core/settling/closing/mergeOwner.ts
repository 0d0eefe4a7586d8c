import { overridePasses } from '../../../shared/records/holdOverride.ts';
import { candidateHead, standingAuthorization } from '../../../shared/records/mergeApproval.ts';
import { type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import { softHoldWords } from '../../../shared/words/holds.ts';
import { named } from '../../tasks/refusals.ts';
import type { SettleOutcome } from '../settlingCore.ts';
import { refused } from './settleChecks.ts';

export const KEPT_APPROVAL_WORDS =
  "The captain approved this merge, and the app carries it out under that approval: don't ask for it again.";

export interface MergeOwnership {
  /** Whether the task may be merged without asking the captain first. */
  readonly autonomy: boolean;
  /** The code host names no version in its answers, so a merge whose outcome is unknown can't be told from another one. */
  readonly namesNoVersion: boolean;
}

/** Why a merge is the captain's decision, or already under way by one, and not the steerwright's. */
export function ownerRefusal(
  task: TaskRecord,
  { autonomy, namesNoVersion }: MergeOwnership,
): SettleOutcome | undefined {
  const { delivery } = task;
  const handle = taskHandle(task);
  const refuse = (why: string) => {
    const text = `The merge of ${handle} is not yours to do: ${why}`;
    return refused(text, {
      refusal: { refused: 'autonomy-off', task: named(task), tasks: [], ways: [], text },
    });
  };
  const front = delivery?.mergeAuthorization;
  const isUnknown = front?.attempt !== undefined || (front?.unsettled?.length ?? 0) > 0;
  if (namesNoVersion && isUnknown) {
    return refuse(
      "what came of its last merge request isn't known yet, so it merges only under the captain's merge approval.",
    );
  }
  const standing = standingAuthorization(delivery);
  // The steerwright's own merge runs under the app's, and hears what that waits on.
  if (standing && autonomy && standing.issuer === 'autonomy') return undefined;
  if (standing) {
    const { on, head } = standing.waiting ?? {};
    const waits = on && ` It waits on ${on} at ${(head ?? candidateHead(standing)).slice(0, 7)}.`;
    const why = autonomy ? 'it is approved already.' : 'autonomy is off for this task.';
    return refuse(`${why} ${KEPT_APPROVAL_WORDS}${waits ?? ''}`);
  }
  if (front?.holds) {
    return refuse(`the captain's merge approval ended because ${front.reason ?? 'it no longer held'}.`);
  }
  if (autonomy || overridePasses(delivery, 'asks-first', delivery?.headSha)) return undefined;
  return refuse(`autonomy is off for this task. ${softHoldWords('asks-first', 'steerwright')}`);
}
