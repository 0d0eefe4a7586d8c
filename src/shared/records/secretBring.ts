import { z } from 'zod';
import { secretNameSchema } from './secretAsk.ts';
import {
  argvSchema,
  environmentNameSchema,
  hasNoNul,
  secretIntentSchema,
  secretReasonSchema,
  secretRefSchema,
} from './secretUse.ts';

const pathSchema = z.string().min(1).max(4096).refine(hasNoNul);

/** How a source is read: lines of a `.env` file, NUL-ended entries, one whole value, or fields of a JSON object. */
export const SECRET_READS = ['lines', 'env0', 'value', 'json'] as const;

/** Takes named secrets out of another tool. No field can hold a value, and any other field refuses the bring. */
const secretBringSchema = z
  .strictObject({
    id: secretIntentSchema,
    reason: secretReasonSchema,
    from: z.strictObject({
      /** The tool, as the asker calls it. */
      tool: secretNameSchema,
      source: z.union([
        z.strictObject({ file: pathSchema }),
        z.strictObject({
          run: argvSchema,
          folder: pathSchema.optional(),
        }),
      ]),
      reads: z.enum(SECRET_READS),
      secrets: z
        .array(z.strictObject({ name: secretNameSchema }))
        .min(1)
        .max(200)
        .optional(),
      /** Variables that the tool needs to open up, each with the secret that it holds. */
      uses: z.record(environmentNameSchema, secretRefSchema).optional(),
      /** Takes white space off both ends of each value. */
      trim: z.boolean().optional(),
    }),
  })
  // One value has no name of its own, a JSON object holds more than secrets, and a tool runs only after the ticks.
  .refine(
    ({ from: { secrets, source, reads } }) =>
      secrets || ('file' in source && (reads === 'lines' || reads === 'env0')),
  )
  .refine(({ from }) => from.reads !== 'value' || from.secrets?.length === 1);
export type SecretBringRequest = Readonly<z.infer<typeof secretBringSchema>>;

export function validSecretBring(input: unknown): SecretBringRequest {
  const { data } = secretBringSchema.safeParse(input);
  if (!data) throw new Error('Invalid bring.');
  return data;
}

export interface SecretBringEnded {
  readonly bring: string;
  readonly state: 'kept' | 'not-brought' | 'changed' | 'failed' | 'withdrawn';
  readonly exitCode?: number | undefined;
  readonly why?: string | undefined;
}

export type SecretBringAnswer =
  | SecretBringEnded
  | { readonly bring: string; readonly state: 'waiting' }
  | { readonly bring: string; readonly state: 'unavailable'; readonly help: string };

/** The rows that the captain ticked on a bring's card. */
export const secretPicksSchema = z.strictObject({
  pass: z.string().min(1).max(128),
  picked: z.array(z.string().min(1).max(16)).max(200),
});
export type SecretPicks = Readonly<z.infer<typeof secretPicksSchema>>;
