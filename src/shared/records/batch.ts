import { z } from 'zod';
import type { Delivery } from './workShape.ts';

/** How every branch of a batch that the app pushes begins, so that people and rules can name them. */
export const BATCH_BRANCH_PREFIX = 'ambrovex-batch/';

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
  /** The branch of the change that it is built on, and that change's task. */
  base: z.string().optional(),
  after: z.string().optional(),
  /** It mends a held batch: that batch's version, and the batch it was made on. */
  fix: z.literal(true).optional(),
  heldBase: z.string().optional(),
  onBatch: z
    .object({ head: z.string(), members: z.array(z.object({ taskId: z.string(), head: z.string() })) })
    .optional(),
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
});
export type BatchHold = z.infer<typeof batchHoldSchema>;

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
