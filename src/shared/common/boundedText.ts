import { z } from 'zod';
import { characterCount } from './utf8.ts';

/** A text of at most `max` characters, counted alike by this check and by its published JSON Schema. */
export function boundedText(max: number): z.ZodString {
  return z
    .string()
    .refine((text) => fits(text, max))
    .meta({ maxLength: max });
}

/** The same; a longer text is refused by the field's name and its limit, in words that a person reads. */
export function limitedText(field: string, max: number): z.ZodString {
  return z
    .string()
    .refine((text) => fits(text, max), {
      error: `${field} is longer than ${max} characters`,
      params: { namesLimit: true },
    })
    .meta({ maxLength: max });
}

function fits(text: string, max: number): boolean {
  return text.length <= max || (text.length <= 2 * max && characterCount(text) <= max);
}
