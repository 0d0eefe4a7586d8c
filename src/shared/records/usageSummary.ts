import { z } from 'zod';

export const TOKEN_CATEGORIES = ['input', 'output', 'cacheRead', 'cacheWrite'] as const;
export type TokenCategory = (typeof TOKEN_CATEGORIES)[number];

/** A sum of usage records. What nobody reported is unknown, never a measured zero. */
export const usageAmountSchema = z.object({
  records: z.int(),
  /** The tokens of the categories that were reported. */
  tokens: z.number(),
  /** How many of the records reported each category. */
  tokenReported: z.object({
    input: z.int(),
    output: z.int(),
    cacheRead: z.int(),
    cacheWrite: z.int(),
  }),
  /** How many of the records carry a cost. */
  priced: z.int(),
  /** In US dollars; null when none carries one. */
  cost: z.number().nullable(),
});
export type UsageAmount = z.infer<typeof usageAmountSchema>;

export const usageQuerySchema = z.strictObject({
  period: z.enum(['7d', '30d', 'all']),
  scope: z.enum(['all', 'task', 'steerwright', 'other']),
});
export type UsageQuery = z.infer<typeof usageQuerySchema>;
export const DEFAULT_USAGE_QUERY: UsageQuery = { period: '30d', scope: 'all' };

const amount = usageAmountSchema;
const project = z.object({ id: z.string(), name: z.string() });

const usageWhereSchema = z.object({
  steerwright: amount,
  projects: z.array(
    z.object({
      /** Null when the task's project cannot be read. */
      project: project.nullable(),
      amount,
      /** The kind is null for work that was never sorted. */
      kinds: z.array(z.object({ kind: z.string().nullable(), amount })),
    }),
  ),
  other: amount,
});
export type UsageWhere = z.infer<typeof usageWhereSchema>;

const usageTaskSchema = z.object({ key: z.string(), title: z.string(), project: project.nullable() });

export const usageSummarySchema = z.object({
  query: usageQuerySchema,
  total: amount,
  /** When the earliest counted record was made. */
  since: z.number().nullable(),
  /** One entry a local calendar date. */
  days: z.array(z.object({ date: z.string(), amount })),
  models: z.array(
    z.object({
      id: z.string(),
      provider: z.string(),
      providerName: z.string(),
      name: z.string(),
      /** An older record that names its model loosely. */
      attribution: z.literal('recorded').optional(),
      amount,
      where: usageWhereSchema,
    }),
  ),
  places: z.array(
    z.discriminatedUnion('kind', [
      z.object({ kind: z.literal('task'), task: usageTaskSchema, amount }),
      z.object({ kind: z.literal('steerwright'), amount }),
      z.object({ kind: z.literal('other'), amount }),
    ]),
  ),
  where: usageWhereSchema,
  /** Tasks that finished with a crewmate, in the period and ever. */
  finished: z.int(),
  finishedEver: z.int(),
});
export type UsageSummary = z.infer<typeof usageSummarySchema>;

/** The most tasks that one read lists. */
export const USAGE_TASKS_MAX = 500;
export const usageTasksQuerySchema = usageQuerySchema.extend({ limit: z.int().min(1).max(USAGE_TASKS_MAX) });
export type UsageTasksQuery = z.infer<typeof usageTasksQuerySchema>;

export const usageTasksSchema = z.object({
  query: usageQuerySchema.extend({ limit: z.int() }),
  tasks: z.array(z.object({ id: z.string(), task: usageTaskSchema, createdAt: z.number(), amount })),
  /** How many tasks match in all. */
  matching: z.int(),
});
export type UsageTasks = z.infer<typeof usageTasksSchema>;

/** What each task charged in the period has cost in it. */
export const usageTaskCostsSchema = z.object({
  query: usageQuerySchema,
  tasks: z.array(
    z.object({
      id: z.string(),
      key: z.string(),
      /** In US dollars; null when none of its records carries a cost. */
      cost: z.number().nullable(),
      /** Some of its records carry no cost. */
      partial: z.boolean(),
    }),
  ),
});
export type UsageTaskCosts = z.infer<typeof usageTaskCostsSchema>;
