import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { olderRun } from '../../../test/standins/olderRun.ts';
import {
  runsUnderAgent,
  type Service,
  stopOlderCopyNow,
  type TakeOverDeps,
  takeOverOlderCopy,
} from './olderCopy.ts';

const { agent: AGENT } = olderRun;
/**
 * More than eleven days, so a run that fails to stop holds the test up instead of being answered
 * as still running.
 */
const FOREVER_MS = 1e9;

function deps(instead: Partial<TakeOverDeps> = {}): TakeOverDeps {
  return {
    ...{
      hostName: olderRun.hostName,
      programs: [olderRun.program],
      runsUnder: () => false,
      waitMs: FOREVER_MS,
    },
    ...instead,
  };
}

test('a run of the earlier edition saves and ends, once nothing starts it again', async (t) => {
  const unloaded: Service[] = [];
  const unloadAgent = async (agent: Service) => void unloaded.push(agent);
  for (const isUnder of [false, true]) {
    const { from, exited } = await olderRun.start(t, ['work', 'run']);
    const taken = await takeOverOlderCopy(from, deps({ unloadAgent, runsUnder: () => isUnder }));
    assert.deepEqual(taken, { kind: 'stopped', copy: 'work', ...(!isUnder && { unloaded: AGENT }) });
    assert.deepEqual(await exited, [0, null]);
    assert.equal(existsSync(join(from, 'work', 'running.lock')), false);
  }
  // Two rounds leave one entry: in the second, the test process counts as running under the agent,
  // which is then not unloaded.
  assert.deepEqual(unloaded, [AGENT]);
  const { from } = await olderRun.start(t, ['run']);
  assert.deepEqual(await takeOverOlderCopy(from, deps({ unloadAgent })), { kind: 'stopped', copy: 'run' });
  assert.deepEqual(await takeOverOlderCopy(from, deps()), { kind: 'free' });
});

test('a window, and what is none of its programs, are left alone', async (t) => {
  const never = { unloadAgent: () => assert.fail() };
  const window = await olderRun.start(t, []);
  assert.deepEqual(await takeOverOlderCopy(window.from, deps(never)), { kind: 'left', why: 'window' });
  const other = await olderRun.start(t, ['work', 'run']);
  // The program's name is compared before its arguments count, so even a work run is left alone
  // here.
  assert.deepEqual(await takeOverOlderCopy(other.from, deps({ ...never, programs: ['else'] })), {
    ...{ kind: 'left', why: 'not-ours' },
  });
  assert.deepEqual(
    [window, other].map((one) => one.isRunning()),
    [true, true],
  );
});

test('a run that doesn’t stop is ended by force only when the person says so', async (t) => {
  const { from, pid, isRunning, exited } = await olderRun.start(t, ['run'], { stubborn: true });
  // With no time to wait, the first look that still finds the holder gives the answer, after
  // SIGTERM was sent.
  const taken = await takeOverOlderCopy(from, deps({ waitMs: 0 }));
  assert.deepEqual(taken, { kind: 'still-running', pid, copy: 'run' });
  assert.equal(isRunning(), true);
  const forgotten: number[] = [];
  const forgetRun = async (pid: number) => void forgotten.push(pid);
  assert.deepEqual(await stopOlderCopyNow(from, pid, deps({ forgetRun })), { free: true });
  assert.deepEqual([await exited, forgotten], [[null, 'SIGKILL'], [pid]]);
});

test('a process knows the agent that it runs under', () => {
  const groups = `0::/user.slice/user-1000.slice/user@1000.service/app.slice/${AGENT.label}.service\n`;
  assert.equal(runsUnderAgent(AGENT.label, groups), true);
  // A label that already ends in .service gets no second ending.
  assert.equal(runsUnderAgent(`${AGENT.label}.service`, groups), true);
  assert.equal(runsUnderAgent('com.ambrovex.desktop.work', groups), false);
  assert.equal(runsUnderAgent(AGENT.label, '0::/system.slice/cron.service\n'), false);
});
