/*
 * Plays whole turns against a test steerwright and checks what becomes of a message: covered,
 * retried once, reported on a notice, taken back, or ended by a choice on a card. The helper sets
 * up small tools and starts a session; a test then sends words, calls tools as the session would,
 * ends the turn, and moves the clock so that the lane is served. Asks, cards and lane live in one
 * home, so each step builds on those before it.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { z } from 'zod';
import { settled } from '../../../../test/standins/seatSession.ts';
import { TestSteerwright } from '../../../../test/standins/testSteerwright.ts';
import { type ToolKind, toolOfKind } from '../../tools/toolOfKind.ts';
import type { SteerwrightCall, SteerwrightTool } from '../tools/steerwrightTool.ts';

const { signal } = new AbortController();
const RETRY = /^\[zw-op\] The user has no answer to their message \S+: "([^"]*)"/;
const UNDO = /^\[zw-op\] The user took back their message (\S+), sent/;

/** The steerwright with a card to answer on, work to start and a task to ask about. */
function steerwright(t: TestContext) {
  const home = new TestSteerwright(t);
  const { tasks, stack } = home;
  const tool = (
    kind: ToolKind,
    name: string,
    run: (on: string, call: SteerwrightCall) => void,
  ): SteerwrightTool =>
    toolOfKind({
      kind,
      name,
      label: name,
      description: name,
      parameters: z.object({ on: z.string() }),
      run: async ({ on }, call: SteerwrightCall) => {
        run(on, call);
        return 'done';
      },
    });
  home.tools = [
    tool('shows', 'emit_card', (title, { took, turn }) => {
      const id = `card-zw-${title}`;
      const card = {
        author: 'steerwright',
        priority: 15,
        meta: '',
        body: '<p>.</p>',
        answering: true,
      } as const;
      // This card can count as an answer because its author is not the host and `answering` is
      // set. The ref given to `took` must be the same id, since AskEnding compares the two to find
      // a card that the turn showed.
      stack.cards.put({ ...card, id, title, actions: [] });
      took({ kind: 'card', ref: id });
      turn.showsCard({ id: title, title });
    }),
    tool('shows', 'emote', (_, { took }) => took({ kind: 'reaction' })),
    tool('shows', 'refused_card', (_, { cardRefused }) => cardRefused('card-refused')),
    tool('files', 'spawn_crewmate', (id, { took }) => {
      tasks.file(id);
      took({ kind: 'work', ref: id, work: [id], started: true });
    }),
    tool('acts', 'steer_crewmate', (id, { tie, took }) => {
      // The request is tied to the message, but the crewmate's task is not listed as its work. The
      // message is therefore covered only while the request awaits a response and that task is
      // open.
      const { request } = home.inbox.requestResponse(id, 'How far?', {});
      tie(id, request.id);
      took({ kind: 'work', ref: id });
    }),
  ];
  home.start();
  const call = (name: string, on = 'x', askId?: string) => {
    const found = home.sessions.newest.spec.tools.find((each) => each.name === name) ?? assert.fail(name);
    return found.run({ on, ...(askId && { ask_id: askId }) }, signal);
  };
  const ask = (text: string) =>
    tasks.service.capture.listAsks().findLast((each) => each.text === text) ?? assert.fail(text);
  /** Lets the wakes gather, and has the lane served. */
  const wait = async () => {
    tasks.now += 4_000;
    home.agent.pokeInbox();
    await settled();
  };
  return {
    home,
    call,
    ask,
    wait,
    say: async (text: string) => {
      await home.agent.converse(text);
      await settled();
    },
    end: (words = '') => home.sessions.newest.answer(words),
    deliveries: () => tasks.service.capture.listAsks().map(({ delivery }) => delivery),
    newest: () => home.served().at(-1)?.join('\n') ?? '',
    notices: () => Object.keys(home.cards).filter((id) => id.startsWith('card-ask-')),
  };
}

