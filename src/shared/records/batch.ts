import { z } from 'zod';
import { mergeWaysSchema } from '../forge/forgeKinds.ts';
import type { Delivery } from './workShape.ts';

/** How every branch of a batch that the app pushes begins, so that people and rules can name them. */
export const BATCH_BRANCH_PREFIX = 'ambrovex-batch/';

const taskVersionSchema = z.object({ taskId: z.string(), head: z.string() });
/** A task's change at one version. */
export type TaskVersion = z.infer<typeof taskVersionSchema>;

const writtenVersionSchema = taskVersionSchema.extend({ commit: z.string() });
/** A change at one version, and the commit written for it in a batch. */
export type WrittenVersion = z.infer<typeof writtenVersionSchema>;

/** A version of a batch, and the changes that it carried. */
const batchVersionSchema = z.object({ head: z.string(), members: z.array(taskVersionSchema) });
export type BatchVersion = z.infer<typeof batchVersionSchema>;

/** An approved change that waits to go in with others. */
export const batchChangeSchema = z.object({
  taskId: z.string(),
  branch: z.string(),
  head: z.string(),
  title: z.string(),
  body: z.string(),
  /** When it was approved. */
  at: z.number(),
  /** A pull request of its own. */
  number: z.int().optional(),
  /** The branch of the change that it is built on, that change's task, and the version it was built on. */
  base: z.string().optional(),
  after: z.string().optional(),
  baseHead: z.string().optional(),
  /** It mends a held batch, and was first tried on that version of it. */
  fix: z.literal(true).optional(),
  heldBase: z.string().optional(),
  /** The version of an open batch that it was built anew on. */
  onBatch: batchVersionSchema.optional(),
  /** Its place in a batch that was closed unmerged; such changes go first. */
  returned: z.int().optional(),
});
export type BatchChange = z.infer<typeof batchChangeSchema>;

export const batchMemberSchema = batchChangeSchema.extend({
  /** The commit written for it in the batch. */
  commit: z.string(),
});
export type BatchMember = z.infer<typeof batchMemberSchema>;

/** Why a batch does not go in by itself. */
export const batchHoldSchema = z.object({
  at: z.number(),
  /** The batch's version that the hold is about. */
  head: z.string(),
  reason: z.enum(['checks', 'merge-way', 'rules']),
  /** The failed checks, as the host names them. */
  checks: z.array(z.string()),
  /** The host's own words for a merge it refused. */
  detail: z.string().optional(),
  /** Checks of that version that never ran to an end; absent where that is not known. */
  notRun: z.array(z.string()).optional(),
  /** It ends by itself once the host lets the batch in, so each pass reads it again. */
  reread: z.literal(true).optional(),
});
export type BatchHold = z.infer<typeof batchHoldSchema>;

/** Why a change was left out of a batch. */
export const LEFT_OUT_KINDS = [
  'conflict',
  'ahead',
  'moved',
  'nothing',
  'unrelated',
  'behindBase',
  'batchChanged',
  'fixClash',
] as const;

export const leftOutSchema = z.object({
  change: batchChangeSchema,
  kind: z.enum(LEFT_OUT_KINDS),
  /** In English, as a clause after "because". */
  reason: z.string(),
  /** The task of the change ahead that it clashed with. */
  ahead: z.string().optional(),
  /** Another change kept it out, and not its own. */
  clash: z.literal(true).optional(),
  /** Its crewmate has yet to hear of it. */
  untold: z.literal(true).optional(),
});
export type LeftOut = z.infer<typeof leftOutSchema>;

/** A run of a held batch's checks with a fix that nobody approved yet. */
export const batchTrialSchema = z.object({
  /** The task of the fix, and the fix's version. */
  task: z.string(),
  version: z.string(),
  /** The held version with the fix on top. */
  head: z.string(),
  /** The checks that failed on it. */
  failed: z.array(z.string()).optional(),
});
export type BatchTrial = z.infer<typeof batchTrialSchema>;

/** A version of the batch's branch, what it carries, and when it was pushed. */
const batchPushSchema = z.object({
  head: z.string(),
  members: z.array(writtenVersionSchema),
  at: z.number(),
});

export const openBatchSchema = z.object({
  /** Its pull request; absent until the host has opened one. */
  number: z.int().optional(),
  url: z.string().optional(),
  branch: z.string(),
  /** Its version, saved before it is pushed, and the default branch's version under it. */
  head: z.string(),
  base: z.string(),
  /** What its branch was last pushed at, which on the run of a fix is the run's version; absent before the first push. */
  pushed: batchPushSchema.optional(),
  /** What it stood at before that: the host may have merged this just as the newer version arrived. */
  earlier: batchPushSchema.optional(),
  /** A push that left, as long as nobody knows whether it arrived. */
  pushing: batchPushSchema.optional(),
  members: z.array(batchMemberSchema),
  /** When it was formed. */
  at: z.number(),
  hold: batchHoldSchema.optional(),
  /** The task that repairs what holds it. */
  repair: z.string().optional(),
  /** The repairing task whose fix it waits for. */
  awaits: z.string().optional(),
  trial: batchTrialSchema.optional(),
  /** Its members or their words changed: it must be combined anew. */
  stale: z.literal(true).optional(),
  /** Since when its host doesn't let it merge although its checks passed. */
  blockedSince: z.number().optional(),
  /** When its host last refused to merge it at this version. */
  refusedAt: z.number().optional(),
  /** Its pull request's title or description is still that of an earlier version. */
  undescribed: z.literal(true).optional(),
  /**
   * A merge that was sent at this version and has no answer: whether the host said that it took it, and its name for the
   * merge's task.
   */
  unconfirmed: z
    .object({ head: z.string(), taken: z.literal(true).optional(), mergeTask: z.string().optional() })
    .optional(),
  /** The version that the host's own merge queue holds. */
  queued: z.string().optional(),
  /** The held version whose failed checks passed when they ran again. */
  passed: z.string().optional(),
});
export type OpenBatch = z.infer<typeof openBatchSchema>;

