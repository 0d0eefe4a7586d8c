import { z } from 'zod';
import { type ForgeCheckState, forgeCheckStateSchema } from '../forge/forgeKinds.ts';

/** The check of a batch. On a change's own version it only says that the change waits in line. */
export const BATCH_CHECK = 'ambrovex/batch';
/** What an earlier team queue left on the versions that waited in it. */
const TEAM_QUEUE_CHECK = 'ambrovex/queue';

export const changeCheckSchema = z.looseObject({
  name: z.string(),
  state: forgeCheckStateSchema,
  /** It waits for a person to start it. */
  manual: z.boolean().optional(),
  /** Its failure holds nothing. */
  failureAllowed: z.boolean().optional(),
  /** How one that may fail ended, in the host's words. */
  status: z.string().optional(),
});
export type ChangeCheck = z.infer<typeof changeCheckSchema>;

/** The checks of one version of a change, as they were last read. */
export const checkReadingSchema = z.looseObject({
  headSha: z.string().optional(),
  /** Absent for a pushed branch that was read by its commit. */
  prNumber: z.number().optional(),
  /** In the host's order. */
  items: z.array(changeCheckSchema),
  /** False when the host didn't list them all. */
  complete: z.boolean().optional(),
  /** Why it didn't, in its own words. */
  problem: z.string().nullish(),
  /** The crewmate declared that no checks run on this version. */
  absenceDeclared: z.boolean().optional(),
});
export type CheckReading = z.infer<typeof checkReadingSchema>;

/** What the checks of a version come to together. */
export type ChecksOverall = 'green' | 'red' | 'pending';

/** Whether a check says anything of the change itself. The app's own marks on a version don't. */
export function isChangesOwnCheck({ name }: Pick<ChangeCheck, 'name'>): boolean {
  return name !== BATCH_CHECK && name !== TEAM_QUEUE_CHECK;
}

/** One that was cancelled said nothing about the change, but let nothing pass. */
export function isRedCheckState(state: ForgeCheckState): boolean {
  return state === 'failure' || state === 'cancelled';
}

export function isRedCheck({
  state,
  failureAllowed,
}: Pick<ChangeCheck, 'state' | 'failureAllowed'>): boolean {
  return !failureAllowed && isRedCheckState(state);
}

/** Whether something is still to come of the check: from the host, or from a person who has to start it. */
export function isOpenCheck({
  state,
  manual,
  failureAllowed,
}: Pick<ChangeCheck, 'state' | 'manual' | 'failureAllowed'>): boolean {
  return !failureAllowed && (manual === true || state === 'pending');
}

/**
 * The one way in which checks are taken together. A list that was cut short, or an empty one that nobody declared to be
 * whole, says nothing yet.
 */
export function checksOverall({
  items,
  complete = true,
  absenceDeclared = false,
}: Pick<CheckReading, 'items' | 'complete' | 'absenceDeclared'>): ChecksOverall {
  if (items.some(isRedCheck)) return 'red';
  if (!complete || items.some(isOpenCheck)) return 'pending';
  return items.length > 0 || absenceDeclared ? 'green' : 'pending';
}

/** Whether none has begun at a version, and nobody declared that none will. */
export function hasNoChecks(reading: CheckReading | undefined, headSha: string): boolean {
  if (reading?.headSha !== headSha) return false;
  const { items, complete = true, absenceDeclared = false } = reading;
  return items.length === 0 && complete && !absenceDeclared;
}

/** What a person has to start before a version's checks can end; nothing as long as others of them still run. */
export function unstartedChecks(reading: CheckReading | undefined, headSha: string): readonly string[] {
  const open = reading?.headSha === headSha ? reading.items.filter(isOpenCheck) : [];
  return open.every(({ manual }) => manual) ? open.map(({ name }) => name) : [];
}

/** The change whose checks are read in place of the task's own. */
export const checkTargetSchema = z.looseObject({
  prNumber: z.number().optional(),
  headSha: z.string().optional(),
  branch: z.string().optional(),
  /** The prepared merge that it belongs to. */
  review: z.string().optional(),
});
export type CheckTarget = z.infer<typeof checkTargetSchema>;

/** The last observation of the checks, and whether the crewmate has been told of it. */
export const ciObservationSchema = z.looseObject({
  id: z.string(),
  signature: z.string(),
  forwarded: z.boolean(),
});
export type CiObservation = z.infer<typeof ciObservationSchema>;

const decision = {
  headSha: z.string(),
  check: z.string().optional(),
  evidence: z.string().optional(),
  at: z.number().optional(),
};

/** What the crew made of failed checks. It only grows. */
export const ciRepairSchema = z.looseObject({
  failures: z
    .array(z.looseObject({ headSha: z.string(), checks: z.array(z.string()), at: z.number().optional() }))
    .optional(),
  diagnoses: z
    .array(
      z.looseObject({
        ...decision,
        check: z.string(),
        classification: z.string(),
        dependencyTask: z.string().optional(),
      }),
    )
    .optional(),
  repairs: z.array(z.looseObject({ ...decision, id: z.string().optional() })).optional(),
  declarations: z.array(z.looseObject({ ...decision, verdict: z.string().optional() })).optional(),
  /** The one rerun that the crew reserved. */
  rerun: z
    .looseObject({
      ...decision,
      check: z.string(),
      /** The run that the crew read, with its jobs: only their rerun dates it. */
      runId: z.number().optional(),
      jobs: z.array(z.number()).optional(),
      startedAt: z.number().optional(),
    })
    .optional(),
});
export type CiRepair = z.infer<typeof ciRepairSchema>;

/** The default branch's own checks, beside a failed reading of the change's. */
export const mainChecksSchema = z.looseObject({
  sha: z.string(),
  items: z.array(changeCheckSchema),
  at: z.number(),
  /** The change's version beside which they were read. */
  beside: z.string().optional(),
});
export type MainChecks = z.infer<typeof mainChecksSchema>;

/** A workflow run that the task started itself. */
export const runWatchSchema = z.looseObject({
  runId: z.number(),
  since: z.number(),
  nextAt: z.number(),
  tries: z.number().optional(),
  headSha: z.string().optional(),
  /** How the run stood when it was last read. */
  state: z.string().optional(),
});
export type RunWatch = z.infer<typeof runWatchSchema>;
