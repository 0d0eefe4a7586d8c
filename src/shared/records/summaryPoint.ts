import { z } from 'zod';

/** The lengths at which long conversations can be summarised: where models' prices step up. */
export const SUMMARY_POINT_TOKENS = [100_000, 128_000, 200_000, 256_000, 272_000, 512_000] as const;

/** When a conversation is summarised: the app chooses, each model's own limit, or past so many tokens. */
export const summaryPointSchema = z.union([z.enum(['automatic', 'model']), z.literal(SUMMARY_POINT_TOKENS)]);
export type SummaryPoint = z.infer<typeof summaryPointSchema>;

/** The choice with the price step of each model on the person's accounts. */
export const summaryPointViewSchema = z.object({
  point: summaryPointSchema,
  steps: z.array(z.object({ name: z.string(), tokens: z.number() })),
});
export type SummaryPointView = z.infer<typeof summaryPointViewSchema>;
