/*
 * Has two tasks each leave a server running, closes the first and checks which programs are still
 * alive. The second task is the control: its server, its declared commands and its record must
 * stay untouched. A program started by the test in the first task's folder stands for the
 * captain's editor and must survive as well. What was ended is then read from the timeline, from a
 * file the declared commands write to, and from the folder of records.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { processAlive } from '../src/core/common/liveProcess.ts';
import { CrewHome, serveModels } from './standins/crewHome.ts';
import { repositoriesFolder, repository } from './standins/gitRepos.ts';
import { ModelServer } from './standins/modelServer.ts';
import { testFolder } from './standins/testCore.ts';

const folder = repositoriesFolder();
/** A server that outlives the command and its shell, and says its number. */
const SERVE =
  "setsid sh -c 'echo $$ > server.pid; exec sleep 300' > /dev/null 2>&1 & until [ -s server.pid ]; do sleep 0.02; done";

test("a close ends the server that the task's crewmate left, and nobody else's program", async (t) => {
  const server = await ModelServer.start();
  t.after(() => server.close());
  const userData = testFolder(t);
  serveModels(userData, server);
  const home = await CrewHome.start(userData);
  t.after(() => home.stop());
  const { tasks } = home.core.services;
  const project = repository(join(folder, 'project'), { a: 'a' });
  const served: number[] = [];
  for (const id of ['t1', 't2']) {
    // Both commands write to one file outside the worktrees, so their traces outlast the removal
    // of the task's folder and show whose commands ran.
    const stop = { label: 'disk image', stop: `echo ${id} >> ${join(folder, 'stopped')}` };
    const keep = { label: 'backup', check: 'true', remove: `echo removed >> ${join(folder, 'stopped')}` };
    const calls = [
      { name: 'bash', args: { command: SERVE } },
      { name: 'declare_running', args: stop },
      { name: 'declare_running', args: keep },
    ];
    server.answer({ calls }, 'It serves.');
    await home.commission(id, 'Serve it.', project);
    await home.until(() => home.activity(id) === 'idle');
    // The number is that of the `sleep` itself, because `exec` keeps the shell's process. The file
    // is filled by now, as the command waits for it.
    served.push(Number(readFileSync(join(tasks.get(id)?.worktreeDir ?? '', 'server.pid'), 'utf8')));
  }
  const [own = 0, others = 0] = served;
  const cwd = tasks.get('t1')?.worktreeDir ?? '';
  // The captain looks at the work in their editor, which is younger than the task.
  const editor = spawn('sleep', ['300'], { cwd, stdio: 'ignore' });
  t.after(() => editor.kill());
  // All three must be alive first, or a `false` after the close would prove nothing.
  assert.deepEqual([own, others, editor.pid ?? 0].map(processAlive), [true, true, true]);
  tasks.close('t1', { status: 'dropped', reason: 'cancelled', actor: 'captain' });
  // The close is not finished when the call returns, so the processes are looked at only once the
  // workspace is gone.
  await home.until(() => tasks.get('t1')?.workspaceState === 'removed');
  assert.deepEqual([own, others, editor.pid ?? 0].map(processAlive), [false, true, true]);
  assert.match(
    tasks
      .timeline('t1')
      .map(({ text }) => text)
      .join('\n'),
    /stopped: disk image, backup; ended what its crewmate had left running: sleep/,
  );
  // The first task's two commands, each run once and in the order they were declared. A line `t2`
  // would mean that the other task's was run too.
  assert.equal(readFileSync(join(folder, 'stopped'), 'utf8'), 't1\nremoved\n');
  assert.deepEqual(readdirSync(join(userData, 'crewmates', '.left-running')), ['t2']);
});
