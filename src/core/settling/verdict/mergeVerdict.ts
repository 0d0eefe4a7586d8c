import type { MergeAuthorization } from '../../../shared/records/mergeApproval.ts';
import type { MergeActor } from '../../../shared/records/task.ts';
import type { Deliverable, Delivery, Rigor } from '../../../shared/records/workShape.ts';
import type { SettleRefusal } from '../../tasks/refusals.ts';
import { type ChecksFacts, type ChecksHold, checksHold } from './checksHold.ts';

/** How a version would go in: through its code host, with its project's batch, or into the project's own folder. */
export type MergeRoad = 'host' | 'batch' | 'folder';

export const ROAD_OF = {
  'direct-pr': 'host',
  'queue-pr': 'batch',
  'local-only': 'folder',
} as const satisfies Readonly<Record<Delivery, MergeRoad>>;

/** All that bears on a merge, as it stands at one moment. What the road doesn't know yet is left out, and holds nothing. */
export interface MergeFacts {
  readonly road: MergeRoad;
  /** Who asks for it; nobody as long as a change is only shown to the captain, or read on its way. */
  readonly by?: MergeActor | undefined;
  /** The kept yes that it runs under. */
  readonly approval?: MergeAuthorization | undefined;
  /** The yes that stands in front of the task's others, or the last one that did. */
  readonly front?: MergeAuthorization | undefined;
  /** A merge that left before, and of which nobody knows yet what came; a recent one may still happen. */
  readonly sent?: 'recent' | 'old' | undefined;
  /** It is a pull request that was prepared for the task, and not the task's own change. */
  readonly isReviewed: boolean;
  readonly isClosed: boolean;
  readonly deliverable: Deliverable;
  readonly delivery: Delivery;
  readonly autonomy: boolean;
  readonly rigor: Rigor;
  /** The project and the branch are those that the approval names. */
  readonly isAtTarget: boolean;
  /** The card that the approval was taken from is up. */
  readonly isCardUp: boolean;
  /** The holds that the captain's recorded words pass at this version; nothing where they recorded none. */
  readonly passed: readonly string[] | undefined;
  /** The version that would go in, and the one that was agreed to. */
  readonly head?: string | undefined;
  readonly agreed?: string | undefined;
  /** The captain said more to the crewmate than this merge knows of. */
  readonly hasNewerWords: boolean;
  readonly parts?: SettleRefusal | undefined;
  readonly waits?: SettleRefusal | undefined;
  /** The title of a card that asks the captain something else about the task. */
  readonly question?: string | undefined;
  /** The last review of the task's own change, with the versions that it covers. */
  readonly review: { readonly verdict: string | undefined; readonly heads: readonly (string | undefined)[] };
  readonly checks?: ChecksFacts | undefined;
  /** Why the story isn't published at this version, and why its title can't stand. */
  readonly story?: string | undefined;
  readonly name?: string | undefined;
}

/** Why a merge isn't for whoever asks, or no longer is. */
export type LeaveLost =
  /** What came of the last one isn't known, and the host would take any version with it. */
  | 'unread'
  /** The captain's own approval carries it out, of a task that may merge by itself and of one that asks first. */
  | 'approved'
  | 'approved-asks-first'
  /** The captain took the last yes back, or what they had approved changed. */
  | 'taken-back'
  | 'asks-first'
  /** The approval rested on something that is gone. */
  | 'words-gone'
  | 'card-gone'
  | 'ended';

export type MergeReason =
  | { readonly gate: 'closed' | 'deliverable' | 'address' | 'outcome' | 'guidance' | 'evidence' | 'review' }
  | { readonly gate: 'delivery'; readonly delivery: Delivery }
  | { readonly gate: 'leave'; readonly lost: LeaveLost }
  | { readonly gate: 'version'; readonly head: string; readonly agreed: string }
  | ({ readonly gate: 'checks' } & ChecksHold)
  | { readonly gate: 'name' | 'story'; readonly problem: string }
  | { readonly gate: 'parts' | 'waits'; readonly refusal: SettleRefusal }
  | { readonly gate: 'questions'; readonly card: string };
export type MergeGate = MergeReason['gate'];

/**
 * Every reason against a merge, the weightiest first: first those that end it, then what somebody has to mend, then what
 * ends by itself. Nothing in the app merges past this.
 */
export function mergeVerdict(facts: MergeFacts): readonly MergeReason[] {
  return GATES.flatMap((gate) => gate(facts) ?? []);
}

type Gate = (facts: MergeFacts) => MergeReason | undefined;

