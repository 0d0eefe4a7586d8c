import { z } from 'zod';

/** What came of the captain's delete of words from outside. */
export const deletedWordsSchema = z.object({
  /** The conversations that are clean now. */
  conversations: z.int().nonnegative(),
  /** Those in which somebody works, or whose computer can't be asked: they follow by themselves. */
  waiting: z.int().nonnegative(),
});
export type DeletedWords = Readonly<z.infer<typeof deletedWordsSchema>>;
