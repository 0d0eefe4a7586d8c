import { z } from 'zod';
import { saidSchema } from '../i18n/saidSchema.ts';

export const FEED_TONES = ['info', 'ok', 'warn', 'danger'] as const;
export type FeedTone = (typeof FEED_TONES)[number];

/** One line of Activity. Its English stands beside the fact that words it in the reader's language. */
export const feedLineSchema = z.object({
  kind: z.enum(FEED_TONES),
  text: z.string(),
  said: saidSchema.optional(),
  at: z.number(),
  taskKey: z.string().optional(),
});
export type FeedLine = z.infer<typeof feedLineSchema>;
