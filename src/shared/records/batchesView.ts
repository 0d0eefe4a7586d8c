import { z } from 'zod';
import { mergeWaysSchema } from '../forge/forgeKinds.ts';
import { batchHoldSchema } from './batch.ts';

const shownTask = { taskId: z.string(), key: z.string(), title: z.string() };

/** How one project's batches stand, for people. */
export const batchesViewSchema = z.object({
  repoId: z.string(),
  /** The project's name. */
  name: z.string(),
  /** How many approved changes wait for the next batch. */
  waiting: z.int(),
  /** The merges that the project allows, once they were read. */
  ways: mergeWaysSchema.optional(),
  open: z
    .object({
      /** Its pull request, as the code host labels it. */
      label: z.string(),
      url: z.string().optional(),
      members: z.array(z.object(shownTask)),
      hold: batchHoldSchema.optional(),
      /** Who repairs what holds it: with a change in the batch itself, or with one that is on its way. */
      repair: z.object({ ...shownTask, own: z.boolean(), fixing: z.boolean() }).nullable(),
    })
    .optional(),
  /** Those that ended in the last day, the newest first. */
  finished: z.array(z.object({ label: z.string(), outcome: z.enum(['merged', 'closed']), at: z.number() })),
});
export type BatchesView = z.infer<typeof batchesViewSchema>;
