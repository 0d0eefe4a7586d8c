import { z } from 'zod';

/** A commit of git, in whichever of its two lengths. */
export const commitSchema = z.string().regex(/^[0-9a-f]{40,64}$/);

/** Which build something happened on. It never carries a path: one computer's means nothing on another. */
export const sourceIdentitySchema = z.object({
  computer: z.string(),
  version: z.string().nullable(),
  /** Nothing where it can't be named. */
  commit: commitSchema.nullable(),
  /** Whether the source that runs can change under the app. */
  mutable: z.boolean(),
});
export type SourceIdentity = z.infer<typeof sourceIdentitySchema>;
