/*
 * Opens the page in a browser that asks for Arabic and checks that the document's language and
 * direction follow the query of its address instead.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CALM, PageStage } from '../../../../test/standins/page.ts';
import type { HomeAnswers } from '../../../../test/standins/standInHome.ts';
import { presetKeymap } from '../../../shared/records/keymap.ts';

const answers: HomeAnswers = {
  'amx:settings:appearance:get': () => ({ theme: 'dark' }),
  'amx:settings:keys:get': () => ({ saved: presetKeymap('vim'), unreadable: false }),
  'amx:cards:list': () => [],
};

test('the window speaks as its program does, whatever the browser speaks', async (t) => {
  const stage = new PageStage([...CALM, '--accept-lang=ar'], answers);
  t.after(() => stage.close());
  const spoken = async (asked: string) => {
    const { person } = await stage.open('window', asked);
    return person.read(
      '[navigator.language, document.documentElement.lang, document.documentElement.dir].join()',
    );
  };
  // English text runs left to right although the browser itself reports ar.
  assert.equal(await spoken('?locale=en-GB'), 'ar,en,ltr');
  // With both given, language wins over locale: the document says en-XA, not en.
  assert.equal(await spoken('?locale=en-GB&language=en-XA'), 'ar,en-XA,ltr');
});
