/*
 * Kills a process at chosen points of starting a task or removing its working copy, then opens the
 * same data folder again and checks what is left. The killed process runs source text built here,
 * while the test's own process prepares the data folder before and plays the next run of the app
 * after. Two further tests stay in one process and make a removal fail, by a locked ref or a
 * missing project folder, until a retry succeeds. Tasks, repositories and copies are real files
 * under one shared folder, so each case takes names of its own.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { dyingGit, type Moment } from '../../../test/standins/dyingGit.ts';
import { git, repositoriesFolder, repository, write } from '../../../test/standins/gitRepos.ts';
import { appPathsFor } from '../common/paths.ts';
import { openDatabase } from '../storage/database.ts';
import { keptRefFor } from '../workspace/workspace.ts';
import { workspaceService } from '../workspace/workspaceService.ts';
import { ClosedCopies } from './closedCopies.ts';
import { signInGate } from './signInGate.ts';
import { TaskCopies } from './taskCopies.ts';
import { TaskService } from './taskService.ts';

const folder = repositoriesFolder();
const runUntil = dyingGit(folder);
/** The process ends itself, in the middle of what no git runs for. */
const BY_ITSELF: Moment = ['DIE_BEFORE', 'no step'];
/**
 * SIGKILL can't be caught, so no `finally` block or exit handler gets to tidy up before the
 * process is gone.
 */
const DIES = "process.kill(process.pid, 'SIGKILL');";

/**
 * Source for the process that dies. Each marker comment is a place where a case can put DIES; left
 * alone, it does nothing.
 */
const START = `
  tasks.starts.beginStartAttempt('a');
  tasks.starts.claimForDispatch('a');
  /*claimed*/
  const { cwd: worktreeDir, branch } = await workspace.createTaskWorktree('a', { repoDir });
  /*copied*/
  tasks.starts.dispatch('a', { repoDir, worktreeDir, branch, accountId: null, assignee: 'crewmate 1' });
  /*dispatched*/`;
const REMOVAL = `
  tasks.close('a', { status: 'done', reason: 'finished', actor: 'steerwright' });
  /*closed*/
  await copies.remove('a');`;

/** One run of the app over a data folder, as far as tasks and their copies go. */
function runOf(dataDir: string) {
  mkdirSync(dataDir, { recursive: true });
  const paths = appPathsFor(dataDir);
  const tasks = new TaskService({ db: openDatabase(dataDir) });
  const workspace = workspaceService(paths, { pool: false });
  const repos = new Map<string, { readonly path: string }>();
  const taskCopies = new TaskCopies(workspace);
  const copies = new ClosedCopies({ tasks, workspace, repos, taskCopies, worktreesDir: paths.worktreesDir });
  return { repos, paths, tasks, workspace, copies };
}

async function cutShort(dataDir: string, repoDir: string, work: string, moment: Moment): Promise<void> {
  // The source runs outside this module, so relative imports are resolved here to full URLs and
  // quoted as string literals.
  const here = (file: string) => JSON.stringify(import.meta.resolve(file));
  const source = `
    import { appPathsFor } from ${here('../common/paths.ts')};
    import { openDatabase } from ${here('../storage/database.ts')};
    import { workspaceService } from ${here('../workspace/workspaceService.ts')};
    import { ClosedCopies } from ${here('./closedCopies.ts')};
    import { TaskService } from ${here('./taskService.ts')};
    const [dataDir, repoDir] = ${JSON.stringify([dataDir, repoDir])};
    const paths = appPathsFor(dataDir);
    const tasks = new TaskService({ db: openDatabase(dataDir) });
    const workspace = workspaceService(paths, { pool: false });
    const repos = new Map();
    const taskCopies = undefined;
    const copies = new ClosedCopies({ tasks, workspace, repos, taskCopies, worktreesDir: paths.worktreesDir });
    ${work}`;
  await runUntil(source, moment);
}

