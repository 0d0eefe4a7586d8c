import assert from 'node:assert/strict';
import { rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { testFolder } from '../../../../test/standins/testCore.ts';
import { TestTasks } from '../../../../test/standins/testTasks.ts';
import { keptLeftoversFile } from '../../common/paths.ts';
import type { EndedProcess } from '../../processes/endProcesses.ts';
import { LeftRunning } from './leftRunning.ts';

test('what could not be ended is kept for the captain alone, until it has gone or is ended', async (t) => {
  const crewmatesDir = testFolder(t);
  const tasks = new TestTasks();
  const alive = new Set([1, 2]);
  const programs: EndedProcess[] = [
    { pid: 1, name: 'qemu', started: 'a', outcome: 'survived' },
    { pid: 2, name: 'disk', started: 'b', outcome: 'survived' },
    { pid: 3, name: 'node', started: 'c', outcome: 'ended' },
  ];
  const left = new LeftRunning({
    paths: { crewmatesDir },
    tasks: tasks.service,
    agentPrograms: {
      endFor: async () => programs,
      runs: ({ pid }) => alive.has(pid),
      endAgain: async ({ pid }) => {
        alive.delete(pid);
        return [];
      },
    },
  });
  tasks.file('t1');
  await left.sweep('t1');
  assert.deepEqual([left.list(), await left.end('t1', 1)], [[], undefined], 'an open task is its own');
  tasks.close('t1');
  assert.equal(
    tasks.service.timeline('t1').find(({ kind }) => kind === 'note')?.text,
    'ended what its crewmate had left running: node; could not end: qemu, disk',
  );
  const file = keptLeftoversFile({ crewmatesDir }, 't1');
  assert.equal(statSync(file).mode & 0o777, 0o600);
  assert.deepEqual(
    left.list().map(({ task, name }) => `${task} ${name}`),
    ['t1 qemu', 't1 disk'],
  );
  assert.deepEqual([await left.end('t1', 1), await left.end('t1', 1)], ['ended', undefined]);
  alive.delete(2);
  assert.deepEqual(left.list(), []);
  rmSync(join(crewmatesDir, 't1'), { recursive: true });
  assert.deepEqual(left.list(), []);
});
