import { z } from 'zod';

export const keptJobCheckSchema = z.object({
  at: z.number(),
  outcome: z.enum(['running', 'not-running', 'unreachable']),
});
export type KeptJobCheck = Readonly<z.infer<typeof keptJobCheckSchema>>;

/** How a removal went that didn't finish. */
export const removeFailedSchema = z.object({
  at: z.number(),
  outcome: z.enum(['failed', 'unreachable']),
  exitCode: z.int().optional(),
});

/** A job that outlived its task, as the captain sees it. */
export const keptJobViewSchema = z.object({
  id: z.string(),
  label: z.string(),
  /** Null for the computer of the home. */
  computer: z.string().nullable(),
  computerName: z.string(),
  /** The system account that it runs under. */
  account: z.string(),
  task: z.string(),
  key: z.string(),
  at: z.number(),
  checked: keptJobCheckSchema.optional(),
  removeFailed: removeFailedSchema.optional(),
});
export type KeptJobView = Readonly<z.infer<typeof keptJobViewSchema>>;

export const keptJobsViewSchema = z.object({ jobs: z.array(keptJobViewSchema) });
export type KeptJobsView = Readonly<z.infer<typeof keptJobsViewSchema>>;
