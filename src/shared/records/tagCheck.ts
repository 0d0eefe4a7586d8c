import { z } from 'zod';

const reach = z.enum(['open', 'every']);
export type TagCheckReach = z.infer<typeof reach>;

export const tagCheckChangeSchema = z.discriminatedUnion('op', [
  z.strictObject({ op: z.literal('start'), projectId: z.string(), reach }),
  z.strictObject({ op: z.literal('stop'), projectId: z.string() }),
]);
export type TagCheckChange = z.infer<typeof tagCheckChangeSchema>;

/** How a project's tasks are tagged by themselves. */
export const tagCheckViewSchema = z.object({
  projectId: z.string(),
  /** New tasks are tagged. */
  isOn: z.boolean(),
  /** The outside model that answers; nothing while the person's own models do. */
  answerer: z.string().optional(),
  /** The requests that a check of its existing tasks makes. */
  requests: z.object({ open: z.int(), every: z.int() }),
  running: z.object({ reach, done: z.int(), of: z.int() }).optional(),
  /** How many tasks the last check judged. */
  checked: z.int().optional(),
});
export type TagCheckView = z.infer<typeof tagCheckViewSchema>;
