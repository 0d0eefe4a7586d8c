import { z } from 'zod';
import { formatDurationShort } from '../../shared/common/duration.ts';
import type { JobExit, RunningJob } from '../jobs/jobManager.ts';
import type { InterruptedJob } from '../jobs/jobRows.ts';
import { hoursOf, kindWords, OPERATIONAL } from './kindWords.ts';
import { aboutTask, type WakeTask, wakeTask } from './tasks.ts';
import type { OnceWake, TypedWake } from './wake.ts';

/** What became of background jobs, and of what crewmates wait for. */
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
  'job-lost': kindWords(
    {
      to: z.enum(['steerwright', 'crewmate']),
      command: z.string(),
      /** The app was closed; false when it ended otherwise. */
      byQuit: z.boolean(),
    },
    ({ to, command, byQuit }) =>
      `${to === 'steerwright' ? OPERATIONAL : '[job]'} background job "${command}" was cut off when the app ${byQuit ? 'closed' : 'ended unexpectedly'}, ` +
      'and its end will never be told. Look how far it came, and start it again where it is still needed.',
  ),
  'job-bound': kindWords(
    {
      task: wakeTask,
      /** Absent where the crewmate's own client runs it and doesn't say what it is. */
      command: z.string().optional(),
      runMs: z.number(),
    },
    ({ task, command, runMs }) =>
      `${aboutTask(task)} has had a background job running for ${hoursOf(runMs)} hours${command === undefined ? '' : `: "${command}"`}. ` +
      'It no longer counts as the task moving, so the idle ladder now watches the task; the job itself keeps running.',
  ),
  'check-back-due': kindWords(
    { waitingFor: z.string() },
    ({ waitingFor }) =>
      `You asked to be woken now, since you waited for this: ${waitingFor}. Look how it stands and carry on, or report when to wake you again.`,
  ),
  'check-back-ask': kindWords(
    { command: z.string(), runMs: z.number(), boundMs: z.number() },
    ({ command, runMs, boundMs }) =>
      `Your background job "${command}" has been running for ${formatDurationShort(runMs)}. After ${formatDurationShort(boundMs)} it no longer counts as your task moving. If you expect it to take longer, report with check_back and say when to wake you.`,
  ),
};

/** The end of a background job, for whoever started it. */
export function jobExitWake(
  { jobId, command, exitCode, tail }: JobExit,
  to: 'steerwright' | 'crewmate',
): TypedWake {
  return { facts: { kind: 'job-exit', to, jobId, command, exitCode, tail: tail || undefined } };
}

/** A background job that the last run of the app left behind, for whoever started it. */
export function jobLostWake(
  { command, stoppedByQuit: byQuit }: InterruptedJob,
  to: 'steerwright' | 'crewmate',
): TypedWake {
  return { facts: { kind: 'job-lost', to, command, byQuit } };
}

/** Told once for each job of a task that goes on for so long. */
export function jobBoundWake(
  { id, title }: WakeTask,
  { jobId, command, startedAt }: Omit<RunningJob, 'command'> & { readonly command?: string | undefined },
  now: number,
): OnceWake {
  return {
    facts: { kind: 'job-bound', task: { id, title }, command, runMs: now - startedAt },
    once: `job-bound:${jobId}:${startedAt}`,
  };
}

/** Asks a crewmate once, for each of its long jobs, when to look at it again. */
export function checkBackAsk(
  { jobId, command, startedAt }: RunningJob,
  now: number,
  boundMs: number,
): OnceWake {
  return {
    facts: { kind: 'check-back-ask', command, runMs: now - startedAt, boundMs },
    once: `check-back-ask:${jobId}:${startedAt}`,
  };
}
