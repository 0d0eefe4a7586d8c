import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { HostNotice } from '../../core/host.ts';
import type { Card } from '../../shared/cards/card.ts';
import { firstProse } from '../../shared/cards/prose.ts';
import { CardNotifier } from './cardNotifier.ts';

const BODY = '<p>Keep it &amp; go; <b>now</b>.</p><p>Second</p><script>alert(1)</script>';
const card = (id: string, more: Partial<Card> = {}) =>
  ({
    id,
    status: 'ready',
    title: 'Pick a course',
    body: BODY,
    actions: [],
    author: 'steerwright',
    ...more,
  }) as Card;

function notifier() {
  const notices: HostNotice[] = [];
  const state = { enabled: true, focused: false };
  const cards = new CardNotifier({
    enabled: () => state.enabled,
    focused: () => state.focused,
    show: (notice) => notices.push(notice),
  });
  const told = () => notices.splice(0).map(({ kind, cardId }) => `${kind} ${cardId}`);
  return { cards, notices, state, told };
}

test('a card that comes up is told once, in plain words', () => {
  const { cards, notices, told } = notifier();
  cards.observe([]);
  cards.observe([card('a')]);
  assert.deepEqual(notices, [
    { kind: 'card', title: 'Note', body: 'Pick a course\nKeep it & go; now.', cardId: 'a' },
  ]);
  told();
  cards.observe([card('a', { body: '<p>Revised</p>' })]);
  assert.deepEqual(told(), []);
  cards.observe([]);
  cards.observe([card('a')]);
  assert.deepEqual(told(), ['card a'], 'back on the stack is a new moment');
  cards.observe([card('a'), card('b', { status: 'streaming' })]);
  assert.deepEqual(told(), []);
  cards.observe([card('a'), card('b')]);
  assert.deepEqual(told(), ['card b'], 'it can be read now');
});

test('a card that comes back with an answer is told as a reply', () => {
  const { cards, notices, told } = notifier();
  cards.observe([card('a')]);
  cards.observe([card('a', { awaiting: 'answer', sentBackAt: 1 })]);
  cards.observe([card('a', { awaiting: 'close-out', sentBackAt: 1 })]);
  assert.deepEqual(told(), []);
  cards.observe([card('a', { title: 'Pick a course, answered' })]);
  assert.deepEqual(
    notices.map(({ title, body }) => [title, body.split('\n')[0]]),
    [['Reply', 'Pick a course, answered']],
  );
  told();
  cards.observe([card('a')]);
  assert.deepEqual(told(), []);
});

test('what was there before is no news, and nobody who looks or wants none is told', () => {
  const { cards, state, told } = notifier();
  cards.seed([card('a')]);
  cards.observe([card('a'), card('b')]);
  assert.deepEqual(told(), ['card b'], 'what was read is what a push is compared with');
  cards.observe([card('a'), card('b'), card('c')]);
  assert.deepEqual(told(), ['card c']);
  cards.seed([card('a')]);
  cards.observe([card('a'), card('b'), card('c')]);
  assert.deepEqual(told(), [], 'a read is no newer than the pushes');
  cards.forget();
  cards.observe([card('a'), card('d')]);
  state.focused = true;
  cards.observe([card('a'), card('d'), card('e')]);
  Object.assign(state, { focused: false, enabled: false });
  cards.observe([card('a'), card('d'), card('e'), card('f')]);
  assert.deepEqual(told(), []);
});

test('the first words of a body are found wherever they stand', () => {
  const cases = [
    [BODY, 'Keep it & go; now.'],
    ['<h2>Title</h2><div><ul><li>One <i>two</i></li></ul></div>', 'One two'],
    ['Bare <b>bold</b> words<p>Then</p>', 'Bare bold words'],
    ['<style>p{}</style><h1>Only a heading</h1>', undefined],
  ] as const;
  for (const [body, words] of cases) assert.equal(firstProse(body), words);
});
