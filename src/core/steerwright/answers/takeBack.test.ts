/*
 * Covers the harder moments for taking a message back: during a turn that also serves others,
 * while words are being handed over, with a retry pending, after a replacement was answered, and
 * across restarts. The helper starts a steerwright whose tools file a task or nod, and finds
 * messages by their text. The tests then look at the outcome, at the entries kept for the message,
 * and at what is left in the lane.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { z } from 'zod';
import { settled } from '../../../../test/standins/seatSession.ts';
import { TestSteerwright } from '../../../../test/standins/testSteerwright.ts';
import { type ToolKind, toolOfKind } from '../../tools/toolOfKind.ts';
import { renderWake } from '../../wakes/renderWake.ts';
import type { SteerwrightCall } from '../tools/steerwrightTool.ts';

const { signal } = new AbortController();

/** A steerwright that files tasks and nods. */
function filing(t: TestContext) {
  const home = new TestSteerwright(t);
  const { tasks } = home;
  const tool = (kind: ToolKind, name: string, act: (call: SteerwrightCall, id: string) => void) =>
    toolOfKind({
      ...{ kind, name, label: name, description: name, parameters: z.object({ id: z.string().optional() }) },
      run: async ({ id = '' }, call: SteerwrightCall) => {
        act(call, id);
        return 'done';
      },
    });
  // The order is relied on below: `file` takes the first tool of the session, and a later test
  // reaches the emote as `tools[1]`.
  home.tools = [
    tool('files', 'create_task', ({ took }, id) => {
      tasks.file(id);
      took({ kind: 'work', ref: id, work: [id], started: true });
    }),
    tool('shows', 'emote', ({ took }) => took({ kind: 'reaction' })),
    tool('shows', 'emit_card', () => {}),
  ];
  home.start();
  const ask = (text: string) =>
    tasks.service.capture.listAsks().findLast((each) => each.text === text) ?? assert.fail(text);
  return {
    home,
    ask,
    say: async (text: string) => {
      await home.agent.converse(text);
      await settled();
    },
    takeBack: (text: string) => home.agent.takeBack(ask(text).id).outcome,
    file: (id: string, askId: string) => {
      const [tool = assert.fail()] = home.sessions.newest.spec.tools;
      return tool.run({ id, ask_id: askId }, signal);
    },
  };
}

test('what is undone for a message leaves out what was done for others after it was taken back', async (t) => {
  const { home, ask, say, takeBack, file } = filing(t);
  await say('file one');
  await say('file two');
  // The step ends before either message is named, since AskEnding refuses an `ask_id` whose words
  // no step has read yet.
  home.sessions.newest.emit({ type: 'turn_end', taskId: 'steerwright' });
  await file('one', ask('file one').id);
  assert.equal(takeBack('file one'), 'stopping');
  await file('two', ask('file two').id);
  await home.sessions.newest.answer('Filed two.');
  // An entry without a ref maps to false instead of being dropped, so the comparison would also
  // catch a stray entry of that sort.
  const caused = ask('file one').deliveryFacts.entries.map((entry) => 'ref' in entry && entry.ref);
  assert.deepEqual(caused, ['one']);
});

test('a card waits no longer for the answer to words under it that were taken back', async (t) => {
  const { home, say, takeBack } = filing(t);
  const { cards } = home.stack;
  cards.put({
    ...{ id: 'card-zw-plan', title: 'Plan', author: 'steerwright', priority: 15, meta: '' },
    ...{ body: '<p>.</p>', actions: [{ id: 'go', label: 'Go' }] },
  });
  cards.closeOut({ actor: 'steerwright' });
  await say('begin');
  // With steers refused, the words typed on the card stay in the lane while the card awaits its
  // answer. That is why the outcome is 'withdrawn', and the card must stop waiting although no
  // answer came.
  home.sessions.newest.refusesSteers = true;
  await home.reply('card-zw-plan', 'Make it red');
  assert.equal(cards.shown('card-zw-plan')?.awaiting, 'answer');
  assert.equal(takeBack('Make it red'), 'withdrawn');
  await home.sessions.newest.answer('Begun.');
  assert.equal(cards.shown('card-zw-plan')?.awaiting, undefined);
});

