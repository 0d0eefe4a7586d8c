/*
 * Fills a test database with messages, choices on cards and replies under a card, then pages the
 * thread from its newest end and compares what a reader would see. The clock is moved by hand, so
 * the order of the calls below is the order that the pages must show.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestCards } from '../../../test/standins/testCards.ts';
import type { ConversationRound } from '../../shared/records/conversation.ts';
import { ConversationThread } from './conversationThread.ts';

test('the conversation holds what was said and chosen, read from its newest end', (t) => {
  const { tasks, cards } = new TestCards(t);
  const { capture } = tasks.service;
  const thread = new ConversationThread({
    db: tasks.db,
    getAsk: (askId) => capture.getAsk(askId),
    getCard: (cardId) => cards.stored(cardId),
  });
  // The text differs from the captain's own words, and the pages below must show the latter,
  // without "with a file".
  const say = (id: string, captainText: string, more = {}) =>
    capture.openAsk({ id, text: `${captainText} with a file`, captainText, ...more });
  assert.deepEqual(thread.page({ limit: 2 }), { rounds: [], more: false });

  tasks.file('t1');
  say('b', 'Which reef?');
  // A moment later, and an hour earlier by the computer's clock: someone has set it back.
  tasks.now -= 3_600_000;
  // This one has the lower id and the earlier time but is said second, so sorting by either would
  // put it before the other.
  say('a', 'First things first');
  capture.setReply('b', { text: 'The outer one.', eligibility: 'completed' });
  tasks.now += 1;
  const question = { id: 'q', author: 'steerwright', priority: 30, meta: '', body: '' } as const;
  cards.put({ ...question, title: 'How deep?', actions: [{ id: 'ten', label: 'Ten fathoms' }] });
  cards.put({ ...question, id: 'h', author: 'host', title: 'Host', actions: [{ id: 'r', label: 'Retry' }] });
  cards.put({ ...question, id: 'c', author: 'crewmate', taskId: 't1', title: 'Chart', actions: [] });
  cards.closeOut({ actor: 'crewmate', taskId: 't1' });
  for (const [card, actionId] of [
    ['q', 'ten'],
    ['h', 'r'],
  ] as const) {
    cards.resolve(cards.shown(card) ?? assert.fail(), { actionId });
  }
  tasks.now += 1;
  const boat = { ...question, id: 'boat', title: 'Which boat?' };
  cards.put({ ...boat, actions: [{ id: 'sloop', label: 'The sloop' }] });
  // The card lists no action of this id, yet the round must read "Decline".
  cards.resolve(cards.shown('boat') ?? assert.fail(), { actionId: 'decline' });
  tasks.now += 1;
  cards.addMessage('c', 'captain', 'Is it to scale?');
  tasks.now += 1;
  cards.addMessage('c', 'crewmate', 'One to a thousand.');
  say('d', 'And this?', { typedUnder: { cardId: 'c', offerId: 'o' } });

  const pages = [];
  // Each page asks for what stands before the oldest round of the last one. Six rounds at two a
  // page make three pages, and unshift puts the oldest page first.
  for (let before: string | undefined, more = true; more; ) {
    const page = thread.page({ limit: 2, before });
    pages.unshift(page.rounds);
    before = page.rounds[0]?.id;
    more = page.more;
  }
  const seen = (round: ConversationRound) => [
    round.kind === 'choice' ? round.label : round.you,
    round.card?.title,
    round.kind !== 'choice' && round.reply !== null && 'text' in round.reply ? round.reply.text : undefined,
  ];
  assert.deepEqual(
    pages.map((rounds) => rounds.map(seen)),
    [
      [
        ['Which reef?', undefined, 'The outer one.'],
        ['First things first', undefined, undefined],
      ],
      [
        ['Ten fathoms', 'How deep?', undefined],
        ['Decline', 'Which boat?', undefined],
      ],
      [
        ['Is it to scale?', 'Chart', 'One to a thousand.'],
        ['And this?', 'Chart', undefined],
      ],
    ],
    'what is pressed on a card of the app is said to nobody',
  );
  // An unknown id is given place 0, so nothing comes before it.
  assert.deepEqual(thread.page({ limit: 2, before: 'unknown' }), { rounds: [], more: false });
  // Without readable JSON this choice is passed over. Five rounds remain, so a page of three is
  // still full and has more behind it.
  tasks.db.exec(`UPDATE card_observations SET payload_json = '?' WHERE card_id = 'boat'`);
  const { rounds, more } = thread.page({ limit: 3 });
  assert.deepEqual([rounds.length, more], [3, true], 'one that can not be read hides none before it');
});
