import { z } from 'zod';
import { loadRunSchema } from './load.ts';

/** A command that stops what a task's crewmate set up, and that no end of its programs would. */
export const declaredStopSchema = z.object({
  /** "s1", "s2" …, numbered anew on each computer. */
  id: z.string(),
  label: z.string(),
  command: z.string(),
  cwd: z.string(),
});
export type DeclaredStop = Readonly<z.infer<typeof declaredStopSchema>>;

/** A job that is to outlive its task. */
export const declaredJobSchema = z.object({
  id: z.string(),
  label: z.string(),
  /** Exits with 0 while it runs. */
  check: z.string(),
  remove: z.string(),
  /** Holds its files, and stays with it. */
  folder: z.string(),
});
export type DeclaredJob = Readonly<z.infer<typeof declaredJobSchema>>;

/** What didn't come to an end as it should. */
export const failedStopSchema = declaredStopSchema.extend({
  outcome: z.enum(['failed', 'timed-out']),
  exitCode: z.int().optional(),
});
export type FailedStop = Readonly<z.infer<typeof failedStopSchema>>;

const ofTask = { task: z.string() };
export const leftProgramSchema = z.object({ pid: z.int(), name: z.string(), started: z.string() });
export type LeftProgram = Readonly<z.infer<typeof leftProgramSchema>>;

/** What finished tasks left on one computer. */
export const leftBehindFactsSchema = z.object({
  /** Without their commands, unless that computer itself looks. */
  stops: z.array(failedStopSchema.partial({ command: true, cwd: true }).extend(ofTask)),
  programs: z.array(leftProgramSchema.extend(ofTask)),
  runs: z.array(loadRunSchema.omit({ taskId: true }).extend(ofTask)),
  /** Every task that keeps something, open ones too. */
  kept: z.array(z.string()),
});
export type LeftBehindFacts = Readonly<z.infer<typeof leftBehindFactsSchema>>;

export function namesAnything({ stops, programs, runs }: LeftBehindFacts): boolean {
  return stops.length + programs.length + runs.length > 0;
}
