import { stat } from 'node:fs/promises';
import { pathWithin } from '../../common/pathWithin.ts';
import { unlessMissing } from '../../common/unlessMissing.ts';
import { RefusedCommand } from './refusedCommand.ts';

export interface TaskFolders {
  /** Where the task's crewmate works; nothing where that isn't on this computer. */
  readonly work: (taskId: string) => string | undefined;
  /** Where its pictures and downloads lie. */
  readonly evidence: (taskId: string) => string;
}

/** The files that a crewmate may hand to a page, links resolved: its own work, and what its browser saved. */
export async function attachableFiles(
  { work, evidence }: TaskFolders,
  taskId: string,
  paths: readonly string[],
): Promise<readonly string[]> {
  const folders = [work(taskId), evidence(taskId)].filter((folder) => folder !== undefined);
  return Promise.all(
    paths.map(async (path) => {
      for (const folder of folders) {
        const found = await unlessMissing(pathWithin(folder, path));
        if (found && (await stat(found)).isFile()) return found;
      }
      throw new RefusedCommand(
        `${path} is no file of your working copy or your evidence folder, and no other is attached.`,
      );
    }),
  );
}
