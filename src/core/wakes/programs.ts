import { z } from 'zod';
import { excerpt } from '../../shared/common/cutText.ts';
import type { TaskRecord } from '../../shared/records/task.ts';
import { kindWords, OPERATIONAL } from './kindWords.ts';
import { keyedTask, type WakeKeyedTask, wakeKeyedTask } from './tasks.ts';
import type { OnceWake } from './wake.ts';

/** The most characters of a result that its wake repeats; the task's record has the whole. */
const RESULT_LIMIT = 4_000;

/** What the steerwright hears of scripts that do a task's work. */
export const PROGRAM_WORDS = {
  'program-ended': kindWords(
    {
      task: wakeKeyedTask,
      result: z.json().optional(),
      /** The task on whose branch its work lies. */
      branch: wakeKeyedTask.optional(),
      /** Where else the work of each part is kept. */
      kept: z.string().optional(),
      /** Why it failed. */
      problem: z.string().optional(),
    },
    ({ task, result = null, branch, kept, problem }) => {
      if (problem !== undefined) return `${onProgram(task)} failed and was dropped: ${problem}`;
      const work = branch
        ? ` Its work is on the branch of ${branch.key} "${branch.title}": whoever goes on with it starts there, with branch_from.`
        : kept === undefined
          ? ''
          : ` What its parts changed is merged nowhere. The project's repository keeps it, for each part at ${kept}.`;
      return `${onProgram(task)} is done. It returned ${excerpt(JSON.stringify(result), RESULT_LIMIT)}.${work}`;
    },
  ),
  'program-bound': kindWords(
    { task: wakeKeyedTask, bound: z.number() },
    ({ task, bound }) =>
      `${onProgram(task)} has filed ${bound} ${bound === 1 ? 'task' : 'tasks'}, which is its bound, and waits to file more. If the captain wants that, raise it with program_bound of update_task.`,
  ),
  'program-asks': kindWords(
    { task: wakeKeyedTask, question: z.string() },
    ({ task, question }) =>
      `${onProgram(task)} waits for your answer, which its script reads as it stands. Send it with steer_crewmate, to ${task.key}. It asks: ${question}`,
  ),
};

/** Told once for each bound. */
export function programBoundWake(task: NamedTask, bound: number): OnceWake {
  return { facts: { kind: 'program-bound', task: keyedTask(task), bound }, once: `program-bound:${bound}` };
}

/** Told once for each question. */
export function programAsksWake(task: NamedTask, call: number, question: string): OnceWake {
  return { facts: { kind: 'program-asks', task: keyedTask(task), question }, once: `program-asks:${call}` };
}

type NamedTask = Pick<TaskRecord, 'id' | 'key' | 'title'>;

function onProgram({ key, title }: WakeKeyedTask): string {
  return `${OPERATIONAL} the program on task ${key} "${title}"`;
}
