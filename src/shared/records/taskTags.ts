import { z } from 'zod';

/** Who put a tag on a task or took it off. A decision model never changes what a person or the steerwright set. */
export const TAG_SETTERS = ['captain', 'steerwright', 'decision'] as const;
export type TagSetter = (typeof TAG_SETTERS)[number];

/** A tag that a task carries. */
export const taskTagViewSchema = z.object({
  id: z.string(),
  name: z.string(),
  by: z.enum(TAG_SETTERS),
});
export type TaskTagView = z.infer<typeof taskTagViewSchema>;
