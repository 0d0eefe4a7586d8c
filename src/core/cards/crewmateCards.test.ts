/*
 * Drives the real `CrewmateCards` over a `TestCards` world and checks which cards a crewmate may
 * raise, revise, close or answer on. Each test builds its own world with `crewmate`, acts as the
 * crewmate through `emit`, `close` and `reply`, and as the captain through `choose`, `pressNote`
 * or `addMessage`. What a crewmate writes is held until `world.closeOut()` ends its turn, so
 * assertions on what is shown come after that call, except where the waiting itself is tested.
 * Refusals from `emit` and `close` reject, while those from `reply` come back as text.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { ANY_COMPLETION } from '../../../test/standins/quietOwners.ts';
import { TestCards } from '../../../test/standins/testCards.ts';
import { appPathsFor } from '../common/paths.ts';
import { crewCall } from '../tools/crewCall.ts';
import type { EmittedCardInput } from '../tools/crewmateToolDelegate.ts';
import { CrewmateCards } from './crewmateCards.ts';

const call = crewCall(new AbortController().signal);
/**
 * Has neither an effect nor `until`, so `isCarriedOut` below accepts it, and neither its id nor
 * its label reads like a merge.
 */
const go = { id: 'go', label: 'Go', default: true } as const;
/**
 * Two radios under one name make a single question with the options "fix" and "keep". Asking it
 * again counts as a repeat only while the options stay the same.
 */
const WORDS = '<input type="radio" name="words" value="fix"><input type="radio" name="words" value="keep">';

/** A crewmate of task "t1" among others, with what its tools do. */
function crewmate(t: TestContext) {
  const world = new TestCards(t);
  const { cards, tasks } = world;
  for (const id of ['t1', 't2']) tasks.file(id);
  const own = new CrewmateCards({
    cards,
    completions: () => ANY_COMPLETION,
    tasks: tasks.service,
    paths: appPathsFor('/data'),
    mediaProbe: undefined,
    browsers: undefined,
    // Any action with an effect counts as one that nobody carries out, so a lone merge passes the
    // merge rules and is then refused as idle, before `completions` is asked to admit it.
    isCarriedOut: ({ effect, until }) => !effect && !until,
    now: () => tasks.now,
  });
  const toolsOf = (taskId: string) => own.toolsOf(taskId, () => 'crewmate 1');
  // Without overrides this is a note: it has no actions. The delegate's handlers are optional, so
  // a missing one fails the test instead of passing as undefined.
  const emit = (card: Partial<EmittedCardInput> = {}, taskId = 't1') =>
    toolsOf(taskId).onCard?.({ title: 'Pick', body: '<p>One?</p>', actions: [], ...card }, call) ??
    assert.fail();
  const close = (cardId: string, taskId = 't1') =>
    toolsOf(taskId).onCloseCard?.({ cardId, reason: 'Moot' }, call) ?? assert.fail();
  // A missing handler gives undefined here, which callers turn into '' so that their match fails.
  const reply = (cardId: string, words: string, answersMessage?: number) =>
    toolsOf('t1').onReply?.({ cardId, words, answersMessage }, call);
  // Works on a card that still waits for the close-out. The answer it carries, "fix" marked as
  // changed, is what later refusals quote.
  const choose = (cardId: string, actionId = 'go') => {
    const card = cards.get(cardId) ?? assert.fail();
    cards.resolve(card, {
      actionId,
      carried: { answers: [{ name: 'words', values: ['fix'], changed: true }] },
    });
  };
  return { world, cards, emit, close, reply, choose, toolsOf };
}

