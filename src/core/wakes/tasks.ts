import { z } from 'zod';
import { type TaskRecord, taskHandle } from '../../shared/records/task.ts';
import { OPERATIONAL } from './kindWords.ts';

/** A task as facts name it. */
export const wakeTask = z.object({ id: z.string(), title: z.string() });
export type WakeTask = z.infer<typeof wakeTask>;

/** A task that its reader looks up by key; one without a key is named by its id. */
export const wakeKeyedTask = wakeTask.extend({ key: z.string() });
export type WakeKeyedTask = z.infer<typeof wakeKeyedTask>;

export function keyedTask(task: Pick<TaskRecord, 'id' | 'key' | 'title'>): WakeKeyedTask {
  return { id: task.id, key: taskHandle(task), title: task.title };
}

/** How a wake for the steerwright begins that is about a task. */
export function aboutTask({ id, title }: WakeTask): string {
  return `${OPERATIONAL} task ${id} "${title}"`;
}

/** The same for one that is about a task's crewmate, named as "crewmate 1". */
export function aboutCrewmate(crewmate: string, { id, title }: WakeTask): string {
  return `${OPERATIONAL} ${crewmate} on task ${id} "${title}"`;
}
