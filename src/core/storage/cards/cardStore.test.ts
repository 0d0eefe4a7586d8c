/*
 * Runs the card store against an in-memory database, with a clock that moves on at each call.
 * Cards are written, revised, resolved and reopened, then read back along with their versions,
 * evidence and messages. Several tests read through a second store over the same database, so that
 * the answer has to come from the saved rows. The last one damages columns directly to see how
 * much of a card survives.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Card } from '../../../shared/cards/card.ts';
import { openInMemoryDatabase } from '../database.ts';
import { CardStore } from './cardStore.ts';

/**
 * Its effect is what sets this action apart from `pick`: the test of a task's newest answer relies
 * on the difference.
 */
const merge = { id: 'merge', label: 'Merge', effect: { kind: 'merge', after: 'close' } } as const;
const pick = { id: 'pick', label: 'Pick one' } as const;

/**
 * Optional fields are left out rather than set to undefined, because the strict `deepEqual` tells
 * the two apart.
 */
function card(fields: Partial<Card> = {}): Card {
  return {
    id: 'card-t1-1',
    taskId: 't1',
    author: 'crewmate',
    priority: 30,
    title: 'Pick one',
    meta: 'crewmate 1',
    body: '<p>One or two?</p>',
    actions: [pick],
    status: 'ready',
    createdAt: 1_000,
    ...fields,
  };
}

function stores() {
  const db = openInMemoryDatabase();
  let now = 5_000;
  // Each call gives a later time, from 5,000 on, so no two readings are equal. Both stores draw
  // from the same count.
  const clock = () => now++;
  return { db, store: new CardStore(db, clock), again: () => new CardStore(db, clock) };
}

test('a card reads back whole, and a write without an optional field removes it', () => {
  const { store, again } = stores();
  // Sets fields of every storage kind: `lifecycleId` has a plain column, `risk` a JSON column,
  // while `seen`, `minimized` and `afterMerge` travel in `details_json`.
  const whole = card({
    lifecycleId: 'l1',
    offerId: 'o1',
    seen: true,
    awaiting: 'answer',
    answeredBy: 'crewmate',
    holdsPlace: true,
    minimized: true,
    attachment: { kind: 'browser', label: 'Shop', taskId: 't1', session: 's', generation: 2 },
    risk: { declared: { data: { level: 'low', why: 'reads only' } } },
    reads: ['tasks.board'],
    sql: ['v_tasks_v1'],
    afterMerge: [{ title: 'Tell them', goal: 'A note', waitsFor: ['WEB-1'] }],
    reviewTaskId: 't2',
  });
  store.upsert(card({ body: 'first' }));
  store.upsert(whole);
  assert.deepEqual(again().listOpen(), [whole]);
  // A card is written whole, so each field missing here becomes null or drops out of the details
  // instead of keeping its earlier value.
  store.upsert(card());
  assert.deepEqual(store.get('card-t1-1'), card());
  assert.equal(store.get('card-nowhere'), undefined);
});

test('only what the author wrote anew on an open card makes a version', () => {
  const { store } = stores();
  store.revise(card());
  // Only the status differs, which is not something the author wrote, so the history stays empty.
  store.revise(card({ status: 'streaming' }));
  assert.deepEqual(store.history('card-t1-1'), []);
  store.revise(card({ body: 'second' }));
  // A version holds what was replaced, not what replaced it: two changes leave the first body and
  // 'second', while 'Pick two' is found only on the card itself.
  store.revise(card({ body: 'second', title: 'Pick two', actions: [merge] }));
  const versions = store.history('card-t1-1');
  assert.deepEqual(
    versions.map(({ revision, title, body, replacedBy }) => [revision, title, body, replacedBy]),
    [
      [1, 'Pick one', '<p>One or two?</p>', 'card-t1-1'],
      [2, 'Pick one', 'second', 'card-t1-1'],
    ],
  );
  assert.deepEqual(versions[0]?.actions, [pick]);
  assert.equal(store.get('card-t1-1')?.title, 'Pick two');
  // Once the card is resolved, a new body adds no third version.
  store.resolve('card-t1-1');
  store.revise(card({ body: 'third' }));
  assert.equal(store.history('card-t1-1').length, 2);
});

test('a choice and its evidence are kept together or not at all', () => {
  const { store } = stores();
  store.upsert(card({ lifecycleId: 'l1' }));
  const exit = { cardId: 'card-t1-1', taskId: 't1', lifecycleId: 'l1', source: 'stage' } as const;
  assert.throws(() =>
    store.transaction(() => {
      store.resolve('card-t1-1', 'pick');
      // JSON has no form for a bigint, so this throws after the choice was already made, and the
      // transaction has to take the choice back.
      store.observe({ ...exit, kind: 'action', actor: 'captain', payload: { count: 1n } });
    }),
  );
  assert.equal(store.resolved('card-t1-1')?.chosen, undefined);
  // The missing choice alone would not show that the card is open again; the list does.
  assert.equal(store.listOpen().length, 1);

  store.observe({ ...exit, kind: 'offer', actor: 'host', payload: { basis: 'put' } });
  store.resolve('card-t1-1', 'pick');
  const action = store.observe({ ...exit, kind: 'action', actor: 'captain', payload: { carried: ['a'] } });
  assert.deepEqual(store.observations('card-t1-1').at(-1), action);
  assert.deepEqual(action.payload, { carried: ['a'] });
  assert.equal(store.resolved('card-t1-1')?.chosen, 'pick');
  // Reopening forgets the choice but not the evidence, which still counts two entries below: the
  // offer and the action.
  store.reopen('card-t1-1');
  assert.equal(store.resolved('card-t1-1')?.chosen, undefined);

  store.purgeTaskEvidence('t1');
  assert.equal(store.observations('card-t1-1').length, 2, 'an open card keeps the evidence of what it shows');
  // Resolved without a choice this time; now that the card is closed, its evidence can be purged.
  store.resolve('card-t1-1');
  store.purgeEvidence(['card-t1-1']);
  assert.deepEqual(store.observations('card-t1-1'), []);
});

