import { z } from 'zod';

/** Why a connection for usage reports was not saved; the form has words for each. */
export const USAGE_CONNECTION_PROBLEMS = [
  /** The address cannot be used. */
  'address',
  /** Plain http to somewhere away from this computer. */
  'plain-http',
  'not-found',
  /** It points somewhere the app does not connect to. */
  'destination',
  /** A header that the app does not send. */
  'header',
  /** A new header without a value. */
  'header-value',
  /** This computer keeps no secrets. */
  'no-secrets',
  'secrets-locked',
] as const;
export type UsageConnectionProblem = (typeof USAGE_CONNECTION_PROBLEMS)[number];

/** "claude-code" has the names that Claude Code's own client reports, "standard" those that OpenTelemetry gives to such data. */
export const USAGE_REPORT_FORMATS = ['claude-code', 'standard'] as const;
export type UsageReportFormat = (typeof USAGE_REPORT_FORMATS)[number];

const format = z.enum(USAGE_REPORT_FORMATS);
/** What the captain's tool said to the newest batch of one kind. */
const answerSchema = z.object({
  signal: z.string(),
  at: z.number(),
  /** Nothing when it took the batch. */
  problem: z.string().nullable(),
});
export type UsageConnectionAnswer = z.infer<typeof answerSchema>;

/** The captain's own connection as Settings shows it. The headers' values stay in Secrets. */
export const usageConnectionViewSchema = z.object({
  connection: z
    .object({ endpoint: z.string(), format, headers: z.array(z.string()), withWords: z.boolean() })
    .nullable(),
  /** What is saved can't be read; removing it begins anew. */
  unreadable: z.boolean(),
  answers: z.array(answerSchema),
});
export type UsageConnectionView = z.infer<typeof usageConnectionViewSchema>;

const HEADERS_MAX = 20;
export const usageConnectionSaveSchema = z.strictObject({
  endpoint: z.string().max(2_000),
  format,
  headers: z
    .array(z.strictObject({ name: z.string().max(200), value: z.string().max(8_000).optional() }))
    .max(HEADERS_MAX),
  /** Prompts and replies go too. */
  withWords: z.boolean(),
});
export type UsageConnectionSave = z.infer<typeof usageConnectionSaveSchema>;

export const usageConnectionSavedSchema = z.discriminatedUnion('saved', [
  z.object({ saved: z.literal(true) }),
  z.object({ saved: z.literal(false), problem: z.enum(USAGE_CONNECTION_PROBLEMS) }),
]);
export type UsageConnectionSaved = z.infer<typeof usageConnectionSavedSchema>;