test('words that are taken back while others are handed to the turn never reach it', async (t) => {
  const { home, say, takeBack } = filing(t);
  const opening = Promise.withResolvers<void>();
  // The session is held back from opening until all three messages have been sent, so that they
  // are handed over in one go.
  home.sessions.opening = () => opening.promise;
  for (const text of ['one', 'two', 'three']) await say(text);
  opening.resolve();
  // Yielding one microtask at a time lets the test replace `steer` as soon as the session exists,
  // before the remaining words are handed to it.
  while (home.sessions.opened.length === 0) await null;
  const { newest } = home.sessions;
  const told: string[] = [];
  newest.steer = async (text) => {
    // `push` returns the new length, so the message is taken back during the first steer only, in
    // the middle of the handing over. 'three' must then be skipped, which leaves one steer and an
    // empty lane.
    if (told.push(text) === 1) assert.equal(takeBack('three'), 'withdrawn');
  };
  await settled();
  assert.deepEqual([told.length, home.lane().length], [1, 0]);
});

test('a message that is taken back is asked about no more', async (t) => {
  const { home, say, takeBack } = filing(t);
  const lane = () => home.lane().map(({ facts }) => facts?.kind);
  const asksAgain = async (text: string) => {
    await say(text);
    await home.sessions.newest.answer('In words alone.');
    assert.deepEqual(lane(), ['answer-missing']);
  };
  await asksAgain('hello');
  // The turn is over, so the outcome is 'undoing', and the pending question about the missing
  // answer gives way to the undo instead of standing beside it.
  assert.equal(takeBack('hello'), 'undoing');
  assert.deepEqual(lane(), ['taken-back']);
  home.tasks.now += 4_000;
  home.agent.pokeInbox();
  await settled();
  await home.sessions.newest.answer('Nothing to undo.');

  await asksAgain('hello again');
  home.tasks.now += 4_000;
  home.agent.pokeInbox();
  await settled();
  // Here the retry has already been served and its turn still runs, so the same request has to
  // stop that turn: 'stopping' rather than 'undoing'.
  assert.equal(takeBack('hello again'), 'stopping');
});

test('what is to be undone names the message that came instead, also once that was answered', async (t) => {
  const { home, ask, say, file } = filing(t);
  await say('file one');
  await file('one', ask('file one').id);
  await home.agent.converse({ text: 'just nod', replaces: ask('file one').id });
  home.sessions.newest.emit({ type: 'turn_end', taskId: 'steerwright' });
  await home.sessions.newest.spec.tools[1]?.run({ ask_id: ask('just nod').id }, signal);
  await home.sessions.newest.answer('There.');
  assert.notEqual(ask('just nod').acceptedAt, null);
  // The undo is still in the lane after the new message was accepted, so its text has to find the
  // replacement even though that message is no longer open.
  const [undo = assert.fail()] = home.lane();
  assert.match(renderWake(undo), /They replaced it with a new message: "just nod"/);
});

test('what a message caused is undone also when the app closes after it was taken back', async (t) => {
  const { home, ask, say, takeBack, file } = filing(t);
  await say('file one');
  await file('one', ask('file one').id);
  assert.equal(takeBack('file one'), 'stopping');
  for (let start = 0; start < 2; start += 1) {
    // The first pass closes the app in the middle of the stopped turn, so the undo must come from
    // what was saved. The second pass shows that another restart keeps that one item and adds no
    // duplicate.
    await home.agent.dispose();
    home.start();
    const lane = home.lane().map(renderWake);
    assert.equal(lane.length, 1);
    assert.match(lane[0] ?? '', /create_task on task one/);
  }
});
