import { z } from 'zod';
import { INTELLIGENCE_LEVELS } from './workShape.ts';

/** The levels that models are placed in. */
export const SLOTS = INTELLIGENCE_LEVELS;
export const slotSchema = z.enum(SLOTS);
export type Slot = z.infer<typeof slotSchema>;

const choice = z.object({ slot: slotSchema, value: z.string() });

/** One model as the levels show it. */
export const slotModelViewSchema = z.object({
  provider: z.string(),
  providerLabel: z.string(),
  id: z.string(),
  label: z.string(),
  slots: z.array(slotSchema),
  pinned: z.boolean().optional(),
  isNew: z.literal(true).optional(),
  /** Where it runs, when that is not here. */
  place: z.string().optional(),
  reasoning: z.object({ levels: z.array(z.string()), chosen: z.array(choice) }).optional(),
  speed: z.object({ speeds: z.array(z.string()), chosen: z.array(choice) }).optional(),
});
export type SlotModelView = z.infer<typeof slotModelViewSchema>;

export const modelSlotsViewSchema = z.object({
  models: z.array(slotModelViewSchema),
  /** The models reachable by name only. */
  byName: z.array(slotModelViewSchema),
});
export type ModelSlotsView = z.infer<typeof modelSlotsViewSchema>;
