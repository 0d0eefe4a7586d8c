// Waits for updates of the app.

import { z } from 'zod';

/** Which build of the app a computer runs. Never a path: one computer's means nothing on another. */
export const sourceIdentitySchema = z.object({
  computer: z.string(),
  version: z.string().nullable(),
  commit: z
    .string()
    .regex(/^[0-9a-f]{40,64}$/)
    .nullable(),
  mutable: z.boolean(),
});
export type SourceIdentity = z.infer<typeof sourceIdentitySchema>;

/** What the crew's work does around this computer's own update. */
export const updateWorkSchema = z.object({
  /** Running work stops where nothing is lost; after the restart, each turn that it stopped starts again. */
  state: z.enum(['saving', 'resuming']),
  /** The titles of the tasks that are waited for. */
  tasks: z.array(z.string()),
});
export type UpdateWork = z.infer<typeof updateWorkSchema>;
