/*
 * Checks how process tables become readings and how readings are shared out among tasks. Made-up
 * `ps` rows go through the parser, the test process then looks itself up in a real reading, and
 * last a small made-up tree goes through one attribution that remembers owners between calls, so
 * the order of those calls matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type ProcessReading, processesFromPs, readProcesses } from './processReadings.ts';
import { ProcessAttribution, processResources } from './taskUse.ts';

const START = 'Sun Nov  1 19:09:50 2026';

test('the table of a system without a process folder reads whole or not at all', () => {
  const rows = [
    `    1     0     1   2:01.03  12345 ${START}`,
    `  118     1   118 1-02:01:03    64 ${START} S    node AMBROVEX_AGENT=h:r:T1:1 AMBROVEX_LOAD=x`,
    `  119     1   118   0:00.00      0 ${START} Z+   (node)`,
  ];
  const [first, second, third] = processesFromPs(`${rows.join('\n')}\n`) ?? assert.fail();
  assert.deepEqual([first?.cpuMs, first?.residentBytes, first?.started], [121_030, 12_345 * 1_024, START]);
  // The days count as well: 1-02:01:03 is 26 hours, 1 minute and 3 seconds, so 93,663 seconds.
  assert.deepEqual([second?.cpuMs, second?.agent, second?.load], [93_663_000, 'h:r:T1:1', 'x']);
  assert.deepEqual([first?.exited, third?.exited, third?.started], [undefined, true, START]);
  // The last row breaks off inside its time, and that one row discards the good one before it too.
  assert.equal(processesFromPs(`${rows[0]}\n  120   1  1 2:0`), null);
});

test("this computer's processes are read with what they use", async () => {
  const own = (await readProcesses())?.find(({ pid }) => pid === process.pid);
  assert.ok(own && own.cpuMs > 0 && own.parent === process.ppid);
  const ratio = own.residentBytes / process.memoryUsage.rss();
  // The two sizes are taken at different moments, so they needn't match; 16 KiB pages counted as 4
  // KiB would give about 0.25 and fail.
  assert.ok(ratio > 0.5 && ratio < 2, String(ratio));
  assert.ok(Math.abs(own.bornAt - (Date.now() - process.uptime() * 1_000)) < 10_000);
});

test('a process belongs to the nearest that tells whose it is, and keeps its owner once its parents are gone', () => {
  const one = (pid: number, parent: number, more: Partial<ProcessReading> = {}): ProcessReading => ({
    ...{ pid, parent, group: pid, cpuMs: 1_000, residentBytes: 10, started: START, bornAt: 0 },
    ...more,
  });
  const attribution = new ProcessAttribution();
  const rows = [one(1, 0), one(2, 1), one(118, 1), one(119, 118), one(7, 0)];
  // 118 lies below 1 but is a root itself, so 119 goes to 'inner'; 7 has no root above it and gets
  // no owner.
  const roots = new Map([
    [1, 'outer'],
    [118, 'inner'],
  ]);
  const owners = attribution.owners(rows, roots);
  assert.deepEqual(
    [...owners],
    [
      [1, 'outer'],
      [2, 'outer'],
      [118, 'inner'],
      [119, 'inner'],
    ],
  );
  const use = processResources(rows, rows, owners, 250);
  assert.deepEqual(use.tasks.at(-1), { taskId: 'inner', processCount: 2, residentBytes: 20, cpuCores: 0 });
  assert.equal(use.other.processCount, 1);
  const orphans = [one(119, 0), one(2, 0, { started: 'later' })];
  // 119 has the same start as before and keeps its owner; 2 has another start, so it is a new
  // process under a used number.
  assert.deepEqual([...attribution.owners(orphans, new Map())], [[119, 'inner']]);
  // It ran before the first reading, and nobody saw it there.
  const late = [...rows, one(120, 118, { bornAt: 5_000 })];
  const after = processResources(rows, late, attribution.owners(late, roots), 250, 9_000);
  const inner = after.tasks.find(({ taskId }) => taskId === 'inner');
  // Three processes of 10 bytes make 30, but 120 has no earlier processor time to compare with,
  // which leaves the whole task's figure unknown.
  assert.deepEqual([inner?.residentBytes, inner?.cpuCores], [30, undefined]);
});
