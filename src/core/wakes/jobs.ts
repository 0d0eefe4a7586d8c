import { z } from 'zod';
import type { JobExit } from '../jobs/jobManager.ts';
import { kindWords, OPERATIONAL } from './kindWords.ts';
import type { TypedWake } from './wake.ts';

/** What became of background jobs. */
export const JOB_WORDS = {
  'job-exit': kindWords(
    {
      /** Who started the job. */
      to: z.enum(['steerwright', 'crewmate']),
      jobId: z.string(),
      command: z.string(),
      exitCode: z.number(),
      /** The end of its output; absent when it wrote none. */
      tail: z.string().optional(),
    },
    ({ to, jobId, command, exitCode, tail }) => {
      const label = to === 'steerwright' ? OPERATIONAL : '[job]';
      const end = `${label} background job ${jobId} finished: "${command}" exited ${exitCode}`;
      return tail === undefined ? end : `${end}. Output tail:\n${tail}`;
    },
  ),
};

/** The end of a background job, for whoever started it. */
export function jobExitWake(
  { jobId, command, exitCode, tail }: JobExit,
  to: 'steerwright' | 'crewmate',
): TypedWake {
  return { facts: { kind: 'job-exit', to, jobId, command, exitCode, tail: tail || undefined } };
}
