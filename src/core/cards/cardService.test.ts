import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { TestCards } from '../../../test/standins/testCards.ts';
import { fencedAnswer } from '../../shared/outsideWords.ts';
import { REMOVED_WORDS_NOTE } from '../session/outsideWords/scrub.ts';
import { cleanRecord } from '../storage/recordWords.ts';

const merge = { id: 'merge', label: 'Merge', effect: { kind: 'merge', after: 'close' } } as const;
/**
 * The id a card gets when emit is given none, so a second emit without an id revises this card, or
 * raises it anew once it has left.
 */
const CARD = 'card-t1-1';

test("a crewmate's card reaches the captain at the end of its turn, and what they looked at stays until the next", (t) => {
  const world = new TestCards(t);
  world.tasks.file('t1');
  world.emit();
  assert.equal(world.cards.shown(CARD)?.awaiting, 'close-out');
  assert.deepEqual(world.tasks.kinds('t1').includes('card_raised'), false);
  // closeOut compares the writer's key with the card's author, so the end of t2's turn must
  // release nothing of t1's.
  world.closeOut('t2');
  assert.equal(world.cards.shown(CARD)?.awaiting, 'close-out', "another crewmate's turn");
  world.closeOut();
  const up = world.cards.shown(CARD) ?? assert.fail();
  assert.equal(up.awaiting, undefined);
  assert.deepEqual([up.seen, up.currentUpdateSeen], [false, false]);
  world.look();
  // The second look must leave no trace: the record checked further down holds a single 'seen'
  // between the two offers.
  world.look();
  assert.equal(world.cards.shown(CARD)?.currentUpdateSeen, true);

  // The captain has looked at the first version, so the new one is held behind it until closeOut.
  // Until then `shown` and `get` differ on purpose.
  world.emit({ body: '<p>One, two or three?</p><p>Three is new.</p>' });
  assert.equal(world.cards.shown(CARD)?.body, '<p>One or two?</p>');
  assert.match(world.cards.get(CARD)?.body ?? '', /Three is new/);
  // Both versions survive a restart.
  world.restart();
  assert.equal(world.cards.shown(CARD)?.body, '<p>One or two?</p>');
  assert.equal(world.cards.shown(CARD)?.changes, undefined);
  // Put aside before the release, so that the check on `minimized` proves the revision itself
  // brings the card back.
  world.cards.minimize(CARD, true);
  world.closeOut();
  const revised = world.cards.shown(CARD) ?? assert.fail();
  // The one old paragraph is replaced by two, which counts as 2 added and 1 removed. `seen` stays
  // true for the card as a whole, while `currentUpdateSeen` starts again at false for the new
  // version.
  assert.deepEqual(
    [revised.changes?.added, revised.changes?.removed, revised.seen, revised.currentUpdateSeen],
    [2, 1, true, false],
  );
  assert.equal(revised.minimized, undefined, 'a change brings it back');
  // This look names the offer of the first version. A look counts only for the offer it names, so
  // one that arrives late can't mark the revision as seen.
  world.cards.seen(CARD, up.offerId ?? '');
  assert.equal(world.cards.shown(CARD)?.currentUpdateSeen, false, 'a late look at the version before');
  assert.deepEqual(world.recorded(CARD), ['offer put', 'seen', 'offer put']);
  // A revision is a new offer of the same card, so the task's timeline doesn't get a second
  // card_raised.
  assert.equal(world.tasks.kinds('t1').filter((kind) => kind === 'card_raised').length, 1);
  const [line] = world.cards.thread(CARD).messages;
  assert.deepEqual([line?.who, line?.revision?.removed], ['host', 1]);

  // Closed by its author and raised again, it is a new card that nobody has seen.
  world.cards.close(CARD, { actor: 'crewmate', taskId: 't1' }, 'Too early');
  world.emit();
  world.closeOut();
  const again = world.restart().shown(CARD) ?? assert.fail();
  assert.deepEqual([again.seen, again.changes, again.ended], [false, undefined, undefined]);
  assert.notEqual(again.lifecycleId, up.lifecycleId);
});

