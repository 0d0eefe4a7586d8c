/*
 * Plays conversations on cards through `TestCards`: the captain writes, agents reply or revise,
 * turns end, and the tests check what the card shows and what is refused. Each test builds its own
 * world, so they share only the constants and helpers here. A `restart` in the middle of a test
 * checks that the state outlives the running objects.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestCards } from '../../../test/standins/testCards.ts';
import { cardMutationText } from './writerWords.ts';

/**
 * The card that `emit` raises for task t1 when it is given no id.
 */
const CARD = 'card-t1-1';
const crewmate = (taskId: string) => ({ actor: 'crewmate', taskId }) as const;
const steerwright = { actor: 'steerwright' } as const;

/** A card of the steerwright's that the captain sees. */
function note(world: TestCards): string {
  return world.cards.addRecordedSteerwrightNote({ title: 'Hello', body: '<p>Hello</p>' });
}

test("the captain's words make a card wait for its author, and it returns when that turn ends", (t) => {
  const world = new TestCards(t);
  world.tasks.file('t1');
  world.emit();
  world.closeOut();
  const first = world.cards.addMessage(CARD, 'captain', 'Why two?');
  assert.equal(world.pushes.at(-1)?.[0]?.awaiting, 'answer', 'the very next push, before any timer');
  // One message since 0, and the answer is owed by the card's author.
  assert.deepEqual(
    world.cards.threads.threadActivitySince(0).map(({ count, last, owed }) => [count, last.text, owed]),
    [[1, 'Why two?', 'author']],
  );
  // Ending the turn without a reply must not clear the wait, and the restart shows that the wait
  // was stored.
  world.closeOut();
  assert.equal(world.restart().shown(CARD)?.awaiting, 'answer', 'a turn without an answer');
  const second = world.cards.addMessage(CARD, 'captain', 'And why one?');
  // A reply names the message it answers, which lets the test answer the first question while the
  // second is still open.
  const reply = (answersMessage: number) =>
    world.cards.threads.replyFromCrewmate('t1', { cardId: CARD, text: 'Because.', answersMessage });
  assert.match(reply(first.id), /Replied in the thread/);
  assert.equal(world.cards.shown(CARD)?.awaiting, 'answer', 'the newer question waits');
  reply(second.id);
  // With the newest question answered, the card still waits, now for the author's turn to end.
  assert.equal(world.cards.shown(CARD)?.awaiting, 'close-out');
  // Taken before the turn ends, to show below that the card comes back under a new update id.
  const before = world.cards.shown(CARD)?.currentUpdateId;
  world.look();
  world.closeOut();
  const back = world.cards.shown(CARD);
  // Nothing is awaited any more, and the update counts as unseen, so the captain has something new
  // to look at.
  assert.deepEqual([back?.awaiting, back?.currentUpdateSeen], [undefined, false]);
  assert.notEqual(back?.currentUpdateId, before);
  world.cards.seenUpdate(CARD, back?.lifecycleId ?? '', back?.currentUpdateId ?? '');
  assert.equal(world.cards.shown(CARD)?.currentUpdateSeen, true);

  const timeline = world.tasks.service.timeline('t1');
  const replied = timeline.filter(({ kind }) => kind === 'replied');
  // The record says that a reply was made and on which card, but carries none of its text.
  assert.deepEqual(replied[0]?.data, { cardId: CARD, title: 'Pick one' });
  assert.ok(
    timeline.every(({ text }) => !text.includes('why one')),
    "the captain's words stay off the record",
  );
});

