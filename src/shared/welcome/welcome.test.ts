/*
 * Checks that labels are placed by shares of the picture's size, and that the welcome saved in
 * English can be drawn again in another language. The en-XA messages load before the tests because
 * the last assertion draws the note in that language.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bodyShape } from '../cardMarkup/bodyShape.ts';
import { inLanguage } from '../i18n/language.ts';
import { loadLanguage } from '../i18n/speakLanguage.ts';
import { PICTURE, placeStyle } from './picture.ts';
import { WELCOME_NOTE, WELCOME_STARTERS, welcomeNote } from './welcomeNote.ts';

await loadLanguage('en-XA');

test('a label keeps its place over the picture at every size', () => {
  const { width, height } = PICTURE;
  // At 960 by 300 the label is 96 wide around (240, 75): left is (240 - 48) / 960 = 20%, top is
  // (75 - 48) / 300 = 9%.
  assert.equal(
    placeStyle({ x: width / 4, y: height / 4, size: width / 10 }),
    `left: 20%; top: ${Math.round((0.25 - width / height / 20) * 10_000) / 100}%; width: 10%; aspect-ratio: 1`,
  );
});

test('the welcome is saved in English and drawn in the language of the window', () => {
  assert.equal(WELCOME_NOTE.title, 'How we work');
  assert.equal(bodyShape(WELCOME_NOTE.body).playable, true);
  for (const { words } of WELCOME_STARTERS)
    assert.match(words(), / $/, 'the captain writes on after the words');
  assert.ok(WELCOME_NOTE.body.includes('data-amx-draft="Start a new project called "'));
  assert.deepEqual(inLanguage('en', welcomeNote), WELCOME_NOTE);
  assert.notEqual(inLanguage('en-XA', welcomeNote).title, WELCOME_NOTE.title);
});
