import { z } from 'zod';

/** What the captain fills in or ticks under a card about secrets. It has no room for a value: the window alone holds one. */
export const secretFormSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('fields'),
    fields: z.array(
      z.object({
        id: z.string(),
        name: z.string(),
        place: z.string().optional(),
        /** The version of the saved secret that it replaces. */
        replaces: z.int().positive().optional(),
      }),
    ),
  }),
  z.object({
    kind: z.literal('picks'),
    rows: z.array(
      z.object({
        id: z.string(),
        name: z.string(),
        /** Why it can't be brought. */
        cannot: z.enum(['empty', 'too-large', 'not-text']).optional(),
      }),
    ),
  }),
]);
export type SecretForm = z.infer<typeof secretFormSchema>;
