import { z } from 'zod';

/** The captain's own words that pass named holds on a task. */
export const holdOverrideSchema = z.looseObject({
  words: z.string(),
  /** Open: records of earlier versions name holds that are no more. */
  holds: z.array(z.string()).readonly(),
  /** For the rest of the task, or for the version that it had. */
  until: z.enum(['task', 'version']),
  at: z.number().optional(),
  /** The version, where it is for one. */
  head: z.string().optional(),
  /** The standing direction that it rests on. */
  direction: z.looseObject({ id: z.string(), revision: z.number() }).optional(),
  /** An earlier version made it of a click to merge, which approves that one merge and nothing else. */
  mergeClick: z.literal(true).optional(),
});
export type HoldOverride = z.infer<typeof holdOverrideSchema>;

interface WithOverride {
  readonly override?: HoldOverride | undefined;
}

/** The override that stands at a version; one for a version ends with that version. */
export function standingOverride(
  delivery: WithOverride | null | undefined,
  version: string | undefined,
): HoldOverride | undefined {
  const override = delivery?.override;
  if (override === undefined || override.mergeClick) return undefined;
  return override.until === 'task' || override.head === version ? override : undefined;
}

export function overridePasses(
  delivery: WithOverride | null | undefined,
  hold: string,
  version: string | undefined,
): boolean {
  return standingOverride(delivery, version)?.holds.includes(hold) ?? false;
}
