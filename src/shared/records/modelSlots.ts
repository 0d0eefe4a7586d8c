import { z } from 'zod';
import { INTELLIGENCE_LEVELS } from './workShape.ts';

/** At which levels of work each model stands. A key is the model's provider, "/" and its id. */
export const modelSlotsSchema = z.object({
  version: z.literal(1),
  /** An empty list is a model that the person switched off. */
  assignments: z.record(z.string(), z.array(z.enum(INTELLIGENCE_LEVELS))),
  /** Every model that was ever offered; only a new one is placed by the app. */
  seen: z.array(z.string()),
  /** The models that no account lists any more, and whose levels the newest of their family has taken over. */
  followed: z.array(z.string()).optional(),
});
export type ModelSlotsRecord = z.infer<typeof modelSlotsSchema>;

export const EMPTY_MODEL_SLOTS: ModelSlotsRecord = { version: 1, assignments: {}, seen: [] };