test('a message is answered by what was done after it was read, and words alone are no answer', async (t) => {
  const { home, say, call, end, wait, deliveries, newest, notices, ask } = steerwright(t);
  await say('two and two?');
  await call('emit_card', 'Four');
  await say('and three?');
  await end('That is all.');
  assert.deepEqual(deliveries(), ['covered', 'retrying'], 'a card that was up before covers nothing');
  await wait();
  assert.equal(newest().match(RETRY)?.[1], 'and three?');
  await assert.rejects(call('spawn_crewmate', 't9'), /may only show the answer/);
  // The order matters. With the refusal at place 0 and the emote at place 1, `place < refusedAt`
  // is 1 < 0, so the nod does not count. As the state is already 'retrying', the verdict is
  // 'notice' and the message ends up unresolved.
  await call('refused_card');
  await call('emote');
  await end('Nothing more.');
  assert.deepEqual(
    [deliveries(), notices()],
    [['covered', 'unresolved'], [`card-ask-${ask('and three?').id}`]],
  );
  assert.match(home.cards[notices()[0] ?? ''] ?? '', /Your message, .*and three\?/);
  await wait();
  assert.equal(home.lane().length, 0, 'neither a second retry nor a second notice');

  // Asking again sends the same words anew and takes the notice down. No refused card precedes the
  // emote this time, so the nod covers the message.
  await home.press(notices()[0] ?? '', 'ask-again');
  assert.deepEqual([newest(), notices()], ['[user]\nand three?', []]);
  await call('emote');
  await end();
  assert.deepEqual([deliveries().at(-1), ask('and three?').acceptedAt !== null], ['covered', true]);
});

test('words that went with an emote are the reply, and only to what was read before them', async (t) => {
  const { home, say, call, end, deliveries, ask } = steerwright(t);
  const taskId = 'steerwright';
  await say('how are you?');
  await call('emote');
  // These words belong to the step with the emote, which is over before the next message is sent.
  // They become the reply to 'how are you?' alone; 'and the tide?' gets neither words nor a tool
  // call and falls due for a retry.
  home.sessions.newest.emit(
    { type: 'assistant_delta', taskId, text: 'Calm.' },
    { type: 'tool_start', taskId, callId: '1', toolName: 'emote' },
    { type: 'turn_end', taskId },
  );
  await say('and the tide?');
  await end();
  assert.deepEqual(
    ['how are you?', 'and the tide?'].map((text) => ask(text).reply),
    [{ text: 'Calm.', eligibility: 'completed' }, null],
  );
  assert.deepEqual(deliveries(), ['covered', 'retrying']);
});

test('what the app was closed in is judged by what was saved, once', async (t) => {
  const { home, say, call, end, wait, deliveries, notices, newest } = steerwright(t);
  await say('answered');
  await call('emit_card', 'Here');
  await say('not answered');
  await home.agent.dispose();
  // Starting twice shows that the judgement is not repeated: a second one would find 'retrying'
  // without an answer and give 'notice', before the retry had even been read.
  for (let start = 0; start < 2; start += 1) {
    home.start();
    assert.deepEqual([deliveries(), home.lane().length], [['covered', 'retrying'], 1]);
    await home.agent.dispose();
  }
  home.start();
  await wait();
  assert.match(newest(), RETRY);
  // Once acknowledged, the retry is not served again after a restart. The turn is cut off without
  // an answer, so the next start moves the message from 'retrying' to 'unresolved'.
  home.inbox.ack(home.inbox.inFlight('steerwright').map(({ id }) => id));
  await home.agent.dispose();
  for (let start = 0; start < 2; start += 1) {
    home.start();
    assert.deepEqual([deliveries(), notices().length, home.lane().length], [['covered', 'unresolved'], 1, 0]);
    await home.agent.dispose();
  }
  home.start();
  await say('the next');
  await call('emit_card', 'Next');
  await end();
  assert.equal(notices().length, 1);
});

