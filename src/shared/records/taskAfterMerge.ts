import { z } from 'zod';

const text = z.string().optional();
const keys = z.array(z.string()).optional();

/** What goes on after a change is merged, as its story lists it for the merge card. */
export const afterMergeStepSchema = z.looseObject({
  /** An existing task that the merge sets going, instead of a new one. */
  task: text,
  title: text,
  goal: text,
  why: text,
  /** The project of a new step; without one, the merged task's. */
  project: text,
  /** The tasks that it waits for after the merge. */
  blockedBy: keys,
  /** Tasks that wait for the merged one, and go on to wait for this step's. */
  holds: keys,
  /** What it will use, in the words that the merge card shows. */
  uses: text,
  /** The steerwright's own change in the app; every other step is a task. */
  doer: z.literal('steerwright').optional(),
});
export type AfterMergeStep = z.infer<typeof afterMergeStepSchema>;

const STEPS_MAX_UNITS = 60_000;

export const afterMergeStepsSchema = z
  .array(afterMergeStepSchema)
  .refine((steps) => JSON.stringify(steps).length <= STEPS_MAX_UNITS, {
    message: `The steps after the merge take more than ${STEPS_MAX_UNITS.toLocaleString('en')} UTF-16 code units of JSON. For tasks that exist, list their keys instead; keep every authorized task and dependency.`,
  });