test('a choice is kept whole or not at all, and leaves its traces', (t) => {
  // Pushes to the captain's screen wait on a timer. With a mocked setTimeout they gather until the
  // tick, which lets the test count them.
  mock.timers.enable({ apis: ['setTimeout'] });
  t.after(() => mock.timers.reset());
  const world = new TestCards(t);
  world.tasks.file('t1');
  world.emit({ asking: true });
  const card = world.cards.get(CARD) ?? assert.fail();
  const choice = { actionId: 'one', carried: { answers: [] } };
  // The callback runs inside the write of the choice. Its throw must undo that write, leaving the
  // card open with no choice stored and no card_resolved on the task.
  assert.throws(() =>
    world.cards.resolve(card, choice, 'captain', () => {
      throw new Error('no room');
    }),
  );
  assert.ok(world.cards.has(CARD) && world.store.resolved(CARD)?.chosen === undefined);
  assert.equal(world.tasks.kinds('t1').includes('card_resolved'), false);

  assert.equal(world.cards.resolve(card, choice), false);
  assert.deepEqual(world.gated, ['t1', 't1']);
  const resolved = world.tasks.service.timeline('t1').find(({ kind }) => kind === 'card_resolved');
  const observation = world.store.observations(CARD).at(-1)?.id;
  // The timeline entry carries the id of the card's latest observation, which ties the two records
  // of the choice together.
  assert.deepEqual(resolved?.data, { cardId: CARD, action: 'one', observation });
  assert.deepEqual(world.responded, [`${CARD} choice`]);
  mock.timers.tick(100);
  // The raise and the choice fall within one timer window, so a single push goes out. Its list is
  // empty because the card has already left.
  assert.deepEqual(world.pushes, [[]], 'one push for all of it');
  assert.deepEqual(
    world.cards.captainResolutionsSince(0, 5).map(({ action, answers }) => [action.label, answers]),
    [['One', undefined]],
  );
  assert.deepEqual(world.cards.past(CARD)?.ending, {
    how: 'chose',
    by: 'captain',
    at: world.tasks.now,
    actionId: 'one',
  });

  world.emit({ asking: true });
  world.closeOut();
  // This revision has no buttons and is never released. Resolving the card now must file the
  // version with 'one' and 'decline', since that is what was on the screen.
  world.emit({ body: '<p>Never seen.</p>', actions: [] });
  world.cards.resolve(world.cards.get(CARD) ?? assert.fail(), choice, 'crewmate');
  assert.deepEqual(
    world.cards.past(CARD)?.actions.map(({ id }) => id),
    ['one', 'decline'],
    'a closed card is kept as it was shown',
  );
  assert.equal(world.responded.length, 1, "a script's choice is not the captain's");
  assert.equal(world.cards.past(CARD)?.ending.by, 'frame');
  // The captain's earlier choice was on the same card id. Once that id is resolved again by
  // someone else, it is no longer listed either.
  assert.equal(world.cards.captainResolutionsSince(0, 5).length, 0);
});

test('an accepted answer and the close of its task are kept together or not at all', (t) => {
  const closeAnsweredTask = () => {
    throw new Error('no room');
  };
  const world = new TestCards(t, { closeAnsweredTask });
  world.tasks.file('t1', { shape: { deliverable: 'answer' } });
  world.emit({ answering: true });
  const card = world.cards.get(CARD) ?? assert.fail();
  // closeAnsweredTask runs within the write of the choice, so its error passes through resolve and
  // takes the choice back with it.
  assert.throws(() => world.cards.resolve(card, { actionId: 'one' }), /no room/);
  assert.ok(world.cards.has(CARD) && world.store.resolved(CARD)?.chosen === undefined);
});

test('a decision is drawn with its buttons in order, and a merge card says what the merge does', (t) => {
  const { cards, emit, tasks } = bound(new TestCards(t));
  tasks.file('t1');
  const later = { id: 'later', label: 'Later' };
  emit({ actions: [{ ...merge, default: true }, later] });
  const drawn = () => cards().shown(CARD) ?? assert.fail();
  // The default action is drawn as primary and moves behind the secondary one, though it was given
  // first. A decline button is added at the end because no given action declines.
  assert.deepEqual(
    drawn().actions.map(({ id, variant }) => [id, variant]),
    [
      ['later', 'secondary'],
      ['merge', 'primary'],
      ['decline', 'ghost'],
    ],
  );
  assert.match(drawn().body, /Merging closes the task/);
  // A second open card on the same task changes what the merge card says: the task can't close at
  // the merge while this question stands. Its own action declines, so no decline button is added
  // to it.
  emit({ id: 'card-t1-2', actions: [{ ...later, declines: true }] });
  assert.match(drawn().body, /goes on after the merge/);
  assert.deepEqual(
    cards()
      .shown('card-t1-2')
      ?.actions.map(({ id }) => id),
    ['later'],
  );
  cards().resolve(cards().get('card-t1-2') ?? assert.fail(), { actionId: 'later' });
  assert.match(drawn().body, /Merging closes the task/);
  // The sentence about the merge is drawn on the way to the screen. Were it saved, it would go
  // stale as other cards of the task come and go.
  assert.doesNotMatch(cards().stored(CARD)?.body ?? '', /Merging/);
});

