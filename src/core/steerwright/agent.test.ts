import assert from 'node:assert/strict';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { settled, until } from '../../../test/standins/seatSession.ts';
import { TestSteerwright } from '../../../test/standins/testSteerwright.ts';
import { parseServedInput } from '../../shared/servedInput.ts';
import { STEERWRIGHT_RECIPIENT } from '../storage/inbox/recipients.ts';

const FAILURE = 'card-zw-turn-failure';
const png = {
  name: 'second.png',
  mimeType: 'image/png',
  data: Buffer.from(
    '89504e470d0a1a0a0000000d4948445200000001000000010806000000' + '1f15c4890000000049454e44ae426082',
    'hex',
  ).toString('base64'),
};

/**
 * The agent taken out here is the first one. After a dispose it serves nothing more, so a test
 * goes on with the agent that start() returns, while the tasks, inbox and sessions stay the same.
 */
function steerwright(t: TestContext) {
  const home = new TestSteerwright(t);
  const { agent, tasks, inbox, settings, sessions, folder, events, outcomes } = home;
  return {
    ...{ agent, tasks, inbox, settings, sessions, folder, events, outcomes },
    start: () => home.start(),
    served: () => home.served(),
    lane: () => home.lane(),
    // Read anew at each call, since a value taken out once would not show later cards.
    cards: () => home.cards,
  };
}

test('a burst of wakes is one turn, and what comes during it is the next', async (t) => {
  const { agent, tasks, sessions, served, lane } = steerwright(t);
  agent.notifyOp('[zw-op] one', 'agent', 't1');
  // The same news on the same matter is not written again, which is why the lane holds two rows
  // below and not three.
  agent.notifyOp('[zw-op] one', 'agent', 't1');
  tasks.now += 2_000;
  agent.notifyOp('[zw-op] two', 'scheduled', 't2');
  await settled();
  assert.deepEqual([sessions.opened, lane().length], [[], 2], 'the wakes gather');
  // The window counts from the oldest row: the first wake is now 3 seconds old and the second only
  // 1, and both are served.
  tasks.now += 1_000;
  agent.pokeInbox();
  await settled();
  assert.deepEqual([served(), agent.isBusy()], [[['[zw-op] one', '[zw-op] two']], true]);
  agent.notifyOp('[zw-op] three', 'crewmate-report');
  // By the end of the turn the third wake has waited long enough, so the agent's own look at the
  // lane serves it without a poke.
  tasks.now += 5_000;
  await sessions.newest.answer('Noted.');
  assert.deepEqual(served().at(-1), ['[zw-op] three']);
  await sessions.newest.answer('Noted.');
  assert.deepEqual([lane(), agent.isBusy(), sessions.opened.length], [[], false, 1]);
  assert.deepEqual(sessions.newest.levels, ['low', 'low']);
  assert.deepEqual(tasks.service.capture.listAsks(), [], "nobody's words are filed");
});

test("the captain's words are served at once, and once, whatever becomes of a steer", async (t) => {
  const { agent, sessions, served, lane, events, tasks } = steerwright(t);
  agent.notifyOp('[zw-op] tide', 'agent');
  tasks.now += 3_000;
  agent.pokeInbox();
  await settled();
  // A turn is running, so these words are steered into it and their rows leave the lane. The
  // steers raise the level from low to medium.
  await agent.converse('look at quota');
  await agent.converse({ text: 'and this', images: [png] });
  assert.deepEqual(sessions.newest.levels, ['low', 'medium', 'medium']);
  assert.deepEqual(
    sessions.newest.steers.map(({ text, pictures }) => [parseServedInput(text)?.[0]?.body, pictures]),
    [
      ['[user]\nlook at quota', 0],
      ['[user]\nand this', 1],
    ],
  );
  assert.deepEqual(lane(), [], 'a steer that was taken leaves nothing behind');
  // A refused steer is not acknowledged, so its row stays for the next turn.
  sessions.newest.refusesSteers = true;
  await agent.converse('urgent correction');
  assert.equal(lane().length, 1);
  sessions.newest.refusesSteers = false;
  // The session took two steers but reports the last as never read. That message goes back to the
  // lane when the turn ends, behind the refused one, and brings its picture along.
  sessions.newest.unread = 1;
  await sessions.newest.answer('Done.');
  await until(() => served().length > 1);
  assert.deepEqual(served(), [['[zw-op] tide'], ['[user]\nurgent correction', '[user]\nand this']]);
  assert.equal(sessions.newest.prompts[1]?.pictures, 1);
  await sessions.newest.answer('Corrected.');
  assert.deepEqual([served().length, lane()], [2, []]);
  assert.deepEqual(
    tasks.service.capture.listAsks().map(({ text, turnState, delivery }) => [text, turnState, delivery]),
    ['look at quota', 'and this', 'urgent correction'].map((text) => [text, 'closed', 'covered']),
  );
  // Being served a second time does not announce a message again: three messages, three events.
  assert.equal(events.filter(({ type }) => type === 'user_turn').length, 3);
});

