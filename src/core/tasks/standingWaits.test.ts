/*
 * Checks which tasks hold a task back, and that a new wait which would close a circle is refused.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import { refuseCircularWait, standingDependencyWaits } from './standingWaits.ts';

test('work waits for linked tasks, and for what must land before its checks can pass', () => {
  const tasks = new TestTasks();
  const { service } = tasks;
  for (const id of ['a', 'b', 'c']) tasks.file(id);
  const blocked = (headSha: string, dependencyTask: string) => ({
    ...{ headSha, check: 'build', classification: 'baseline-blocked', evidence: 'fails on main too' },
    dependencyTask,
  });
  // Only the diagnosis whose head matches the recorded 'new' counts. The 'old' one names c and is
  // skipped, so c shows up below only through its 'blocks' link.
  const diagnoses = [blocked('old', 'c'), blocked('new', 'b')];
  service.delivery.recordCheckFacts('a', { headSha: 'new', ciRepair: { diagnoses } });
  service.graph.link('c', 'a', 'blocks', 'steerwright');
  const waits = standingDependencyWaits(service, tasks.task('a')).map(({ kind, on }) => [kind, on.id]);
  assert.deepEqual(waits, [
    ['blocks', 'c'],
    ['baseline', 'b'],
  ]);

  // A 'related' link is no wait, so c doesn't wait for a.
  service.graph.link('a', 'c', 'related', 'steerwright');
  refuseCircularWait(service, tasks.task('a'), tasks.task('c'));
  const refused = () => refuseCircularWait(service, tasks.task('b'), tasks.task('a'));
  assert.throws(refused, { name: 'TaskGraphRefusal', message: /SCR-1 → SCR-2 → SCR-1/ });
  // A closed task passes on no waits, which breaks the circle b, a, b.
  tasks.close('a');
  refuseCircularWait(service, tasks.task('b'), tasks.task('a'));
});
