/*
 * Measures batches on real git repositories in a temporary folder. First it combines the branches
 * of one large clone, watching how long the event loop is held and comparing the time with that of
 * the bare git commands. Then it starts a core, adopts many empty repositories and times one pass
 * over them. Both ways of combining get the same clone and the same changes, so their ratio shows
 * what the app adds to git.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { combine } from '../../src/core/batches/combining/combine.ts';
import { startCore } from '../../src/core/index.ts';
import type { BatchChange } from '../../src/shared/records/batch.ts';
import { testHost } from '../../test/standins/testCore.ts';
import { atMost, type Figure, medianMs, timeRatio } from '../figures.ts';

const FILES = 10_000;
/**
 * Must stay at 100 or below: change n edits area n, and there are only 100 areas.
 */
const CHANGES = 20;
const PROJECTS = 200;

/** What batches cost: combining many changes of a large project, and a minute in which no project has a batch. */
export default async function* (): AsyncGenerator<Figure> {
  const root = mkdtempSync(join(tmpdir(), 'ambrovex-bench-'));
  try {
    const { clone, changes } = largeProject(root);
    const combined = async () => {
      const request = { dir: clone, defaultBranch: 'main', changes, at: 0 };
      const result = await combine({ ...request, hasMerged: () => false, unmergedBase: () => undefined });
      // Without this, a run that gave up early would count as a fast one.
      if (result.members.length !== CHANGES) throw new Error('Not every change was combined');
    };
    const delay = monitorEventLoopDelay({ resolution: 1 });
    // A first run outside the measurement, so that what happens only once, such as compiling code,
    // doesn't count.
    await combined();
    delay.enable();
    await combined();
    delay.disable();
    // The histogram is in nanoseconds: a maximum of 30,000,000 becomes 30 ms.
    yield atMost(`batches: combining ${CHANGES} changes holds the thread`, delay.max / 1e6, 'ms', 50);
    const ratio = await timeRatio(async () => bareCommands(clone, changes), combined);
    yield atMost('batches: the same beside the git commands alone', ratio, 'times as long', 1.5);

    const core = await startCore(testHost(join(root, 'home')));
    const { repoRegistry, batches } = core.services;
    for (let index = 0; index < PROJECTS; index += 1) {
      const path = join(root, 'projects', `p${index}`);
      mkdirSync(path, { recursive: true });
      git(path, 'init', '-q');
      await repoRegistry.setup({ kind: 'adopt', path });
    }
    const pass = await medianMs(async () => batches.pass());
    yield atMost(`batches: a minute's look at ${PROJECTS} projects without one`, pass, 'ms', 50);
    await core.dispose();
  } finally {
    rmSync(root, { recursive: true, force: true });
  }
}

/** A project of many files with branches that change one each. */
function largeProject(root: string) {
  const [host, clone] = [join(root, 'host'), join(root, 'clone')];
  for (let index = 0; index < FILES; index += 1) {
    // Puts 100 files into each of 100 folders; file 107 lies in area7 beside file 7.
    const folder = join(host, `area${index % 100}`);
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, `${index}.txt`), `${index}\n`.repeat(20));
  }
  git(host, 'init', '-q', '-b', 'main');
  git(host, 'add', '-A');
  git(host, 'commit', '-q', '-m', 'All of it');
  const changes = Array.from({ length: CHANGES }, (_, index): BatchChange => {
    const branch = `work${index}`;
    // Each branch starts at main and not at the one before, so it changes a single file and no two
    // of them conflict.
    git(host, 'checkout', '-q', '-b', branch, 'main');
    writeFileSync(join(host, `area${index}`, `${index}.txt`), 'changed\n');
    git(host, 'commit', '-q', '-a', '-m', branch);
    return {
      taskId: branch,
      branch,
      head: git(host, 'rev-parse', 'HEAD'),
      title: branch,
      body: '',
      at: index,
    };
  });
  // Cloned only after the last commit, so that the clone has the objects of every branch head.
  git(root, 'clone', '-q', host, clone);
  return { clone, changes };
}

/** The least that git has to do for it. */
function bareCommands(clone: string, changes: readonly BatchChange[]): void {
  git(clone, 'ls-remote', '--heads', 'origin');
  let onto = git(clone, 'rev-parse', 'origin/main');
  for (const { head, title } of changes) {
    git(clone, 'merge-base', onto, head);
    // Prints just the tree's id when the merge is clean. A conflict ends git with an error, which
    // makes `git` throw.
    const tree = git(clone, 'merge-tree', '--write-tree', onto, head);
    // The new commit has `onto` as its only parent, so the history stays a straight line and the
    // next merge base is still the tip of main.
    onto = git(clone, 'commit-tree', tree, '-p', onto, '-m', title);
  }
}

/**
 * Names an author with each command, so commits work on a machine where git has no user set. It
 * throws when git fails.
 */
function git(dir: string, ...args: readonly string[]): string {
  const name = ['-c', 'user.name=A', '-c', 'user.email=a@example.test'];
  return execFileSync('git', ['-C', dir, ...name, ...args], { encoding: 'utf8' }).trim();
}