test("the steerwright's closing words answer a card that the captain wrote under in this opening", (t) => {
  const world = new TestCards(t);
  const id = note(world);
  const answer = (words: string) => world.cards.threads.recordSteerwrightThreadAnswer(id, words);
  // Without a message from the captain there is nothing to answer, so the words are not taken.
  assert.equal(answer('Nobody asked'), false);
  world.cards.addMessage(id, 'captain', 'Are you there?');
  // Blank words are no answer either, though a question is open now; the card goes on waiting
  // after the turn ends.
  assert.equal(answer('   '), false);
  world.cards.closeOut(steerwright);
  assert.equal(world.cards.shown(id)?.awaiting, 'answer');
  // Taken without the blanks around it, as the thread below shows.
  assert.equal(answer('  I am.  '), true);
  world.cards.closeOut(steerwright);
  assert.equal(world.cards.shown(id)?.awaiting, undefined);
  assert.deepEqual(
    world.cards.thread(id).messages.map(({ who, text }) => [who, text]),
    [
      ['captain', 'Are you there?'],
      ['steerwright', 'I am.'],
    ],
  );
  assert.match(world.cards.threads.signOffFromSteerwright(id, 'Goodbye').text, /Signed off/);
  assert.ok(world.cards.shown(id)?.ended, 'it stays until the captain closes it');
  assert.equal(world.cards.past(id)?.ending.how, 'signed-off');
  assert.match(world.cards.threads.signOffFromSteerwright(id, 'Again').text, /not open/);
  // Two lines from before and the goodbye make three; the second sign-off wrote nothing.
  assert.equal(world.cards.thread(id).messages.length, 3);
});

