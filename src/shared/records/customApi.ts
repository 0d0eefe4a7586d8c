import { z } from 'zod';
import { customApiFailureCategorySchema } from '../customApiFailure.ts';

/** How a server is spoken to, by the runtime's names for it: Chat Completions, Responses and Anthropic's Messages. */
export const customApiProtocolSchema = z.enum([
  'openai-completions',
  'openai-responses',
  'anthropic-messages',
]);
export type CustomApiProtocol = z.infer<typeof customApiProtocolSchema>;

/** A model that an endpoint of the person's own lists. */
export const customListedModelSchema = z.object({
  id: z.string().min(1).max(256),
  context: z.int().positive().optional(),
  output: z.int().positive().optional(),
  /** The server says that it takes no chat turn. */
  notChat: z.literal(true).optional(),
});
export type CustomListedModel = z.infer<typeof customListedModelSchema>;

/** A certificate as the person reads it before approving it. */
export const customCertificateViewSchema = z.object({
  subject: z.string(),
  issuer: z.string(),
  fingerprint: z.string(),
  validFrom: z.string(),
  validTo: z.string(),
});
export const customCertificatesSchema = z.object({
  destination: z.string(),
  certificates: z.array(customCertificateViewSchema),
  suggestion: z.string().optional(),
});
export type CustomCertificateView = z.infer<typeof customCertificateViewSchema>;
export type CustomCertificates = z.infer<typeof customCertificatesSchema>;

const tokensSchema = z.int().nonnegative().max(100_000_000);
const priceSchema = z.number().nonnegative();

/** How a connection wants one of its models' conversations shortened. */
export const customCompactionSchema = z.object({
  /** The recent history that stays whole. */
  keepRecentTokens: tokensSchema.optional(),
  /** The room kept free for the summary. */
  reserveTokens: tokensSchema.optional(),
});
export type CustomCompaction = z.infer<typeof customCompactionSchema>;

/** In dollars for a million tokens. */
export const customCostSchema = z.object({
  input: priceSchema,
  output: priceSchema,
  cacheRead: priceSchema.optional(),
  cacheWrite: priceSchema.optional(),
});
export type CustomCost = z.infer<typeof customCostSchema>;

export const customApiModelSchema = z.object({
  id: z.string().trim().min(1).max(256),
  name: z.string().trim().min(1).max(128).optional(),
  cost: customCostSchema.optional(),
  /** In tokens; 0 where nobody stated it. */
  context: tokensSchema,
  output: tokensSchema,
  input: z.array(z.enum(['text', 'image'])).optional(),
  /** Which levels of effort it takes; without them none is ever asked for. */
  reasoning: z.enum(['low-high', 'low-max']).optional(),
  cacheRetention: z.enum(['none', 'short', 'long']).optional(),
  compaction: customCompactionSchema.optional(),
});
export type CustomApiModel = z.infer<typeof customApiModelSchema>;

const headerNameSchema = z.string().min(1).max(256);
const secretTextSchema = z.string().max(8_192);

export const customApiCredentialSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('bearer'), key: secretTextSchema }),
  z.strictObject({ kind: z.literal('local-no-key') }),
  /** A program of the person's prints the token of the moment. */
  z.strictObject({
    kind: z.literal('command'),
    settings: z.strictObject({
      command: z.string().trim().min(1).max(4_096),
      refreshSeconds: z.int().min(1).max(31_536_000),
    }),
  }),
]);
export type CustomApiCredential = z.infer<typeof customApiCredentialSchema>;

/** The network that the server stands in, as its name's addresses tell it. */
export const customApiModeSchema = z.enum(['local', 'private', 'public']);
export type CustomApiMode = z.infer<typeof customApiModeSchema>;

const shared = {
  label: z.string().trim().min(1).max(64),
  baseUrl: z.string().trim().min(1).max(2_048),
  protocol: customApiProtocolSchema,
  /** What the person let pass: an unencrypted address, and one that leads to a private or made-up place. */
  httpApproved: z.boolean().optional(),
  exception: z.boolean().optional(),
  certificates: z
    .strictObject({ pem: z.string().max(65_536), fingerprints: z.array(z.string().max(128)).max(64) })
    .optional(),
  models: z.array(customApiModelSchema).max(512),
  /** The entry of the person's connection file that it follows. */
  file: z.string().min(1).max(256).optional(),
};

