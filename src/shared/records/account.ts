import { z } from 'zod';
import { limitedText } from '../common/limitedText.ts';
import { CUT_OFF_CLASSES } from './event.ts';

/** The longest label of an account. */
export const ACCOUNT_LABEL_MAX = 64;
export const accountLabelSchema = limitedText('label', ACCOUNT_LABEL_MAX).min(1);

/** The way an account signs in: on the provider's page, or with a key. */
export const signInTypeSchema = z.enum(['oauth', 'api_key']);
export type SignInType = z.infer<typeof signInTypeSchema>;

export const credentialKindSchema = z.enum(['subscription_oauth', 'api_key']);
export type CredentialKind = z.infer<typeof credentialKindSchema>;

const text = z.string().optional();

/**
 * What can be told of a login without revealing it, compared only for equality: which login it is, when it was
 * last written, and the client it was read under. A read that cannot see a field leaves it out.
 */
export const credentialStampSchema = z.object({ login: text, written: text, client: text });
export type CredentialStamp = z.infer<typeof credentialStampSchema>;

/** A provider's refusal to serve an account, as it is held until something shows that it ended. */
export const heldCutOffSchema = z.object({
  class: z.enum(CUT_OFF_CLASSES),
  since: z.number(),
  resetsAt: z.number().optional(),
  /** The reading that a spent allowance is held against, in percent. */
  leftPercent: z.number().optional(),
  stamp: credentialStampSchema.optional(),
});
export type HeldCutOff = z.infer<typeof heldCutOffSchema>;

/** The non-secret facts of one account, as they are kept. */
export const accountRecordSchema = z.object({
  id: z.string(),
  providerId: z.string(),
  kind: credentialKindSchema,
  label: z.string().max(ACCOUNT_LABEL_MAX),
  enabled: z.boolean(),
  createdAt: z.number(),
  cutOff: heldCutOffSchema.optional(),
  keepGoingOnCredits: z.literal(true).optional(),
  useSavedResets: z.literal(true).optional(),
});
export type AccountRecord = z.infer<typeof accountRecordSchema>;

/** Whether an account is signed in, and what the person may know of how. */
export const accountStatusSchema = z.object({
  connected: z.boolean(),
  authType: signInTypeSchema.optional(),
  /** Who the login is, as the provider names it. */
  identity: z.object({ label: text, plan: text }).optional(),
  /** Where the access comes from, such as "claude-settings". */
  access: text,
  gateway: text,
  /** The host that requests go through. */
  sentThrough: text,
  reason: text,
  /** A sentence that says what to do. */
  detail: text,
});
export type AccountStatus = z.infer<typeof accountStatusSchema>;

/** An account as lists show it. No field can carry a credential. */
export const accountViewSchema = z.object({
  ...accountRecordSchema.shape,
  ...accountStatusSchema.shape,
  /** Goes first among its provider's accounts. */
  pinned: z.boolean(),
  needsReauth: z.literal(true).optional(),
});
export type AccountView = z.infer<typeof accountViewSchema>;

/** A provider as the connect controls offer it. */
export const providerViewSchema = z.object({
  id: z.string(),
  name: z.string(),
  /** None while it cannot be connected. */
  signIn: z.array(signInTypeSchema),
  unavailable: z.object({ note: z.string(), detail: z.string() }).optional(),
});
export type ProviderView = z.infer<typeof providerViewSchema>;

const signInOf = {
  /** The sign-in as the asking window named it; only that window shows it. */
  signInId: z.string(),
  providerId: z.string(),
  accountId: text,
  message: z.string(),
};

/** What a sign-in tells the person: a page to open, a code to type there, or just what happens. */
export const authNoticeSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('auth_url'), ...signInOf, url: z.string() }),
  z.object({
    kind: z.literal('device_code'),
    ...signInOf,
    userCode: z.string(),
    url: z.string(),
    expiresAt: z.number().optional(),
  }),
  /** The sign-in waits for work that uses the same login to end. */
  z.object({ kind: z.literal('waiting'), ...signInOf }),
  /** How the sign-in goes on, where there is nothing to open or to type. */
  z.object({ kind: z.literal('progress'), ...signInOf }),
]);
export type AuthNotice = z.infer<typeof authNoticeSchema>;

const prompt = { promptId: z.string(), ...signInOf };

/** What a sign-in asks the person. */
export const authPromptSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('select'),
    ...prompt,
    options: z.array(z.object({ id: z.string(), label: z.string() })),
  }),
  z.object({ kind: z.literal('text'), ...prompt }),
  /** Typed into a masked field, never shown back and never logged. */
  z.object({ kind: z.literal('secret'), ...prompt }),
]);
export type AuthPromptView = z.infer<typeof authPromptSchema>;
