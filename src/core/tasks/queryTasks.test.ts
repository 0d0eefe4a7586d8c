import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import { ANSWER_WHOLE_MAX_CHARACTERS } from '../tools/answerFiles.ts';
import { renderTasksQueryResult, type TaskQuery } from '../tools/tasksQuery.ts';
import { queryTasks } from './queryTasks.ts';

function record() {
  const tasks = new TestTasks();
  const recordReader = {
    tasks: async ({ status, limit }: TaskQuery) => {
      const ids = tasks.service.list().flatMap((task) => (!status || task.status === status ? task.id : []));
      return { ids: ids.slice(0, limit), total: ids.length };
    },
  };
  const read = (query: TaskQuery) => queryTasks({ tasks: tasks.service, recordReader }, query);
  return { tasks, read, say: async (query: TaskQuery) => renderTasksQueryResult(await read(query)) };
}

test('a list of tasks is an index, and a key reads what to build on', async () => {
  const { tasks, read, say } = record();
  assert.equal(await say({}), 'No tasks match.');
  const { key } = tasks.file('t1', { goal: 'Find the leak', shape: { override_reasoning: 'high' } });
  tasks.service.fileFollowup({ id: 't2', originId: 't1', title: 'Mend it', goal: '', why: '', prompt: '' });
  tasks.service.turns.recordReport('t1', 'The valve leaks.', { result: { valve: 3 } });
  const { rows, total } = await read({ limit: 5 });
  assert.equal(total, 2);
  const row = (id: string) => rows.find(({ task_id }) => task_id === id);
  assert.deepEqual(
    [row('t1')?.reasoning, row('t1')?.outcome, row('t1')?.sessions],
    ['high', undefined, undefined],
  );
  assert.deepEqual(row('t2')?.discovered_from, [key]);
  const [whole, ...others] = (await read({ key: key.toLowerCase() })).rows;
  assert.deepEqual(others, []);
  assert.deepEqual(
    [whole?.goal, whole?.outcome, whole?.result, whole?.sessions],
    ['Find the leak', 'The valve leaks.', { valve: 3 }, []],
  );
  assert.equal(await say({ key }), `1 of 1 matching task:\n${JSON.stringify([whole], null, 2)}`);
  assert.match(await say({ key: 'NONE-1', projects: true }), /^Projects, (.|\n)*"SCR"/);
});

test('an answer is never longer than a model takes whole', async () => {
  const { tasks, say } = record();
  for (let count = 0; count < 150; count += 1) tasks.file(`t${count}`, { title: 'x'.repeat(500) });
  const listed = await say({});
  assert(listed.length <= ANSWER_WHOLE_MAX_CHARACTERS);
  const [, shown, total] = /^(\d+) of (\d+) matching tasks:/.exec(listed) ?? [];
  assert.deepEqual([JSON.parse(listed.slice(listed.indexOf('['))).length, total], [Number(shown), '150']);
  tasks.service.turns.recordReport('t1', 'y'.repeat(60_000));
  const one = await say({ key: 't1' });
  assert(one.length <= ANSWER_WHOLE_MAX_CHARACTERS && one.includes('cut here'));
});
