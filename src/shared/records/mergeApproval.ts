import { z } from 'zod';

/** What a kept merge can wait on. */
export const MERGE_WAITS = [
  'checks',
  'conflict',
  'repair',
  'evidence',
  'guidance',
  'outcome',
  'questions',
] as const;
export type MergeWaitReason = (typeof MERGE_WAITS)[number];

const mergeWaitSchema = z.looseObject({ on: z.enum(MERGE_WAITS), head: z.string() });

/** The change that an approval is bound to. */
export const approvalTargetSchema = z.looseObject({
  /** Absent for a pushed branch that has no pull request. */
  prNumber: z.number().optional(),
  owner: z.string(),
  name: z.string(),
  host: z.string(),
  delivery: z.string(),
  branch: z.string(),
  repoId: z.string(),
});
export type ApprovalTarget = z.infer<typeof approvalTargetSchema>;

export const REPAIR_IMPACTS = ['none', 'changed-work', 'unknown'] as const;
export type RepairImpact = (typeof REPAIR_IMPACTS)[number];

/** An accepted repair, which moved an approval on to a newer version. */
const mergeRepairStepSchema = z.looseObject({
  fromHead: z.string(),
  toHead: z.string(),
  newBase: z.string(),
  impact: z.enum(REPAIR_IMPACTS),
  changedPaths: z.array(z.string()),
  evidence: z.string(),
  validation: z.unknown().optional(),
  generation: z.number(),
  at: z.number(),
});
export type MergeRepairStep = z.infer<typeof mergeRepairStepSchema>;

/** A merge request that left, as long as nobody knows what came of it. */
const mergeAttemptSchema = z.looseObject({
  token: z.string(),
  head: z.string(),
  at: z.number(),
  /** The host's own task of the merge, where its merges name no version. */
  task: z.string().optional(),
});
export type MergeAttempt = z.infer<typeof mergeAttemptSchema>;

/** A place in a line, of the code host's or of the project's own, that has to be given up. */
const queueApprovalRemovalSchema = z.looseObject({ target: approvalTargetSchema, head: z.string() });
export type QueueApprovalRemoval = z.infer<typeof queueApprovalRemovalSchema>;

/** What a change does at one version, to compare another one with. */
export const changeReadingSchema = z.looseObject({
  head: z.string(),
  base: z.string(),
  /** Each path with the digest of what the change does there. */
  paths: z.record(z.string(), z.string()),
  at: z.number().optional(),
});
export type ChangeReading = z.infer<typeof changeReadingSchema>;

export const APPROVAL_STATES = ['standing', 'consumed', 'invalidated', 'revoked', 'superseded'] as const;
export type ApprovalState = (typeof APPROVAL_STATES)[number];

const approvalFields = {
  id: z.string(),
  version: z.literal(1),
  status: z.enum(APPROVAL_STATES),
  issuer: z.enum(['captain', 'autonomy']),
  /** Taken from the captain's recorded words, not from a click. */
  fromWords: z.boolean().optional(),
  at: z.number(),
  /** The version that the card's checks were read at. */
  approvedHead: z.string(),
  lineage: z.array(mergeRepairStepSchema),
  card: z.looseObject({ id: z.string(), offerId: z.string(), actionId: z.string() }),
  target: approvalTargetSchema,
  /** The prepared merge of a change that is not the task's own. */
  review: z.looseObject({ id: z.string() }).optional(),
  /** The task goes on after this merge. */
  continues: z.literal(true).optional(),
  /** The captain lets it go ahead although parts are open. */
  proceedWithOpen: z.literal(true).optional(),
  /** The failed checks that the card showed when the captain clicked "Merge anyway"; they pass at that version alone. */
  passedChecks: z.array(z.string()).optional(),
  /** Raised when the approval is replaced in place. */
  generation: z.number(),
  changeReading: changeReadingSchema.optional(),
  waiting: mergeWaitSchema.optional(),
  retryAt: z.number().optional(),
  attempt: mergeAttemptSchema.optional(),
  /** Attempts of ended approvals, which the next one of the same pull request reads back first. */
  unsettled: z.array(mergeAttemptSchema).optional(),
  /** The captain's newer words to the crewmate: the newest mark, and the newest whose impact was declared. */
  guidance: z.looseObject({ latest: z.number(), declared: z.number(), at: z.number().optional() }).optional(),
  /** A repair of unknown impact, and who judges it. */
  undecided: z
    .looseObject({
      /** What joins the lineage once the work is found to be as it was. */
      repair: mergeRepairStepSchema.optional(),
      assessment: z.looseObject({
        taskId: z.string(),
        at: z.number().optional(),
        verdict: z.string().optional(),
      }),
    })
    .optional(),
  receipt: z.looseObject({ head: z.string(), sha: z.string().optional() }).optional(),
  /** Its end leaves the task's merges to the captain's next click. */
  holds: z.boolean().optional(),
  reason: z.string().optional(),
  queueRemovals: z.array(queueApprovalRemovalSchema).optional(),
} as const;