function file(dataDir: string): ReturnType<typeof runOf> {
  const run = runOf(dataDir);
  run.tasks.create({ id: 'a', title: 'Sell boats', prompt: '', repoId: null });
  return run;
}

test('a start that is cut short anywhere is back in the queue or has its whole copy', async () => {
  const repoDir = repository(join(folder, 'starts'));
  // A case with a marker dies by its own hand at that place; one without dies around the git
  // command that its moment names.
  const cuts: readonly (readonly [name: string, moment: Moment, at?: string])[] = [
    ['claimed', BY_ITSELF, '/*claimed*/'],
    ['making', ['DIE_AFTER', ' worktree add ']],
    ['copied', BY_ITSELF, '/*copied*/'],
    ['dispatched', BY_ITSELF, '/*dispatched*/'],
  ];
  const seen = await Promise.all(
    cuts.map(async ([name, moment, at = '']) => {
      // The cases run at the same time and all use task id `a`, so each needs its own data folder
      // and its own clone.
      const dataDir = join(folder, `start-${name}`);
      file(dataDir);
      const project = join(folder, `project-${name}`);
      git(folder, 'clone', '-q', repoDir, project);
      // An empty marker must not reach `replace`: it would match at the very start, and the
      // process would die before its first step.
      await cutShort(dataDir, project, at === '' ? START : START.replace(at, DIES), moment);
      // Nothing else is called to recover the task, so the values read next rest on what was
      // stored and on what building a run does with it.
      const { tasks, workspace } = runOf(dataDir);
      const { status, workspaceState } = tasks.get('a') ?? {};
      const left = await workspace.findTaskWorktree('a');
      assert.equal(tasks.starts.startAttemptOf('a'), undefined);
      // Whatever the cut left, even a whole copy of a task that is open again, a new start must
      // still get a copy on the task's branch.
      const { cwd, branch } = await workspace.createTaskWorktree('a', { repoDir: project });
      assert.equal(git(cwd, 'status', '--porcelain', '--branch').split('...')[0], `## ${branch}`);
      return [name, status, workspaceState, left !== undefined];
    }),
  );
  // `Promise.all` keeps the order of the cuts, whichever ends first. Once the copy is made but not
  // dispatched, the task is open and records no copy, though one is found on disk.
  assert.deepEqual(seen, [
    ['claimed', 'open', 'none', false],
    ['making', 'open', 'none', false],
    ['copied', 'open', 'none', true],
    ['dispatched', 'active', 'present', true],
  ]);
});

test('the copy of a closed task goes in the end, however often its removal is cut short, and no edit is lost', async () => {
  // The cuts follow the order of a removal. After `commit-tree` the edit is in a commit that no
  // ref names yet; the last two fall on either side of deleting the branch.
  const cuts: readonly (readonly [name: string, moment: Moment, at?: string])[] = [
    ['closed', BY_ITSELF, '/*closed*/'],
    ['saving', ['DIE_AFTER', ' commit-tree ']],
    ['moved', ['DIE_BEFORE', ' branch -D ']],
    ['deleted', ['DIE_AFTER', ' branch -D ']],
  ];
  await Promise.all(
    cuts.map(async ([name, moment, at = '']) => {
      const dataDir = join(folder, `removal-${name}`);
      const repoDir = repository(join(folder, `removed-${name}`));
      const { tasks, workspace } = file(dataDir);
      const { cwd, branch } = await workspace.createTaskWorktree('a', { repoDir });
      tasks.starts.claimForDispatch('a');
      const copy = { repoDir, worktreeDir: cwd, branch };
      tasks.starts.dispatch('a', { ...copy, accountId: null, assignee: 'crewmate 1' });
      // The edit is never committed here, and holds the case's name so that the kept ref can be
      // shown to carry this very edit.
      write(join(cwd, 'edit'), name);
      await cutShort(dataDir, repoDir, at === '' ? REMOVAL : REMOVAL.replace(at, DIES), moment);
      const next = runOf(dataDir);
      // Takes no task id: the new run has to find for itself which closed tasks still have a copy.
      await next.copies.removeLeftBehind();
      // Folders may still be on their way out, so the listing of the worktrees folder below has to
      // wait for this.
      await next.workspace.deletionsSettled();
      assert.equal(git(repoDir, 'show', `${keptRefFor('a')}:edit`), name);
      assert.equal(git(repoDir, 'branch', '--list', 'zw/*'), '', name);
      assert.equal(next.tasks.get('a')?.workspaceState, 'removed', name);
      assert.deepEqual(readdirSync(next.paths.worktreesDir), [], name);
    }),
  );
});