test('the facts at the foot of a merge card follow its task', (t) => {
  let facts = 'two checks';
  const world = new TestCards(t, {
    withChange: (card) => ({
      ...card,
      body: `${card.body}<div class="amx-facts" data-facts>${facts}</div>`,
    }),
  });
  world.tasks.file('t1');
  world.emit({ actions: [{ ...merge, default: true }] });
  world.closeOut();
  const body = () => world.cards.shown(CARD)?.body ?? '';
  world.tasks.service.note('t1', 'checked');
  assert.match(body(), /two checks/);
  // Changing the variable stands for new facts. The note on the task that follows is the change
  // after which the card must show them, in place of the old ones and not below them.
  facts = 'three checks';
  world.tasks.service.note('t1', 'checked again');
  assert.match(body(), /three checks/);
  assert.doesNotMatch(body(), /two checks/);
});

test('an author that closes a card leaves it on the screen only where the captain had seen it', (t) => {
  const world = new TestCards(t);
  world.tasks.file('t1');
  const author = { actor: 'crewmate', taskId: 't1' } as const;
  // Never released and never seen, so closeByAuthor takes the withdraw path: the card vanishes and
  // the answer is false.
  world.emit({ id: 'card-t1-2' });
  assert.equal(world.cards.close('card-t1-2', author, 'superseded'), false);
  assert.equal(world.store.resolved('card-t1-2')?.chosen, 'superseded');
  world.emit();
  world.closeOut();
  world.look();
  assert.equal(world.cards.close(CARD, author, 'superseded'), true);
  // An ended card is no longer open, so `has` denies it, yet `shown` still finds it until the
  // captain clears it.
  assert.equal(world.cards.has(CARD), false);
  const ended = world.restart().shown(CARD) ?? assert.fail();
  assert.deepEqual([ended.ended?.reason, ended.actions, ended.noteDone?.text], ['superseded', [], 'Close']);
  assert.deepEqual(world.cards.cardRead(CARD)?.ended?.how, 'author-withdrawal');
  // Dismissing an ended card reuses the note of its last exit. That is why the stored choice stays
  // 'superseded' and the ending still belongs to the crewmate.
  world.cards.dismiss(ended);
  assert.deepEqual(world.cards.snapshot(), []);
  assert.equal(world.store.resolved(CARD)?.chosen, 'superseded');
  assert.equal(world.cards.past(CARD)?.ending.by, 'crewmate');
});

test("the captain's close puts aside what still needs them, and a note that they closed stays closed", (t) => {
  const world = new TestCards(t);
  world.tasks.file('t1');
  const note = { id: 'card-t1-note', actions: [] };
  world.emit(note);
  world.closeOut();
  world.cards.pressNote(world.cards.get(note.id) ?? assert.fail());
  // The same note is emitted again after the captain pressed it. It must not reopen, or an author
  // repeating itself would bring back what is done with.
  world.emit(note);
  assert.equal(world.cards.has(note.id), false);
  assert.equal(world.cards.past(note.id)?.ending.how, 'done');

  world.cards.hostCards.raiseHostCard({
    id: 'card-mic',
    title: 'Add it?',
    meta: '',
    body: '',
    actions: [merge],
  });
  // This card still needs the captain, so dismiss only sets `minimized`. The crewmate's plain
  // question below doesn't, and leaves for good as 'closed'.
  world.cards.dismiss(world.cards.get('card-mic') ?? assert.fail());
  assert.equal(world.cards.get('card-mic')?.minimized, true);
  world.emit();
  world.cards.dismiss(world.cards.get(CARD) ?? assert.fail());
  assert.deepEqual([world.cards.has(CARD), world.cards.past(CARD)?.ending.how], [false, 'closed']);
});

test("a closing task takes its cards along, but neither its notes nor its reviewers' questions before their time", (t) => {
  const world = new TestCards(t);
  const { tasks, cards } = world;
  tasks.file('t1');
  tasks.file('r1', { shape: { kind: 'review', review_of: 't1' } });
  world.emit();
  world.emit({ id: 'card-t1-story', actions: [] });
  world.emit({ id: 'card-r1-1', taskId: 'r1' });
  world.emit({ id: 'card-t2-1', taskId: 't2' });
  const open = () =>
    cards
      .snapshot()
      .map(({ id }) => id)
      .sort();
  // Retiring the review task alone removes nothing. Its question goes only when t1, the task under
  // review, is retired in the next call.
  cards.retireTaskCards('r1', 'done', { keepNotes: true });
  assert.equal(open().length, 4);
  cards.retireTaskCards('t1', 'merged', { keepNotes: true });
  assert.deepEqual(open(), ['card-t1-story', 'card-t2-1']);
  assert.equal(cards.shown('card-t1-story')?.awaiting, 'close-out');
  cards.releaseNotes('t1');
  assert.equal(cards.shown('card-t1-story')?.awaiting, undefined);
  assert.deepEqual(world.recorded(CARD), ['exit task-retired']);
  assert.equal(cards.past(CARD)?.ending.how, 'task-retired');
  // Written straight to the store, past the service. Discarding t2 must therefore clear its cards
  // from the saved rows as well as card-t2-1, which the service knows.
  world.store.upsert({ ...(cards.stored(CARD) ?? assert.fail()), id: 'card-t2-0', taskId: 't2' });
  tasks.file('t2');
  tasks.service.archive.discardFailedSpawn('t2');
  assert.deepEqual(open(), ['card-t1-story']);
  assert.equal(world.store.get('card-t2-0'), undefined);
});