test('words said while the seat is prepared reach its first turn; a quit meanwhile serves nothing', async (t) => {
  const { agent, start, sessions, served, lane, inbox } = steerwright(t);
  // Holds the session's opening, and with it the agent in its preparing phase, until the test lets
  // go.
  const ready = Promise.withResolvers<void>();
  sessions.opening = () => ready.promise;
  await agent.converse('first');
  await settled();
  await agent.converse('second');
  // The drain checks for a quit after the session has opened, before it takes any row. Both rows
  // therefore stay on the lane and none is left in flight.
  await agent.dispose();
  ready.resolve();
  await settled();
  assert.deepEqual([served(), lane().length], [[], 2]);
  assert.deepEqual(inbox.inFlight(STEERWRIGHT_RECIPIENT), []);

  const again = Promise.withResolvers<void>();
  sessions.opening = () => again.promise;
  const next = start();
  await settled();
  // The turn was bounded by the newest row when its drain began, which was the second message. The
  // third is newer, so it is no part of the prompt and is steered in once the prompt is on its
  // way.
  await next.converse('third');
  again.resolve();
  await settled();
  assert.deepEqual(served(), [['[user]\nfirst', '[user]\nsecond']]);
  assert.deepEqual(
    sessions.newest.steers.map(({ text }) => parseServedInput(text)?.[0]?.body),
    ['[user]\nthird'],
  );
});

test('a failed turn gives back what it read for later, and two that ran on stop the next', async (t) => {
  const { agent, start, tasks, sessions, served, lane, cards, outcomes } = steerwright(t);
  const runaway = { error: 'Response incomplete: max_time_limit' };
  agent.notifyOp('[zw-op] tide', 'agent');
  await agent.converse('hello');
  await settled();
  await sessions.newest.answer(runaway);
  const rows = lane();
  // Both rows come back with a failure counted, no attempt, and a time before which they are not
  // served again.
  assert.deepEqual(
    rows.map(({ attempts, failures, nextAttemptAt = 0 }) => [attempts, failures, nextAttemptAt > tasks.now]),
    [
      [0, 1, true],
      [0, 1, true],
    ],
  );
  assert.doesNotMatch(cards()[FAILURE] ?? '', /until you press Retry/);
  // Far enough for the rows to be due again, so the second failure in a row can happen.
  tasks.now += 90_000;
  agent.pokeInbox();
  await settled();
  await sessions.newest.answer(runaway);
  assert.match(cards()[FAILURE] ?? '', /will not try again until you press Retry/);
  // The stop outlives the agent: the next one takes it up from the failure card when it starts.
  await agent.dispose();
  tasks.now += 24 * 3_600_000;
  const next = start();
  await next.converse('are you there?');
  await settled();
  assert.equal(served().length, 2, 'no third turn starts by itself, also after a restart');
  // Retry lifts the stop and makes the waiting rows due at once, so all three go into one turn.
  next.retryConverse();
  await settled();
  assert.deepEqual(served().at(-1)?.toSorted(), ['[user]\nare you there?', '[user]\nhello', '[zw-op] tide']);
  await sessions.newest.answer('Here.');
  assert.deepEqual([cards(), lane(), served().length], [{}, [], 3]);
  assert.deepEqual(
    outcomes.map(({ failed }) => failed),
    [true, true, false],
  );
});

test('what the app was closed in is answered by a turn of its own, after whatever waits', async (t) => {
  const { agent, start, tasks, inbox, sessions, served, cards } = steerwright(t);
  agent.notifyOp('[zw-op] tide', 'agent');
  await agent.converse('first');
  await settled();
  // At the quit, the first message has lost its row, because its record stands for it once the
  // prompt is sent. The second still has its row, and the wake's row is in flight until its turn
  // ends.
  sessions.newest.refusesSteers = true;
  await agent.converse('second');
  await agent.dispose();
  tasks.now += 90_000;
  // Puts the wake that was in flight back on the lane, which is what makes the next prompt speak
  // of a replay.
  inbox.resetInFlight();
  const next = start();
  await settled();
  assert.deepEqual(served().at(-1)?.toSorted(), ['[user]\nsecond', '[zw-op] tide']);
  assert.match(sessions.newest.prompts[0]?.text ?? '', /replay: The app restarted while/);
  await sessions.newest.answer('Two.');
  // The first message comes back as a row that asks for its missing answer. Such a row is served
  // alone, and only when no other kind is due, hence a third turn.
  tasks.now += 3_000;
  inbox.endOutage(STEERWRIGHT_RECIPIENT);
  next.pokeInbox();
  await settled();
  assert.match(
    served().at(-1)?.join() ?? '',
    /^\[zw-op\] The user has no answer to their message .*: "first"/,
  );
  await sessions.newest.answer('One.');
  assert.deepEqual([cards(), served().length], [{}, 3]);
});