/** A change that was taken out of a held batch. Its approval stands, and that version is in no batch again. */
export const batchSendBackSchema = taskVersionSchema.extend({
  reason: z.string(),
  at: z.number(),
  /** The batch's pull request, and its failed checks and those that never ran to an end. */
  number: z.int().optional(),
  failed: z.array(z.string()),
  notRun: z.array(z.string()).optional(),
});
export type BatchSendBack = z.infer<typeof batchSendBackSchema>;

/** A change whose crewmate was told to build it anew on an open batch. */
export const batchRebuildSchema = taskVersionSchema.extend({
  /** The batch's branch, and its version with what it carried. */
  branch: z.string(),
  batch: batchVersionSchema,
  at: z.number(),
});
export type BatchRebuild = z.infer<typeof batchRebuildSchema>;

/** A change that merged with its batch. */
export const batchReceiptSchema = taskVersionSchema.extend({
  /** Its commit in the batch, and the batch's pull request. */
  sha: z.string(),
  number: z.int(),
  at: z.number(),
  /** Its task knows, and has closed or goes on. */
  heard: z.literal(true).optional(),
});
export type BatchReceipt = z.infer<typeof batchReceiptSchema>;

export const finishedBatchSchema = z.object({
  number: z.int().optional(),
  branch: z.string(),
  outcome: z.enum(['merged', 'closed']),
  at: z.number(),
});

/** Everything about one project's batches. It is this home's own: nothing of it is written where the project lives. */
export const batchRecordSchema = z.object({
  line: z.array(batchChangeSchema),
  open: openBatchSchema.optional(),
  leftOut: z.array(leftOutSchema),
  /** The versions at which a batch was held, newest first, and what each carried. */
  held: z.array(z.string()),
  heldMembers: z.record(z.string(), z.array(writtenVersionSchema)).optional(),
  /** The tasks that declared a fix; what commit each named; on which held version each was first tried. */
  fixes: z.array(z.string()).optional(),
  fixHeads: z.record(z.string(), z.string()).optional(),
  fixBases: z.record(z.string(), z.string()).optional(),
  rebuilds: z.array(batchRebuildSchema).optional(),
  sentBack: z.array(batchSendBackSchema).optional(),
  receipts: z.array(batchReceiptSchema),
  finished: z.array(finishedBatchSchema).optional(),
  /** The merges that the project allowed when they were last read. */
  ways: mergeWaysSchema.optional(),
});
export type BatchRecord = z.infer<typeof batchRecordSchema>;

export const EMPTY_BATCH_RECORD: BatchRecord = { line: [], leftOut: [], held: [], receipts: [] };

/** What becomes of a held batch, said of the version that it is held at. */
export const batchAnswerSchema = z.discriminatedUnion('action', [
  z.object({ action: z.literal('try-again'), head: z.string() }),
  z.object({
    action: z.literal('send-back'),
    head: z.string(),
    changes: z.array(z.object({ taskId: z.string(), reason: z.string().trim().min(1) })).min(1),
  }),
]);
export type BatchAnswer = z.infer<typeof batchAnswerSchema>;

/** Where one version of a task's change stands in its project's batches. */
export type BatchPlace =
  | { readonly state: 'waiting'; readonly place: 'line' }
  | {
      readonly state: 'in-batch';
      /** The batch's pull request, once it is open. */
      readonly number?: number;
      readonly url?: string;
      readonly hold?: BatchHold;
      /** No other change is in the batch. */
      readonly alone: boolean;
    }
  /** It is a fix, and the held batch's checks failed with it. */
  | { readonly state: 'failed'; readonly checks: readonly string[]; readonly url?: string }
  | ({
      readonly state: 'left-out';
      readonly rebuild?: { readonly head: string; readonly branch: string };
    } & Pick<LeftOut, 'kind' | 'reason' | 'ahead'>)
  | { readonly state: 'sent-back'; readonly sendBack: BatchSendBack }
  | { readonly state: 'merged'; readonly receipt: BatchReceipt };

/** A place as the task's record keeps it and people read it. */
export const batchStatusSchema = z.looseObject({
  kind: z.enum(['waiting', 'in-batch', 'failed']),
  words: z.string(),
  /** The batch's pull request. */
  link: z.string().optional(),
  /** The batch is held. */
  held: z.literal(true).optional(),
});
export type BatchStatus = z.infer<typeof batchStatusSchema>;

/** A change whose batch failed moves only once its crewmate has mended it. */
export function waitsInLine(status: BatchStatus | undefined): boolean {
  return status !== undefined && status.kind !== 'failed';
}

interface HostedProject {
  /** The kind of its code host; "git" for a plain Git server, null where there is none. */
  readonly forgeKind: string | null;
}

/** Whether the app can combine approved changes into one pull request there. A plain Git server has none. */
export function hostTakesBatches({ forgeKind }: HostedProject): boolean {
  return forgeKind !== null && forgeKind !== 'git';
}

/** Whether a project's approved changes are combined into pull requests of the person's own. */
export function ownsBatches(delivery: Delivery, project: HostedProject): boolean {
  return delivery === 'queue-pr' && hostTakesBatches(project);
}
