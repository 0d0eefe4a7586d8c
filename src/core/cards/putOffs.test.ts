/*
 * Follows a put-off card from the captain's click until it comes back or is dropped. Each test
 * builds a core with home(), puts the card and clicks its "later" button through the same dispatch
 * as the window. It then moves things on by sweeping at a later time, closing a task or letting
 * the captain speak. What counts is whether the card stands again, what PutOffs still keeps, and
 * in some steps the task's posture or the steerwright's inbox.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { testCore } from '../../../test/standins/testCore.ts';
import type { PutOffUntil } from '../../shared/cards/actions.ts';
import { STEERWRIGHT_RECIPIENT } from '../storage/inbox/recipients.ts';

const CARD = 'card-zw-release';
const WEEK_MS = 7 * 24 * 3_600_000;

/** A started task with a card that the captain can put off. */
async function home(t: TestContext) {
  const core = await testCore(t);
  const { cards, tasks, putOffs, supervisor, inbox, ticker } = core.services;
  // The card is about a; b is there to be waited for.
  for (const id of ['a', 'b']) tasks.create({ id, title: `Task ${id}`, prompt: '', repoId: null });
  tasks.starts.claimForDispatch('a');
  tasks.turns.markIdle('a', 1);
  return {
    ...{ core, cards, tasks, putOffs, inbox },
    // Puts the card afresh before each click, since an earlier put-off may have taken it away.
    putOff(until: PutOffUntil, carried?: object) {
      const actions = [{ id: 'later', label: 'Not until I say', until }];
      cards.put({
        id: CARD,
        taskId: 'a',
        author: 'steerwright',
        priority: 30,
        title: 'Release it?',
        meta: '',
        body: '',
        actions,
      });
      return core.dispatch('amx:cards:act', [CARD, 'later', 'chrome', carried]);
    },
    // Passes a later time to the sweep, so a week goes by without waiting.
    sweep: (later = 0) => supervisor.members.gates.sweep(ticker.now() + later),
    posture: () => supervisor.members.postures.workPosture(tasks.get('a') ?? assert.fail()).reason,
  };
}

test("a card put off until the captain's word comes back with that alone", async (t) => {
  const { putOff, cards, tasks, putOffs, sweep, posture, inbox } = await home(t);
  await putOff({ kind: 'word' });
  // A put-off until a word has neither dueAt nor closeOf, so no sweep raises it, however late.
  sweep(WEEK_MS);
  assert.deepEqual([cards.has(CARD), posture(), tasks.get('a')?.status], [false, 'captain', 'active']);
  assert.equal(inbox.allFor(STEERWRIGHT_RECIPIENT).length, 0, 'there is nothing to act on');
  assert.equal(putOffs.raiseForTask('a'), 1);
  // Raising also drops the put-off, so a second call finds nothing to bring back.
  assert.deepEqual([cards.has(CARD), putOffs.kept(CARD), putOffs.raiseForTask('a')], [true, undefined, 0]);

  await putOff(
    { kind: 'word' },
    { notes: [{ start: 0, key: 'k', kind: 'paragraph', excerpt: 'x', comment: 'Ask Ada' }] },
  );
  assert.equal(inbox.allFor(STEERWRIGHT_RECIPIENT).length, 1, 'what the captain wrote with it is read');
  // hear() counts only what was said strictly after keptAt. Within the same millisecond the ask
  // would be passed over and the card would stay away.
  await new Promise((resolve) => setTimeout(resolve, 2));
  const ask = tasks.capture.openAsk({ id: 'm1', text: 'Release it now', at: Date.now() });
  tasks.capture.attachAsk(ask.id, 'a', { via: 'tool:steer_crewmate' });
  assert.ok(cards.has(CARD), 'the captain spoke of the task');
});

test("a card about no task that is put off until the captain's word is its author's to remember", async (t) => {
  const { core, cards, putOffs, inbox } = await home(t);
  const later = { id: 'later', label: 'Not until I say', until: { kind: 'word' } } as const;
  cards.put({
    ...{ id: CARD, taskId: undefined, author: 'steerwright', priority: 30, title: 'Release it?', meta: '' },
    ...{ body: '', actions: [later] },
  });
  await core.dispatch('amx:cards:act', [CARD, 'later', 'chrome']);
  // The captain's word is matched by task, so it could never call back a card without one. Nothing
  // is kept, and the author is told instead.
  assert.deepEqual([putOffs.list(), inbox.allFor(STEERWRIGHT_RECIPIENT).length], [[], 1]);
});

test('a card put off until a close or a time comes back then, and never for finished work', async (t) => {
  const { putOff, cards, tasks, putOffs, sweep, posture } = await home(t);
  for (const id of ['main', 'after']) tasks.create({ id, title: `Task ${id}`, prompt: '', repoId: null });
  tasks.updateFields('a', { parent: 'main' }, 'captain');
  tasks.graph.link('a', 'after', 'blocks', 'captain');
  // None of these closes can be waited for: nobody doesn't exist, a is the card's own task, main
  // is its parent, and after is blocked by a. The card returns at once and nothing is kept.
  for (const task of ['nobody', 'a', 'main', 'after']) {
    await putOff({ kind: 'close', task });
    assert.deepEqual([cards.has(CARD), putOffs.kept(CARD)], [true, undefined], `${task} can't close before`);
  }
  await putOff({ kind: 'close', task: tasks.get('b')?.key ?? '' });
  // While b is open a sweep leaves the card away, and the task counts as waiting for something
  // that comes by itself.
  sweep();
  assert.deepEqual([cards.has(CARD), posture()], [false, 'timed-wait']);
  tasks.close('b', { status: 'done', reason: 'finished', actor: 'captain' });
  sweep();
  assert.ok(cards.has(CARD));

  await putOff({ kind: 'date', at: Date.now() + WEEK_MS });
  // A minute short of dueAt is too early; the card comes back once the sweep's time reaches it.
  sweep(WEEK_MS - 60_000);
  assert.equal(cards.has(CARD), false);
  sweep(WEEK_MS);
  assert.ok(cards.has(CARD));

  await putOff({ kind: 'date', at: Date.now() + WEEK_MS });
  tasks.close('a', { status: 'done', reason: 'finished', actor: 'captain' });
  // The date has come, but sweep looks first at whether the card's own task is closed, and then
  // drops the put-off without raising the card.
  sweep(WEEK_MS);
  assert.deepEqual([cards.has(CARD), putOffs.list()], [false, []]);
});
