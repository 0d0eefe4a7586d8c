import { z } from 'zod';

/** What the work waits for, as the crewmate sees it, and the cheapest way on. */
export const workWaitSchema = z.object({ observation: z.string(), cheapestWay: z.string() });
export type WorkWait = z.infer<typeof workWaitSchema>;

export const reportCheckBackSchema = z.object({ minutes: z.number(), waitingFor: z.string() });

/** Holds that only the captain lifts, whatever a crewmate gives as its reason to pass one. */
const CAPTAINS_HOLDS: readonly string[] = ['asks-first', 'decisions', 'kept-write', 'repairs'];

/** One way on for work that is stuck. */
export const recoveryWaySchema = z
  .object({
    action: z.string(),
    approach: z.string(),
    /** What stands in its way. */
    hold: z.string().optional(),
    /** Why that hold may be passed. */
    basis: z.string().optional(),
    evidence: z.string(),
    nextFact: z.string(),
    needsConsent: z.literal(true).optional(),
  })
  .transform(({ basis, ...way }) =>
    way.hold !== undefined && CAPTAINS_HOLDS.includes(way.hold)
      ? { ...way, needsConsent: true as const }
      : { ...way, ...(basis !== undefined && { basis }) },
  );
export type RecoveryWay = z.infer<typeof recoveryWaySchema>;

/** What a report declares beside its text. */
export const reportFactsSchema = z.looseObject({
  /** The report in one line, in the crewmate's words. */
  summary: z.string().optional(),
  /** The typed result that the task was asked for. */
  result: z.unknown().optional(),
  /** What the steerwright is asked to do. */
  needsSteerwright: z.string().optional(),
  /** The work is finished. */
  finished: z.literal(true).optional(),
  workWait: workWaitSchema.optional(),
  checkBack: reportCheckBackSchema.optional(),
  recoveryWays: z
    .array(recoveryWaySchema)
    .transform((ways) => (ways.length === 0 ? undefined : ways))
    .optional(),
  /** Where the whole of what was too long is kept. */
  overflow: z.string().optional(),
});
export type ReportFacts = z.infer<typeof reportFactsSchema>;
