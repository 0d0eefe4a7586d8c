import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { isClosedTask } from '../../shared/records/task.ts';
import { keepContentFile } from '../common/keepContentFile.ts';
import { type AppPaths, crewmateHandoverDir } from '../common/paths.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { type IntegrationCaller, IntegrationRefusal } from './integrationBinding.ts';

export interface SavedFilesHost {
  readonly paths: AppPaths;
  readonly tasks: Pick<TaskService, 'get'>;
  /** Lists a file that may be kept for some days only. */
  readonly noteFile: (taskId: string, name: string, keptDays: number) => void;
}

/** Saves a file from outside for the crewmate who asked for it, and answers where it lies. */
export type SavesFile = (
  caller: IntegrationCaller,
  file: { readonly name: string; readonly bytes: Uint8Array; readonly keptDays: number },
) => Promise<string>;

/** The largest that is saved. */
export const SAVED_MAX_BYTES = 25 * 1024 * 1024;

const CREWMATES_ALONE = 'Only a crewmate has a folder for files. Have a task save it. Nothing was saved.';
const ELSEWHERE =
  'This task is worked on at another computer, where no file can be handed over yet. Nothing was saved.';

export function savesFile({ paths, tasks, noteFile }: SavedFilesHost): SavesFile {
  return async (caller, { name, bytes, keptDays }) => {
    if (caller.kind !== 'task') throw new IntegrationRefusal(CREWMATES_ALONE);
    const task = tasks.get(caller.taskId);
    if (!task || isClosedTask(task)) throw new IntegrationRefusal('The task is closed. Nothing was saved.');
    if (task.deviceId !== null) throw new IntegrationRefusal(ELSEWHERE);
    const saved = handoverFileName(name, createHash('sha256').update(bytes).digest('hex'));
    // Listed first: a file that nobody listed would never go.
    noteFile(task.id, saved, keptDays);
    const path = join(crewmateHandoverDir(paths, task.id), saved);
    await keepContentFile(path, bytes);
    // A delete meanwhile took the listing, and found no file yet.
    noteFile(task.id, saved, keptDays);
    return path;
  };
}

/** A safe name that tells the file's own, keeps its ending, and is no other file's. */
export function handoverFileName(name: string, digest: string): string {
  const [, stem = name, ending = ''] = /^(.*)(\.[a-z0-9]{1,10})$/is.exec(name) ?? [];
  const readable = stem
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .slice(0, 40)
    .replace(/^-|-$/g, '');
  return `${readable || 'file'}-${digest.slice(0, 16)}${ending.toLowerCase()}`;
}
