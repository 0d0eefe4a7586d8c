import { z } from 'zod';
import {
  approvalMethodSchema,
  SECRET_LABEL_MAX_CHARS,
  secretRefSchema,
  useStateSchema,
} from './secretUse.ts';

export const secretsAvailabilitySchema = z.enum([
  'available',
  /** This computer keeps no secrets. */
  'not-enabled',
  'uninitialized',
  'locked',
  'unavailable',
  /** Saved secrets whose key is gone. */
  'lost',
  /** What is saved doesn't match what the system's keyring says of it. */
  'tampered',
]);
export type SecretsAvailability = z.infer<typeof secretsAvailabilitySchema>;

/** One saved secret without its value. */
export const secretEntrySchema = z.object({
  ref: secretRefSchema,
  label: z.string(),
  /** Where the value belongs, such as "Staging". */
  environment: z.string().optional(),
  version: z.int().positive(),
  /** Names exactly this value: a later one has another, even under the same version. */
  revision: z.string(),
  /** Crewmates may name it. */
  discoverable: z.boolean(),
  /** Which service of the app's own it is kept for; it is changed only there. */
  keptFor: z.enum(['sign-in', 'program', 'usage-report']).optional(),
  /** The tool that it was brought from. */
  broughtFrom: z.string().optional(),
  copiedAt: z.int().optional(),
});
export type SecretEntry = Readonly<z.infer<typeof secretEntrySchema>>;

/** One use, as the history shows it. */
export const secretHistoryRowSchema = z.object({
  request: z.string(),
  intent: z.string(),
  /** What received the secrets, in words. */
  program: z.string(),
  secrets: z.array(z.string()),
  reason: z.string(),
  requestedAt: z.int(),
  state: useStateSchema,
  approval: approvalMethodSchema.optional(),
  brought: z.string().optional(),
  exitCode: z.int().optional(),
  recoveredFrom: z.string().optional(),
  /** How many uses of the app's own this row stands for, the newest of which it tells. */
  times: z.int().positive().optional(),
});
export type SecretHistoryRow = Readonly<z.infer<typeof secretHistoryRowSchema>>;

/** The run's words in a decision: what is longer would keep the whole record of decisions from being read again. */
export const RULE_NOTE_MAX_CHARS = 2000;

/** What the captain decided about a secret once and for all. */
export const secretRuleSchema = z.strictObject({
  id: z.string().max(64),
  effect: z.enum(['allow', 'never', 'ask']),
  secret: secretRefSchema,
  /** The digest of the one run that it is about; without one it is about every run. */
  operation: z.string().max(64).optional(),
  note: z.string().max(RULE_NOTE_MAX_CHARS).optional(),
});
export type SecretRule = Readonly<z.infer<typeof secretRuleSchema>>;

/** A phone or another computer whose key approves uses. */
export const secretApproverSchema = z.object({
  device: z.string(),
  label: z.string(),
  generation: z.int().positive(),
  code: z.string(),
  paired: z.string().optional(),
});
export type SecretApprover = Readonly<z.infer<typeof secretApproverSchema>>;

export const secretReadPermissionSchema = z.object({
  id: z.string(),
  label: z.string(),
  destination: z.string(),
  secrets: z.array(secretRefSchema),
  expires: z.int(),
  remaining: z.int().nonnegative(),
});
export type SecretReadPermission = Readonly<z.infer<typeof secretReadPermissionSchema>>;

export const secretsViewSchema = z.object({
  availability: secretsAvailabilitySchema,
  entries: z.array(secretEntrySchema),
  uses: z.array(secretHistoryRowSchema.extend({ shortReadEligible: z.boolean().optional() })),
  reads: z.array(secretReadPermissionSchema),
  rules: z.array(secretRuleSchema),
  devices: z.array(secretApproverSchema),
  /** Paired devices whose approval switch is on, and which have no key yet. */
  phones: z.array(z.object({ paired: z.string(), label: z.string() })),
  history: z.array(secretHistoryRowSchema),
  historyBytes: z.int().nonnegative(),
  /** The words of the last action. */
  message: z.string().optional(),
  question: z
    .object({
      title: z.string(),
      about: z.discriminatedUnion('kind', [
        z.object({
          kind: z.literal('entry'),
          ref: secretRefSchema,
          version: z.int(),
          revision: z.string(),
        }),
        z.object({ kind: z.literal('history') }),
        z.object({ kind: z.literal('decisions') }),
        z.object({ kind: z.literal('device'), device: z.string() }),
      ]),
      answers: z.array(z.object({ pass: z.string(), label: z.string(), danger: z.boolean().optional() })),
    })
    .optional(),
  /** A card that the window brings forward. */
  offeredCard: z.string().optional(),
  /** Which recovered generation is in use, and from where. */
  home: z.object({ recoveredAt: z.int(), source: z.string() }).optional(),
  /** Absent where this computer has no clipboard that keeps a value to itself. */
  copy: z.enum(['offered', 'no-confirmation']).optional(),
  /** The command with which the person lets this computer ask for their confirmation. */
  confirmationHelp: z.string().optional(),
});
export type SecretsView = Readonly<z.infer<typeof secretsViewSchema>>;

