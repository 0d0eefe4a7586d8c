import { z } from 'zod';

const versionPointSchema = z.object({
  version: z.string(),
  /** The commit that a run from source was built of. */
  source: z.string().nullable(),
});

/** Which versions opened this data, and what the notes about them listed, so that none is told twice. */
export const releaseTrackingSchema = z.object({
  /** How the data folder began; none before the first launch is recorded. */
  profile: z.string().nullable(),
  /** Where the next note measures from. */
  baseline: versionPointSchema.nullable(),
  deliveries: z.record(
    z.string(),
    z.object({
      /** Absent when the launch made no card. */
      cardId: z.string().optional(),
      entryIds: z.array(z.string()),
      deliveredAt: z.number(),
      coverage: z.string().optional(),
      boundary: z.string().nullable().optional(),
    }),
  ),
  /** Ranges that a note could not verify. */
  unresolved: z.array(z.object({ from: z.string().nullable(), to: z.string() })),
});
export type ReleaseTrackingRecord = z.infer<typeof releaseTrackingSchema>;

export const NO_RELEASE_TRACKING: ReleaseTrackingRecord = {
  profile: null,
  baseline: null,
  deliveries: {},
  unresolved: [],
};