test('a message waits for its work and for the answer that a crewmate owes it', async (t) => {
  const { home, say, call, end, wait, deliveries, newest, ask } = steerwright(t);
  const { tasks, inbox, agent } = home;
  tasks.file('t1');
  await say('build it');
  await call('spawn_crewmate', 't2');
  await end('Started.');
  await say('how far is it?');
  await call('steer_crewmate', 't1');
  await end('I asked.');
  // Nothing is due yet: t2 is still open for the first message, and the second still awaits the
  // response from t1.
  home.agent.sweepAnswers();
  assert.deepEqual([deliveries(), home.lane().length], [['covered', 'covered'], 0]);

  const { requestId } = ask('how far is it?');
  const answer = (status: string) =>
    inbox.submitResponse({ requestId: requestId ?? '', responseId: status, status }, 't1', 'Half way.');
  answer('not-yet-answered');
  await wait();
  await end('Noted.');
  assert.deepEqual(deliveries(), ['covered', 'covered'], 'it goes on waiting');
  // The request no longer covers the message, yet the lane holds only the response. A retry queued
  // now would demand the answer before the steerwright had read what it is to pass on.
  answer('answered');
  agent.sweepAnswers();
  assert.equal(home.lane().length, 1, 'the turn that reads the answer decides');
  await wait();
  // In this turn the closing words are not heard by the captain, so judgeDelivery ignores the
  // reaction and gives 'retry'. A card would count either way, as the next turn shows.
  await call('emote');
  await end('Half way.');
  assert.deepEqual(deliveries(), ['covered', 'retrying'], 'nobody reads the words of that turn');
  await wait();
  await call('emit_card', 'Half way');
  await end();

  // 'build it' was covered when its turn ended, but only by open work. With t2 closed and no
  // answer card up, its state is 'missing' and the sweep makes it due again.
  tasks.service.close('t2', { status: 'done', reason: 'finished', actor: 'steerwright' });
  home.agent.sweepAnswers();
  await wait();
  assert.equal(newest().match(RETRY)?.[1], 'build it', 'work that closed without an answer');
  await call('emit_card', 'Built');
  await end();
  assert.deepEqual(deliveries(), ['covered', 'covered']);
});

test('a message is taken back as far as it got', async (t) => {
  const { home, say, call, end, wait, ask, newest, notices } = steerwright(t);
  const { tasks } = home;
  const takeBack = (text: string) => home.agent.takeBack(ask(text).id);
  const replyTo = (text: string) => {
    const { reply } = ask(text);
    return reply && 'text' in reply ? reply.text : undefined;
  };
  await say('file it');
  await call('spawn_crewmate', 't1');
  // While steers are refused, the next message stays unread in the lane. Taking it back only has
  // to remove it, with nothing to stop or undo.
  home.sessions.newest.refusesSteers = true;
  await say('never mind this');
  assert.deepEqual([takeBack('never mind this'), home.lane()], [{ outcome: 'withdrawn' }, []]);
  assert.deepEqual(tasks.service.capture.lastTurn()?.reply, { withdrawn: true });
  home.sessions.newest.refusesSteers = false;
  assert.deepEqual(takeBack('file it'), { outcome: 'stopping' });
  assert.match(home.sessions.newest.steers.at(-1)?.text ?? '', /took back their message/);
  // Without an id the call falls to the running turn, whose remaining message was taken back; with
  // the id it names that message outright. Both must be refused, or new work would start for it.
  for (const named of [undefined, ask('file it').id]) {
    await assert.rejects(call('spawn_crewmate', 't2', named), /The captain took back message/);
  }
  await end();
  await wait();
  assert.match(newest(), UNDO);
  assert.match(newest(), /spawn_crewmate on task t1/);
  await end('Took it back: dropped its task.');
  assert.equal(replyTo('file it'), 'Took it back: dropped its task.');

  await say('light');
  await call('spawn_crewmate', 't3');
  await end('Filed it.');
  await home.agent.converse({ text: 'no, dark', replaces: ask('light').id });
  await settled();
  assert.deepEqual(
    [ask('no, dark').correctionOf, ask('light').takenBackAt !== null],
    [ask('light').id, true],
  );
  assert.match(newest(), /They replaced it with a new message: "no, dark"\./);
  await call('emit_card', 'Dark', ask('no, dark').id);
  await end('Dark it is.');
  const last = tasks.service.capture.lastTurn();
  assert.deepEqual([last?.you, last?.previous?.you, last?.previous?.takenBack], ['no, dark', 'light', true]);

  assert.deepEqual(takeBack('light'), { outcome: 'refused', reason: 'taken-back' });
  assert.deepEqual(home.agent.takeBack('nobody'), { outcome: 'refused', reason: 'unknown' });
  // The window includes its last millisecond: 60,000 ms after sending, the message can still be
  // taken back, while 60,001 ms gives 'past-window'. The clock is set from the message's own `at`
  // because earlier waits have moved it.
  tasks.now = ask('no, dark').at + 60_000;
  assert.deepEqual(takeBack('no, dark'), { outcome: 'undoing' });
  await wait();
  await end();
  await say('late');
  await end();
  tasks.now = ask('late').at + 60_001;
  assert.deepEqual(takeBack('late'), { outcome: 'refused', reason: 'past-window' });
  assert.deepEqual(notices(), []);
});

