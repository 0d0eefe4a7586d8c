import { z } from 'zod';

/** One thing that a task waits for. */
export const taskWaitSchema = z.object({
  id: z.string(),
  kind: z.string(),
  label: z.string(),
  /** When the wait began, where that is known. */
  since: z.number().optional(),
});
export type TaskWait = z.infer<typeof taskWaitSchema>;

/** The line of waits at whose head a task stands. */
export const taskWaitChainSchema = z.object({
  /** The key of the task that is waited on. */
  on: z.string(),
  /** Where the line stops, when that is further on. */
  end: z.string().optional(),
  update: z.boolean().optional(),
  until: z.number().optional(),
});
export type TaskWaitChain = z.infer<typeof taskWaitChainSchema>;