/** An approval that waits behind another one of its task. */
const queuedApprovalSchema = z.looseObject(approvalFields);

/**
 * The captain's kept yes to one merge, or the app's own on a task that may merge by itself. It is bound to one version of
 * one change, and moves on to a later version only by repairs that left the work as it was.
 */
export const mergeAuthorizationSchema = z.looseObject({
  ...approvalFields,
  /** The task's other approvals, in order. */
  queued: z.array(queuedApprovalSchema).optional(),
});
export type MergeAuthorization = z.infer<typeof mergeAuthorizationSchema>;

interface WithApproval {
  readonly mergeAuthorization?: MergeAuthorization | undefined;
}

/** The approval in front, while it stands. */
export function standingAuthorization(
  delivery: WithApproval | null | undefined,
): MergeAuthorization | undefined {
  const front = delivery?.mergeAuthorization;
  return front?.status === 'standing' ? front : undefined;
}

/** The version that an approval covers now. */
export function candidateHead({
  approvedHead,
  lineage,
}: {
  readonly approvedHead: string;
  readonly lineage: readonly { readonly toHead: string }[];
}): string {
  return lineage.at(-1)?.toHead ?? approvedHead;
}

/** All approvals that a task keeps, the one in front first. */
export function approvalsOf(delivery: WithApproval | null | undefined): readonly MergeAuthorization[] {
  const front = delivery?.mergeAuthorization;
  return front === undefined ? [] : [front, ...(front.queued ?? [])];
}

/** The standing approval, in front or in line, that covers a version. */
export function coveringApproval(
  delivery: WithApproval | null | undefined,
  head: string,
): MergeAuthorization | undefined {
  return approvalsOf(delivery).find(
    (approval) => approval.status === 'standing' && candidateHead(approval) === head,
  );
}

/**
 * The record with a queued approval in front. The one that was there takes its place in line, or is let go where it has
 * ended. What is still to be taken out of a host's queue stays with the front.
 */
export function putInFront(
  { queued = [], queueRemovals, ...old }: MergeAuthorization,
  index: number,
  keepsOld = true,
): MergeAuthorization {
  const next = queued[index];
  if (next === undefined) throw new RangeError(`No approval waits at place ${index}.`);
  const others = queued.filter((_, place) => place !== index);
  const line = keepsOld ? [old, ...others] : others;
  return {
    ...next,
    ...(line.length > 0 && { queued: line }),
    ...(queueRemovals && { queueRemovals }),
  };
}

export function sameRemoval(one: QueueApprovalRemoval, other: QueueApprovalRemoval): boolean {
  const { prNumber, owner, name, host, delivery, branch, repoId } = one.target;
  const { target } = other;
  return (
    one.head === other.head &&
    prNumber === target.prNumber &&
    owner === target.owner &&
    name === target.name &&
    host === target.host &&
    delivery === target.delivery &&
    branch === target.branch &&
    repoId === target.repoId
  );
}
