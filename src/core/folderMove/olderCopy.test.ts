import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import {
  runsUnderAgent,
  type Service,
  stopOlderCopyNow,
  type TakeOverDeps,
  takeOverOlderCopy,
} from './olderCopy.ts';

const AGENT: Service = { label: 'com.steerwright3000.desktop.work', file: '/agents/work.plist' };
const FOREVER_MS = 1e9;

/** A small program of the earlier edition's that holds its folder, and saves and ends when it is asked to. */
async function older(t: TestContext, words: readonly string[], { stubborn = false } = {}) {
  const from = testFolder(t);
  const program = join(from, 'steerwright-3000');
  symlinkSync(process.execPath, program);
  mkdirSync(join(from, 'work'));
  writeFileSync(join(from, 'work', 'installed.json'), JSON.stringify({ service: AGENT, app: null }));
  const isWork = words[0] === 'work';
  const source = `
    const fs = require('node:fs');
    const lock = ${JSON.stringify(join(from, isWork ? 'work/running.lock' : 'SingletonLock'))};
    if (${isWork}) fs.writeFileSync(lock, String(process.pid));
    else fs.symlinkSync(${JSON.stringify(hostname())} + '-' + process.pid, lock);
    process.on('SIGTERM', () => { if (${stubborn}) return; fs.rmSync(lock); process.exit(0); });
    setInterval(() => {}, 1e6);
    console.log('ready');`;
  const child = spawn(program, [`--eval=${source.replaceAll('\n', ' ')}`, ...words], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const exited = once(child, 'exit');
  t.after(() => child.kill('SIGKILL'));
  await once(child.stdout, 'data');
  return { from, child, exited };
}

function deps(instead: Partial<TakeOverDeps> = {}): TakeOverDeps {
  return {
    ...{ hostName: hostname(), programs: ['steerwright-3000'], runsUnder: () => false, waitMs: FOREVER_MS },
    ...instead,
  };
}

const isRunning = (child: ChildProcess) => child.exitCode === null && child.signalCode === null;

test('a run of the earlier edition saves and ends, once nothing starts it again', async (t) => {
  const unloaded: Service[] = [];
  const unloadAgent = async (agent: Service) => void unloaded.push(agent);
  for (const isUnder of [false, true]) {
    const { from, exited } = await older(t, ['work', 'run']);
    const taken = await takeOverOlderCopy(from, deps({ unloadAgent, runsUnder: () => isUnder }));
    assert.deepEqual(taken, { kind: 'stopped', copy: 'work', ...(!isUnder && { unloaded: AGENT }) });
    assert.deepEqual(await exited, [0, null]);
    assert.equal(existsSync(join(from, 'work', 'running.lock')), false);
  }
  assert.deepEqual(unloaded, [AGENT]);
  const { from } = await older(t, ['run']);
  assert.deepEqual(await takeOverOlderCopy(from, deps({ unloadAgent })), { kind: 'stopped', copy: 'run' });
  assert.deepEqual(await takeOverOlderCopy(from, deps()), { kind: 'free' });
});

test('a window, and what is none of its programs, are left alone', async (t) => {
  const never = { unloadAgent: () => assert.fail() };
  const window = await older(t, []);
  assert.deepEqual(await takeOverOlderCopy(window.from, deps(never)), { kind: 'left', why: 'window' });
  const other = await older(t, ['work', 'run']);
  assert.deepEqual(await takeOverOlderCopy(other.from, deps({ ...never, programs: ['else'] })), {
    ...{ kind: 'left', why: 'not-ours' },
  });
  assert.deepEqual(
    [window, other].map(({ child }) => isRunning(child)),
    [true, true],
  );
});

test('a run that doesn’t stop is ended by force only when the person says so', async (t) => {
  const { from, child, exited } = await older(t, ['run'], { stubborn: true });
  const taken = await takeOverOlderCopy(from, deps({ waitMs: 0 }));
  assert.deepEqual(taken, { kind: 'still-running', pid: child.pid, copy: 'run' });
  assert.equal(isRunning(child), true);
  const forgotten: number[] = [];
  const forgetRun = async (pid: number) => void forgotten.push(pid);
  assert.deepEqual(await stopOlderCopyNow(from, child.pid ?? 0, deps({ forgetRun })), { free: true });
  assert.deepEqual([await exited, forgotten], [[null, 'SIGKILL'], [child.pid]]);
});

test('a process knows the agent that it runs under', () => {
  const groups = `0::/user.slice/user-1000.slice/user@1000.service/app.slice/${AGENT.label}.service\n`;
  assert.equal(runsUnderAgent(AGENT.label, groups), true);
  assert.equal(runsUnderAgent(`${AGENT.label}.service`, groups), true);
  assert.equal(runsUnderAgent('com.ambrovex.desktop.work', groups), false);
  assert.equal(runsUnderAgent(AGENT.label, '0::/system.slice/cron.service\n'), false);
});