test('a story note waits for its author and for the merge', (t) => {
  let merged = false;
  const world = new TestCards(t, {
    holdsUntilMerge: ({ actions }) => actions.length === 0 && !merged,
    onceMerged: (card) => ({ ...card, body: `${card.body}<p>Merged.</p>` }),
  });
  world.tasks.file('t1');
  world.emit({ actions: [] });
  // Nothing is waiting for the merge yet: a card joins that set only when its author's turn
  // closes. This call must pass without effect.
  world.cards.releaseMerged(['t1']);
  assert.equal(world.cards.shown(CARD)?.awaiting, 'close-out', 'its author is in its turn');
  world.closeOut();
  assert.equal(world.cards.shown(CARD)?.awaiting, 'close-out');
  merged = true;
  // closeOut has put the note among those that wait, so this call finds it, lets onceMerged add
  // its paragraph and releases it.
  world.cards.releaseMerged(['t1']);
  assert.equal(world.cards.shown(CARD)?.awaiting, undefined);
  assert.match(world.cards.shown(CARD)?.body ?? '', /Merged\./);
});

test('an open card from before anything was recorded of cards is offered once', (t) => {
  const world = new TestCards(t);
  world.emit();
  // Strips the lifecycle and the waiting mark to imitate a card saved before such records existed.
  const { lifecycleId: _, awaiting: _a, ...legacy } = world.cards.get(CARD) ?? assert.fail();
  world.store.upsert({ ...legacy, id: 'old' });
  // The first start writes the initial offer. The second must find it and add nothing, so the same
  // two entries are expected both times.
  for (let start = 0; start < 2; start += 1) {
    world.restart();
    assert.deepEqual(world.recorded('old'), ['offer legacy-initial-snapshot', 'availability']);
  }
  assert.ok(world.cards.shown('old')?.offerId);
});

/**
 * `emit` is bound because the caller takes it off the object, which would lose `this`. `cards` is
 * a function so that each use reads the world's current service.
 */
function bound(world: TestCards) {
  return { cards: () => world.cards, emit: world.emit.bind(world), tasks: world.tasks };
}

test('words that went from the saved cards come back with none of their writes', async (t) => {
  const world = new TestCards(t);
  world.tasks.file('t1');
  const words = (text: string) => fencedAnswer('google-data', '0123456789abcdef', 0, text);
  world.emit({ body: `<p>${words('a heron')}</p>` });
  world.closeOut();
  // Behind it the version is held that its writer's turn has not ended with.
  world.emit({ body: `<p>New: ${words('a heron again')}</p>` });
  const due = { rules: [{ rule: { labels: ['google-data'], keptDays: 0 }, at: 1 }] };
  // `changed` makes the service read its cards again. Without it, the copies in memory would still
  // hold the removed words and the next write would save them back.
  await cleanRecord(world.tasks.db, due, { changed: () => world.cards.readAnew() });
  assert.equal(world.cards.shown(CARD)?.body, `<p>${REMOVED_WORDS_NOTE}</p>`);
  world.look();
  world.closeOut();
  assert.equal(world.cards.shown(CARD)?.body, `<p>New: ${REMOVED_WORDS_NOTE}</p>`);
  // Searches the raw bytes of the database, so leftovers outside the live rows would fail too. The
  // one word covers both the shown and the held version.
  assert.ok(!Buffer.from(world.tasks.db.image()).includes('heron'));
});

test('a card that changes while the app ends is pushed to nobody', (t) => {
  mock.timers.enable({ apis: ['setTimeout'] });
  t.after(() => mock.timers.reset());
  const world = new TestCards(t);
  world.tasks.file('t1');
  world.emit();
  // Disposed with the raise just made and the release still to come: neither may reach the screen,
  // even after a tick far longer than the 100 ms that suffices elsewhere.
  world.cards.dispose();
  world.closeOut();
  mock.timers.tick(1_000);
  assert.deepEqual(world.pushes, []);
});
