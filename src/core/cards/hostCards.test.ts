/*
 * Checks how the app's own cards are raised, repeated, revised and withdrawn, and what each step
 * leaves in the record. Each test but the last builds its own TestCards world and drives HostCards
 * through it, then reads back the shown card, the recorded offers or the task list. The worlds
 * share nothing but the loaded language and the NOTE card. Several tests call restart() to see
 * what the store alone brings back. The last test needs no world, since savedResetsWords only
 * builds a string.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestCards } from '../../../test/standins/testCards.ts';
import { labelOf, titleOf } from '../../shared/cards/words.ts';
import { inLanguage } from '../../shared/i18n/language.ts';
import { said } from '../../shared/i18n/said.ts';
import { loadLanguage } from '../../shared/i18n/speakLanguage.ts';
import { savedResetsWords } from './hostCardWords.ts';

// Loaded before the tests are registered, because one of them raises and draws a card inside
// inLanguage('en-XA').
await loadLanguage('en-XA');

/**
 * With no actions this is a note and not a decision, so raiseHostCard files no task for it and
 * needs nobody to serve its buttons.
 */
const NOTE = { id: 'card-zw-note', title: 'A note', meta: 'the app', actions: [] } as const;

test('a pause is offered once, and anew only when it shows something else', (t) => {
  const world = new TestCards(t);
  const { hostCards } = world.cards;
  const pause = { pause: 'no_headroom', body: '<p>Spent.</p>', providerName: 'Codex' } as const;
  const raised = world.tasks.now;
  hostCards.addSteerwrightPauseCard(pause);
  // The clock moves on so that createdAt can tell the first raise from the later ones.
  world.tasks.now += 1_000;
  hostCards.addSteerwrightPauseCard(pause);
  assert.deepEqual(world.recorded('card-zw-no-headroom'), ['offer put']);
  // An account changes the title from "needs account" to "paused" and adds the recheck button, so
  // this raise shows something else and is recorded as a second offer.
  hostCards.addSteerwrightPauseCard({ ...pause, accountId: 'codex-1' });
  const card = world.cards.shown('card-zw-no-headroom');
  assert.deepEqual(world.recorded('card-zw-no-headroom'), ['offer put', 'offer put']);
  // A revision keeps the time of the first raise. Neither saved-reset flag is set, so recheck and
  // settings are the only buttons.
  assert.deepEqual(
    [card?.createdAt, card?.actions.map(({ id }) => id)],
    [raised, ['recheck-allowance', 'open-settings']],
  );
  assert.deepEqual(world.cards.thread('card-zw-no-headroom').messages, []);
  // Pause cards go straight to put(), past the step in raiseHostCard that files a task for a
  // decision.
  assert.equal(world.tasks.service.list().length, 0);
});

test('sign-in cards and the way back keep their first words', (t) => {
  const world = new TestCards(t);
  const { cards } = world;
  const { hostCards } = cards;
  const raise: Readonly<Record<string, (words: string) => void>> = {
    'card-auth-codex': (words) => hostCards.addAuthDecisionCard('card-auth-codex', 'Codex', words),
    'card-zw-move-back': (body) => hostCards.addSteerwrightMoveBackCard({ providerName: 'Claude', body }),
  };
  // Both cards go through #putFirst, which does nothing while the id is in the stack. A pause card
  // with other words would be revised instead.
  for (const [id, say] of Object.entries(raise)) {
    say('First words.');
    say('Other words.');
    assert.equal(cards.shown(id)?.body, 'First words.');
    assert.deepEqual(world.recorded(id), ['offer put']);
  }
  // Withdrawing ends the hold of the first words: the id leaves the stack, so the next raise
  // counts as a first one again.
  hostCards.clearAuthDecisionCard('card-auth-codex');
  assert.equal(world.store.observations('card-auth-codex').at(-1)?.payload.note, 'recovered');
  raise['card-auth-codex']?.('Second time.');
  assert.equal(world.restart().shown('card-auth-codex')?.body, 'Second time.');
});

test('a note that is raised again is one opening with an offer for each change of words', (t) => {
  const world = new TestCards(t);
  for (const words of ['Nothing for a while.', 'Nothing for a while.', 'Still nothing.']) {
    world.cards.hostCards.raiseHostCard({ ...NOTE, body: `<p>${words}</p>` });
  }
  // Three raises give two offers, as the second repeats the first word for word. The one
  // lifecycleId shows that the changed words revised the standing card and opened no new one.
  const offers = world.store.observations(NOTE.id);
  assert.equal(offers.length, 2);
  assert.equal(new Set(offers.map(({ lifecycleId }) => lifecycleId)).size, 1);
});

