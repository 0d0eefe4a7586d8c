/*
 * Builds a repository of many small files and measures how long a task's working copy takes to
 * appear and to go. New copies are set against a bare `git worktree add`, and warm ones, taken
 * from a pool of parked copies, against new ones. The removal is measured twice over: until it
 * answers, and by how long it holds up the event loop, including the work that goes on after the
 * answer. Work in the background must settle before the next timing, or it would be charged to the
 * wrong step.
 */
import { execFile } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { promisify } from 'node:util';
import { appPathsFor } from '../../src/core/common/paths.ts';
import type { TaskWorkspace } from '../../src/core/workspace/workspace.ts';
import { workspaceService } from '../../src/core/workspace/workspaceService.ts';
import { atMost, type Figure, median } from '../figures.ts';

const FILES = 10_000;
const IGNORED_FILES = 50_000;
const FILES_IN_FOLDER = 100;
const ROUNDS = 7;

export default async function* (): AsyncGenerator<Figure> {
  // The temporary folder may be reached through a symbolic link; its real path keeps the paths
  // used here the same as those git reports.
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'ambrovex-bench-')));
  try {
    const repoDir = join(root, 'project');
    writeFiles(repoDir, FILES);
    // Committed with the project, so the `node_modules` that the removal rounds write into their
    // copies count as ignored.
    writeFileSync(join(repoDir, '.gitignore'), 'node_modules\n');
    const git = (...args: readonly string[]) => promisify(execFile)('git', ['-C', repoDir, ...args]);
    await git('init', '--quiet', '--initial-branch=main');
    await git('add', '--all');
    // The name and address come with the command, so the commit needs no git settings on the
    // machine.
    await git(
      '-c',
      'user.name=Bench',
      '-c',
      'user.email=bench@example.test',
      'commit',
      '--quiet',
      '-m',
      'begin',
    );

    const times = await startTimes(root, repoDir, async (folder) => {
      // Detached, as a branch can't be checked out in two working copies at once.
      await git('worktree', 'add', '--quiet', '--detach', folder);
    });
    // The ratio is taken within each round and the median afterwards, so a slow round weighs on
    // both of its parts. A round of 400 ms plain and 600 ms fresh counts as 1.5.
    const fresh = median(times.map(({ plain, fresh }) => fresh / plain));
    yield atMost('projects new working copy', fresh, 'times git worktree add', 2);
    const warm = median(times.map(({ fresh, warm }) => warm / fresh));
    yield atMost('projects warm working copy', warm, 'times a new one', 0.7);

    const removal = await removalTimes(root, repoDir);
    const ignored = IGNORED_FILES.toLocaleString('en');
    yield atMost(`projects removal with ${ignored} ignored files`, removal.answerMs, 'ms', 1_000);
    yield atMost('projects thread held by a removal', removal.heldMs, 'ms', 50);
  } finally {
    rmSync(root, { recursive: true, force: true });
  }
}

/** A plain `git worktree add`, a new copy and a warm one in turns, so that a busy machine slows all three alike. */
async function startTimes(root: string, repoDir: string, add: (folder: string) => Promise<void>) {
  // The two services have separate homes, so the one without a pool can't come upon a copy that
  // the other has parked.
  const cold = workspaceService(appPathsFor(join(root, 'cold')), { pool: false });
  const pooled = workspaceService(appPathsFor(join(root, 'pooled')));
  // The pool starts out empty. This copy exists to be removed in the first round, which parks it.
  let parked = await pooled.createTaskWorktree('first', { repoDir });
  const times: { readonly plain: number; readonly fresh: number; readonly warm: number }[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    await pooled.removeTaskWorktree(parked);
    // The copy has to be fully parked before the warm start is timed.
    await pooled.poolSettled();
    const copies: TaskWorkspace[] = [];
    // Both copies of a round branch from one repository, so their branch names must differ. The
    // number of copies so far tells them apart: in round 3 they are `b-0-3` and `b-1-3`.
    const start = async (workspace: typeof cold) => {
      copies.push(
        await workspace.createTaskWorktree(`round-${round}`, {
          repoDir,
          branch: `b-${copies.length}-${round}`,
        }),
      );
    };
    times.push({
      plain: await elapsedMs(() => add(join(root, `plain-${round}`))),
      fresh: await elapsedMs(() => start(cold)),
      warm: await elapsedMs(() => start(pooled)),
    });
    const [fresh, warm] = copies;
    // Without this check a pool that had nothing to give would pass unnoticed, and the warm time
    // would be that of another new copy.
    if (fresh === undefined || warm?.acquired?.source !== 'pool') throw new Error('No copy was parked');
    await cold.removeTaskWorktree(fresh);
    // Deleting goes on after the removal has answered, and would otherwise slow the next round's
    // plain copy.
    await cold.deletionsSettled();
    // The warm copy becomes the one that the next round parks.
    parked = warm;
  }
  return times;
}

/**
 * Gives the median over three rounds of the time until a removal answers, and of the longest delay
 * of the event loop from its start until pool and deletions have settled.
 */
async function removalTimes(root: string, repoDir: string) {
  const workspace = workspaceService(appPathsFor(join(root, 'removed')));
  const answers: number[] = [];
  const held: number[] = [];
  for (let round = 0; round < 3; round += 1) {
    const copy = await workspace.createTaskWorktree(`round-${round}`, { repoDir });
    writeFiles(join(copy.cwd, 'node_modules'), IGNORED_FILES);
    const delay = monitorEventLoopDelay({ resolution: 1 });
    // What the files' making held up is none of the removal's.
    await new Promise((resolve) => setTimeout(resolve, 100));
    delay.enable();
    answers.push(await elapsedMs(() => workspace.removeTaskWorktree(copy)));
    await workspace.poolSettled();
    await workspace.deletionsSettled();
    delay.disable();
    // The monitor counts in nanoseconds, so a longest delay of 12,000,000 becomes 12 ms. The worst
    // moment is taken, since an average would hide one long stall.
    held.push(delay.max / 1e6);
  }
  return { answerMs: median(answers), heldMs: median(held) };
}

function writeFiles(folder: string, count: number): void {
  for (let file = 0; file < count; file += 1) {
    const inside = join(folder, `part-${Math.floor(file / FILES_IN_FOLDER)}`);
    // Each folder is made when its first file is due. File 250 goes into `part-2`, which was made
    // for file 200.
    if (file % FILES_IN_FOLDER === 0) mkdirSync(inside, { recursive: true });
    writeFileSync(join(inside, `file-${file}.ts`), `export const value = ${file};\n`.repeat(20));
  }
}

async function elapsedMs(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}
