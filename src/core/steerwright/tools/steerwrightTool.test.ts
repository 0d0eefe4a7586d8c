/*
 * Checks how a tool is bound to the conversation that uses it. A small tool is handed to a test
 * steerwright, fetched back from the session and called inside and outside a turn, to see what
 * reaches the message, the reply and the card. The second test starts the agent anew with
 * different tools and compares the prompt and the stamp it gets.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { z } from 'zod';
import { settled } from '../../../../test/standins/seatSession.ts';
import { TestSteerwright } from '../../../../test/standins/testSteerwright.ts';
import { toolOfKind } from '../../tools/toolOfKind.ts';
import type { SteerwrightTool } from './steerwrightTool.ts';

const { signal } = new AbortController();

/** A tool that ties the message it acts for to a task, and says so on the turn. */
function starting(name = 'start_work', description = 'Starts work.'): SteerwrightTool {
  return toolOfKind({
    kind: 'acts',
    name,
    label: 'Start work',
    description,
    parameters: z.object({ task: z.string() }),
    run: async ({ task }, { asks, turn, took }: Parameters<SteerwrightTool['run']>[1]) => {
      // This line stands as the reply when the model's own answer is empty.
      took({ kind: 'work', ref: task, work: [task], started: true, line: `Started ${task}` });
      return `${turn.origin}: ${asks.current()?.text}`;
    },
  });
}

test('a call reaches its turn and its message, and does nothing without them', async (t) => {
  const home = new TestSteerwright(t);
  home.tasks.file('t1');
  home.tools = [starting()];
  const agent = home.start();
  await agent.converse('build it');
  await settled();
  // The tool as the session holds it: it takes the arguments and a signal, and the turn is
  // supplied for it.
  const [tool = assert.fail()] = home.sessions.newest.spec.tools;
  assert.deepEqual(await tool.run({ task: 't1' }, signal), { text: 'captain-turn: build it' });
  // The tool's own schema has no ask_id; it is looked up on the way in, and an unknown one rejects
  // the call.
  await assert.rejects(tool.run({ task: 't1', ask_id: 'nobody' }, signal), /No message has the id "nobody"/);
  // Answering ends the turn, so the same call is refused two lines on.
  await home.sessions.newest.answer('Started.');
  assert.equal(home.tasks.service.capture.listAsks()[0]?.taskId, 't1');
  await assert.rejects(tool.run({ task: 't1' }, signal), /turn of this call has ended, so nothing was done/);
  await agent.converse('and once more');
  await settled();
  // The same tool object works again in a new turn, so it follows the current turn and not the one
  // it was fetched in.
  await tool.run({ task: 't1' }, signal);
  await home.sessions.newest.answer('');
  const { reply } = home.tasks.service.capture.lastTurn() ?? {};
  assert.equal(reply && 'text' in reply && reply.text, 'Started t1');
  const cardId = home.stack.cards.addRecordedSteerwrightNote({ title: 'Next?', body: '' });
  // A message from a card takes the same path, but the started line lands in the card's thread and
  // the task counts as started from that card.
  await home.reply(cardId, 'Build t2');
  home.tasks.file('t2');
  await tool.run({ task: 't2' }, signal);
  await home.sessions.newest.answer('');
  const lines = home.stack.cards.thread(cardId).messages.map(({ text }) => text);
  assert.deepEqual(lines, ['Build t2', 'Started t2']);
  const started = home.tasks.service.capture.startedFromCard(cardId);
  assert.deepEqual(
    started.map(({ id }) => id),
    ['t2'],
  );
});

test('the conversation is told what it can do by its tools, and its contract changes with them alone', async (t) => {
  const home = new TestSteerwright(t);
  // Disposes of the running agent first, so that each set of tools gets a fresh start, and answers
  // at the end so that no turn stays open.
  const served = async (...tools: readonly SteerwrightTool[]) => {
    await home.agent.dispose();
    home.tools = tools;
    const agent = home.start();
    await agent.converse('hello');
    await settled();
    const { instructions, stamp } = home.sessions.newest.spec;
    await home.sessions.newest.answer('Hello.');
    return { prompt: instructions.base, stamp };
  };
  const bare = await served();
  assert.match(bare.prompt, /You have no crew yet/);
  assert.doesNotMatch(bare.prompt, /your tools/);
  const able = await served(starting('spawn_crewmate'), starting());
  assert.match(able.prompt, /your tools, and nothing else: spawn_crewmate, start_work\./);
  assert.doesNotMatch(able.prompt, /You have no crew yet/);
  // The same tools in the same order give an equal prompt and an equal stamp, even after a
  // restart.
  assert.deepEqual(await served(starting('spawn_crewmate'), starting()), able);
  // Only a description changes. The prompt lists names alone and stays equal, while the hash of
  // the tools differs.
  const reworded = await served(starting('spawn_crewmate'), starting('start_work', 'Starts work now.'));
  assert.equal(reworded.prompt, able.prompt);
  assert.notEqual(reworded.stamp?.toolsSha, able.stamp?.toolsSha);
});
