/*
 * Runs LeftRunning.sweep() on closed tasks and checks what it writes on the timeline, what it
 * tells the steerwright and which jobs it hands on to be listed. The first two tests give it a
 * leftBehind made of plain functions, so a report or a failure can be set per task. Tasks are
 * filed and closed before their sweep, since the close reason and an open successor decide what
 * the sweep is told. The last test uses a real database, repository and working copy, and leaves a
 * declared stop for a newly started core to carry out.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { repositoriesFolder, repository } from '../../../../test/standins/gitRepos.ts';
import { testCore, testFolder, testHost } from '../../../../test/standins/testCore.ts';
import { TestTasks } from '../../../../test/standins/testTasks.ts';
import type { LeftBehindFacts } from '../../../shared/records/leftBehind.ts';
import { appPathsFor } from '../../common/paths.ts';
import { LeftBehind, type LeftBehindHost, type LeftoversReport } from '../../running/leftBehind.ts';
import { openDatabase } from '../../storage/database.ts';
import { TaskService } from '../../tasks/taskService.ts';
import { renderWake } from '../../wakes/renderWake.ts';
import type { TypedWake } from '../../wakes/wake.ts';
import { workspaceService } from '../../workspace/workspaceService.ts';
import { LeftRunning } from './leftRunning.ts';

test('the record says what came of what a task left, and the steerwright hears of what is still there', async () => {
  const tasks = new TestTasks();
  const wakes: TypedWake[] = [];
  const kept: string[] = [];
  // The report says what the sweep did, these facts what is still there afterwards. The wake hangs
  // on the facts or on an unread list: the failed stop counts, while #tell() empties kept, so a
  // kept job alone would not call the steerwright.
  const facts: LeftBehindFacts = {
    stops: [{ task: 't1', id: 's1', label: 'disk', outcome: 'failed', exitCode: 3 }],
    programs: [],
    runs: [],
    kept: ['t1'],
  };
  const report: LeftoversReport = {
    stops: [{ id: 's1', label: 'disk', outcome: 'failed', exitCode: 3 }],
    programs: [{ pid: 3, name: 'node', started: 'c', outcome: 'ended' }],
    jobs: [{ id: 's2', label: 'backup', check: 'a', remove: 'b', folder: '/kept/t1-s2' }],
  };
  const left = new LeftRunning({
    tasks: tasks.service,
    notify: (wake) => wakes.push(wake),
    keepJobs: (_, jobs) => void kept.push(...jobs.map(({ label }) => label)),
    leftBehind: {
      list: () => facts,
      cutShort: () => [],
      // Offering the tool must not open a task's declarations yet: toolsFor() asks for them once
      // the crewmate uses the tool.
      declaredBy: () => assert.fail(),
      declares: () => true,
      swept: () => {},
      sweep: async (taskId, { keepsJobs, carriedTo }) => {
        assert.deepEqual([keepsJobs, carriedTo], taskId === 't1' ? [true, undefined] : [false, 't3']);
        return taskId === 't1' ? report : { stops: [], programs: [], jobs: [] };
      },
    },
  });
  for (const id of ['t1', 't2']) tasks.file(id);
  // #successor() resolves the key in escalate_from back to t2. It looks through live tasks, so t3
  // has to stay open.
  tasks.file('t3', { shape: { escalate_from: tasks.task('t2').key } });
  tasks.close('t1');
  tasks.service.close('t2', { status: 'dropped', reason: 'discarded', actor: 'captain' });
  for (const id of ['t1', 't2']) await left.sweep(id);
  // The outcome "failed" is not "ran", so disk stands under "could not stop". Groups without names
  // are left out, hence no "stopped:" or "could not end:".
  assert.equal(
    tasks.lastLine('t1'),
    'could not stop: disk; ended what its crewmate had left running: node; runs on, under Kept running: backup',
  );
  // Two sweeps make one wake: t2's report is empty and the facts name nothing of it.
  assert.deepEqual([kept, wakes.length], [['backup'], 1]);
  const [wake] = wakes;
  assert.match(
    wake ? renderWake(wake) : '',
    /"disk" \(its stop failed with exit code 3; task t1, s1\).*left_running/,
  );
  const own = tasks.task('t3');
  assert.deepEqual(Object.keys(left.toolsFor(own)), ['onDeclareRunning']);
  assert.deepEqual(left.toolsFor({ ...own, deviceId: 'other' }), {}, 'its commands would run here');
});

test('what could not be swept up is told, whatever went wrong', async (t) => {
  const tasks = new TestTasks();
  const wakes: TypedWake[] = [];
  const none: LeftBehindFacts = { stops: [], programs: [], runs: [], kept: [] };
  // The facts name nothing here, so the unread list alone has to bring about t1's wake.
  const report: LeftoversReport = { stops: [], programs: [], jobs: [], unread: '/crew/t1/list.unreadable' };
  const left = new LeftRunning({
    tasks: tasks.service,
    notify: (wake) => wakes.push(wake),
    keepJobs: () => {},
    leftBehind: {
      list: () => none,
      cutShort: () => [],
      declaredBy: () => assert.fail(),
      declares: () => true,
      swept: () => {},
      sweep: async (taskId) => (taskId === 't1' ? report : Promise.reject(new Error('The disk is full'))),
    },
  });
  // sweep() logs the rejection for t2 and still resolves, so the loop needs no catch.
  t.mock.method(console, 'error', () => {});
  for (const id of ['t1', 't2']) {
    tasks.file(id);
    tasks.close(id);
    await left.sweep(id);
  }
  assert.match(tasks.lastLine('t1') ?? '', /^could not read .*stopped none of it: .*unreadable$/);
  assert.equal(tasks.lastLine('t2'), 'could not stop what its crewmate had left running: The disk is full');
  const [wake] = wakes;
  assert.match(wake ? renderWake(wake) : '', /is closed\. What .* can not be read.*list\.unreadable/);
});

test('a stop that the last run of the app still owed finds the working copy that it needs', async (t) => {
  const projects = repositoriesFolder();
  const userData = testFolder(t);
  const repoDir = repository(join(projects, 'project'), { compose: 'a' });
  const paths = appPathsFor(userData);
  const tasks = new TaskService({ db: openDatabase(userData) });
  tasks.create({ id: 'a', title: 'Serve', prompt: '', repoId: null });
  tasks.starts.claimForDispatch('a');
  const workspace = workspaceService(paths, { pool: false });
  const { cwd, branch } = await workspace.createTaskWorktree('a', { repoDir });
  tasks.starts.dispatch('a', {
    ...{ repoDir, worktreeDir: cwd, branch },
    ...{ accountId: null, assignee: 'crewmate 1' },
  });
  const left = new LeftBehind({ paths, keptRoot: projects } as unknown as LeftBehindHost);
  // The sleep leaves time for a removal that didn't wait for the stop. The folder would then be
  // gone, cat would fail, and the stop would count as failed.
  left.declaredBy('a').declareStop({ label: 'disk', command: `sleep 0.7; cat ${cwd}/compose`, cwd });
  // A close through the service alone sweeps nothing, so the stop is still owed when the core
  // starts on the same folder.
  tasks.close('a', { status: 'dropped', reason: 'cancelled', actor: 'captain' });
  const { services } = await testCore(t, testHost(userData));
  // Waits for both: the working copy is removed and nothing is declared any more.
  while (services.tasks.get('a')?.workspaceState !== 'removed' || left.declares('a')) await wait(20);
  // The line has to begin with "stopped", since a failed stop would read "could not stop: disk".
  assert.match(
    services.tasks
      .timeline('a')
      .map(({ text }) => text)
      .join('\n'),
    /^stopped: disk$/m,
  );
});
