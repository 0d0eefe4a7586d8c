import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { unlessMissing } from '../common/unlessMissing.ts';
import { commitAt } from '../git/gitProcess.ts';
import type { NamingRule } from '../git/naming.ts';
import { markedBranches } from '../git/taskRemotes.ts';
import type { Pool } from './pool.ts';
import type { Trash } from './trash.ts';
import { defaultTaskBranch, type TaskCopy } from './workspace.ts';
import { exists, projectFolder, worktreeLink } from './worktreeFolder.ts';

/** What making, finding and removing a task's copy share. */
export interface CopiesGround {
  readonly worktreesDir: string;
  readonly trash: Trash;
  /** Nothing when no copy is parked. */
  readonly pool: Pool | undefined;
  readonly namingRule: () => NamingRule | null;
}

const TASK_ID = /^[A-Za-z0-9_-]{1,64}$/;

export function copyFolder(worktreesDir: string, taskId: string): string {
  if (!TASK_ID.test(taskId)) throw new Error(`No task is named ${taskId}.`);
  return join(worktreesDir, taskId);
}

/** The copy that lies in a task's folder, also when its repository is gone or no record names it any more. */
export async function findCopy(worktreesDir: string, taskId: string): Promise<TaskCopy | undefined> {
  const cwd = copyFolder(worktreesDir, taskId);
  const link = await worktreeLink(cwd);
  if (link === undefined) return undefined;
  const repoDir = projectFolder(link);
  const [branch = defaultTaskBranch(taskId)] = (await exists(link.commonDir))
    ? (await taskBranches(repoDir, taskId)).keys()
    : [];
  return { taskId, cwd, branch, repoDir };
}

/**
 * A task's branches with their heads. They are those that its mark names: a crewmate can rename its branch, and can
 * check out one of the person's, which is never the task's.
 */
export async function taskBranches(repoDir: string, taskId: string): Promise<ReadonlyMap<string, string>> {
  const marked = [...(await markedBranches(repoDir))].flatMap(([branch, task]) =>
    task === taskId ? branch : [],
  );
  const heads = new Map<string, string>();
  for (const branch of new Set([...marked, defaultTaskBranch(taskId)])) {
    const head = await commitAt(repoDir, `refs/heads/${branch}`);
    if (head !== null) heads.set(branch, head);
  }
  return heads;
}

/** Whether a folder holds anything. */
export async function holdsFiles(folder: string): Promise<boolean> {
  return ((await unlessMissing(readdir(folder))) ?? []).length > 0;
}
