import { z } from 'zod';
import { sourceIdentitySchema } from '../../shared/records/sourceIdentity.ts';

/** What the computer has to work with. */
const systemReadingSchema = z.object({
  totalBytes: z.number(),
  availableBytes: z.number(),
  /** How many programs wanted a processor in the last minute, on average. */
  load: z.number(),
});
export type SystemReading = z.infer<typeof systemReadingSchema>;

const collectionsSchema = z
  .object({ count: z.int(), ms: z.number(), fullMs: z.number() })
  .refine(({ ms, fullMs }) => ms >= fullMs);
export type Collections = z.infer<typeof collectionsSchema>;

const frameSchema = z.object({ name: z.string(), file: z.string(), line: z.int(), column: z.int() });
export type StackFrame = z.infer<typeof frameSchema>;

const finishedSchema = z.object({
  /** Absent on the oldest lines. */
  incidentId: z.string().optional(),
  /** Times are ISO 8601 in UTC. */
  at: z.iso.datetime(),
  status: z.undefined().optional(),
  wallMs: z.number(),
  /** What the stalled thread itself used of the processor. */
  cpuMs: z.number(),
  /** Innermost first. */
  frames: z.array(frameSchema),
  /** The thread waited for something outside the app's code: the frames tell where it went on, not what it waited in. */
  uncertain: z.literal('waited').optional(),
  captureRequestedAt: z.iso.datetime().optional(),
  capturedAt: z.iso.datetime().optional(),
  build: sourceIdentitySchema.optional(),
  window: z.enum(['front', 'open', 'hidden']).optional(),
  /** How long a small computation took before the stall, after it, and at its fastest ever. */
  speed: z.object({ beforeNs: z.number(), afterNs: z.number(), fastestNs: z.number() }).optional(),
  paging: z
    .object({
      majorFaults: z.int(),
      minorFaults: z.int(),
      rssBeforeBytes: z.int(),
      rssAfterBytes: z.int(),
    })
    .optional(),
  gc: collectionsSchema.optional(),
  /** The computer slept meanwhile. */
  sleep: z.object({ ms: z.number() }).optional(),
  system: systemReadingSchema.optional(),
  /** The part of the app that held the thread, and those whose work went on meanwhile. */
  step: z.string().optional(),
  unsettled: z.array(z.string()).optional(),
});

/** An unfinished one claims no length and no place. */
const unfinishedSchema = z.object({
  incidentId: z.string(),
  at: z.iso.datetime(),
  status: z.enum(['started', 'interrupted']),
  /** By when the stall was known to be cut short. */
  interruptedAt: z.iso.datetime().optional(),
});

/** One time that the main thread stopped answering: a line of the freeze record. */
export const freezeLineSchema = z.union([unfinishedSchema, finishedSchema]);
export type FreezeLine = z.infer<typeof freezeLineSchema>;
export type FinishedFreeze = z.infer<typeof finishedSchema>;
export type UnfinishedFreeze = z.infer<typeof unfinishedSchema>;

export function isFinished(line: FreezeLine): line is FinishedFreeze {
  return line.status === undefined;
}
