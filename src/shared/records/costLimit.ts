import { z } from 'zod';

/** What a task may cost before it asks, where nobody chose another amount. */
export const COST_LIMIT_DEFAULT_USD = 50;

/** What a task may cost before it asks the captain: an amount, or as much as it takes. */
export const costLimitSchema = z.union([
  z.strictObject({ usd: z.number().positive().max(1_000_000) }),
  z.strictObject({ none: z.literal(true) }),
]);
export type CostLimit = z.infer<typeof costLimitSchema>;

export const DEFAULT_COST_LIMIT: CostLimit = { usd: COST_LIMIT_DEFAULT_USD };

/** What a task has cost, and the limit that holds for it. Parts count with the task that they belong to. */
export const taskCostSchema = z.object({
  usd: z.number(),
  /** How many calls had no price. */
  unpriced: z.int(),
  limit: costLimitSchema,
  /** Who set the limit. */
  source: z.enum(['task', 'project', 'app']),
});
export type TaskCost = z.infer<typeof taskCostSchema>;