const GATES: readonly Gate[] = [
  ({ isClosed }) => (isClosed ? { gate: 'closed' } : undefined),
  ({ deliverable, isReviewed }) =>
    deliverable === 'answer' && !isReviewed ? { gate: 'deliverable' } : undefined,
  ({ isAtTarget }) => (isAtTarget ? undefined : { gate: 'address' }),
  goesAnotherWay,
  outcome,
  leave,
  ({ hasNewerWords }) => (hasNewerWords ? { gate: 'guidance' } : undefined),
  ({ approval }) => (approval?.undecided ? { gate: 'evidence' } : undefined),
  version,
  ({ name }) => (name === undefined ? undefined : { gate: 'name', problem: name }),
  checks,
  ({ story, passed }) =>
    story === undefined || passed?.includes('story') ? undefined : { gate: 'story', problem: story },
  ({ parts }) => parts && { gate: 'parts', refusal: parts },
  ({ waits, passed }) => (passed?.includes('waits') ? undefined : waits && { gate: 'waits', refusal: waits }),
  questions,
  review,
];

/** Whether the captain themselves said yes to this very merge, with a click. */
function isClick({ by, approval }: MergeFacts): boolean {
  return by === 'captain' && !approval?.fromWords;
}

function goesAnotherWay({ road, by, approval, delivery }: MergeFacts): MergeReason | undefined {
  const fits = {
    batch: delivery === 'queue-pr',
    // A branch that was approved for a batch has no pull request that could go in.
    host: delivery !== 'local-only' && (!approval || approval.target.prNumber !== undefined),
    // The captain may say so of any work on this computer.
    folder: delivery === 'local-only' || by === 'captain',
  } as const satisfies Readonly<Record<MergeRoad, boolean>>;
  return fits[road] ? undefined : { gate: 'delivery', delivery };
}

/** A click anew sends nothing either while the last merge may still happen. */
function outcome({ by, approval, front, sent }: MergeFacts): MergeReason | undefined {
  const isOut = by === 'captain' && !approval && front?.status !== 'standing' && sent === 'recent';
  return isOut ? { gate: 'outcome' } : undefined;
}

function leave(facts: MergeFacts): MergeReason | undefined {
  const lost = facts.approval ? lostGround(facts.approval, facts) : lostLeave(facts);
  return lost && { gate: 'leave', lost };
}

/** A click rests on nothing but itself; a merge that has left is read back, whatever it rested on. */
function lostGround(
  { status, issuer, fromWords, attempt }: MergeAuthorization,
  { autonomy, isCardUp, passed }: MergeFacts,
): LeaveLost | undefined {
  if (status !== 'standing') return 'ended';
  if (attempt) return undefined;
  if (fromWords && passed === undefined) return 'words-gone';
  if (issuer !== 'autonomy') return undefined;
  if (!autonomy) return 'asks-first';
  return isCardUp ? undefined : 'card-gone';
}

function lostLeave({ by, front, sent, autonomy, passed }: MergeFacts): LeaveLost | undefined {
  if (by === undefined || by === 'captain') return undefined;
  if (sent !== undefined) return 'unread';
  // The app's own approval is the same leave as this one.
  if (front?.status === 'standing' && !autonomy) return 'approved-asks-first';
  if (front?.status === 'standing') return front.issuer === 'autonomy' ? undefined : 'approved';
  if (front?.holds) return 'taken-back';
  return autonomy || (by === 'steerwright' && passed?.includes('asks-first')) ? undefined : 'asks-first';
}

function version({ head, agreed }: MergeFacts): MergeReason | undefined {
  const isSame = head === undefined || agreed === undefined || head === agreed;
  return isSame ? undefined : { gate: 'version', head, agreed };
}

function checks({ checks: facts, passed }: MergeFacts): MergeReason | undefined {
  const hold = facts && !passed?.includes('checks') ? checksHold(facts) : undefined;
  return hold && { gate: 'checks', ...hold };
}

/** The captain answers by their click what they were asked of the task's own change. */
function questions(facts: MergeFacts): MergeReason | undefined {
  const { by, isReviewed, question, passed } = facts;
  const isAnswered = by === undefined || (isClick(facts) && !isReviewed);
  if (question === undefined || isAnswered || passed?.includes('decisions')) return undefined;
  return { gate: 'questions', card: question };
}

/** Careful work needs the captain's click, or a review that passed this very version. */
function review(facts: MergeFacts): MergeReason | undefined {
  const { by, isReviewed, rigor, head, agreed } = facts;
  if (rigor !== 'reviewed' || by === undefined || isClick(facts) || isReviewed) return undefined;
  const version = head ?? agreed;
  const { verdict, heads } = facts.review;
  const isPassed = verdict === 'pass' && (version === undefined || heads.includes(version));
  return isPassed ? undefined : { gate: 'review' };
}
