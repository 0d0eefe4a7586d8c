import { spawn } from 'node:child_process';

/** On one start only: this computer's own steerwright starts here, beside whatever command runs it. */
export const START_HERE_ARG = '--start-here';
/** With it: the command's start entry is let go. */
export const LET_GO_JOB_ARG = '--let-go-job';

export interface RelaunchOptions {
  readonly startHere?: boolean;
  readonly letGoJob?: boolean;
}

/** The arguments of the next start: this one's, without what was asked for this start alone. */
export function relaunchArgs(
  args: readonly string[],
  { startHere, letGoJob }: RelaunchOptions,
): readonly string[] {
  const kept = args.filter((arg) => arg !== START_HERE_ARG && arg !== LET_GO_JOB_ARG);
  if (!startHere) return kept;
  return [...kept, START_HERE_ARG, ...(letGoJob ? [LET_GO_JOB_ARG] : [])];
}

/** Starts the app again, when this process has let go of everything. One that can't start leaves the quit to happen. */
export function startAgain(program: string, args: readonly string[], options: RelaunchOptions): void {
  const next = spawn(program, relaunchArgs(args, options), {
    detached: true,
    stdio: 'ignore',
  });
  next.on('error', (error) => console.error('[ambrovex] the app could not start again:', error));
  next.unref();
}
