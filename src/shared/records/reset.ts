import { z } from 'zod';

/** What a reset takes with it, counted before the person answers. */
export const resetScopeSchema = z.strictObject({
  /** The open tasks, whose crewmates stop and whose working copies go. */
  tasks: z.int().min(0),
});
export type ResetScope = z.infer<typeof resetScopeSchema>;

export const resetAnswerSchema = z.strictObject({
  /**
   * The app starts again on the welcome screen; the system's own confirmation was not given; or the computer that
   * this one controls did not answer. Only the first changes anything.
   */
  outcome: z.enum(['restarting', 'kept', 'unreached']),
});
export type ResetAnswer = z.infer<typeof resetAnswerSchema>;

/** What the app keeps on this computer outside its data folder, in the order in which a reset clears it. */
export const RESET_OUTSIDE_KINDS = ['password-store', 'start-entries', 'app-files'] as const;
export type ResetOutsideKind = (typeof RESET_OUTSIDE_KINDS)[number];
