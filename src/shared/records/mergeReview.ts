import { z } from 'zod';

/** A prepared merge of a change that is not the task's own, at exactly the version that was read. */
export const mergeReviewSchema = z.looseObject({
  id: z.string(),
  /** The code host's kind. */
  kind: z.string(),
  host: z.string(),
  owner: z.string(),
  name: z.string(),
  number: z.number(),
  headSha: z.string(),
  base: z.string(),
  branch: z.string(),
  /** The merge way, such as "squash". */
  method: z.string().optional(),
  title: z.string(),
  at: z.number(),
  /** It merges past the branch's rules, once. */
  skipRules: z.literal(true).optional(),
  /** When a merge past the rules left: it never leaves again. */
  sentAt: z.number().optional(),
  receipt: z
    .looseObject({
      head: z.string(),
      sha: z.string().optional(),
      at: z.number(),
      by: z.literal('captain').optional(),
    })
    .optional(),
});
export type MergeReview = z.infer<typeof mergeReviewSchema>;
