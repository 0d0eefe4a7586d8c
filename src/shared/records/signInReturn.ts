import { z } from 'zod';

/** The page that a sign-in shows once its provider has answered, as the computer says that waited for it. */
export const signInReturnSchema = z.object({
  status: z.int().min(100).max(599),
  type: z.string(),
  body: z.string(),
  /** Where it leads on. */
  location: z.string().optional(),
});
export type SignInReturn = z.infer<typeof signInReturnSchema>;
