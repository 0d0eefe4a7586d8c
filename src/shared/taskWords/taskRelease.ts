// Waits for a tool with which agents tell which release first carries a change.

import { z } from 'zod';

const text = z.string().trim().min(1);

/** The earliest release that carries a task's change, with what proves it. */
export const firstReleaseSchema = z.strictObject({ version: text, url: z.url(), evidence: text });
export type FirstRelease = z.infer<typeof firstReleaseSchema>;

export const firstReleaseReportSchema = z.strictObject({
  ...firstReleaseSchema.shape,
  /** The keys of the tasks that it is the first release of. */
  tasks: z.array(text).min(1),
  /** What was said before, which this takes the place of. */
  corrects: text.optional(),
});
export type FirstReleaseReport = z.infer<typeof firstReleaseReportSchema>;
