/*
 * Calls the steer and interrupt handlers with fakes that write into one shared list, heard, so
 * that the order of messages and notes is checked as well as their content. It covers plain words,
 * a refused message, a feedback request, a word that only begins like one, a failing interrupt and
 * an unknown task.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestTasks } from '../../../../test/standins/testTasks.ts';
import { crewmateTabHandlers } from './handlersTab.ts';

test('what the captain types in a crewmate tab reaches the crewmate, or the steerwright where it is about the app', async () => {
  const tasks = new TestTasks();
  const { id } = tasks.file('t1');
  const heard: unknown[] = [];
  const { 'amx:task:steer': steer, 'amx:task:interrupt': interrupt } = crewmateTabHandlers({
    tasks: tasks.service,
    crewmateTab: Object.create(null),
    supervisor: {
      members: {
        steer: {
          // Refuses a single space, which shows that a refused message reaches the crewmate's side
          // but brings no note.
          steerFromCrewmateTab: async (taskId, text) => {
            heard.push([taskId, text]);
            return { ok: text !== ' ' };
          },
        },
        sessions: {
          interruptCrewmate: async () => {
            throw new Error('The client does not answer.');
          },
        },
      },
    },
    steerwright: {
      converse: async ({ text, taskId }) => void heard.push(['steerwright', taskId, text]),
    },
    overflow: { overflowFilePath: () => assert.fail() },
    // An event of another type would put false into the list and fail the comparison below.
    broadcastEvent: (event) => void heard.push(event.type === 'steerwright_note' && event.text),
  });
  assert.deepEqual(await steer(id, 'Hurry.', null), { ok: true });
  assert.deepEqual(await steer(id, ' ', null), { ok: false });
  // Only the whole word /feedback goes to the steerwright; /feedbacks goes to the crewmate like
  // other text.
  assert.equal((await steer(id, '/feedback The tab is slow.', null)).ok, true);
  assert.equal((await steer(id, '/feedbacks are read', null)).ok, true);
  assert.deepEqual(heard, [
    [id, 'Hurry.'],
    'You told the crewmate on "Task t1"',
    [id, ' '],
    ['steerwright', id, '/feedback The tab is slow.'],
    [id, '/feedbacks are read'],
    'You told the crewmate on "Task t1"',
  ]);
  assert.deepEqual(await interrupt(id), { ok: false, text: 'The client does not answer.' });
  assert.equal((await steer('gone', 'Hurry.', null)).ok, false);
});
