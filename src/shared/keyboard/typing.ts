import { z } from 'zod';

export { TYPING_CONTROL_SELECTOR } from './typingControls.ts';

/** A key that a document did not type with and offers back to the program: the key, never a command. */
export const offeredKeySchema = z.object({
  key: z.string().min(1).max(32),
  code: z.string().max(32),
  meta: z.boolean(),
  ctrl: z.boolean(),
  alt: z.boolean(),
  shift: z.boolean(),
  composing: z.boolean(),
  repeat: z.boolean(),
});
export type OfferedKey = z.infer<typeof offeredKeySchema>;