test("a crewmate's card waits for the end of its turn, and is revised in place by its own id", async (t) => {
  const { world, cards, emit } = crewmate(t);
  const id = await emit({ id: 'pick', actions: [go] });
  assert.equal(id, 'card-t1-pick');
  // The card is already stored, but it waits for its author's turn to end.
  assert.equal(cards.shown(id)?.awaiting, 'close-out');
  world.closeOut();
  const { meta, width, offerId = '' } = cards.shown(id) ?? assert.fail();
  assert.deepEqual([meta, width, cards.shown(id)?.awaiting], ['crewmate 1', 'regular', undefined]);
  // The revision read after the first close-out is still current here, so the stale check lets
  // this through. The old title stays up until the next close-out.
  await emit({ id: 'pick', title: 'Pick again', actions: [go], expectedRevision: offerId });
  assert.equal(cards.shown(id)?.title, 'Pick');
  world.closeOut();
  assert.equal(cards.shown(id)?.title, 'Pick again');
  // No stored card has the id that "card-t1-pick" would give as a short name, so `#idOf` takes it
  // as the full id and the same card is revised.
  assert.equal(await emit({ id, title: 'Pick again', body: '<p>By its full id</p>', actions: [go] }), id);
  world.closeOut();
  assert.deepEqual([cards.snapshot().length, cards.shown(id)?.body], [1, '<p>By its full id</p>']);
  const now = cards.cardRead(id)?.revision;
  // `offerId` dates from the first showing, and the card has been revised twice since, so the
  // refusal names both the revision read and the current one.
  await assert.rejects(emit({ id: 'pick', expectedRevision: offerId }), {
    message: `Nothing changed on card "Pick again" (${id}): you read revision ${offerId}, and it is at ${now} now. Read it again before revising it.`,
  });
});

