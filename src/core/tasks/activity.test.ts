/*
 * Runs a test core and checks what tasks tell the rest of the app: the operations that setting
 * changes leave behind, the lines that reach the activity feed, and the event sent when a task is
 * shown.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testCore, testFolder, testHost } from '../../../test/standins/testCore.ts';
import { openDatabase } from '../storage/database.ts';
import { TaskService } from './taskService.ts';

test('a changed setting is an operation that is done, and quick steps keep one', async (t) => {
  const core = await testCore(t);
  const { tasks } = core.services;
  // Two changes in a row must leave one operation, whose title tells the later value.
  for (const point of [200_000, 256_000] as const)
    await core.dispatch('amx:settings:summary-point:set', [point]);
  const operations = tasks.list().map(({ kind, status, closedReason }) => [kind, status, closedReason]);
  assert.deepEqual(operations, [['operation', 'done', 'settled']]);
  assert.match(tasks.list()[0]?.title ?? '', /256/);
  // Once the archive is purged, the next change has to leave an operation again, not lean on one
  // that is gone.
  tasks.archive.purge();
  await core.dispatch('amx:settings:summary-point:set', [272_000]);
  assert.equal(tasks.list().length, 1);
});

test('Activity has the lines of tasks that are meant for it, those from the start too', async (t) => {
  const host = testHost(testFolder(t));
  const db = openDatabase(host.app.userDataDir);
  // The task is saved as active before any core runs, so the core finds a start that never
  // finished and puts the task back in the queue. That line is written during startup and must
  // reach the feed too.
  new TaskService({ db }).create({ id: 'a', title: 'A', prompt: '', repoId: null, status: 'active' });
  db.close();
  const core = await testCore(t, host);
  const { tasks } = core.services;
  tasks.note('a', 'Merged it', { feed: true });
  // Without the feed flag the note must be missing from the lines below.
  tasks.note('a', 'Looked at it');
  const lines = await core.dispatch('amx:feed:recent', []);
  assert.deepEqual(
    lines.map(({ text, taskKey }) => [text, taskKey]),
    [
      ['returned to the queue - the start did not finish', 'SCR-1'],
      ['Merged it', 'SCR-1'],
    ],
  );
});

test('a task is shown by its id or its key', async (t) => {
  const core = await testCore(t);
  core.services.tasks.create({ id: 'a', title: 'Login', prompt: '', repoId: null });
  const shown: unknown[] = [];
  core.events.subscribe((channel, payload) => {
    if (channel === 'amx:event' && payload.type === 'task_record_shown') shown.push(payload.taskId);
  });
  // The key is found in lower case, and the event carries the task's id whichever form was asked
  // for.
  assert.deepEqual(await core.dispatch('amx:tasks:show', ['scr-1']), {
    id: 'a',
    key: 'SCR-1',
    title: 'Login',
  });
  assert.deepEqual(shown, ['a']);
  await assert.rejects(
    core.dispatch('amx:tasks:show', ['SCR-9']),
    /^Error: No task SCR-9\. Read its key from the task board or tasks\.$/,
  );
});
