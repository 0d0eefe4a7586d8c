/*
 * Shows what closed tasks left running and lets the steerwright deal with one item at a time.
 * "look" reads the list and ends there; the other actions find the task first, act on one stop or
 * program, and note the task as the record touched. An item that is refused throws the same words
 * in all three cases.
 */
import { z } from 'zod';
import { taskHandle } from '../../../shared/records/task.ts';
import type { LeftBehind } from '../../running/leftBehind.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { optionalText } from '../../tools/fields.ts';
import { toolOfKind } from '../../tools/toolOfKind.ts';
import type { SteerwrightCall, SteerwrightTool } from './steerwrightTool.ts';

export interface LeftRunningToolOwners {
  readonly leftBehind: Pick<LeftBehind, 'drop' | 'end' | 'list' | 'rerun'>;
  readonly tasks: Pick<TaskService, 'resolve'>;
}

const GONE = 'Nothing was done: that is not there, or its task is not closed yet. Look with action "look".';

/** Looks after what finished tasks left on this computer. */
export function leftRunningTools({ leftBehind, tasks }: LeftRunningToolOwners): readonly SteerwrightTool[] {
  return [
    toolOfKind({
      kind: 'acts',
      name: 'left_running',
      label: 'Left running',
      description:
        "What closed tasks left on this computer: stops that failed, programs that could not be ended, and heavy runs. Read a stop's command before you run it again, and drop it only when what it stops is gone already.",
      parameters: z.object({
        action: z.enum(['look', 'run_stop', 'drop_stop', 'end_program']),
        task: optionalText.describe('The closed task, unless you look.'),
        id: optionalText.describe('The stop\'s id, such as "s1", or the program\'s number.'),
      }),
      run: async ({ action, task: named = '', id = '' }, { took }: SteerwrightCall) => {
        // Comes before the task is looked up, since a look covers all closed tasks and needs none.
        // It asks for the commands too, so that a stop can be read before it is run.
        if (action === 'look') return lookWords(leftBehind.list({ commands: true }));
        const task = tasks.resolve(named);
        if (!task) throw new Error(`There is no task "${named}".`);
        const handle = taskHandle(task);
        // Called only after the action went through, so refusals leave no note. A stop that failed
        // or a program that survived is still noted, because it was tried.
        const done = (words: string) => {
          took({ kind: 'record', ref: task.id });
          return words;
        };
        if (action === 'drop_stop') {
          const dropped = leftBehind.drop(task.id, id);
          if ('refused' in dropped) throw new Error(GONE);
          return done(`Dropped "${dropped.label}" of ${handle}. Nothing was run.`);
        }
        if (action === 'end_program') {
          // The id arrives as text, while programs are known by number: "4312" becomes 4312.
          const ended = await leftBehind.end(task.id, Number(id));
          if ('refused' in ended) throw new Error(GONE);
          const { name, outcome } = ended;
          return done(outcome === 'survived' ? `${name} could not be ended.` : `${name} has ended.`);
        }
        // Just "run_stop" gets this far, as the other actions have returned or thrown by now.
        const ran = await leftBehind.rerun(task.id, id);
        if ('refused' in ran) throw new Error(GONE);
        if (ran.outcome === 'ran') return done(`Stopped "${ran.label}" of ${handle}.`);
        // Two outcomes remain once "ran" is handled: a failure, told with its exit code, or a run
        // that took too long.
        const why =
          ran.outcome === 'failed' ? `failed with exit code ${ran.exitCode}` : 'took too long and was ended';
        return done(`The stop of "${ran.label}" ${why}. It is kept.`);
      },
    }),
  ];
}

/**
 * Gives a plain sentence when the three lists hold nothing together. One program and no stops or
 * runs sum to 1, so all three lists go out as JSON, the empty ones included.
 */
function lookWords({ stops, programs, runs }: ReturnType<LeftBehind['list']>): string {
  const left = { stops, programs, runs };
  const isEmpty = stops.length + programs.length + runs.length === 0;
  return isEmpty ? 'No closed task left anything running here.' : JSON.stringify(left);
}
