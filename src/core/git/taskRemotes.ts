// Waits for the working copies of tasks.

import { appendFile, stat } from 'node:fs/promises';
import { pathSegment } from '../common/pathSegment.ts';
import { unlessMissing } from '../common/unlessMissing.ts';
import { WITHOUT_HOOKS } from './appGit.ts';
import { git, gitAnswer } from './gitProcess.ts';
import {
  configSection,
  editRepoConfig,
  type GitSettings,
  settingsIn,
  settingsOf,
  valuesOf,
  whileWritingConfig,
} from './repoConfig.ts';

/** The addresses that a task is bound to. */
export interface RemoteAddress {
  readonly url: string;
  /** Where pushes go instead, such as a fork; by default where the repository's origin pushes. */
  readonly pushUrl?: string;
}

/** In a branch's settings: the task whose branch it is. Git takes it along when the branch is renamed. */
const TASK_MARK = 'ambrovextask';
const TASK_REMOTE = 'ambrovex-';

/** The name of the remote through which a branch's task pushes, whatever becomes of the project's origin. */
export function taskRemoteName(branch: string): string {
  return `${TASK_REMOTE}${pathSegment(branch)}`;
}

/** Says in the repository whose branch this is and, where there is an address, binds it to that once and for all. */
export async function markTaskBranch(
  dir: string,
  branch: string,
  taskId: string,
  address?: RemoteAddress,
): Promise<void> {
  const remote = address && remoteLike(await settingsOf(dir), address);
  await editRepoConfig(dir, async (file) => {
    const settings = await settingsIn(file);
    const marked = valuesOf(settings, `branch.${branch}.${TASK_MARK}`).at(-1) === taskId;
    await bind(file, settings, branch, remote, marked ? [] : [[TASK_MARK, taskId]]);
  });
}

/** Gives a copy's branch a task remote with the addresses that the copy pushes to now. */
export async function inheritWorktreeRemotes(dir: string, worktree: string, branch: string): Promise<void> {
  const around = await settingsOf(worktree);
  const url = valuesOf(around, 'remote.origin.url').at(-1);
  if (url === undefined) return;
  const remote = remoteLike(around, { url });
  await editRepoConfig(dir, async (file) => bind(file, await settingsIn(file), branch, remote));
}

/** Before the origin's push address changes: every copy goes on pushing to where it does now. */
export async function preserveWorktreeRemotes(
  dir: string,
  copies: readonly { readonly folder: string; readonly branch: string }[],
): Promise<void> {
  for (const { folder, branch } of copies) {
    if (branch === '' || (await unlessMissing(stat(folder))) === undefined) continue;
    const bound = boundRemote(await settingsOf(folder), branch);
    if (bound === undefined) await inheritWorktreeRemotes(dir, folder, branch);
  }
}

/** The branches of a repository that are a task's, whatever their names, each with its task. */
export async function markedBranches(dir: string): Promise<ReadonlyMap<string, string>> {
  const mark = `.${TASK_MARK}`;
  return new Map(
    (await settingsOf(dir)).flatMap(([name, taskId]) =>
      name.startsWith('branch.') && name.endsWith(mark)
        ? [[name.slice('branch.'.length, -mark.length), taskId]]
        : [],
    ),
  );
}

/** Deletes a branch with its settings and its task remote. A branch that is checked out somewhere stays. */
export async function deleteTaskBranch(dir: string, branch: string): Promise<void> {
  const remote = boundRemote(await settingsOf(dir), branch);
  const { code, stderr } = await whileWritingConfig(dir, () =>
    gitAnswer(dir, [...WITHOUT_HOOKS, 'branch', '-D', '--', branch]),
  );
  if (code !== 0 && !stderr.includes('not found')) return;
  await editRepoConfig(dir, async (file) => {
    const settings = await settingsIn(file);
    for (const section of [`branch.${branch}`, ...(remote === undefined ? [] : [`remote.${remote}`])]) {
      if (settings.some(([name]) => name.startsWith(`${section}.`))) {
        await git(dir, ['config', '--file', file, '--remove-section', section]);
      }
    }
  });
}

function remoteLike(around: GitSettings, { url, pushUrl }: RemoteAddress): GitSettings {
  const pushUrls = pushUrl === undefined ? valuesOf(around, 'remote.origin.pushurl') : [pushUrl];
  return [
    ['url', url],
    ...pushUrls.map((address) => ['pushurl', address] as const),
    // A plain `git fetch` in the copy still brings the origin's branches up to date.
    ...valuesOf(around, 'remote.origin.fetch').map((refs) => ['fetch', refs] as const),
    // A plain `git push` takes the branch that is checked out, under the name it has by then.
    ['push', 'HEAD'],
    ['skipFetchAll', 'true'],
  ];
}

/** Appends what the settings lack; a branch that is bound already stays so. */
async function bind(
  file: string,
  settings: GitSettings,
  branch: string,
  remote: GitSettings | undefined,
  marks: GitSettings = [],
): Promise<void> {
  const name = taskRemoteName(branch);
  const binds = remote !== undefined && boundRemote(settings, branch) === undefined;
  const made = valuesOf(settings, `remote.${name}.url`).length > 0;
  const ofBranch: GitSettings = binds ? [...marks, ['remote', name]] : marks;
  await appendFile(
    file,
    [
      binds && !made ? configSection('remote', name, remote) : '',
      ofBranch.length > 0 ? configSection('branch', branch, ofBranch) : '',
    ].join(''),
  );
}

/** A branch's task remote; one that was renamed since keeps the remote that is named after its first name. */
function boundRemote(settings: GitSettings, branch: string): string | undefined {
  const remote = valuesOf(settings, `branch.${branch}.remote`).at(-1);
  return remote?.startsWith(TASK_REMOTE) ? remote : undefined;
}
