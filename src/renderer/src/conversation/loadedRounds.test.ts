/*
 * Checks how pages of the conversation are joined and how a day is put into words. Each page is
 * spelled as a string with one letter for a round, so a joined result can be read and compared as
 * a word.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setComputerLocale } from '../../../shared/i18n/language.ts';
import type { ConversationPage, ConversationRound } from '../../../shared/records/conversation.ts';
import { dayWords } from './dayWords.ts';
import { type LoadedRounds, withNewest, withOlder } from './loadedRounds.ts';

/**
 * 'cde' gives three messages with the ids c, d and e, in that order.
 */
const page = (ids: string, more: boolean): ConversationPage => ({
  rounds: [...ids].map((id): ConversationRound => ({ kind: 'message', id, at: 1, you: id, reply: null })),
  more,
});
const idsOf = ({ rounds }: LoadedRounds) => rounds.map(({ id }) => id).join('');

test('the newest rounds join what was read, and take its place where there is a gap', () => {
  const first = withNewest(undefined, page('cde', true), 1);
  const whole = withOlder(first, page('ab', false));
  // The pages so far make 'abcde' with nothing older left. 'def' meets it at d, so abc is kept,
  // and so is the older answer about more. 'xyz' meets it nowhere and 'abcdef' meets it at its
  // very start, so both pages are taken whole, with their own more.
  const cases = [
    [withNewest(whole, page('def', true), 2), 'abcdef', false],
    [withNewest(whole, page('xyz', true), 2), 'xyz', true],
    [withNewest(whole, page('abcdef', true), 2), 'abcdef', true],
    [withNewest(whole, page('', false), 2), '', false],
  ] as const;
  for (const [loaded, ids, more] of cases) assert.deepEqual([idsOf(loaded), loaded.more], [ids, more]);
});

test('a day is named as the reader would', () => {
  setComputerLocale('en-GB');
  const now = new Date(2026, 0, 1, 9).getTime();
  const cases = [
    [new Date(2026, 0, 1, 0, 1), 'Today'],
    [new Date(2025, 11, 31, 23, 59), 'Yesterday'],
    [new Date(2025, 11, 30, 23, 59), 'Tuesday, 30 December 2025'],
  ] as const;
  for (const [day, words] of cases) assert.equal(dayWords(day.getTime(), now), words);
  // A day in the year of now goes without its year, even five months on.
  assert.equal(
    dayWords(new Date(2026, 0, 1).getTime(), new Date(2026, 5, 1).getTime()),
    'Thursday 1 January',
  );
});