/** A secret that the person types in Settings. */
export const secretInputSchema = z.strictObject({
  /** Which one it replaces; a new one is named after its label. */
  ref: secretRefSchema.optional(),
  label: z.string().trim().min(1).max(SECRET_LABEL_MAX_CHARS),
  environment: z.string().trim().max(SECRET_LABEL_MAX_CHARS).optional(),
  value: z.string().min(1).max(256_000),
  expectedVersion: z.int().positive().optional(),
  expectedRevision: z.string().max(64).optional(),
});
export type SecretInput = Readonly<z.infer<typeof secretInputSchema>>;

const id = z.string().min(1).max(128);
const bare = <Kind extends string>(kind: Kind) => z.strictObject({ kind: z.literal(kind) });

export const secretsActionSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('forget'), ref: secretRefSchema }),
  z.strictObject({ kind: z.literal('answer'), pass: id }),
  z.strictObject({ kind: z.literal('review-use'), request: id }),
  z.strictObject({ kind: z.literal('end-read'), id }),
  z.strictObject({ kind: z.literal('save-rules'), rules: z.array(secretRuleSchema).max(10_000) }),
  bare('delete-history'),
  z.strictObject({ kind: z.literal('ask-phone'), paired: id }),
  z.strictObject({ kind: z.literal('cancel-phone'), paired: id }),
  z.strictObject({ kind: z.literal('forget-device'), device: id }),
  bare('backup-recovery'),
  bare('restore-recovery'),
  /** Lets the system ask the person to unlock its keyring, and looks again. */
  bare('unlock'),
  z.strictObject({
    kind: z.literal('copy'),
    ref: secretRefSchema,
    version: z.int().positive(),
    revision: id,
  }),
]);
export type SecretsAction = Readonly<z.infer<typeof secretsActionSchema>>;

/** A use that waits, as a device that may approve it reads it. */
export const pendingSecretUseSchema = z.object({
  request: z.string(),
  card: z.string().optional(),
  digest: z.string(),
  expires: z.int(),
  /** What an enrolled device signs along with the rest. */
  nonce: z.string().optional(),
  reason: z.string(),
  recipient: z.string(),
  task: z.string().optional(),
  secrets: z.array(
    z.object({
      ref: secretRefSchema,
      label: z.string(),
      version: z.int(),
      environment: z.string().optional(),
      name: z.string(),
    }),
  ),
  facts: z.array(z.object({ label: z.string(), value: z.string() })),
});
export type PendingSecretUse = Readonly<z.infer<typeof pendingSecretUseSchema>>;

export const secretApprovalsSchema = z.object({
  device: secretApproverSchema.optional(),
  waiting: z.array(pendingSecretUseSchema),
});

/** What a device decides: a card's choice, or a use by the key that it was enrolled with. */
export const secretDecisionSchema = z.union([
  z.strictObject({ offer: id }),
  z.strictObject({
    device: id,
    request: id,
    decision: z.discriminatedUnion('kind', [
      bare('deny'),
      z.strictObject({ kind: z.literal('allow'), signature: z.string().max(1024) }),
    ]),
  }),
]);

export const secretEnrollmentSchema = z.strictObject({
  device: id,
  label: z.string().trim().min(1).max(SECRET_LABEL_MAX_CHARS),
  /** A P-256 public key, SubjectPublicKeyInfo in DER form, as base64. */
  key: z.string().max(1024),
});
export const secretEnrollmentAnswerSchema = z.object({
  availability: secretsAvailabilitySchema,
  device: secretApproverSchema.optional(),
  /** Whether a card now asks the captain. */
  offered: z.boolean(),
});
