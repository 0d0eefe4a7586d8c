/*
 * Runs `queryTasks` against a test task service and compares what comes back with what was filed.
 * Each test calls `record()` for a record of its own, changes it through the service, then looks
 * either at the rows from `read` or at the rendered text from `say`. Both go through one
 * `FieldPages` per record, so that calls for the next page find the text which the first page left
 * there.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import { CardStore } from '../storage/cards/cardStore.ts';
import { renderTasksQueryResult, TASK_QUERY_PAGE_CHARACTERS, type TaskQuery } from '../tools/tasksQuery.ts';
import { FieldPages } from './queryPages.ts';
import { queryTasks } from './queryTasks.ts';
import { TaskTimeline } from './timeline.ts';
import { KeptSessions } from './transcript/keptSessions.ts';

function record() {
  const tasks = new TestTasks();
  const cardStore = new CardStore(tasks.db, () => tasks.now);
  const sessions = new KeptSessions({ folderOf: () => '/nowhere' });
  const pages = new FieldPages();
  // All that `queryTasks` reads from except the record reader, which `read` adds below.
  const over = {
    tasks: tasks.service,
    taskTimeline: new TaskTimeline({ tasks: tasks.service, cards: cardStore, sessions }),
    cardStore,
    repos: {
      // Repos that share a `projectId` come out as several folders of one project, which the
      // projects test relies on.
      list: () =>
        [...tasks.repos.values()].map(({ name, projectId }) => ({ name, projectId, path: `/code/${name}` })),
    },
  };
  // Knows only `status` and `limit`, so a query's `text` has no effect here. The total is counted
  // before the cut: two tasks with a limit of 1 give one id and a total of 2.
  const recordReader = {
    tasks: async ({ status, limit }: TaskQuery) => {
      const ids = tasks.service.list().flatMap((task) => (!status || task.status === status ? task.id : []));
      return { ids: ids.slice(0, limit), total: ids.length };
    },
  };
  // The same `pages` goes into each call; with a new one per call the held text would be lost
  // between two pages.
  const read = (query: TaskQuery) => queryTasks({ ...over, recordReader }, query, pages);
  return {
    tasks,
    cardStore,
    read,
    say: async (query: TaskQuery) => renderTasksQueryResult(await read(query)),
  };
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
  // The report recorded above must not show: an index row leaves the outcome and the sessions to a
  // reading by key.
  assert.deepEqual(
    [row('t1')?.reasoning, row('t1')?.outcome, row('t1')?.sessions],
    ['high', undefined, undefined],
  );
  assert.deepEqual([row('t2')?.discovered_from, row('t2')?.start_policy], [[key], 'on-request']);
  assert.equal(row('t2')?.waiting, 'Waiting for the steerwright’s go');
  // The key is given in lower case on purpose, since a query finds its task in that spelling too.
  const [whole, ...others] = (await read({ key: key.toLowerCase() })).rows;
  assert.deepEqual(others, []);
  assert.deepEqual(
    [whole?.goal, whole?.outcome, whole?.result, whole?.sessions],
    ['Find the leak', 'The valve leaks.', { valve: 3 }, []],
  );
  assert.equal(await say({ key }), `1 of 1 matching task:\n${JSON.stringify([whole], null, 2)}`);
  assert.equal(
    rows.some((listed) => 'sessions' in listed || 'timeline' in listed),
    false,
  );
});

test('an answer reads back with its card, and a retry names the attempt before it', async () => {
  const { tasks, cardStore, read } = record();
  const { key } = tasks.file('t1', { shape: { deliverable: 'answer' } });
  tasks.file('t2', { shape: { escalate_from: 't1' } });
  tasks.service.turns.recordReport('t1', 'Forty-two.');
  const body = '<p>Forty-two.</p>';
  const written = { author: 'crewmate', priority: 30, meta: '', status: 'ready', createdAt: 1 } as const;
  cardStore.upsert({ ...written, id: 'c1', taskId: 't1', title: 'The answer', body, actions: [] });
  cardStore.resolve('c1', 'thanks');
  // This event has to be recorded before the task closes: without a merge click, the closing card
  // is taken from the event right before the closing one.
  tasks.service.capture.recordCardEvent('t1', {
    kind: 'card_resolved',
    actor: 'captain',
    text: 'The answer: Thanks',
    cardId: 'c1',
  });
  tasks.close('t1', 'answered');
  const [answer] = (await read({ key })).rows;
  // For an answer the outcome is told as `report`, so `outcome` itself must be missing.
  assert.deepEqual(
    [answer?.report, answer?.outcome, answer?.card, answer?.closing],
    ['Forty-two.', undefined, { id: 'c1', title: 'The answer', body, chosen: 'thanks' }, { card: 'c1' }],
  );
  const [retry] = (await read({ key: 't2' })).rows;
  // The shape was filed with the id `t1` and is expected back as the key. `indexRow` passes
  // `escalate_from` on unchanged, so the id has been exchanged before the row is built.
  assert.deepEqual([retry?.earlier_attempt, retry?.sessions], [key, []]);
});

test('projects are told with their folders, also where no task matches', async () => {
  const { tasks, read, say } = record();
  tasks.addRepo('one', 'ONE');
  tasks.addRepo('two', 'TWO');
  // A second repo for the project of `two`, which turns its single `folder` into a list of
  // `repos`.
  tasks.addRepo('more', 'MOR', { projectId: 'proj-two' });
  const { projects } = await read({ key: 'NONE-1', projects: true });
  const named = (key: string) => projects?.find((project) => project.key === key);
  assert.equal(named('ONE')?.folder, '/code/Project one');
  assert.deepEqual(
    named('TWO')?.repos?.map(({ folder }) => folder),
    ['/code/Project two', '/code/Project more'],
  );
  // A dot doesn't match a line break, hence the group that takes either on the way to the key.
  assert.match(await say({ key: 'NONE-1', projects: true }), /^Projects, (.|\n)*"SCR"/);
});

test('an answer is never longer than a model takes whole', async () => {
  const { tasks, say } = record();
  // The titles alone make 75,000 characters, 150 times 500.
  for (let count = 0; count < 150; count += 1) tasks.file(`t${count}`, { title: 'x'.repeat(500) });
  const listed = await say({});
  assert(listed.length <= TASK_QUERY_PAGE_CHARACTERS);
  const [, shown, total] = /^(\d+) of (\d+) matching tasks:/.exec(listed) ?? [];
  // The list must still parse as JSON after shortening, so rows are left out whole. The first
  // number counts the rows shown, the second stays at all 150.
  assert.deepEqual([JSON.parse(listed.slice(listed.indexOf('['))).length, total], [Number(shown), '150']);
});

test('a field that is too long stands apart, and its pages are parts of one whole', async () => {
  const { tasks, read, say } = record();
  const { key } = tasks.file('t1');
  for (let count = 0; count < 40; count += 1) {
    // The sign takes two UTF-16 units, so a page could end in the middle of one. Reports 0 to 9
    // have 2,400 units each and the later ones 3,000.
    tasks.service.turns.recordReport('t1', `${count} 🧭`.repeat(600));
  }
  const [whole] = (await read({ key })).rows;
  const said = await say({ key });
  assert(said.length <= TASK_QUERY_PAGE_CHARACTERS && said.includes('"status": "open"'));
  assert.match(said, /"timeline": "\d+ characters .* field \\"timeline\\""/);
  let joined = '';
  // Follows `nextOffset` from page to page until it reads `none`. Offset 0 makes a fresh reading,
  // the later ones continue in the held text.
  for (let offset: number | undefined = 0; offset !== undefined; ) {
    const page = await say({ key, field: 'timeline', offset });
    assert(page.length <= TASK_QUERY_PAGE_CHARACTERS);
    const [head = ''] = page.split('\n', 1);
    const [, from, next, length] =
      /^field timeline as json, offset (\d+), nextOffset (\d+|none), length (\d+)$/.exec(head) ?? [];
    assert.deepEqual([Number(from), Number(length)], [offset, JSON.stringify(whole?.timeline).length]);
    // Skips the head and the line break after it, so that only the text of the page is joined.
    joined += page.slice(head.length + 1);
    offset = next === 'none' ? undefined : Number(next);
    // Changes the timeline while it is being read. If a later page were read afresh, its length
    // would no longer match that of `whole`.
    tasks.service.note('t1', 'written between two pages');
  }
  assert.equal(joined, JSON.stringify(whole?.timeline));
  await assert.rejects(say({ key, field: 'colour' }), /no field "colour". It has task_id, key/);
  await assert.rejects(say({ field: 'timeline' }), /give its key/);
});
