/*
 * Runs a whole test core, reads usage and tasks through its dispatcher and its record reader, and
 * then ends it. The test follows the reader's process through its life: no pid before the first
 * read, a pid once it has answered, and no running process after the core is disposed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testCore } from '../../../test/standins/testCore.ts';
import { DEFAULT_USAGE_QUERY } from '../../shared/records/usageSummary.ts';

test('usage and tasks are read in a process of their own, which ends with the core', async (t) => {
  const core = await testCore(t);
  const { usage, recordReader } = core.services;
  assert.equal(recordReader.pid, undefined);
  const charge = { taskId: 'steerwright', at: Date.now(), usage: { input: 5 } };
  usage.record({ ...charge, model: { provider: 'xai', id: 'grok-5' } });
  // An id of this form counts as a custom provider's, so the summary shows the shared name and not
  // the id.
  usage.record({ ...charge, model: { provider: `zw-custom-${'0'.repeat(16)}`, id: 'own' } });
  const { total, models } = await core.dispatch('amx:usage:summary', [DEFAULT_USAGE_QUERY]);
  assert.equal(total.tokens, 10);
  assert.deepEqual(
    models.map(({ providerName }) => providerName),
    ['Grok', 'Custom API'],
  );
  const { matching } = await core.dispatch('amx:usage:tasks', [{ ...DEFAULT_USAGE_QUERY, limit: 5 }]);
  // Both charges carry the id 'steerwright', which the task reads don't count as a task.
  assert.equal(matching, 0);
  assert.deepEqual((await core.dispatch('amx:usage:task-costs', [DEFAULT_USAGE_QUERY])).tasks, []);
  assert.deepEqual(await recordReader.closedTasks({ text: 'x', boardSince: 0, limit: 5 }), { ids: [] });

  const own = { ...charge, taskId: 't1', accountId: 'a', usage: { input: 5, output: 2 } };
  usage.record(own);
  const placed = await recordReader.placedWork({ since: 0 });
  // A sample is weighted and no plain sum: 5 input and 2 output tokens come to 15, not 7.
  assert.deepEqual(placed, { work: [], samples: [{ accountId: 'a', used: 15 }] });

  const { pid } = recordReader;
  assert(pid);
  // Whatever is asked while the core ends is answered or refused, and nobody waits.
  const pending = recordReader.tasks({ limit: 5 }).catch((error) => assert.match(String(error), /shut down/));
  await core.dispose();
  await pending;
  await assert.rejects(recordReader.tasks({}), /unavailable/);
  // The process may outlive the dispose for a moment, so this looks again every 10 ms.
  while (isRunning(pid)) await new Promise((resolve) => setTimeout(resolve, 10));
});

function isRunning(pid: number): boolean {
  try {
    // Signal 0 sends nothing and only asks whether the process is there; `kill` throws if it is
    // not.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
