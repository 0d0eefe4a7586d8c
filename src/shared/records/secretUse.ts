import { z } from 'zod';

/** The longest name or label that a list shows whole. */
export const SECRET_LABEL_MAX_CHARS = 120;
export const SECRET_REASON_MAX_CHARS = 2000;
const PATH_MAX_CHARS = 4096;
const ARGV_MAX_CHARS = 32_000;

/** Names a secret wherever it is used, and never changes. */
export const secretRefSchema = z
  .string()
  .max(64)
  .regex(/^[a-z0-9]+(?:-[a-z0-9]+)*$/);

/** What an asker calls one use, ask or bring of its own; asked again, it is the same one. */
export const secretIntentSchema = z
  .string()
  .max(64)
  .regex(/^[A-Za-z0-9][A-Za-z0-9._-]*$/);

/** Why it is needed, in the asker's words. */
export const secretReasonSchema = z.string().max(SECRET_REASON_MAX_CHARS).regex(/\S/);

export const environmentNameSchema = z
  .string()
  .max(128)
  .regex(/^[A-Za-z_][A-Za-z0-9_]*$/);

/** A program and its arguments, short enough for a card that shows all of it. */
export const argvSchema = z
  .array(z.string().refine(hasNoNul))
  .min(1)
  .max(256)
  .refine((argv) => argv.join(' ').length <= ARGV_MAX_CHARS);

/** Runs one exact program with named secrets in named environment variables. */
const injectionSchema = z.strictObject({
  id: secretIntentSchema,
  reason: secretReasonSchema,
  /** From a variable to the secret that it holds. */
  env: z.record(environmentNameSchema, secretRefSchema).refine((env) => Object.keys(env).length > 0),
  argv: argvSchema,
  cwd: z.string().min(1).max(PATH_MAX_CHARS).refine(hasNoNul),
});
export type Injection = Readonly<z.infer<typeof injectionSchema>>;

/** The injection that a command sent, of which nothing else may be said; any other is refused whole. */
export function validInjection(input: unknown): Injection {
  const { data } = injectionSchema.safeParse(input);
  if (!data) throw new Error('Invalid injection request.');
  return data;
}

export const USE_STATES = [
  'waiting',
  'executing',
  'completed',
  'denied',
  'invalidated',
  /** It may have happened, and nobody can know. Such a use is never run again. */
  'unknown',
  'unavailable',
  'cancelled',
] as const;
export const useStateSchema = z.enum(USE_STATES);
export type UseState = z.infer<typeof useStateSchema>;

export const useReceiptSchema = z.object({
  request: z.string(),
  state: useStateSchema,
  /** How the program of a completed injection ended. */
  exitCode: z.int().optional(),
  /** What whoever asked can do about it, in a sentence. */
  help: z.string().optional(),
});
export type UseReceipt = Readonly<z.infer<typeof useReceiptSchema>>;

/** A use that ended for good. */
export type EndedUseReceipt = UseReceipt & {
  readonly state: Exclude<UseState, 'waiting' | 'executing'>;
};

/** How a use that ran was approved. */
export const approvalMethodSchema = z.enum(['local', 'remote', 'rule', 'short-read', 'sign-in']);
export type ApprovalMethod = z.infer<typeof approvalMethodSchema>;

export function hasNoNul(words: string): boolean {
  return !words.includes('\0');
}
