/*
 * Ties the git functions of batches to a project: each method takes the project's path as the
 * folder of the clone and hands the rest on. Only withFix joins several steps, and combine also
 * gets unmergedBase from the tasks.
 */
import type { BatchGit, BatchTasks } from './batchesOptions.ts';
import { withAttributesOf } from './combining/attributesFolder.ts';
import { batchVersionIn, clashesWithBatch, generatedOnTop } from './combining/batchReads.ts';
import { combine, commitWords } from './combining/combine.ts';
import { writeCommit } from './combining/mergeOnto.ts';
import { deleteBatchBranch, fetchVersions, keepVersions, pushBatch } from './combining/remoteBranches.ts';

/** The git work of batches in the home's own clones. */
export function homeGit({ unmergedBase }: Pick<BatchTasks, 'unmergedBase'>): BatchGit {
  return {
    combine: ({ path }, request) => combine({ dir: path, unmergedBase, ...request }),
    // The new commit takes the fix's whole tree and merges nothing. The fix must therefore contain
    // the held version, which startTrial checks first; otherwise what it lacks of the batch would
    // be gone from the result.
    async withFix({ path }, held, { branch, head, title, body }, at) {
      // The tree is read from the clone, which may not hold the fix's commit yet.
      await fetchVersions(path, new Map([[branch, head]]));
      // The fix is built on the held version, so its files are those of both.
      return withAttributesOf(path, held, (folder) =>
        writeCommit(folder, `${head}^{tree}`, held, commitWords(title, body), at),
      );
    },
    push: ({ path }, branch, version, expected) => pushBatch(path, branch, version, expected),
    deleteBranch: ({ path }, branch, at) => deleteBatchBranch(path, branch, at),
    generated: ({ path }, branch, batch, pushed, at) => generatedOnTop(path, branch, batch, pushed, at),
    builtOnVersion: ({ path }, { branch, head }, versions) => batchVersionIn(path, branch, head, versions),
    clashes: ({ path }, change, batch) => clashesWithBatch(path, change, batch),
    keep: ({ path }, versions) => keepVersions(path, versions),
  };
}