test('what nobody could carry out is refused, and kept on the task when it offered a merge', async (t) => {
  const { world, cards, emit, toolsOf } = crewmate(t);
  const merge = { ...go, effect: { kind: 'merge', after: 'close' } } as const;
  world.tasks.file('a1', { shape: { kind: 'research', deliverable: 'answer' } });
  await assert.rejects(emit({ actions: [merge] }), /can't carry out a "merge" effect yet/);
  // The id alone gives it away: "merge-pr55" starts with "merge-", while the label is still "Go".
  await assert.rejects(
    emit({ actions: [{ ...go, id: 'merge-pr55' }] }),
    /reads like a merge but carries no merge effect/,
  );
  // Merges are counted before idle actions are looked for, so two of them get this message and not
  // the one about effects.
  await assert.rejects(emit({ actions: [merge, { ...merge, id: 'b' }] }), /a merge card offers one merge/);
  await assert.rejects(emit({ actions: [merge] }, 'a1'), /deliverable is an answer/);
  // Every refusal above came before `cards.put`, so none left a card behind.
  assert.deepEqual(cards.snapshot(), []);
  toolsOf('t1').onCardRefused?.({ title: 'Merge it', reason: 'refused', why: 'Not yet' }, call);
  const { title, why } = world.tasks.service.get('t1')?.delivery?.cardRefusal ?? assert.fail();
  assert.deepEqual([title, why], ['Merge it', 'Not yet']);
});

test('a question that the captain answered is not asked again, and one that they declined may be', async (t) => {
  const { world, emit, choose } = crewmate(t);
  // One review names its work by id and the other by key. Both must resolve to t1 for the two to
  // share their answers.
  const reviews = { r1: 't1', r2: world.tasks.task('t1').key };
  for (const [id, review_of] of Object.entries(reviews)) {
    world.tasks.file(id, { shape: { kind: 'review', review_of } });
  }
  const ask = (taskId: string, body = WORDS) => emit({ id: 'a', body, actions: [go] }, taskId);
  // A declined choice doesn't count as an answer, so the same question goes up again on the next
  // line.
  choose(await ask('t1'), 'decline');
  choose(await ask('t1'));
  await assert.rejects(
    ask('t1'),
    /already answered this question on card "card-t1-a", with "Go".*\n- words: "fix", changed/s,
  );
  // What strangers may have worded comes back between marks, to whoever asks again.
  world.tasks.file('reader', { shape: { unsafe_data_reader: true } });
  choose(await ask('reader'));
  const marked =
    /with this choice:\n\[\[reader-data fence=.*\nGo\n.*- an answer, changed:\n\[\[reader-data fence=.*\nwords: "fix"\n/s;
  await assert.rejects(ask('reader'), marked);
  // With "drop" in place of "keep" the options differ, so this is a new question although t1 has
  // had its answer.
  await ask('t1', WORDS.replace('keep', 'drop'));
  // Answers are shared among the reviews of t1, not with t1 itself, so r1 may still ask what t1
  // was told. Then r2 is refused because of r1's card.
  choose(await ask('r1'));
  await assert.rejects(ask('r2'), /on card "card-r1-a"/);
  await ask('t2');
});

test('a crewmate revises the notes of others on its task alone, and shows nothing once that is closed', async (t) => {
  const { world, cards, emit } = crewmate(t);
  const note = {
    author: 'steerwright' as const,
    priority: 0,
    title: 'So far',
    meta: '',
    body: '',
    actions: [],
  };
  cards.put({ ...note, id: 'card-zw-one', taskId: 't1' });
  cards.put({ ...note, id: 'card-zw-two', taskId: 't2' });
  assert.equal(await emit({ id: 'card-zw-one', body: '<p>Done.</p>' }), 'card-zw-one');
  cards.put({ ...note, id: 'card-app', author: 'host', taskId: 't1' });
  // Refused for different reasons: the first belongs to t2, and the second is on t1 but was
  // written by the host.
  for (const id of ['card-zw-two', 'card-app'])
    await assert.rejects(emit({ id }), /is not yours to write on/);
  world.closeOut();
  assert.deepEqual(
    ['card-zw-one', 'card-zw-two', 'card-app'].map((id) => cards.shown(id)?.body),
    ['<p>Done.</p>', '', ''],
  );
  world.tasks.service.close('t1', { status: 'done', reason: 'answered', actor: 'captain' });
  await assert.rejects(emit({ actions: [go] }), /your task is closed/);
});

test('a note that the captain closed comes back only when it says something new', async (t) => {
  const { world, cards, emit } = crewmate(t);
  // `copy` names the picture's file and `sha256` its content, so a test can change one without the
  // other.
  const showing = (copy: string, sha256: string) => ({
    body: `<p>So.</p><img src="app-frame://images/${copy}.png" alt="x">`,
    pictures: [{ id: copy, sha256, alt: 'x', width: 8, height: 5, group: 0 }],
  });
  const id = await emit({ id: 'done', ...showing('t1-a', 'one') });
  world.closeOut();
  cards.pressNote(cards.get(id) ?? assert.fail());
  // Only the file name differs from the closed note, t1-b for t1-a with the same hash, so it says
  // nothing new. The hash "two" below does.
  await assert.rejects(emit({ id: 'done', ...showing('t1-b', 'one') }), /the captain closed the note/);
  await emit({ id: 'done', ...showing('t1-c', 'two') });
  world.closeOut();
  cards.pressNote(cards.get(id) ?? assert.fail());
  await emit({ id: 'done', body: '<p>And more.</p>' });
  world.closeOut();
  assert.equal(cards.shown(id)?.body, '<p>And more.</p>');
});

test('an author closes its own cards alone, by either of their names', async (t) => {
  const { world, cards, emit, close } = crewmate(t);
  await emit({ id: 'mine' });
  const seen = await emit({ id: 'seen' });
  const others = await emit({ id: 'theirs', actions: [go] }, 't2');
  const steerwrights = cards.addRecordedSteerwrightNote({ title: 'S', body: '' });
  world.closeOut();
  // The captain has looked at this one alone, so closing it leaves it on their screen marked
  // ended.
  world.look(seen);
  for (const cardId of [others, steerwrights]) await assert.rejects(close(cardId), /is not yours to close/);
  assert.equal(cards.has(others), true);
  assert.equal(await close('mine'), 'Closed card "Pick" (card-t1-mine).');
  // The crewmate's reason is kept as the outcome of the card.
  assert.equal(world.store.resolved('card-t1-mine')?.chosen, 'Moot');
  assert.match(await close(seen), /^Closed card .* stays on their screen marked ended/);
  await assert.rejects(close('mine'), /already closed/);
  await assert.rejects(close('card-zw-missing'), /Unknown card/);
});

test("a crewmate's line stands under its own card and ends the wait for it", async (t) => {
  const { world, cards, emit, reply } = crewmate(t);
  const id = await emit({ id: 'pick', actions: [go] });
  const others = await emit({ id: 'theirs' }, 't2');
  world.closeOut();
  const { id: message } = cards.addMessage(id, 'captain', 'Why?');
  // The other task's card is named by its full id, and the refusal is returned as words, not
  // thrown.
  assert.match((await reply(others, 'Hello')) ?? '', /is not yours to write on/);
  assert.match((await reply('', 'Hello')) ?? '', /reply needs card_id/);
  assert.match((await reply('pick', ' ')) ?? '', /needs some words/);
  // None of the three refused replies ended the wait for an answer.
  assert.equal(cards.shown(id)?.awaiting, 'answer');
  assert.match((await reply('pick', 'Since it leaks.', message)) ?? '', /Replied in the thread/);
  world.closeOut();
  // The two messages are the captain's question and the one reply that was accepted.
  assert.deepEqual([cards.shown(id)?.awaiting, cards.thread(id).messages.length], [undefined, 2]);
});
