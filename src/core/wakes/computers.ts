/*
 * Words memory warnings on a computer, their end, and what a closed task left running, and builds
 * the wakes that carry them. A builder packs plain facts with a key for telling them once, and the
 * entry of the same kind turns those facts into text. What was left behind is worded by one helper
 * for both the pressure and the closed-task message, so the two list it alike and cut it at the
 * same length.
 */
import { z } from 'zod';
import {
  type LeftBehindFacts,
  leftBehindFactsSchema,
  namesAnything,
} from '../../shared/records/leftBehind.ts';
import { MEMORY_PRESSURES, type MemoryPressure } from '../../shared/records/resources.ts';
import { kindWords, OPERATIONAL } from './kindWords.ts';
import { aboutTask, type WakeTask, wakeTask } from './tasks.ts';
import type { OnceWake } from './wake.ts';

const GB = 1024 ** 3;
/**
 * Follows the list from leftWords in both messages, which names the tasks and ids to act on.
 */
const LEFT_TOOL = 'left_running runs a stop again, drops it, or ends a program.';
/** A computer may hold more than a turn should read. */
const TOLD = 8;

const computer = { computerId: z.string().nullable(), label: z.string() };

/** What happens on the computers that the crew works on. */
export const COMPUTER_WORDS = {
  'resource-pressure': kindWords(
    {
      ...computer,
      pressure: z.enum(MEMORY_PRESSURES),
      warning: z.object({ id: z.string() }),
      /** Whose programs use its memory, the most first. */
      tasks: z.array(z.object({ key: z.string(), residentBytes: z.number() })),
      leftBehind: leftBehindFactsSchema.optional(),
    },
    ({ label, pressure, tasks, leftBehind }) => {
      // Nothing sorts here: the cut keeps the heaviest tasks only because the list comes with the
      // most first. Tasks past the eighth are left out without a count, unlike in leftWords.
      const use = tasks
        .slice(0, TOLD)
        .map(({ key, residentBytes }) => `${key} uses ${gigabytes(residentBytes)}`);
      return (
        `${OPERATIONAL} ${label} ${pressure === 'critical' ? 'has hardly any memory left, and its system may end programs' : 'is running low on memory'}. ` +
        `${use.length > 0 ? `Of the tasks, ${use.join(', ')}. ` : 'No task uses much of it. '}` +
        `${leftBehind ? `Finished tasks left there: ${leftWords(leftBehind)}. ${LEFT_TOOL} ` : ''}` +
        'Start nothing heavy there meanwhile, and hold or interrupt what can wait. Its end is told as well.'
      );
    },
  ),
  'memory-warning-ended': kindWords(
    { ...computer, warning: z.object({ id: z.string() }) },
    ({ label }) =>
      `${OPERATIONAL} ${label} has had enough memory again for a while. What you held for that can go on.`,
  ),
  'left-running': kindWords(
    { task: wakeTask, leftBehind: leftBehindFactsSchema, unread: z.string().optional() },
    ({ task, leftBehind, unread }) => {
      const words = [`${aboutTask(task)} is closed.`];
      // With nothing to name, leftWords gives an empty string, and the sentence would break off
      // after its colon.
      if (namesAnything(leftBehind)) {
        words.push(
          `Something of it still runs or could not be stopped: ${leftWords(leftBehind)}. ${LEFT_TOOL}`,
        );
      }
      // Stands apart from the check above, so one message can tell of both things, or of the
      // closing alone.
      if (unread !== undefined) {
        words.push(
          `What its crewmate had set up to be stopped can not be read, so none of that was stopped: ${unread} holds what is left of the list. See what still runs, and tell the captain if you can not stop it.`,
        );
      }
      return words.join(' ');
    },
  ),
};

/**
 * What the caller must know of a computer to report pressure on it. The tasks have to be in
 * falling order of memory, since the wording keeps just the first ones.
 */
export interface PressedComputer {
  readonly computerId: string | null;
  readonly label: string;
  readonly tasks: readonly { readonly key: string; readonly residentBytes: number }[];
  readonly leftBehind?: LeftBehindFacts | undefined;
}

/** Told once as a warning begins, and once more on its first turn to critical. */
export function resourcePressureWake(
  { computerId, label, tasks, leftBehind }: PressedComputer,
  pressure: MemoryPressure,
  id: string,
  once: string,
): OnceWake {
  // Spreading makes a plain array of the readonly list, as the schema has one. The entries in it
  // are still shared with the caller.
  const facts = { computerId, label, pressure, warning: { id }, tasks: [...tasks], leftBehind };
  return { facts: { kind: 'resource-pressure', ...facts }, once };
}

/**
 * Needs no tasks or leftovers, as the message that ends a warning names just the computer. The
 * warning's id travels in the facts and isn't worded.
 */
export function memoryWarningEndedWake(
  { computerId, label }: Pick<PressedComputer, 'computerId' | 'label'>,
  id: string,
  once: string,
): OnceWake {
  return { facts: { kind: 'memory-warning-ended', computerId, label, warning: { id } }, once };
}

/** `unread`: the file that should say what is to be stopped, where that can't be read. */
export function leftRunningWake(
  { id, title }: WakeTask,
  leftBehind: LeftBehindFacts,
  unread?: string,
): OnceWake {
  return { facts: { kind: 'left-running', task: { id, title }, leftBehind, unread }, once: 'left-running' };
}

/**
 * Joins stops, programs and runs into one list before cutting it, so that order decides what is
 * lost. Five stops, three programs and two runs make ten: the first eight are written, both runs
 * drop out, and "2 more" closes the list.
 */
function leftWords({ stops, programs, runs }: LeftBehindFacts): string {
  const left = [
    ...stops.map(({ task, id, label, outcome, exitCode }) => {
      // Every outcome but a timeout is told as a failed stop with its exit code.
      const why =
        outcome === 'timed-out' ? 'its stop took too long' : `its stop failed with exit code ${exitCode}`;
      return `"${label}" (${why}; task ${task}, ${id})`;
    }),
    ...programs.map(({ task, name, pid }) => `the program ${name} (task ${task}, ${pid})`),
    ...runs.map(({ task, state }) => `a heavy run that is ${state} (task ${task})`),
  ];
  // Exactly eight entries get no tail.
  const more = left.length > TOLD ? [`${left.length - TOLD} more`] : [];
  return [...left.slice(0, TOLD), ...more].join('; ');
}

/**
 * Counts in steps of 1024 and rounds to one decimal: 1610612736 bytes read "1.5 GB", and 50 MB
 * read "0.0 GB".
 */
function gigabytes(bytes: number): string {
  return `${(bytes / GB).toFixed(1)} GB`;
}
