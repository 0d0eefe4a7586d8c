import { z } from 'zod';
import {
  SECRET_LABEL_MAX_CHARS,
  SECRET_REASON_MAX_CHARS,
  secretIntentSchema,
  secretReasonSchema,
  secretRefSchema,
} from './secretUse.ts';

export const secretNameSchema = z
  .string()
  .trim()
  .max(SECRET_LABEL_MAX_CHARS)
  .regex(/\S/)
  .regex(/^[^\p{Cc}\p{Zl}\p{Zp}]*$/u);

/** Asks the captain to save secrets. No field can hold a value, and any other field refuses the ask. */
const secretAskSchema = z.strictObject({
  id: secretIntentSchema,
  reason: secretReasonSchema,
  secrets: z
    .array(z.strictObject({ name: secretNameSchema, place: secretNameSchema.optional() }))
    .min(1)
    .max(20)
    // Of two fields with one name, the second would replace what was typed into the first.
    .refine(
      (secrets) =>
        new Set(secrets.map(({ name, place = '' }) => JSON.stringify([name, place]))).size === secrets.length,
    ),
  /** How the captain can get the values. */
  how: z.string().max(SECRET_REASON_MAX_CHARS).optional(),
});
export type SecretAskInput = Readonly<z.infer<typeof secretAskSchema>>;

export function validSecretAsk(input: unknown): SecretAskInput {
  const { data } = secretAskSchema.safeParse(input);
  if (!data) throw new Error('Invalid ask.');
  return data;
}

export const keptSecretSchema = z.object({
  ref: secretRefSchema,
  name: z.string(),
  place: z.string().optional(),
  version: z.int().positive(),
});

export const secretAskAnswerSchema = z.object({
  ask: z.string(),
  state: z.enum(['kept', 'waiting', 'unavailable']),
  secrets: z.array(keptSecretSchema).optional(),
  help: z.string().optional(),
});
export type SecretAskAnswer = Readonly<z.infer<typeof secretAskAnswerSchema>>;

/** What whoever asked is told once. */
export interface SecretAskEnded {
  readonly ask: string;
  readonly state: 'kept' | 'not-kept' | 'withdrawn';
  readonly why?: string | undefined;
}

/** The values that the captain typed on an ask's card, by the field that each stands in. */
export const secretKeepSchema = z.strictObject({
  pass: z.string().min(1).max(128),
  values: z
    .array(z.strictObject({ field: z.string().min(1).max(16), value: z.string().max(256_000) }))
    .max(20),
});
export type SecretKeep = Readonly<z.infer<typeof secretKeepSchema>>;

export const secretKeepAnswerSchema = z.object({
  kept: z.boolean(),
  /** Why nothing was kept. */
  words: z.string().optional(),
});
export type SecretKeepAnswer = Readonly<z.infer<typeof secretKeepAnswerSchema>>;
