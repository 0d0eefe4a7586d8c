/*
 * Exercises how captain messages get tied to tasks, running `AskCapture` against the task service
 * of `TestTasks`. The tests open messages, end turns over them and then read the stored records
 * and tasks back. They cover filing at the end of a turn, serving a failed question again, and
 * messages left open when the app closed. One test also runs overlapping tool calls, to pin which
 * message each call acts for.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { z } from 'zod';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import { boundTool } from '../tools/boundTool.ts';
import { AskCapture } from './asks.ts';

function capture() {
  const tasks = new TestTasks();
  const touched: string[] = [];
  const asks = new AskCapture(tasks.service, (taskId) => touched.push(taskId));
  const ask = (askId: string) => tasks.service.capture.getAsk(askId);
  return { tasks, touched, asks, ask };
}

test('a message that no action attached is filed on the task it pointed at, else as a question, and once', () => {
  const { tasks, asks, ask } = capture();
  tasks.file('t1');
  const hinted = asks.open({ text: 'how is it going?', hintTaskId: 't1' });
  const asked = asks.open({
    text: `what is a tide?\n${'pasted '.repeat(50)}`,
    captainText: 'what is a tide?',
  });
  const picture = asks.open({ text: '', captainText: '' });
  // No record has the id `unknown`, so `endTurn` skips it and returns three fallbacks for four
  // ids.
  const read = { askIds: [hinted.id, asked.id, picture.id, 'unknown'], closing: 'The moon pulls.' };
  const [first, second, third, ...more] = asks.endTurn(read);
  assert.deepEqual([first, more], [{ askId: hinted.id, via: 'hint', taskId: 't1' }, []]);
  const { title, kind, outcome, status } = tasks.task(second?.taskId ?? '');
  assert.deepEqual(
    [title, kind, outcome, status],
    ['what is a tide?', 'question', 'The moon pulls.', 'done'],
  );
  assert.equal(tasks.task(third?.taskId ?? '').title, 'A picture');
  // The first pass gave each message a task, so the second finds no null `taskId` and files
  // nothing.
  assert.deepEqual(asks.endTurn(read), []);
  assert.deepEqual([ask(asked.id)?.turnState, asks.current()], ['closed', undefined]);
});

test('a question that failed takes the answer of the turn that serves it again', () => {
  const { tasks, asks, ask } = capture();
  const { id } = asks.open({ text: 'what is a tide?' });
  asks.endTurn({ askIds: [id], closing: null, error: 'it broke off' });
  const taskId = ask(id)?.taskId ?? '';
  assert.deepEqual(
    [ask(id)?.turnState, tasks.task(taskId).outcome],
    ['failed', 'hit a problem: it broke off'],
  );
  asks.select(id);
  // The message already has its task, so no second one is filed. The stored outcome still starts
  // with "hit a problem: ", and that prefix is what lets the new answer replace it.
  asks.endTurn({ askIds: [id], closing: 'The moon pulls.' });
  assert.deepEqual([ask(id)?.turnState, tasks.task(taskId).outcome], ['closed', 'The moon pulls.']);
});

test('a tool call acts for the message that it names, or that was served when it began', async () => {
  const { tasks, touched, asks, ask } = capture();
  for (const id of ['t1', 't2', 't3']) tasks.file(id);
  // Holds all three calls open until both messages exist, so `attach` runs after the served
  // message has changed.
  const slow = Promise.withResolvers<void>();
  const tool = asks.withAskAttribution(
    boundTool({
      name: 'start_work',
      label: 'Start work',
      description: 'Starts work.',
      parameters: z.object({ task: z.string(), ask_id: z.string().optional() }),
      run: async ({ task }) => {
        await slow.promise;
        return asks.attach(task, 'start_work', { created: true }) ? 'attached' : 'nobody asked';
      },
    }),
  );
  const { signal } = new AbortController();
  // Begun before any message, this call keeps an undefined id and attaches nothing, even though
  // messages are open by the time it resumes.
  const unasked = tool.run({ task: 't3' }, signal);
  const first = asks.open({ text: 'first' });
  const begun = tool.run({ task: 't1' }, signal);
  const second = asks.open({ text: 'second' });
  // `second` is served by now, but the `ask_id` argument takes precedence.
  const named = tool.run({ task: 't2', ask_id: first.id }, signal);
  slow.resolve();
  const said = await Promise.all([unasked, begun, named]);
  assert.deepEqual(
    said.map(({ text }) => text),
    ['nobody asked', 'attached', 'attached'],
  );
  // `t3` is missing from `touched` because `attach` returns false before reporting a task.
  assert.deepEqual([ask(first.id)?.taskId, ask(second.id)?.taskId, touched], ['t1', null, ['t1', 't2']]);
  const filed = asks.endTurn({ askIds: [first.id, second.id], closing: 'Done.' });
  assert.deepEqual(
    filed.map(({ askId }) => askId),
    [second.id],
  );
  assert.equal(asks.current(), undefined);
});

test('what the app was closed in is filed, and what still waits is not', () => {
  const { tasks, asks, ask } = capture();
  const cut = asks.open({ text: 'cut off' });
  const waits = asks.open({ text: 'still waits' });
  // `waits` is passed as parked, so only `cut` goes through `endTurn`, with the app's closing as
  // its error.
  const [filed, ...more] = asks.reconcileStranded(new Set([waits.id]));
  assert.deepEqual([filed?.askId, more, ask(waits.id)?.turnState], [cut.id, [], 'open']);
  assert.equal(
    tasks.task(filed?.taskId ?? '').outcome,
    'hit a problem: the app closed before this turn ended',
  );
});
