import { z } from 'zod';
import { servedModelSchema } from './steerwrightSeat.ts';

/** How hard a model can be asked to think. */
export const REASONING_LEVELS = ['off', 'low', 'medium', 'high', 'xhigh'] as const;
export const reasoningLevelSchema = z.enum(REASONING_LEVELS);
export type ReasoningLevel = z.infer<typeof reasoningLevelSchema>;

/** How fast a model works, where its provider sells that. */
export const CREW_SPEEDS = ['standard', 'fast'] as const;
export const crewSpeedSchema = z.enum(CREW_SPEEDS);
export type CrewSpeed = z.infer<typeof crewSpeedSchema>;

/** The models that go first at their levels, as allowance readings name them, and those of an earlier time. */
export const modelPinsSchema = z.object({
  pins: z.array(servedModelSchema),
  saved: z.array(servedModelSchema),
});
export type ModelPins = z.infer<typeof modelPinsSchema>;