test('a task is answered its newest card, its newest answer, and those that its timeline names', () => {
  const { store } = stores();
  store.upsert(card({ id: 'merge', createdAt: 2_000, actions: [merge] }));
  assert.equal(store.newestAnswerForTask('t1')?.id, 'merge');
  // Created at 1,000, this card is older than the merge card, yet it becomes the newest answer:
  // the merge card was returned only while the task had no other.
  store.upsert(card({ id: 'prototype' }));
  store.upsert(card({ id: 'other', taskId: 't2' }));
  assert.equal(store.newestForTask('t1')?.id, 'merge');
  assert.equal(store.newestAnswerForTask('t1')?.id, 'prototype');
  assert.equal(store.newestForTask('t3'), undefined);
  // Cards of the task come together with the named ones. 'gone' matches nothing and is skipped,
  // and 'merge', which qualifies both ways, appears once.
  assert.deepEqual(
    store.forTask('t1', ['other', 'gone', 'merge']).map(({ id }) => id),
    ['prototype', 'other', 'merge'],
  );
});

test('resolved cards are the newest that pass, the latest last', () => {
  const { store } = stores();
  for (const id of ['a', 'b', 'c', 'd', 'e']) {
    store.upsert(card({ id, taskId: id === 'd' ? 't2' : 't1' }));
    // 'e' stays open, so no result below may hold it.
    if (id !== 'e') store.resolve(id, `chose-${id}`);
  }
  const ids = (...args: Parameters<CardStore['resolvedSince']>) =>
    store.resolvedSince(...args).map(({ card: { id }, chosen }) => `${id} ${chosen}`);
  // Always true, but it queries the store from within the filter: a read in progress must bear
  // another one of the same kind.
  const nested = () => store.resolvedSince(0, 1, () => true).length === 1;
  // The limit of 2 picks from the newest end, and the result then runs from older to newer.
  assert.deepEqual(ids(0, 2, nested), ['c chose-c', 'd chose-d']);
  // The filter drops 'b' and the task drops 'd', which belongs to 't2'.
  assert.deepEqual(
    ids(0, 5, ({ chosen }) => chosen !== 'chose-b', 't1'),
    ['a chose-a', 'c chose-c'],
  );
  // There is room for five, so it is the time bound that leaves out 'a' and 'b', which were
  // resolved first.
  assert.deepEqual(ids(5_002, 5, nested), ['c chose-c', 'd chose-d']);
});

test('a thread keeps its lines in order, and dies with the task', () => {
  const { store, again } = stores();
  store.upsert(card({ awaiting: 'answer' }));
  // `text` carries the attachment note as well, while `captainText` holds just the captain's
  // words; `captainInput` gives back the latter.
  const asked = store.appendMessage({
    cardId: 'card-t1-1',
    who: 'captain',
    text: 'see [attached file: log.txt]',
    captainText: 'see',
    at: 10,
  });
  store.appendMessage({
    cardId: 'card-t1-1',
    who: 'crewmate',
    text: 'Two.',
    at: 20,
    answersMessage: asked.id,
  });
  // Writing the card again must not disturb the thread that hangs on it.
  store.upsert(card({ awaiting: 'close-out' }));
  store.appendMessage({ cardId: 'card-t1-1', who: 'host', text: 'revised: Pick one', at: 30 });
  const lines = again().messages('card-t1-1');
  assert.deepEqual(
    lines.map(({ who, at, answersMessage }) => [who, at, answersMessage]),
    [
      ['captain', 10, undefined],
      ['crewmate', 20, asked.id],
      ['host', 30, undefined],
    ],
  );
  assert.deepEqual(store.captainInput(asked.id), { cardId: 'card-t1-1', text: 'see' });
  // Only crewmate and host lines follow the captain's, so the next id can't lead to captain input.
  assert.equal(store.captainInput(asked.id + 1), undefined);

  store.upsert(card({ id: 'other', taskId: 't2' }));
  store.appendMessage({ cardId: 'other', who: 'captain', text: 'stays' });
  store.deleteForTask('t1');
  assert.deepEqual([store.messages('card-t1-1'), store.messages('other').length], [[], 1]);
  assert.deepEqual(
    store.listOpen().map(({ id }) => id),
    ['other'],
  );
});

test('what cannot be read of a saved card is left off, and the card is still shown', () => {
  // Each case pairs an SQL assignment with the fields that should then differ from the plain card;
  // `{}` means none do. The status 'melting' reads as 'ready', for instance, and an unknown author
  // is worked out from the card's id and task.
  const cases: readonly (readonly [assignment: string, read: Partial<Card>])[] = [
    ["answered_by = 'reviewer'", {}],
    [`attachment_json = '{"kind":"flight"}'`, {}],
    ["actions_json = '[{'", { actions: [] }],
    ["status = 'melting', author = NULL, details_json = NULL", {}],
    ["author = 'reviewer', details_json = '[1'", {}],
    [`risk_json = '{"declared":{},"files":3,"lockfile":true}'`, { risk: { declared: {} } }],
  ];
  for (const [assignment, read] of cases) {
    // A new database for each case keeps one damaged column from affecting the next.
    const { db, store } = stores();
    store.upsert(card());
    db.exec(`UPDATE cards SET ${assignment}`);
    assert.deepEqual(store.listOpen(), [card(read)], assignment);
  }
});