test("the words of the app's cards follow the language, and models read them in English", (t) => {
  const world = new TestCards(t);
  const raise = () =>
    world.cards.hostCards.raiseHostCard({
      id: 'card-consent',
      title: said('cardSignInTo', { provider: 'Codex' }),
      meta: 'the app',
      body: '',
      actions: [{ id: 'open', label: said('cardOpenSettings'), press: () => ({}) }],
    });
  // Raised while another language is spoken, yet the title and label fields read below are
  // English. The language is applied only when titleOf and labelOf draw the card.
  inLanguage('en-XA', raise);
  const card = world.restart().shown('card-consent') ?? assert.fail();
  const drawn = () => [titleOf(card), ...card.actions.map(labelOf)];
  assert.deepEqual(
    [card.title, ...card.actions.map(({ label }) => label)],
    ['Sign in to Codex', 'Open settings'],
  );
  assert.deepEqual(drawn(), ['Sign in to Codex', 'Open settings']);
  // The drawn title must not begin with the S of "Sign in", nor the label after the comma with the
  // O of "Open", while the provider's name stays readable.
  assert.match(inLanguage('en-XA', drawn).join(), /^[^S].*Codex.*,[^O]/);
  raise();
  assert.deepEqual(world.recorded('card-consent'), ['offer put'], 'another language is no other card');
});

test("the app's decision holds its task, or has a row of its own while it stands", (t) => {
  const world = new TestCards(t);
  const { service } = world.tasks;
  world.tasks.file('t1');
  const { hostCards } = world.cards;
  // A card that names a task becomes that task's gate, and clearing the card frees the task. No
  // row is added for it, so the list still holds t1 alone.
  hostCards.addAuthDecisionCard('card-auth-t1', 'Codex', 'Sign in', { taskId: 't1' });
  assert.deepEqual(world.tasks.task('t1').gate, { kind: 'captain', ref: 'card-auth-t1' });
  hostCards.clearAuthDecisionCard('card-auth-t1');
  assert.equal(world.tasks.task('t1').gate, null);
  assert.equal(service.list().length, 1);

  const consent = { id: 'card-consent', title: 'Add it?', meta: 'the app', body: '' };
  const filed = () => service.capture.openCardTaskFor('card-consent');
  const raise = () => hostCards.raiseHostCard({ ...consent, actions: [{ id: 'add', label: 'Add it' }] });
  raise();
  // The second raise finds the open row through openCardTaskFor and files no other.
  raise();
  assert.equal(filed()?.kind, 'operation');
  hostCards.withdrawHostCard('card-consent', 'the plugin is gone');
  assert.equal(filed(), undefined);
  // The withdrawn card's row is closed but still listed, beside t1.
  assert.equal(service.list().length, 2);
  // Only an open row counts as filed, so raising the card after its withdrawal files a new one.
  // That gives three: t1 still open, the superseded row and the answered one.
  raise();
  world.cards.resolve(world.cards.get('card-consent') ?? assert.fail(), { actionId: 'add' });
  assert.deepEqual(
    service.list().map(({ closedReason }) => closedReason),
    [null, 'superseded', 'answered'],
  );
});

test('a short note is narrow, and loses that with a long body or a figure', (t) => {
  const { cards } = new TestCards(t);
  const width = (body: string) => {
    cards.hostCards.raiseHostCard({ ...NOTE, body });
    return cards.shown(NOTE.id)?.width;
  };
  // The width is worked out from the body at each put, so the same card loses it with 1,000
  // characters or a figure and regains it with the short body.
  assert.deepEqual(
    ['<p>Short.</p>', `<p>${'long '.repeat(200)}</p>`, '<figure>x</figure>', '<p>Short.</p>'].map(width),
    ['regular', undefined, undefined, 'regular'],
  );
});

test("a recorded note is kept with its raiser's record or not at all, and may stand on top", (t) => {
  const world = new TestCards(t);
  const { cards } = world;
  const note = { title: 'Welcome', body: '<p>Hello</p>' };
  // The callback is written together with the card: when it throws, neither the stack nor the
  // store may keep anything.
  assert.throws(() =>
    cards.addRecordedSteerwrightNote(note, () => {
      throw new Error('not recorded');
    }),
  );
  assert.deepEqual([cards.snapshot(), world.store.listOpen()], [[], []]);
  // Raised first and at a decision's priority, so that the note can come before it only by onTop.
  cards.hostCards.addAuthDecisionCard('card-auth-codex', 'Codex', 'Sign in');
  const recorded: string[] = [];
  const record = (id: string) => recorded.push(id);
  const id = cards.addRecordedSteerwrightNote(note, record, { onTop: true, replies: false });
  assert.deepEqual([recorded, cards.snapshot()[0]?.id], [[id], id]);
  assert.equal(world.restart().get(id)?.replies, false);
});

test('what others wrote is escaped in the words of host cards', () => {
  const resets = { account: 'Work', count: 2, usagePage: 'https://usage.example/page?a=1&b=2' };
  const words = savedResetsWords(resets, ['Monthly']);
  assert.match(words, /Work holds 2 saved resets/);
  // The ampersand in the address must arrive escaped inside href, and the link's words name just
  // the host.
  assert.match(
    words,
    /href="https:\/\/usage\.example\/page\?a=1&amp;b=2">Open the usage page on usage\.example</,
  );
  assert.match(words, /Use a saved reset.+Monthly/);
  // With no reset left, or no page to use it on, the card says nothing at all about resets.
  for (const none of [
    { ...resets, count: 0 },
    { ...resets, usagePage: undefined },
  ]) {
    assert.equal(savedResetsWords(none), '');
  }
});
