import { z } from 'zod';

/** A note about a newer version, as it was shown here. */
export const shownReleaseNoteSchema = z.object({
  version: z.string(),
  /** As a person reads it. */
  name: z.string(),
  cardId: z.string(),
  /** Whether it listed any change. */
  listed: z.boolean(),
  shownAt: z.number(),
});
export type ShownReleaseNote = z.infer<typeof shownReleaseNoteSchema>;

/** The version that runs, and the notes shown so far, the newest first. */
export const releaseNotesViewSchema = z.object({
  version: z.string(),
  name: z.string(),
  notes: z.array(shownReleaseNoteSchema),
});
export type ReleaseNotesView = z.infer<typeof releaseNotesViewSchema>;
