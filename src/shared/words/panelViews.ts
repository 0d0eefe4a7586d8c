import { z } from 'zod';
import { quotaProviderViewSchema, quotaWindowViewSchema } from '../records/quota.ts';

/** A computer's fresh use of its resources, as far as a panel may see it. */
export const freshReadingSchema = z.object({
  status: z.literal('fresh'),
  ageMs: z.number(),
  memoryUsedBytes: z.number().optional(),
  observation: z.object({
    status: z.literal('sampled'),
    epoch: z.union([z.string(), z.number()]),
    sequence: z.number(),
    sampleMs: z.number(),
    cpu: z.object({ logicalCpus: z.number(), idleFraction: z.number() }),
    memory: z.object({ totalBytes: z.number(), memoryPressure: z.string().optional() }),
  }),
});
export type FreshReading = z.infer<typeof freshReadingSchema>;

export const panelQuotaWindowSchema = quotaWindowViewSchema.pick({
  id: true,
  label: true,
  percentRemaining: true,
  pace: true,
  resetText: true,
  resetsAtMs: true,
  windowSeconds: true,
});
export type PanelQuotaWindow = z.infer<typeof panelQuotaWindowSchema>;

export const panelQuotaProviderSchema = quotaProviderViewSchema
  .pick({
    provider: true,
    label: true,
    stale: true,
    accountLabel: true,
    plan: true,
    measuredAt: true,
    detail: true,
  })
  .extend({
    /** Also "skipped", for a provider that the reading passed over. */
    status: z.string(),
    windows: z.array(panelQuotaWindowSchema),
  });
export type PanelQuotaProvider = z.infer<typeof panelQuotaProviderSchema>;

/** A reading for a panel: of a fresh one exactly the fields above, whatever else the core reads. */
export function panelReading<Stale extends { readonly status: string }>(
  reading: Stale | FreshReading,
): Stale | FreshReading {
  return reading.status === 'fresh' ? freshReadingSchema.parse(reading) : reading;
}

/** An account's allowance for a panel, without what identifies or steers the account. */
export function panelQuotaProvider(row: PanelQuotaProvider): PanelQuotaProvider {
  return panelQuotaProviderSchema.parse(row);
}
