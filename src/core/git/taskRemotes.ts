import { appendFile, stat } from 'node:fs/promises';
import { pathSegment } from '../common/pathSegment.ts';
import { unlessMissing } from '../common/unlessMissing.ts';
import { WITHOUT_HOOKS } from './appGit.ts';
import { commitAt, git, gitAnswer } from './gitProcess.ts';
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
  const remote = address && remoteLike(await settingsOf(dir), [address.url], address.pushUrl);
  await editRepoConfig(dir, async (file) => {
    const settings = await settingsIn(file);
    const marked = taskOf(settings, branch) === taskId;
    await append(file, 'branch', branch, marked ? [] : [[TASK_MARK, taskId]]);
    if (remote) await bind(file, settings, branch, [[TASK_MARK, taskId], ...remote]);
  });
}

/** Gives a copy's branch a task remote with the addresses that the copy pushes to now. */
export async function inheritWorktreeRemotes(dir: string, worktree: string, branch: string): Promise<void> {
  const around = await settingsOf(worktree);
  const urls = valuesOf(around, 'remote.origin.url');
  if (urls.length === 0) return;
  const taskId = taskOf(around, branch);
  const mark: GitSettings = taskId === undefined ? [] : [[TASK_MARK, taskId]];
  const remote = [...mark, ...remoteLike(around, urls)];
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
  return new Map(named(await settingsOf(dir), 'branch', TASK_MARK));
}

/** Deletes a branch that still has this head. One that is checked out somewhere stays. */
export async function deleteBranch(dir: string, branch: string, head: string): Promise<void> {
  if ((await commitAt(dir, `refs/heads/${branch}`)) !== head) return;
  const answer = await whileWritingConfig(dir, () =>
    gitAnswer(dir, [...WITHOUT_HOOKS, 'branch', '-D', '--', branch]),
  );
  if (answer.code !== 0 && !/checked out at|used by worktree at/.test(answer.stderr)) {
    throw new Error(`The branch ${branch} can't be deleted: ${answer.stderr.trim()}`);
  }
}

/** Forgets what the settings say of a task, except of a branch that is still there. */
export async function forgetTask(dir: string, taskId: string): Promise<void> {
  await editRepoConfig(dir, async (file) => {
    const settings = await settingsIn(file);
    const ofTask = (kind: string) =>
      named(settings, kind, TASK_MARK).flatMap(([name, task]) => (task === taskId ? [name] : []));
    const gone = new Set<string>();
    for (const branch of ofTask('branch')) {
      if ((await commitAt(dir, `refs/heads/${branch}`)) === null) gone.add(branch);
    }
    const used = named(settings, 'branch', 'remote').filter(([branch]) => !gone.has(branch));
    const unused = new Set(ofTask('remote')).difference(new Set(used.map(([, remote]) => remote)));
    const sections = [
      ...[...gone].map((name) => `branch.${name}`),
      ...[...unused].map((name) => `remote.${name}`),
    ];
    for (const section of sections) await git(dir, ['config', '--file', file, '--remove-section', section]);
  });
}

/**
 * Takes every trace of the app's tasks out of a repository's settings, but for those of the branches that somebody else works
 * on. Its branches stay, and push where they would by themselves.
 */
export async function forgetAllTasks(dir: string, others: ReadonlySet<string>): Promise<void> {
  await editRepoConfig(dir, async (file) => {
    const settings = await settingsIn(file);
    const edit = (...words: readonly string[]) => git(dir, ['config', '--file', file, ...words]);
    for (const [branch] of new Map(named(settings, 'branch', TASK_MARK))) {
      if (!others.has(branch)) await edit('--unset-all', `branch.${branch}.${TASK_MARK}`);
    }
    const kept = new Set<string>();
    for (const [branch, remote] of named(settings, 'branch', 'remote')) {
      if (others.has(branch)) kept.add(remote);
      else if (remote.startsWith(TASK_REMOTE)) await edit('--unset-all', `branch.${branch}.remote`);
    }
    const remotes = settings.flatMap(([name]) => /^remote\.(ambrovex.*)\.[^.]+$/s.exec(name)?.[1] ?? []);
    for (const remote of new Set(remotes).difference(kept))
      await edit('--remove-section', `remote.${remote}`);
  });
}

/** Git asks the first of several addresses, and pushes to them all. */
function remoteLike(around: GitSettings, urls: readonly string[], pushUrl?: string): GitSettings {
  const pushUrls = pushUrl === undefined ? valuesOf(around, 'remote.origin.pushurl') : [pushUrl];
  return [
    ...urls.map((url) => ['url', url] as const),
    ...pushUrls.map((address) => ['pushurl', address] as const),
    // A plain `git fetch` in the copy still brings the origin's branches up to date.
    ...valuesOf(around, 'remote.origin.fetch').map((refs) => ['fetch', refs] as const),
    // A plain `git push` takes the branch that is checked out, under the name it has by then.
    ['push', 'HEAD'],
    ['skipFetchAll', 'true'],
  ];
}

/** Gives a branch its task remote; one that is bound already stays so. */
async function bind(file: string, settings: GitSettings, branch: string, remote: GitSettings): Promise<void> {
  if (boundRemote(settings, branch) !== undefined) return;
  const name = taskRemoteName(branch);
  if (valuesOf(settings, `remote.${name}.url`).length === 0) await append(file, 'remote', name, remote);
  await append(file, 'branch', branch, [['remote', name]]);
}

async function append(file: string, kind: string, name: string, entries: GitSettings): Promise<void> {
  if (entries.length > 0) await appendFile(file, configSection(kind, name, entries));
}

/** What the sections of a kind say under a key, each with the section's own name. */
function named(settings: GitSettings, kind: string, key: string): GitSettings {
  return settings.flatMap(([setting, value]) =>
    setting.startsWith(`${kind}.`) && setting.endsWith(`.${key}`)
      ? [[setting.slice(kind.length + 1, -key.length - 1), value] as const]
      : [],
  );
}

function taskOf(settings: GitSettings, branch: string): string | undefined {
  return valuesOf(settings, `branch.${branch}.${TASK_MARK}`).at(-1);
}

/** A branch's task remote; one that was renamed since keeps the remote that is named after its first name. */
function boundRemote(settings: GitSettings, branch: string): string | undefined {
  const remote = valuesOf(settings, `branch.${branch}.remote`).at(-1);
  return remote?.startsWith(TASK_REMOTE) ? remote : undefined;
}
