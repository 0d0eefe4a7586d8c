/*
 * Checks how the strip merges rounds read from a page with turns the window has heard since. Small
 * builders make turns, messages and a card choice, and the results of stripRounds are cut down by
 * a helper before they are compared. The second test goes through roundsNow directly, because it
 * looks at the reply object and not at keys or order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ConversationRound, LastTurn } from './records/conversation.ts';
import { roundsNow, type StripRound, stripRounds } from './stripRounds.ts';

const said = (you: string, askId: string, reply: string | null = null) => ({
  you,
  askId,
  sentAt: 1,
  reply: reply === null ? null : { text: reply },
});
/**
 * The id doubles as askId, which is what the merge compares to tell that a heard turn is already
 * on the page.
 */
const message = (you: string, id: string, reply: string | null = null): ConversationRound => ({
  kind: 'message',
  id,
  at: 1,
  ...said(you, id, reply),
});
const choice: ConversationRound = {
  kind: 'choice',
  id: 'choice:1',
  at: 2,
  card: { id: 'card-1', title: 'Pick one' },
  label: 'Merge it',
};
const turn = (
  newest: LastTurn | ReturnType<typeof said>,
  previous: LastTurn['previous'] = null,
): LastTurn => ({
  ...newest,
  previous,
});
/**
 * Fields such as waiting, at and id are left out, so a change to those does not fail the table
 * below.
 */
const drawn = (rounds: readonly StripRound[]) =>
  rounds.map(({ key, older, round }) => [
    key,
    older,
    round.kind === 'message'
      ? [round.you, round.reply && 'text' in round.reply && round.reply.text]
      : 'choice',
  ]);

test('the strip shows the newest two rounds, whoever told of them', () => {
  assert.deepEqual(stripRounds(null, 0, null, 2), []);
  // Numbers run back from seq and skip cards: with seq 4, Two becomes message:4 and One message:3,
  // while the choice keeps its own id.
  const page = { rounds: [message('One', 'a', 'First'), message('Two', 'b'), choice], seq: 4 };
  // In the last case seq is 5 and the page was read at 4, so Two counts as number 5 and looks
  // newer than the page. Only its askId, found among the page's rounds, keeps it from being listed
  // twice.
  const cases: readonly (readonly [string, readonly StripRound[], unknown])[] = [
    [
      'without a page, what the window holds',
      stripRounds(turn(said('Two', 'b'), said('One', 'a', 'First')), 4, null, 2),
      [
        ['message:3', true, ['One', 'First']],
        ['message:4', false, ['Two', null]],
      ],
    ],
    [
      'the page as it was read, with the replies since',
      stripRounds(turn(said('Two', 'b', 'Second'), said('One', 'a', 'First')), 4, page, 2),
      [
        ['message:4', true, ['Two', 'Second']],
        ['choice:1', false, 'choice'],
      ],
    ],
    [
      'a message sent since comes after the card',
      stripRounds(turn(said('Three', 'c'), said('Two', 'b')), 5, page, 2),
      [
        ['choice:1', true, 'choice'],
        ['message:5', false, ['Three', null]],
      ],
    ],
    [
      'a page that holds the message already does not double it',
      stripRounds(turn(said('Two', 'b'), said('One', 'a')), 5, { ...page, seq: 4 }, 2),
      [
        ['message:5', true, ['Two', null]],
        ['choice:1', false, 'choice'],
      ],
    ],
  ];
  for (const [name, rounds, expected] of cases) assert.deepEqual(drawn(rounds), expected, name);
});

test("a reply's whole words outlive the event that brings its line", () => {
  // The text is the short line that an event also brings; words is held by the page's reply alone.
  const whole = { text: 'It is…', words: 'It is done.' };
  const page = { rounds: [{ ...message('One', 'a'), reply: whole } as const], seq: 1 };
  const replyTo = (lastTurn: LastTurn) => {
    const round = roundsNow(lastTurn, 1, page)[0]?.round;
    return round?.kind === 'message' ? round.reply : undefined;
  };
  // Same line, so the page's reply stays with its words; a differing line replaces it, and a turn
  // without a reply leaves it alone.
  assert.deepEqual(replyTo(turn(said('One', 'a', 'It is…'))), whole);
  assert.deepEqual(replyTo(turn(said('One', 'a', 'Something else'))), { text: 'Something else' });
  assert.deepEqual(replyTo(turn(said('One', 'a'))), whole);
});