test('a reply under a card names it, in a running turn and after a restart, and is answered there', async (t) => {
  const home = new TestSteerwright(t);
  const { agent, stack, sessions, tasks } = home;
  const id = stack.cards.addRecordedSteerwrightNote({ title: 'Pick one', body: '<p>A or B</p>' });
  // The context is itself a quoted text, so the quotes within it arrive with a backslash.
  const named = `replied_under[1]: "\\"why A?\\": card ${id} \\"Pick one\\", message 1"`;
  const thread = () => stack.cards.thread(id).messages.map(({ who, text }) => [who, text]);
  await agent.converse('hello');
  await settled();
  await home.reply(id, 'why A?');
  const [beside, words] = parseServedInput(sessions.newest.steers[0]?.text ?? '') ?? [];
  assert.ok(beside?.body.endsWith(named), beside?.body);
  assert.deepEqual([beside?.kind, words?.body], ['context', '[user]\nwhy A?']);
  // These data are no picture that can be kept. The message is accepted all the same, with no
  // picture and a word about the loss.
  await agent.converse({ text: 'see', images: [{ ...png, data: '?' }] });
  const lost = sessions.newest.steers.at(-1);
  assert.deepEqual([lost?.pictures, /could not be kept/.test(lost?.text ?? '')], [0, true]);
  assert.equal(stack.cards.shown(id)?.awaiting, 'answer');
  await agent.dispose();

  tasks.now += 1_000;
  const next = home.start();
  tasks.now += 3_000;
  next.pokeInbox();
  await settled();
  await sessions.newest.answer('Hello.');
  // The reply has a turn of its own after the restart, so the answer to the greeting does not land
  // under the card.
  assert.ok(sessions.newest.prompts[1]?.text.includes(named));
  await sessions.newest.answer('A keeps the order.');
  assert.deepEqual(thread(), [
    ['captain', 'why A?'],
    ['steerwright', 'A keeps the order.'],
  ]);
  assert.equal(stack.cards.shown(id)?.awaiting, undefined);
});

test('an answer that can not be kept yet is kept later, before any other turn', async (t) => {
  const { agent, tasks, sessions, served, events } = steerwright(t);
  const replies = () => events.flatMap((event) => (event.type === 'steerwright_reply' ? event.text : []));
  await agent.converse('first');
  await settled();
  // Makes updates of messages fail while new ones can still be inserted: the end of the first turn
  // can't be written, but the second message is accepted.
  tasks.db.exec("CREATE TRIGGER full BEFORE UPDATE ON captain_asks BEGIN SELECT RAISE(ABORT, 'full'); END");
  await sessions.newest.answer('One.');
  await agent.converse('second');
  await settled();
  // A turn whose end is not kept blocks the next one. The answer is not shown either, since it is
  // told only after the write.
  assert.deepEqual([replies(), served().length, agent.isBusy()], [[], 1, false]);
  tasks.db.exec('DROP TRIGGER full');
  // The poke first writes the kept end of the first turn and then serves the second message. The
  // first is not served again.
  agent.pokeInbox();
  await settled();
  await sessions.newest.answer('Two.');
  assert.deepEqual(
    [replies(), served()],
    [
      ['One.', 'Two.'],
      [['[user]\nfirst'], ['[user]\nsecond']],
    ],
  );
});

test('a session that can not be opened leaves the words waiting, says why, and is tried again on another choice', async (t) => {
  const { agent, sessions, lane, cards, outcomes } = steerwright(t);
  sessions.opening = () => Promise.reject(new Error('The picked model would not open.'));
  await agent.converse('hello');
  await settled();
  assert.match(cards()[FAILURE] ?? '', /The picked model would not open\./);
  assert.deepEqual([lane().length, agent.isBusy()], [1, false]);
  assert.deepEqual(outcomes, [{ trigger: 'captain', failed: true, reason: 'no_session' }]);
  sessions.opening = () => Promise.reject(new Error('No API key found for xai.\n\nUse /login to log in.'));
  // Another choice of model makes waiting rows due at once, so the clock need not move. The new
  // failure is one of signing in and gets a card of its own.
  await agent.applyModelSetting({ provider: 'xai', id: 'another' });
  await settled();
  assert.match(cards()['card-zw-auth'] ?? '', /could not reach Grok, which needs you to sign in again/);
});

