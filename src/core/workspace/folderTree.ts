import { copyFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { unlessMissing } from '../common/unlessMissing.ts';
import { WITHOUT_HOOKS } from '../git/appGit.ts';
import { git, gitFields, gitSays } from '../git/gitProcess.ts';

/**
 * Git then reads files that lie there although its index leaves them out, as a sparse checkout or a mark for a file of
 * one's own does.
 */
const WHAT_LIES_THERE = ['-c', 'core.sparseCheckout=true', '-c', 'sparse.expectFilesOutsideOfPatterns=false'];

/**
 * Writes what a working copy holds as a tree into its repository, with edits and new files, but nothing that git
 * ignores; neither the files nor the copy's own index change. Nothing when all of it is committed. `scratch` is a path
 * for an index that is deleted afterwards.
 */
export async function writeFolderTree(
  folder: string,
  gitDir: string,
  scratch: string,
): Promise<string | undefined> {
  await unlessMissing(copyFile(join(gitDir, 'index'), scratch));
  return writeTree(folder, gitDir, scratch);
}

async function writeTree(folder: string, gitDir: string, index: string): Promise<string | undefined> {
  const env = { GIT_DIR: gitDir, GIT_WORK_TREE: folder, GIT_INDEX_FILE: index };
  const before = [...WITHOUT_HOOKS, ...WHAT_LIES_THERE, '-c', 'core.safecrlf=false'];
  const run = (args: readonly string[], input?: readonly string[]) =>
    git(folder, [...before, ...args], {
      env,
      ...(input && { input: input.map((path) => `${path}\0`).join('') }),
    });
  try {
    // Forgets which files are marked as unchanged where they aren't; it also says by its exit code that some changed.
    await gitSays(folder, [...before, 'update-index', '-q', '--unmerged', '--really-refresh'], { env });
    const news = await newsOf(folder, env, WHAT_LIES_THERE);
    if (news.length === 0) return undefined;
    const inside = news.flatMap(repositoryInside);
    const all = ['.', ...inside.map((path) => `:(exclude,literal)${path}`)];
    await run(['add', '--all', '--sparse', '--pathspec-from-file=-', '--pathspec-file-nul'], all);
    if (inside.length > 0) await run(['update-index', '--force-remove', '-z', '--stdin'], inside);
    // A commit would hold only a link to a repository inside, which leads nowhere once this copy is gone. Git even
    // refuses to add one without a commit. So its files are saved as plain ones.
    for (const [place, path] of inside.entries()) {
      const tree = await writeTree(join(folder, path), gitDir, `${index}-${place}`);
      if (tree !== undefined) await run(['read-tree', `--prefix=${path}/`, tree]);
    }
    return await run(['write-tree']);
  } finally {
    await rm(index, { force: true });
  }
}

/** Whatever is not committed, new files one by one, as `git status` tells it. */
export function newsOf(
  folder: string,
  env: Readonly<Record<string, string>> = {},
  settings: readonly string[] = [],
): Promise<readonly string[]> {
  const all = ['--untracked-files=all', '--ignore-submodules=none', '--no-renames'];
  return gitFields(folder, [...WITHOUT_HOOKS, ...settings, 'status', '--porcelain=v2', '-z', ...all], {
    env,
  });
}

/** The path of a repository that lies in the folder and holds what this one doesn't. */
function repositoryInside(news: string): readonly string[] {
  if (news.startsWith('? ') && news.endsWith('/')) return [news.slice(2, -1)];
  // A submodule with a commit, an edit or a new file of its own: "1 .M S.M. ", five more fields, and the path.
  const [, path] = /^1 \S\S S(?!\.\.\.)\S{3} (?:\S+ ){5}(.+)$/s.exec(news) ?? [];
  return path === undefined ? [] : [path];
}
