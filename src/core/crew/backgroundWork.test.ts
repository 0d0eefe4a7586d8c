/*
 * Checks that the jobs of this computer and the job of a task's client come out as one list,
 * sorted by start.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { backgroundWorkOf } from './backgroundWork.ts';

test("a task's background work is what this computer runs for it and what its runtime says that it runs", () => {
  const build = { jobId: 'build', command: 'make', startedAt: 20 };
  const jobs = { runningJobs: (taskId: string) => (taskId === 't1' ? [build] : []) };
  const clientJob = { jobId: 'client', startedAt: 10 };
  const work = backgroundWorkOf(jobs, (taskId) => (taskId === 'none' ? undefined : { clientJob }));
  // The client's job started at 10 and the build at 20, so it comes first.
  assert.deepEqual(work('t1'), [clientJob, build], 'the longest first');
  assert.deepEqual(work('t2'), [clientJob]);
  assert.deepEqual(work('none'), []);
});
