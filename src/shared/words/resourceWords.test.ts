/*
 * Checks the wording made for one task from plain load and task lists, covering rounding, the
 * choice of runs and the difference between no use and no reading.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { LoadRun } from '../records/load.ts';
import { taskResourceWords } from './resourceWords.ts';

const GB = 1024 ** 3;

test('a task is shown what it uses, and each of its heavy runs with what that waits for', () => {
  const run = (id: string, more: Partial<LoadRun> = {}): LoadRun => ({
    ...{ id, taskId: 't1', at: 0, state: 'running', demand: { cpu: 2, memoryBytes: 4 * GB } },
    ...more,
  });
  // Run d belongs to t2, so it must be missing from the runs of t1.
  const load = [
    run('a'),
    run('b'),
    run('c', { state: 'waiting', waitsFor: 'memory' }),
    run('d', { taskId: 't2' }),
  ];
  const tasks = [{ taskId: 't1', processCount: 3, residentBytes: 1.5 * GB, cpuCores: 0.25 }];
  const { use, runs } = taskResourceWords({ computers: [{ load, tasks }] }, 't1');
  assert.match(use, /0\.3.*1\.5/);
  assert.deepEqual(
    runs.map(({ id, words }) => [id, /wait.*memory/i.test(words)]),
    [
      ['a', false],
      ['b', false],
      ['c', true],
    ],
  );
  // The first computer has no task list and the second has one without t2, and these two cases
  // must not read alike.
  assert.notEqual(
    taskResourceWords({ computers: [{}] }, 't1').use,
    taskResourceWords({ computers: [{ tasks }] }, 't2').use,
  );
});
