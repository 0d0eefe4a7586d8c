import { git, gitAnswer, gitFields } from '../../git/gitProcess.ts';
import { withAttributesOf } from './attributesFolder.ts';
import { mergeBase, mergeOnto, writeCommit } from './mergeOnto.ts';
import { branchesAtHost, fetchVersions, holds, isBuiltOn } from './remoteBranches.ts';

/**
 * Which of these batch versions a change is built on, the first that fits; nothing where it is built on none, and null
 * where the change can't be read, since its branch is elsewhere or gone.
 */
export async function batchVersionIn(
  dir: string,
  branch: string,
  head: string,
  candidates: readonly string[],
): Promise<string | undefined | null> {
  if (!(await holds(dir, head))) {
    await fetchVersions(dir, await branchesAtHost(dir, [branch]));
    if (!(await holds(dir, head))) return null;
  }
  for (const version of candidates) {
    if ((await holds(dir, version)) && (await isBuiltOn(dir, version, head))) return version;
  }
  return undefined;
}

/**
 * Whether a change no longer combines on top of a batch version; nothing where this clone can't tell. A change on top of
 * another one that the batch carries is tried from `below`, the version that it is built on.
 */
export async function clashesWithBatch(
  dir: string,
  { branch, head, below }: { readonly branch: string; readonly head: string; readonly below?: string },
  batch: string,
): Promise<boolean | undefined> {
  if (!(await holds(dir, batch)) || (await batchVersionIn(dir, branch, head, [])) === null) return undefined;
  return withAttributesOf(dir, batch, async (folder) => {
    const isOnTop = below !== undefined && (await isBuiltOn(dir, below, head));
    const from = isOnTop ? below : await mergeBase(folder, batch, head);
    return from === null || (await mergeOnto(folder, batch, { from, head })) === undefined;
  });
}

/**
 * The project's own checks may push generated files on a batch's branch. Answers a commit of this home's with the same
 * files, or nothing where anything else was pushed. What counts as generated is what the batch itself says.
 */
export async function generatedOnTop(
  dir: string,
  branch: string,
  batch: string,
  pushed: string,
  at: number,
): Promise<string | undefined> {
  const atHost = await branchesAtHost(dir, [branch]);
  if (atHost.get(branch) !== pushed) return undefined;
  await fetchVersions(dir, atHost);
  if ((await git(dir, ['rev-parse', `${pushed}^@`])) !== batch) return undefined;
  return withAttributesOf(dir, batch, async (folder) => {
    const { env } = folder;
    const changes = ['diff-tree', '-r', '-z', '--name-only', '--no-renames', batch, pushed];
    const files = await gitFields(dir, changes, { env });
    if (files.length === 0) return undefined;
    const marks = await gitFields(folder.dir, ['check-attr', '-z', '--stdin', 'linguist-generated'], {
      env,
      input: files.map((file) => `${file}\0`).join(''),
    });
    const values = marks.filter((_, index) => index % 3 === 2);
    if (values.length !== files.length || !values.every((value) => value === 'set' || value === 'true')) {
      return undefined;
    }
    const { stdout } = await gitAnswer(dir, ['log', '-1', '--format=%B', pushed]);
    return writeCommit(folder, `${pushed}^{tree}`, batch, stdout, at);
  });
}