/** What the person approved of a connection, with its secrets. It never leaves the account's own folder. */
export const customApiInputSchema = z.object({
  ...shared,
  mode: customApiModeSchema,
  credential: customApiCredentialSchema,
  headers: z
    .array(z.object({ name: headerNameSchema, value: secretTextSchema, secret: z.boolean().optional() }))
    .max(64),
});
export type CustomApiInput = z.infer<typeof customApiInputSchema>;

/** A connection as its form sends it. What is saved already and secret stays where it is: the form only names it. */
const customFileDefinitionSchema = z.object({
  label: z.string(),
  baseUrl: z.string(),
  protocol: customApiProtocolSchema,
  headers: z.array(z.object({ name: z.string(), value: z.string() })),
  models: z.array(customApiModelSchema),
});
export type CustomFileDefinition = z.infer<typeof customFileDefinitionSchema>;

export const customApiDraftSchema = z.strictObject({
  ...shared,
  /** The entry of the connection file that is approved with it; an edit leaves the saved one as it is. */
  file: shared.file,
  /** What that entry said when the form was opened on it. By now it can say something else, which nobody approved. */
  definition: customFileDefinitionSchema.optional(),
  credential: z.discriminatedUnion('kind', [
    ...customApiCredentialSchema.options,
    z.strictObject({ kind: z.literal('saved') }),
  ]),
  headers: z
    .array(
      z.strictObject({
        name: headerNameSchema,
        /** Absent for a saved one that stays as it is. */
        value: secretTextSchema.optional(),
        secret: z.boolean().optional(),
      }),
    )
    .max(64),
  /** The saved connection that it takes the place of. */
  replaces: z.string().min(1).max(128).optional(),
});
export type CustomApiDraft = z.infer<typeof customApiDraftSchema>;

const failureSchema = customApiFailureCategorySchema.optional();

/** What the address of a draft leads to, and what the person has to approve before anything is sent there. */
export const preparedConnectionSchema = z.object({
  /** Names the draft for its check and its saving; absent while something is missing. */
  draftId: z.string().optional(),
  /** Where requests go, as "https://models.corp:8443". */
  destination: z.string().optional(),
  mode: customApiModeSchema.optional(),
  addresses: z.array(z.object({ address: z.string(), kind: z.string() })),
  needs: z.array(z.enum(['http', 'exception'])),
  failure: failureSchema,
});
export type PreparedConnection = z.infer<typeof preparedConnectionSchema>;

export const listedModelsSchema = z.object({
  models: z.array(customListedModelSchema),
  failure: failureSchema,
});

const checkedModelSchema = z.object({ id: z.string(), checked: z.boolean(), failure: failureSchema });
/** How the check of a draft's models went, in their order; it ends at the first that fails. */
export const checkedDraftSchema = z.object({ models: z.array(checkedModelSchema) });
export type CheckedDraft = z.infer<typeof checkedDraftSchema>;

/** A connection as lists show it, without its secrets. */
export const customApiViewSchema = z.object({
  accountId: z.string(),
  providerId: z.string(),
  label: z.string(),
  enabled: z.boolean(),
  baseUrl: z.string(),
  protocol: customApiProtocolSchema,
  mode: customApiModeSchema,
  credential: z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('bearer') }),
    z.object({ kind: z.literal('local-no-key') }),
    z.object({ kind: z.literal('command'), command: z.string(), refreshSeconds: z.number() }),
  ]),
  headers: z.array(
    z.object({ name: z.string(), value: z.string().optional(), secret: z.boolean().optional() }),
  ),
  httpApproved: z.boolean().optional(),
  exception: z.boolean().optional(),
  certificates: shared.certificates,
  models: z.array(
    customApiModelSchema.extend({
      checked: z.boolean(),
      readsPictures: z.boolean().optional(),
      failure: failureSchema,
    }),
  ),
  /** Whether what it was approved from still says the same. */
  file: z.object({ name: z.string(), state: z.enum(['current', 'changed', 'missing']) }).optional(),
});
export type CustomApiView = z.infer<typeof customApiViewSchema>;

/** An entry of the person's connection file, as far as it could be read. */
export const customFileConnectionSchema = z.object({
  name: z.string(),
  warnings: z.array(z.object({ kind: z.string(), key: z.string(), model: z.string().optional() })),
  definition: customFileDefinitionSchema.optional(),
});
export type CustomFileConnection = z.infer<typeof customFileConnectionSchema>;

/** The person's connection file: none is chosen, or it says these, or it can't be read. */
export const customFileViewSchema = z.object({
  path: z.string().nullable(),
  isUnreadable: z.boolean(),
  connections: z.array(customFileConnectionSchema),
});
export type CustomFileView = z.infer<typeof customFileViewSchema>;
