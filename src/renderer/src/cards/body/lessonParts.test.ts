/*
 * Plays one round of a lesson in a staged window, with a card body made of the lesson's own part
 * files. The example round in parts.md is put into the quiz, buttons are pressed inside the frame,
 * and dots, count and next button are read back after each press. The steps build on each other,
 * so their order matters. At the end the progress drawing is called directly, for a state that the
 * round doesn't reach.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { readInFrame, untilInFrame } from '../../../../../test/standins/frameDocuments.ts';
import { CALM, PageStage } from '../../../../../test/standins/page.ts';
import { bodyShape } from '../../../../shared/cardMarkup/bodyShape.ts';
import type { Card } from '../../../../shared/cards/card.ts';

const LESSONS = join(import.meta.dirname, '../../../../../resources/runbooks/lessons/lessons');
const part = (name: string) => readFileSync(join(LESSONS, name), 'utf8');

test('a round of a lesson counts what was right the first time, and its count goes with the choice', async (t) => {
  const [, round = ''] = /```json\n([\s\S]*?)```/.exec(part('parts.md')) ?? [];
  // The empty round must stand in quiz.html exactly like this: replace changes nothing when it
  // finds no match, and the quiz would then have no questions.
  const quiz = part('quiz.html').replace('{ "next": "", "items": [] }', round);
  const body = [part('board.html'), part('progress.html'), part('finish.html'), quiz].join('\n');
  assert.ok(bodyShape(body).playable);
  const card: Card = {
    ...{ id: 'card-t1-round', title: 'Forks', body, offerId: 'o', author: 'crewmate', priority: 30 },
    ...{ meta: '', status: 'ready', createdAt: 1 },
    actions: [{ id: 'next', label: 'Next round', default: true }],
  };
  const stage = new PageStage(CALM, {
    'amx:cards:list': () => [card],
    'amx:cards:thread': (cardId) => ({ cardId, messages: [] }),
  });
  t.after(() => stage.close());
  const { person, until } = await stage.open('window');
  // Listens before the first press, so that the answers the frame posts are kept for the check
  // further down.
  await person.read(`addEventListener('message', ({ data }) => (window.heard ??= []).push(data))`);
  await untilInFrame('.lesson-quiz', `document.querySelectorAll('.lesson-choices button').length === 3`);
  const inRound = (expression: string) => readInFrame('.lesson-quiz', expression);
  const press = (words: string) =>
    inRound(
      `[...document.querySelectorAll('button')].find((each) => each.textContent === '${words}').click()`,
    );
  const seen = () =>
    inRound(`[[...document.querySelectorAll('.lesson-dots i')].map((dot) => dot.className).join(' '),
      document.querySelector('.lesson-count').textContent, document.querySelector('.lesson-next').checkVisibility()]`);
  assert.deepEqual(await seen(), ['now todo', '1 of 2', false]);
  // A wrong choice leaves the question open, with no way on yet. The right one after it counts as
  // helped, not clean.
  await press('b6');
  assert.deepEqual(await seen(), ['now todo', '1 of 2', false]);
  await press('c7');
  assert.deepEqual(await seen(), ['helped todo', '1 of 2', true]);
  await press('Next question');
  assert.deepEqual(await seen(), ['helped now', '2 of 2', false]);
  await press('7');
  await press('Next question');
  assert.deepEqual(await seen(), ['helped clean', '2 of 2', false]);
  assert.equal(
    await inRound(`document.querySelector('.lesson-finish').innerText.replace(/\\n+/g, ' ')`),
    "You got 1 of 2 right the first time. Next, let's practise: forks with a knight",
  );
  await until(`heard.some(({ type, reading }) => type === 'answers' &&
    reading.answers.some(({ name, values }) => name === 'first_try' && values[0] === '1 of 2, 2 answered'))`);

  // The place counts from 0, so 3 is the fourth question. At 5, past the last, the count stays at
  // 5 and no dot is the current one.
  const drawn = await inRound(`(() => {
    const [dots, count] = [document.createElement('span'), document.createElement('span')];
    const results = [{ firstTry: true }, { firstTry: false }, { firstTry: true }];
    return [3, 5].map((current) => {
      ZWLesson.drawProgress(dots, count, results, current, 5);
      return [[...dots.children].map((dot) => dot.className).join(' '), count.textContent, dots.getAttribute('aria-label')];
    });
  })()`);
  assert.deepEqual(drawn, [
    ['clean helped clean now todo', '4 of 5', 'Question 4 of 5'],
    ['clean helped clean todo todo', '5 of 5', 'Question 5 of 5'],
  ]);
});