test('a start that was held and then dropped leaves no copy, and one that can’t be saved now stays', async (t) => {
  const repoDir = repository(join(folder, 'held'));
  const { tasks, workspace, copies, paths } = file(join(folder, 'held-data'));
  t.after(copies.watch());
  tasks.starts.claimForDispatch('a');
  const { cwd } = await workspace.createTaskWorktree('a', { repoDir });
  write(join(cwd, 'edit'), 'precious');
  const gate = signInGate({ host: 'host.test', place: 'host.test' });
  tasks.starts.returnStart('a', { kind: 'held', gate });
  // The task no longer names its copy, though the folder with the edit is still there; the removal
  // can't rely on this field.
  assert.equal(tasks.get('a')?.worktreeDir, '');
  // Git takes a ref's `.lock` file to mean that another process is changing the ref. While it
  // exists, the kept ref can't be written, so the edit can't be saved.
  const lock = join(repoDir, '.git', `${keptRefFor('a')}.lock`);
  write(lock, '');
  const logged = t.mock.method(console, 'error', () => {});
  const review = { parts: [], waiting: [], underway: [] };
  assert.deepEqual(tasks.starts.dropUnstarted('a', { actor: 'captain', review }), { ok: true });
  // An edit that can't be saved keeps its copy: the removal answers false, logs the failure and
  // says so in the task's timeline.
  assert.equal(await copies.remove('a'), false);
  assert.equal(logged.mock.callCount(), 1);
  assert.ok(existsSync(join(cwd, 'edit')));
  assert.match(tasks.timeline('a').at(-1)?.text ?? '', /^The working copy of task a stays/);
  rmSync(lock);
  await copies.retry();
  assert.equal(git(repoDir, 'show', `${keptRefFor('a')}:edit`), 'precious');
  assert.deepEqual(readdirSync(paths.worktreesDir), []);
});

test('the work of a closed task waits for the folder of its project', async () => {
  const repoDir = repository(join(folder, 'here', 'project'));
  const { repos, tasks, workspace, copies } = runOf(join(folder, 'waits'));
  tasks.create({ id: 'a', title: 'Sell boats', prompt: '', repoId: 'r1' });
  // `ClosedCopies` holds this same map, so a project added after it was built is still seen.
  repos.set('r1', { path: repoDir });
  const { cwd } = await workspace.createTaskWorktree('a', { repoDir });
  write(join(cwd, 'boats'), 'sold');
  tasks.close('a', { status: 'dropped', reason: 'cancelled', actor: 'captain' });
  const elsewhere = join(folder, 'moved');
  // With the project folder gone there is no repository to save the work into, so the copy, which
  // lies outside that folder, has to stay.
  renameSync(repoDir, elsewhere);
  assert.equal(await copies.remove('a'), false);
  assert.equal(existsSync(join(cwd, 'boats')), true);
  // It returns to the same path, because a worktree finds its repository by the path that git
  // wrote into it.
  renameSync(elsewhere, repoDir);
  await copies.retry();
  assert.equal(existsSync(cwd), false);
  assert.equal(git(repoDir, 'show', `${keptRefFor('a')}:boats`), 'sold');
});
