/*
 * Joins the helpers for working copies into one service over one set of folders. The trash, the
 * optional pool and the naming rule are gathered once in `ground`, so making, keeping and removing
 * copies work on the same state. A new copy is made with `dispatchBase` at hand, which asks the
 * origin first and then picks the commit. A copy or branch name asked for without a repository
 * falls back on the default one.
 */
import { QueueOfOne } from '../common/queueOfOne.ts';
import { singleFlight } from '../common/singleFlight.ts';
import { defaultBranchOf, fetchDefaultBranch } from '../git/defaultBranch.ts';
import { commitAt, gitSays } from '../git/gitProcess.ts';
import { findCopy } from './copyPlaces.ts';
import { freeBranchName, readChangedFiles, readCheckedOut, readWorkStatus } from './copyReads.ts';
import { makeDefaultRepo } from './defaultRepo.ts';
import { deleteWhole } from './deleteWhole.ts';
import { installPackages } from './install.ts';
import { landBranch } from './landing.ts';
import { makeCopy } from './makeCopy.ts';
import { Pool } from './pool.ts';
import { keepWork, removeCopy } from './removeCopy.ts';
import { keptHead } from './savedWork.ts';
import { Trash } from './trash.ts';
import type { StartBase, WorkspaceOptions, WorkspacePaths, WorkspaceService } from './workspace.ts';

/** A start that the origin keeps waiting begins from what is known of it. */
const FETCH_LIMIT_MS = 30_000;

/** The working copies in these folders. Only one process at a time may have them. */
export function workspaceService(paths: WorkspacePaths, options: WorkspaceOptions = {}): WorkspaceService {
  const { fetchTimeoutMs: limitMs = FETCH_LIMIT_MS, freshSignIn, namingRule = () => null } = options;
  const trash = new Trash(paths.worktreeTrashDir, options.deleteTree ?? deleteWhole);
  const pool = options.pool === false ? undefined : new Pool(paths.worktreePoolDir, trash);
  const ground = { worktreesDir: paths.worktreesDir, trash, pool, namingRule };
  const landings = new QueueOfOne();
  // Starts of one repository that come together share what the origin answers.
  const fetch = singleFlight((repoDir: string) => fetchDefaultBranch(repoDir, { limitMs, freshSignIn }));
  const defaultRepo = singleFlight((dir: string) => makeDefaultRepo(dir, namingRule()));
  const ensureDefaultRepo = () => defaultRepo(paths.defaultWorkspaceDir);
  // The order matters: the fetch is awaited before `newestCommit` reads the branches, so `sha` can
  // be a commit that this very fetch brought. The other way round it could be out of date.
  const dispatchBase = async (repoDir: string): Promise<StartBase> => ({
    ...(await fetch(repoDir)),
    sha: await newestCommit(repoDir),
  });
  return {
    ensureDefaultRepo,
    createTaskWorktree: async (taskId, request) => {
      const repoDir = request?.repoDir ?? (await ensureDefaultRepo());
      return makeCopy(ground, taskId, { ...request, repoDir }, dispatchBase);
    },
    findTaskWorktree: (taskId) => findCopy(paths.worktreesDir, taskId),
    keepTaskWork: (copy) => keepWork(ground, copy),
    removeTaskWorktree: (copy, { keepBranch } = {}) => removeCopy(ground, copy, keepBranch),
    keptHead,
    branchHead: (repoDir, branch) => commitAt(repoDir, `refs/heads/${branch}`),
    reviewChangedFiles: readChangedFiles,
    checkedOut: readCheckedOut,
    taskWorkStatus: readWorkStatus,
    // The naming rule is read inside the queued step, so a landing that had to wait goes by the
    // rule in force when its turn comes.
    landTaskWork: (copy, { subject } = {}) => landings.run(() => landBranch(copy, namingRule(), subject)),
    taskBranchName: async ({ id, repoDir }) => freeBranchName(repoDir ?? (await ensureDefaultRepo()), id),
    dispatchBase,
    installDependencies: (cwd, shell) => installPackages(cwd, shell, options.pnpm),
    deleteInBackground: (folder) => trash.throwAwaySoon(folder),
    deletionsSettled: () => trash.settled(),
    poolSettled: async () => pool?.settled(),
  };
}

/** The origin's newest commit, unless the person's own branch has what the origin lacks. */
async function newestCommit(repoDir: string): Promise<string> {
  const { local, fetched } = await defaultBranchOf(repoDir);
  if (local === null || fetched === null || local === fetched) {
    const only = local ?? fetched;
    if (only === null) throw new Error(`${repoDir} has no commit yet that work could start from.`);
    return only;
  }
  // Both commits exist here and differ. With local A and fetched B, B wins where it was built on
  // A. Where the local branch is ahead or the two have parted, A is no ancestor of B, so A wins
  // and the person's own commits stay in.
  return (await gitSays(repoDir, ['merge-base', '--is-ancestor', local, fetched])) ? fetched : local;
}
