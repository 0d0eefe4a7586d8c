import { z } from 'zod';

const NOT_TYPED_INTO = [
  'checkbox',
  'radio',
  'range',
  'button',
  'submit',
  'reset',
  'image',
  'color',
  'file',
  'hidden',
].map((type) => `[type="${type}" i]`);

/** Whatever takes typed text, or a key that is being recorded. */
export const TYPING_CONTROL_SELECTOR = [
  'textarea',
  'select',
  '[role="textbox"]',
  '[data-keyboard-typing]',
  '[data-keyboard-recorder]',
  `input:not(${NOT_TYPED_INTO.join(', ')})`,
].join(', ');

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
