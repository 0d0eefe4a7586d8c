import { z } from 'zod';

const text = z.string().optional();
const number = z.number().optional();

export const PACES = ['ahead', 'on_pace', 'behind'] as const;
export type Pace = (typeof PACES)[number];

/** One allowance window of an account. */
export const quotaWindowViewSchema = z.object({
  /** Such as "five_hour", "weekly", or "model:", a model's id and a period for a window of that model alone. */
  id: z.string(),
  label: z.string(),
  /** Absent when it was not read, which is never zero. */
  percentRemaining: z.number().min(0).max(100).optional(),
  pace: z.enum(PACES).optional(),
  resetText: text,
  resetsAtMs: number,
  windowSeconds: number,
});
export type QuotaWindowView = z.infer<typeof quotaWindowViewSchema>;

export const QUOTA_STATUSES = [
  'ok',
  'unavailable',
  'auth_required',
  'rate_limited',
  'not_measured',
  'error',
] as const;

/** One account's allowance as last read. */
export const quotaProviderViewSchema = z.object({
  /** The provider as allowance readings name it. */
  provider: z.string(),
  label: z.string(),
  accountId: text,
  accountLabel: text,
  plan: text,
  status: z.enum(QUOTA_STATUSES),
  reason: text,
  retryAfter: text,
  /** An earlier reading stands in for one that failed. */
  stale: z.boolean(),
  measuredAt: number,
  detail: text,
  windows: z.array(quotaWindowViewSchema),
  credits: z.looseObject({ state: z.string(), balance: text }).optional(),
  keepGoingOnCredits: z.literal(true).optional(),
  savedResets: z.object({ available: z.number() }).optional(),
});
export type QuotaProviderView = z.infer<typeof quotaProviderViewSchema>;

export const quotaSnapshotViewSchema = z.object({
  generatedAt: z.string(),
  fetchedAt: z.number(),
  providers: z.array(quotaProviderViewSchema),
});
export type QuotaSnapshotView = z.infer<typeof quotaSnapshotViewSchema>;

export const RUNWAY_STATUSES = ['exhausted_now', 'projected_exhaustion', 'through_reset', 'unknown'] as const;
export type RunwayStatus = (typeof RUNWAY_STATUSES)[number];

/** How the windows that bound one scope stand together. */
export const quotaSignalsSchema = z.object({
  scope: z.string(),
  boundedBy: z.array(z.string()),
  /** The least that is left across the bounding windows; absent when any of them was not read. */
  effectivePercentRemaining: number,
  limitingWindowId: text,
  pace: z.enum([...PACES, 'mixed', 'unknown']),
  runway: z.object({
    status: z.enum(RUNWAY_STATUSES),
    projectedExhaustedAtMs: number,
    limitingWindowId: text,
    confidence: z.enum(['early', 'established']).optional(),
  }),
  /** Absent when it cannot be measured, which is another claim than 0. */
  spendPriority: number,
  unmeasurableWindowIds: z.array(z.string()).optional(),
});
export type QuotaSignals = z.infer<typeof quotaSignalsSchema>;

/** One model of the allowance catalog. */
export const catalogModelViewSchema = z.object({
  provider: z.string(),
  id: z.string(),
  label: z.string(),
  effectivePercentRemaining: z.number().min(0).max(100).optional(),
  paceStatus: z.enum(PACES).optional(),
  spendPriority: number,
  accountId: text,
  measuredAt: number,
  resetsAtMs: number,
  keepGoingOnCredits: z.literal(true).optional(),
  runway: quotaSignalsSchema.shape.runway.optional(),
});
export const modelsCatalogViewSchema = z.object({
  generatedAt: z.string(),
  models: z.array(catalogModelViewSchema),
});
export type CatalogModelView = z.infer<typeof catalogModelViewSchema>;
export type ModelsCatalogView = z.infer<typeof modelsCatalogViewSchema>;
