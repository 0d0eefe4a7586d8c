/*
 * Runs real shells and checks that nothing an agent started outlives its task or the app, and that
 * a running process can be traced to its owner. Processes are found by the mark in their
 * environment, which contains the owner between colons; random owners keep one test's processes
 * apart from another's. The command leaves a server behind in a session of its own and ignores
 * SIGTERM itself, so both lost children and forced ends are covered.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { testFolder } from '../../../test/standins/testCore.ts';
import { AgentPrograms } from './agentPrograms.ts';
import { AGENT_MARK } from './markedPrograms.ts';
import { listProcesses } from './processTable.ts';

const APP = join(import.meta.dirname, '../../../test/standins/appWithCommand.ts');
/** It leaves a server in a group of its own, and goes on itself whoever asks it to end. */
const COMMAND = `(setsid sh -c 'touch served; sleep 301; touch served-on' &)
trap '' TERM; until [ -e served ]; do sleep 0.02; done; touch runs; sleep 302; sleep 302`;
/** Two shells, each with a command of its own. */
const RUNNING = 4;

const runningFor = (owner: string) =>
  listProcesses(AGENT_MARK).filter(({ value }) => value?.includes(`:${owner}:`));

/**
 * It has no time limit of its own: a condition that never comes true keeps the test waiting.
 */
async function until(holds: () => boolean): Promise<void> {
  while (!holds()) await wait(20);
}

async function killApp(folder: string, owner: string, kept: 'kept' | 'alone'): Promise<void> {
  // Detached makes the app the leader of its own process group, so the kill below doesn't hit the
  // test run.
  const app = spawn(process.execPath, [APP, folder, owner, COMMAND, kept], {
    stdio: 'inherit',
    detached: true,
  });
  // The command can be ahead of the app, which writes it down behind its start.
  const written = join(folder, 'agent-programs');
  await until(
    () => existsSync(join(folder, 'runs')) && existsSync(written) && readdirSync(written).length > 0,
  );
  // Whoever kills the app may well kill all that it started in its own group.
  const exited = once(app, 'exit');
  // A negative number addresses the whole group. Without a pid, assert.fail() throws before
  // anything is signalled.
  process.kill(-(app.pid ?? assert.fail()), 'SIGKILL');
  await exited;
}

test('what an agent runs ends with an app that is killed, and else before the next run starts anything', async (t) => {
  const owner = randomUUID();
  const kept = testFolder(t);
  await killApp(kept, owner, 'kept');
  // Nobody calls close here: the app was killed, so its keeper has to do the ending.
  await until(() => runningFor(owner).length === 0);

  const alone = testFolder(t);
  await killApp(alone, owner, 'alone');
  await until(() => runningFor(owner).length === RUNNING);
  const folder = join(alone, 'agent-programs');
  assert.equal(readdirSync(folder).length, 1);
  // The same folder gives the same home but a new run, so begin takes the old marks for leftovers
  // and ends them before it answers. The files that named them go as well.
  await new AgentPrograms({ folder }).begin('steerwright');
  assert.deepEqual([runningFor(owner), readdirSync(folder)], [[], []]);
});

test('what a finished command left running outlives its program, but neither its task nor the app', async (t) => {
  const cwd = testFolder(t);
  // Without a folder nothing is written down, and there is neither a keeper nor a search for
  // leftovers.
  const programs = new AgentPrograms();
  t.after(() => programs.close());
  const start = async (owner: string) => {
    const program = await programs.begin(owner);
    const child = spawn('sh', ['-c', COMMAND], {
      cwd,
      env: { ...process.env, ...program.env },
      detached: true,
    });
    await until(() => runningFor(owner).length === RUNNING);
    return { program, child };
  };
  const [closed, open, other] = [randomUUID(), randomUUID(), randomUUID()];
  const first = await start(closed);
  // end looks for the child and what runs below it, not for the mark. The server's parent has
  // exited, so it isn't found. The command ignores SIGTERM and goes by SIGKILL after the grace of
  // 2000 ms.
  await first.program.end(first.child);
  const left = runningFor(closed);
  assert.equal(left.length, 2, 'the server alone');
  const second = await start(open);
  // endAll matches the mark too, so the server goes although it has lost its parent: 4 processes
  // become 0.
  await second.program.endAll(second.child);
  assert.deepEqual(runningFor(open), []);
  await start(other);
  // The prefix holds run and owner, so the server left from the first start ends, while all 4 of
  // the other owner stay.
  await programs.endFor(closed);
  assert.deepEqual([runningFor(closed), runningFor(other).length], [[], RUNNING]);
  await programs.close();
  assert.deepEqual(runningFor(other), []);
});

test("a process is its task's however deep it runs, and also where an app with agents runs between", async (t) => {
  const cwd = testFolder(t);
  // Two homes: one random, one derived from the folder. Each recognizes only marks that begin with
  // its own.
  const [outer, inner] = [new AgentPrograms(), new AgentPrograms({ folder: join(cwd, 'programs') })];
  t.after(() => outer.close());
  t.after(() => inner.close());
  const [task, program] = [await outer.begin('task-1'), await inner.begin('steerwright')];
  // What clears its environment is told by its parent, and what lost its parent by its environment.
  const child = spawn(
    'sh',
    [
      '-c',
      `env -i sleep 301 & echo $! > bare; (setsid sleep 302 & echo $! > alone)
       ${AGENT_MARK}=${program.env[AGENT_MARK]} sh -c 'sleep 303 & echo $! > nested; wait' & wait`,
    ],
    { cwd, env: { ...process.env, ...task.env }, detached: true },
  );
  task.started(child);
  const pidOf = (name: string) => Number(readFileSync(join(cwd, name), 'utf8'));
  const names = ['bare', 'alone', 'nested'];
  // The shell creates the file before echo fills it. An empty one reads as 0, so existence alone
  // isn't enough.
  await until(() => names.every((name) => existsSync(join(cwd, name)) && pidOf(name) > 0));
  // The pid can be written before the new program shows its environment, so this waits until the
  // inner mark is visible.
  await until(() => runningFor('steerwright').some(({ pid }) => pid === pidOf('nested')));
  const owners = (programs: AgentPrograms) => names.map((name) => programs.ownerOf(pidOf(name)));
  // 'nested' carries the inner mark in its environment, yet the outer home still finds its own
  // mark further up among the parents.
  assert.deepEqual(owners(outer), ['task-1', 'task-1', 'task-1']);
  assert.deepEqual(owners(inner), [undefined, undefined, 'steerwright']);
  assert.equal(outer.ownerOf(process.pid), undefined, "the captain's own");
});