test('a write that cannot stand writes nothing and says why', (t) => {
  const world = new TestCards(t);
  world.tasks.file('t1');
  world.emit();
  const asked = world.cards.addMessage(CARD, 'captain', 'Why?');
  // The defaults make a line that can stand, so each case below spoils just one field.
  const reply = (line: { cardId?: string; text?: string; answersMessage?: number }) =>
    world.cards.threads.replyFromCrewmate('t1', { cardId: CARD, text: 'So.', ...line });
  const refusals: readonly (readonly [Parameters<typeof reply>[0], string | RegExp])[] = [
    [{ cardId: '  ' }, 'reply needs card_id: the id of the card whose thread you write in.'],
    [
      { cardId: 'card-nowhere' },
      `Unknown card "card-nowhere". Read the card's id again; a reply names a card on the record.`,
    ],
    [{ text: ' ' }, /needs some words/],
    [{ answersMessage: asked.id + 1 }, /none of the captain's/],
  ];
  // A string has to match the refusal in full, a pattern only in part.
  for (const [line, words] of refusals) {
    if (typeof words === 'string') assert.equal(reply(line), words);
    else assert.match(reply(line), words);
  }
  world.cards.close(CARD, crewmate('t1'), 'Done');
  assert.equal(
    reply({ answersMessage: asked.id }),
    'the card is closed, so a line on it answers no question; drop answers_message to add a dated clarification.',
  );
  // Only the captain's question is there, so none of the five refused replies left a line.
  assert.equal(world.cards.thread(CARD).messages.length, 1);
  // The same line without `answersMessage` is accepted on the closed card, and is marked as a
  // clarification.
  reply({});
  assert.equal(world.cards.thread(CARD).messages.at(-1)?.clarification, true);
});

test("another writer's answer brings the card back when that writer's turn ends", (t) => {
  const world = new TestCards(t);
  world.tasks.file('t1');
  world.emit({ actions: [] });
  world.closeOut();
  const { id } = world.cards.addMessage(CARD, 'captain', 'Ask the other one');
  const line = { cardId: CARD, text: 'It works', answersMessage: id, operationId: 'op-1' };
  const replied = world.cards.shared.replyAs(crewmate('t2'), line);
  assert.equal(replied.effect, 'reply-only');
  // The same operation sent again after a restart returns the first result marked as repeated, and
  // the thread stays at two lines.
  assert.deepEqual(world.restart().shared.replyAs(crewmate('t2'), line), { ...replied, repeated: true });
  assert.equal(world.cards.thread(CARD).messages.length, 2);
  const { contributor } = world.cards.thread(CARD).messages.at(-1) ?? assert.fail();
  assert.deepEqual(contributor, { actor: 'crewmate', taskId: 't2', label: 'the crewmate' });
  // The end of the author's turn doesn't release the card, because the reply came from t2; only
  // the end of t2's turn does.
  world.closeOut('t1');
  assert.equal(world.restart().shown(CARD)?.awaiting, 'close-out');
  world.closeOut('t2');
  assert.equal(world.cards.shown(CARD)?.awaiting, undefined);
});

test('a note that another revised before it was ever shown still comes up when its author is done', (t) => {
  const world = new TestCards(t);
  world.tasks.file('t1');
  world.emit({ actions: [] });
  // The revision comes before any turn has ended, so the captain has not been shown the first
  // wording.
  world.cards.shared.contribute(steerwright, { id: CARD, title: 'Mine', body: '', actions: [] });
  world.closeOut();
  const { title, awaiting } = world.cards.shown(CARD) ?? assert.fail();
  assert.deepEqual([title, awaiting], ['Mine', undefined]);
});

test('a shared card is revised from what its writer read, once for each operation', (t) => {
  const world = new TestCards(t);
  world.tasks.file('t1');
  world.emit({ actions: [] });
  world.emit({ id: 'card-t1-2' });
  world.closeOut();
  const { shared: before } = world.cards;
  // Only the body differs from the card, which is why the revision below has a single target.
  const change = { id: CARD, title: 'Pick one', body: '<p>Three.</p>', actions: [] };
  // A refused write doesn't use up its operation id: the same 'op' goes through below with the
  // right revision.
  const stale = before.contribute(steerwright, change, { expectedRevision: 'older', operationId: 'op' });
  const current = world.cards.cardRead(CARD)?.revision;
  assert.match(
    cardMutationText(CARD, stale),
    new RegExp(`^Nothing changed on card.+Its current revision is ${current}`),
  );
  // The refusal left no line in the thread.
  assert.deepEqual(world.cards.thread(CARD).messages, []);

  const options = { expectedRevision: current, operationId: 'op' };
  const revised = before.contribute(steerwright, change, options);
  // A call that the app was closed in is sent again.
  const { shared } = world.restart();
  const repeated = shared.contribute(steerwright, change, options);
  assert.deepEqual(repeated, { ...revised, repeated: true });
  assert.match(cardMutationText(CARD, repeated), /^This operation identity already ran/);
  // The change was sent twice, yet the thread holds one line for it.
  const lines = world.cards.thread(CARD).messages;
  assert.deepEqual(
    lines.map(({ contributor, revision }) => [contributor?.actor, revision?.targets.length]),
    [['steerwright', 1]],
  );
  // An operation id belongs to the card it first wrote on, so using it for another card is
  // refused.
  assert.equal(shared.contribute(steerwright, { ...change, id: 'card-t1-2' }, options).effect, 'refused');
  // Without options the refusal has another ground: this card has buttons, and the steerwright is
  // not its author.
  assert.match(
    cardMutationText('card-t1-2', shared.contribute(steerwright, { ...change, id: 'card-t1-2' })),
    /only its author revises it/,
  );
  assert.deepEqual(
    [shared.targetOf(steerwright, CARD).kind, shared.targetOf(crewmate('t1'), CARD).kind],
    ['other', 'own'],
  );
  assert.equal(shared.targetOf(steerwright, 'card-zw-new').kind, 'new');

  // A crewmate's contribution waits for the end of its own turn.
  shared.contribute(crewmate('t2'), { ...change, body: '<p>Four.</p>' });
  // The author's turn ends first and the captain still reads "Three"; the text of t2 appears once
  // t2's own turn ends.
  world.closeOut('t1');
  assert.match(world.cards.shown(CARD)?.body ?? '', /Three/);
  world.closeOut('t2');
  assert.match(world.cards.shown(CARD)?.body ?? '', /Four/);
});
