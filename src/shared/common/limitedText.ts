import { z } from 'zod';
import { characterCount } from './utf8.ts';

/** A text of at most `max` characters. A longer one is refused by the field's name and its limit, in a person's words. */
export function limitedText(field: string, max: number): z.ZodString {
  return z
    .string()
    .refine((text) => text.length <= max || characterCount(text) <= max, {
      error: `${field} is longer than ${max} characters`,
      params: { namesLimit: true },
    })
    .meta({ maxLength: max });
}
