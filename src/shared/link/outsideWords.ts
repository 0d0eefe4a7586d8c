import { z } from 'zod';

/** How long the words of some fences may be kept. */
export const outsideWordsRuleSchema = z.strictObject({
  labels: z.array(z.string().max(64)).max(64).readonly(),
  keptDays: z.number().nonnegative(),
});
export type OutsideWordsRule = Readonly<z.infer<typeof outsideWordsRuleSchema>>;

/** What has to go from saved conversations: the words that a rule lets nobody keep at a moment, and what was read of files. */
export const dueWordsSchema = z.strictObject({
  /** When the first of them was read: no file that was written last before that holds any. */
  since: z.number(),
  rules: z
    .array(z.strictObject({ rule: outsideWordsRuleSchema, at: z.number() }))
    .max(64)
    .readonly(),
  /** The names of files from outside that have to go, which no other file has. */
  files: z
    .array(
      z
        .string()
        .max(255)
        .regex(/^[\w-][\w.-]*$/),
    )
    .max(10_000)
    .readonly(),
});
export type DueWords = Readonly<z.infer<typeof dueWordsSchema>>;

/**
 * What became of one saved conversation: words were taken out, nothing due was there, somebody is at work in it, or its
 * files are gone.
 */
export const cleanedSchema = z.enum(['changed', 'unchanged', 'waiting', 'gone']);
export type Cleaned = z.infer<typeof cleanedSchema>;

export const conversationIdsSchema = z.array(z.string().max(255)).max(10_000).readonly();
