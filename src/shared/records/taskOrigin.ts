import { z } from 'zod';

/** What caused a task, as it was known when the task was filed. */
export const savedOriginSchema = z.discriminatedUnion('kind', [
  /** A message of the captain. */
  z.object({ kind: z.literal('asked'), askId: z.string() }),
  /** The name is kept for the time after the automation is gone. */
  z.object({ kind: z.literal('automation'), ruleId: z.string(), name: z.string().optional() }),
  /** Another task's report. */
  z.object({ kind: z.literal('report'), taskId: z.string() }),
  /** The captain's click on a card, with the words written beside it. */
  z.object({
    kind: z.literal('chose'),
    choice: z.string(),
    card: z.string().optional(),
    written: z.string().optional(),
  }),
]);
export type SavedOrigin = z.infer<typeof savedOriginSchema>;

const at = z.number();
/** How many tasks lie between a task and the one that these words started; 0 for the task itself. */
const through = z.int().min(0);

/** Where a task's work came from, as its cards say it. */
export const taskOriginLineSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('asked'), at, text: z.string(), through }),
  z.object({ kind: z.literal('automation'), at, name: z.string(), through }),
  z.object({
    kind: z.literal('chose'),
    at,
    choice: z.string(),
    card: z.string(),
    text: z.string(),
    through,
  }),
  /** Nobody asked for the work in words, but a message was aimed at it. */
  z.object({ kind: z.literal('said'), at, text: z.string(), through }),
  /** No words anywhere: the nearest task that it came from. */
  z.object({ kind: z.literal('from'), at, key: z.string(), title: z.string() }),
]);
export type TaskOriginLine = z.infer<typeof taskOriginLineSchema>;