test('a conversation too long for its model is renewed once', async (t) => {
  const { agent, sessions, served, cards } = steerwright(t);
  const tooLong = { error: 'prompt is too long', contextOverflow: true as const };
  await agent.converse('first');
  await settled();
  await agent.converse('and one more');
  await sessions.newest.answer('One.');
  await agent.converse('second');
  await settled();
  await sessions.newest.answer(tooLong);
  // The renewal happens within the same turn: a second session is opened and given the same
  // message, with the last exchanges as context.
  assert.deepEqual([sessions.opened.length, served().at(-1)], [2, ['[user]\nsecond']]);
  const [context] = parseServedInput(sessions.newest.prompts[0]?.text ?? '') ?? [];
  assert.match(
    context?.body ?? '',
    /delivery: .*every fact.*(.|\n)*said \\"first\\"; the captain said \\"and one more\\"; you said \\"One\.\\"/,
  );
  // The fresh conversation is too long as well, so the turn fails instead of opening a third.
  await sessions.newest.answer(tooLong);
  assert.deepEqual([sessions.opened.length, agent.isBusy(), FAILURE in cards()], [2, false, true]);

  agent.retryConverse();
  await settled();
  assert.deepEqual([sessions.opened.length, sessions.newest.sessionId], [3, 'pi-1'], 'the old one goes on');
  assert.doesNotMatch(sessions.newest.prompts[0]?.text ?? '', /conversation is new/);
  await sessions.newest.answer(tooLong);
  assert.deepEqual(
    [sessions.opened.length, agent.isBusy()],
    [3, false],
    'and no other is tried for the same',
  );
});

test('a seat that is left after a restart hands its last turns on, and a forgotten conversation is gone', async (t) => {
  const { agent, start, settings, sessions } = steerwright(t);
  const opening = () => sessions.newest.prompts[0]?.text ?? '';
  await agent.converse('first');
  await settled();
  await sessions.newest.answer('One.');
  await agent.dispose();

  const next = start();
  // The record now names another conversation than the one that answered, so the next prompt has
  // to carry the earlier turns over.
  settings.setSteerwrightSessionFile('another');
  await next.converse('second');
  await settled();
  assert.match(opening(), /Your seat moved.*\n- the captain said "first"; you said "One\."/);
  await sessions.newest.answer('Two.');

  await next.reset();
  await next.converse('third');
  await settled();
  assert.deepEqual([settings.getSteerwrightSessionFile(), /first|second/.test(opening())], ['pi-3', false]);
});

test('what the captain did before a restart is told after it, and nothing older', async (t) => {
  const home = new TestSteerwright(t);
  const { cards } = home.stack;
  const choose = (id: string) => {
    const actions = [{ id: 'yes', label: 'Yes' }];
    cards.put({ id, author: 'steerwright', priority: 30, title: id, meta: '', body: '', actions });
    cards.resolve(cards.shown(id) ?? assert.fail(), { actionId: 'yes' });
    // Moves the clock on, so that a choice never shares its time with the turn that follows.
    home.tasks.now += 1_000;
  };
  choose('older');
  await home.agent.converse('first');
  await settled();
  await home.sessions.newest.answer('One.');
  home.tasks.now += 1_000;
  choose('newer');
  await home.agent.dispose();
  await home.start().converse('second');
  await settled();
  const told = home.sessions.newest.prompts[0]?.text ?? '';
  // The count in brackets is the proof: one choice is told, so the older one, made before the last
  // answered turn, is left out.
  assert.match(told, /captain_resolutions\[1\]: "card newer /);
});

test('a message whose picture is gone waits, and says so once', async (t) => {
  const { agent, tasks, sessions, served, lane, events, folder } = steerwright(t);
  const ready = Promise.withResolvers<void>();
  sessions.opening = () => ready.promise;
  await agent.converse({ text: 'see', images: [png] });
  // The copy was kept when the message was accepted, and is removed before the held session opens
  // and the turn loads it.
  rmSync(join(folder, 'attachments'), { recursive: true });
  const notes = () => events.flatMap((event) => (event.type === 'steerwright_note' ? event.text : []));
  ready.resolve();
  await until(() => notes().length > 0);
  assert.deepEqual([served(), lane().length], [[], 1]);
  await agent.converse('without a picture');
  await until(() => served().length > 0);
  await sessions.newest.answer('Yes.');
  // The message is due again and refused a second time. Only the first refusal is told, so there
  // is still one note.
  tasks.now += 3_600_000;
  agent.pokeInbox();
  await settled();
  assert.deepEqual([served(), lane().length], [[['[user]\nwithout a picture']], 1]);
  assert.deepEqual(notes(), [
    'A message of yours is waiting: The picture "second.png" is not available. Send it again with the picture.',
  ]);
});
