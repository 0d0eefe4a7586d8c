import { z } from 'zod';

const counts = {
  input: z.number().optional(),
  output: z.number().optional(),
  cacheRead: z.number().optional(),
  cacheWrite: z.number().optional(),
  reasoning: z.number().optional(),
  /** In US dollars. */
  cost: z.number().optional(),
  /** Whether the client reported the cost itself or it was worked out from the listed prices. */
  costSource: z.enum(['claude', 'listed-prices']).optional(),
};

/** One model's own share of a turn. */
export const zwModelUsageSchema = z.object({ model: z.string(), ...counts });
export type ZwModelUsage = z.infer<typeof zwModelUsageSchema>;

/**
 * What a turn or a call used. An absent count is unknown, never zero, and an empty record means that
 * something was charged whose counts nobody told.
 */
export const zwUsageSchema = z.object({ ...counts, models: z.array(zwModelUsageSchema).optional() });
export type ZwUsage = z.infer<typeof zwUsageSchema>;
