import { z } from 'zod';
import { crewSpeedSchema, reasoningLevelSchema } from './crewChoices.ts';
import { servedModelSchema } from './steerwrightSeat.ts';
import { summaryPointSchema } from './summaryPoint.ts';

/**
 * What the home says of a crewmate's conversation, whichever computer holds it. That one adds what it has itself: the folder, the
 * commands, the account.
 */
export const saidCrewmateSchema = z.object({
  backend: z.enum(['claude', 'pi']),
  model: servedModelSchema,
  thinking: z.object({ level: reasoningLevelSchema, quick: z.boolean().optional() }).optional(),
  speed: crewSpeedSchema.optional(),
  instructions: z.string(),
  /** The app's tools that it is served, by their names. */
  tools: z.array(z.string()),
  /** It has these tools alone: no shell, no files, and nothing that its working copy or the person adds. */
  apart: z.literal(true).optional(),
  summaryPoint: summaryPointSchema,
});
export type SaidCrewmate = z.infer<typeof saidCrewmateSchema>;
