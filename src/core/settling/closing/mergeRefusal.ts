/*
 * Turns the reason that stops a merge into the refusal its asker reads. The reason's gate picks
 * the sentence, and for some gates so does the mode asked for. The same reason also becomes a bare
 * clause, which travels as `plain` beside the full text so that other sentences can take it in.
 * Where the leave to merge was lost, the words draw on the task's merge authorization as well.
 * Nothing here changes the task or decides whether it may merge.
 */
import { candidateHead } from '../../../shared/records/mergeApproval.ts';
import { type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import { softHoldWords } from '../../../shared/words/holds.ts';
import { named } from '../../tasks/refusals.ts';
import type { SettleMode, SettleOutcome } from '../settlingCore.ts';
import type { LeaveLost, MergeReason } from '../verdict/mergeVerdict.ts';
import { closedRefusal, refused } from './settleChecks.ts';

/**
 * Joined only to the two approved cases of `whyNotYours`, where a merge approval already stands.
 */
const KEPT_APPROVAL_WORDS =
  "The captain approved this merge, and the app carries it out under that approval: don't ask for it again.";

/** A reason against a merge, as whoever asked to settle the task reads it. */
export function mergeRefusal(
  task: TaskRecord,
  reason: MergeReason,
  mode: Exclude<SettleMode, 'discard'>,
): SettleOutcome {
  const handle = taskHandle(task);
  const plain = plainReason(reason);
  // Adds the closing full stop itself, so `why` has to come without one. Without arguments it
  // gives the plain reason.
  const cannot = (why = plain, more: Partial<SettleOutcome> = {}) =>
    refused(`Cannot merge ${handle}: ${why}.`, { plain, ...more });
  switch (reason.gate) {
    case 'closed':
      // The one outcome here that carries no `plain`, since `closedRefusal` sets only its text.
      return closedRefusal(task);
    case 'deliverable':
      return refused(`${handle} delivers an answer, not a change, so there is nothing of it to merge.`, {
        plain,
      });
    case 'delivery':
      // Only a landing gets the pointer to merge-pr. A refused merge-pr just hears which way the
      // change goes in now.
      return mode === 'land'
        ? refused(`Cannot land ${handle}: its change goes in through its code host, with merge-pr.`, {
            plain,
          })
        : cannot();
    case 'leave':
      return leaveRefusal(task, reason.lost, plain);
    case 'outcome':
      // `stop` marks the refusal, so that a caller can tell it from the others without reading its
      // words.
      return cannot(plain, { stop: 'outcome' });
    case 'version': {
      // Both versions are cut to seven characters: 0123456789ab is shown as 0123456.
      const [shown, now] = [reason.agreed, reason.head].map((head) => head.slice(0, 7));
      return refused(
        `Cannot merge: ${handle} went on after its merge card went up. The card showed ${shown}, and the work is at ${now} now, which the card has to show first.`,
        { plain, stop: 'moved' },
      );
    }
    case 'parts': {
      const { refusal } = reason;
      // A landing is refused with the parts' refusal as it came. Only a merge-pr gets the
      // ready-made call below, which repeats the same settle with leave to go ahead while parts
      // are open.
      if (mode === 'land') return refused(`Cannot merge: ${refusal.text}`, { plain, refusal });
      const args = { task_id: handle, mode, proceed_with_open: true };
      const ways = [{ label: 'Merge it and leave its parts planned', tool: 'settle_task', args }];
      // The ways go onto a copy, so the refusal inside the reason stays as it was.
      return refused(refusal.text, { plain, refusal: { ...refusal, ways } });
    }
    case 'waits':
      return refused(`Cannot merge: ${reason.refusal.text}`, { plain, refusal: reason.refusal });
    case 'questions':
      return refused(`Cannot merge ${handle}: ${plain}. ${softHoldWords('decisions', 'steerwright')}`, {
        plain,
      });
    case 'review':
      // Two sentences go in as one `why`. The last has no full stop, because `cannot` adds it.
      return cannot(`${plain}. It goes in once one has, or with the captain's click`);
    default:
      // Address, guidance, evidence, checks, story and name need no more than their plain words.
      return cannot();
  }
}

/** The reason alone, in words for people that fit into any sentence. */
export function plainReason(reason: MergeReason): string {
  // There is no default on purpose of the return type: under strict null checks, a gate added
  // without words here fails to compile.
  switch (reason.gate) {
    case 'closed':
      return 'its task was closed';
    case 'deliverable':
      return 'it delivers an answer, not a change';
    case 'address':
      return 'the project moved to another address';
    case 'delivery':
      return WAYS[reason.delivery];
    case 'leave':
      return LOST[reason.lost];
    case 'outcome':
      return 'what came of its last merge is still being read back';
    case 'version':
      return 'its work went on after the merge card went up';
    case 'guidance':
      return "the captain's newer words wait for its crewmate";
    case 'evidence':
      return 'the repair of the approved version is still being judged';
    case 'checks':
      // Any state but 'failed' reads as checks that have not all passed.
      return reason.state === 'failed' ? 'the checks failed' : 'not every check of this version has passed';
    case 'story':
      return 'its story is not published at this version';
    case 'name':
      return "its title does not follow the project's rule";
    case 'parts':
      return 'parts of its task are still open';
    case 'waits':
      // A refusal's text is a whole sentence. It loses one final full stop here, or `cannot` and
      // similar sentences would end in two.
      return reason.refusal.text.replace(/\.$/, '');
    case 'questions':
      return `its card "${reason.card}" still asks the captain`;
    case 'review':
      return 'it works with care, and no review has passed this version';
  }
}

const WAYS = {
  'direct-pr': 'its change goes in with a pull request of its own now',
  'queue-pr': "its change goes in with its project's batch now",
  'local-only': 'its work merges locally, and no code host has a change of it',
} as const;

/**
 * `satisfies` makes a missing or misspelled key a compile error, while each entry keeps its
 * literal type.
 */
const LOST = {
  unread: "what came of its last merge request isn't known yet",
  approved: 'it is approved already',
  'approved-asks-first': 'autonomy is off for this task',
  'taken-back': "the captain's last merge approval ended",
  'asks-first': 'its merges were left to the captain to decide',
  'words-gone': 'the words of the captain that it rested on were taken back',
  'card-gone': 'its merge card was taken down',
  ended: 'its merge approval has ended',
} as const satisfies Readonly<Record<LeaveLost, string>>;

/** Why a merge is the captain's decision, or already under way by one, and not the steerwright's. */
function leaveRefusal(task: TaskRecord, lost: LeaveLost, plain: string): SettleOutcome {
  // The same text serves the outcome and its structured refusal, so the two can't drift apart.
  // `ways` is empty: no call is offered that gets round the captain's decision.
  const text = `The merge of ${taskHandle(task)} is not yours to do: ${whyNotYours(task, lost)}`;
  const refusal = { refused: 'autonomy-off', task: named(task), tasks: [], ways: [], text } as const;
  return refused(text, { plain, refusal });
}

function whyNotYours({ delivery }: TaskRecord, lost: LeaveLost): string {
  const front = delivery?.mergeAuthorization;
  switch (lost) {
    case 'unread':
      return `${LOST.unread}, so it merges only under the captain's merge approval.`;
    case 'approved':
    case 'approved-asks-first': {
      // The head that the approval waits at comes first, and the candidate's head stands in where
      // the wait names none. Without an `on`, nothing is said of waiting.
      const { on, head = front && candidateHead(front) } = front?.waiting ?? {};
      const waits = on ? ` It waits on ${on} at ${head?.slice(0, 7)}.` : '';
      return `${LOST[lost]}. ${KEPT_APPROVAL_WORDS}${waits}`;
    }
    case 'taken-back':
      return `the captain's merge approval ended because ${front?.reason ?? 'it no longer held'}.`;
    case 'asks-first':
      return `autonomy is off for this task. ${softHoldWords('asks-first', 'steerwright')}`;
    // Words gone, card gone and ended have nothing to add to their entry in `LOST`.
    default:
      return `${LOST[lost]}.`;
  }
}
