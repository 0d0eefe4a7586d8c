import { z } from 'zod';

/** Words that a call can't do without. */
export function required(name: string) {
  const missing = `${name} is required`;
  return z
    .string({ error: ({ input }) => (input === undefined ? missing : undefined) })
    .trim()
    .min(1, missing);
}

/** A name or an id that a call may leave out; models also send an empty one then. */
export const optionalText = z
  .string()
  .trim()
  .transform((text) => (text === '' ? undefined : text))
  .optional();

/** The line of the captain's in a card's thread that a line of an agent's answers. */
export const answeredMessage = z
  .int()
  .optional()
  .describe("The number of the captain's message there that your line answers.");

/** A value that its owner checks: it passes as it was sent. */
export const wholeValue = z.record(z.string(), z.unknown());

/** A moment as a model names it. */
export const isoTime = z
  .string()
  .refine((time) => !Number.isNaN(Date.parse(time)), 'give an ISO time, such as "2030-01-31T09:00:00+01:00"');