test("the captain's response on a card ends the messages that it answers", async (t) => {
  const { home, say, call, end, ask } = steerwright(t);
  const { cards } = home.stack;
  await say('first');
  await call('spawn_crewmate', 't1');
  await end('Started.');
  const card = {
    id: 'card-t1-a',
    taskId: 't1',
    author: 'crewmate',
    priority: 30,
    meta: '',
    body: '<p>.</p>',
  } as const;
  const show = (more: object) => {
    // The clock moves on before a card is shown because a card answers only messages sent no later
    // than it was offered.
    home.tasks.now += 1_000;
    cards.put({ ...card, title: 'Done', actions: [{ id: 'ok', label: 'OK' }], ...more });
    cards.closeOut({ actor: 'crewmate', taskId: 't1' });
  };
  const ended = () => [ask('first').answerCardId, ask('second').answerCardId];
  show({ asking: true });
  // 'second' comes after the first card, so that card could not answer it anyway. For 'first', it
  // is `asking` alone that stands in the way.
  home.tasks.now += 1_000;
  await say('second');
  await call('spawn_crewmate', 't4');
  await end('Started.');
  cards.resolve(cards.shown(card.id) ?? assert.fail(), { actionId: 'ok' });
  assert.deepEqual(ended(), [null, null], 'a question that lets the work go on answers nothing');
  // Without `asking`, the choice counts. The card is about t1, which is work of 'first'; 'second'
  // led to t4 and stays open.
  show({ id: 'card-t1-b', title: 'Here it is' });
  cards.resolve(cards.shown('card-t1-b') ?? assert.fail(), { actionId: 'ok' });
  assert.deepEqual(ended(), ['card-t1-b', null]);

  await say('third');
  await call('spawn_crewmate', 't5');
  await end('Started.');
  home.tasks.service.close('t5', { status: 'done', reason: 'finished', actor: 'steerwright' });
  // The closed work leaves 'third' without an answer, which puts a retry in the lane. The choice
  // on t5's card then has to end the message and clear that retry as well.
  home.agent.sweepAnswers();
  assert.equal(home.lane().length, 1);
  show({ id: 'card-t5-a', taskId: 't5' });
  cards.resolve(cards.shown('card-t5-a') ?? assert.fail(), { actionId: 'ok' });
  assert.deepEqual([ask('third').answerCardId, home.lane()], ['card-t5-a', []]);
});
