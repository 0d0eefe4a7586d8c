import { z } from 'zod';
import { knowledgeKindSchema } from './knowledge.ts';

/** The most entries that are listed of what one task's work used. */
export const KNOWLEDGE_TASK_USES = 50;

/** What every read of knowledge answers in a build that has none. */
export const KNOWLEDGE_OFF = 'Knowledge is not part of this build.';

export const knowledgeUnavailableSchema = z.object({ state: z.literal('unavailable'), reason: z.string() });

export const knowledgeUsesSchema = z.discriminatedUnion('state', [
  z.object({
    state: z.literal('ready'),
    /** Newest first, each entry and revision once. */
    uses: z
      .array(
        z.object({
          id: z.string(),
          kind: knowledgeKindSchema,
          revision: z.int(),
          title: z.string(),
          at: z.number(),
        }),
      )
      .max(KNOWLEDGE_TASK_USES),
    total: z.int().min(0),
  }),
  knowledgeUnavailableSchema,
]);
export type KnowledgeUses = z.infer<typeof knowledgeUsesSchema>;
