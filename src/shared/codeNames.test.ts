/*
 * Pins how names of both editions are read and how they are written in one spelling: channels,
 * hooks, classes, module scopes, app bundles and service labels. Each test calls the pure
 * functions directly, with plain name and value pairs standing for an element's attributes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  channelIn,
  hasHook,
  hasHookClass,
  hookSelector,
  hookValue,
  ownChannel,
  ownHostModule,
  readSpellings,
  spellingFor,
  spellingOfMacApp,
  workLabels,
} from './codeNames.ts';

test('a channel is read in both spellings and written as the client reads it', () => {
  assert.equal(ownChannel('zw:cards:act'), 'amx:cards:act');
  assert.equal(ownChannel('amx:cards:act'), 'amx:cards:act');
  assert.equal(channelIn('amx:cards:act', 'zw'), 'zw:cards:act');
  assert.equal(channelIn('amx:cards:act', 'amx'), 'amx:cards:act');
  // Computers of every version take these orders under their first name only.
  assert.equal(ownChannel('zw:steerwright:update'), 'zw:steerwright:update');
  assert.equal(channelIn('zw:steerwright:update-download', 'amx'), 'zw:steerwright:update-download');
});

test('a name that only begins like the short name has no spelling', () => {
  // The short name counts only with ":" or "-" right after it.
  assert.equal(spellingFor('zwischen'), undefined);
  assert.equal(spellingFor('zw-facts'), 'zw');
  assert.deepEqual(readSpellings('amx-facts'), ['amx-facts', 'zw-facts']);
  assert.deepEqual(readSpellings('zw-facts'), ['amx-facts', 'zw-facts']);
});

test('a hook is found in either spelling, and this app’s wins', () => {
  const older = [{ name: 'data-zw-demo', value: 'a.mp4' }];
  const both = [...older, { name: 'data-amx-demo', value: 'b.mp4' }];
  assert.equal(hookValue(older, 'demo'), 'a.mp4');
  // The older attribute comes first in the list, yet loses: the search goes by spelling, not by
  // the attributes' order.
  assert.equal(hookValue(both, 'demo'), 'b.mp4');
  assert.equal(hasHook(older, 'part'), false);
  // An empty value still means the hook is there; only undefined means it is absent.
  assert.equal(hasHook([{ name: 'data-amx-expand', value: '' }], 'expand'), true);
  assert.equal(hasHookClass([{ name: 'class', value: 'wide zw-pictures' }], 'pictures'), true);
  // Classes are compared whole after splitting at whitespace, so a longer name doesn't match.
  assert.equal(hasHookClass([{ name: 'class', value: 'zw-pictures-not' }], 'pictures'), false);
  // The quote in the value gets a backslash, or it would end the selector's string early.
  assert.equal(hookSelector('task', 'a"b'), ':is([data-amx-task="a\\"b"], [data-zw-task="a\\"b"])');
});

test('a panel’s import of the app’s modules is known under both scopes', () => {
  assert.equal(ownHostModule('@zw3000/ui'), '@ambrovex/ui');
  assert.equal(ownHostModule('@ambrovex/contracts'), '@ambrovex/contracts');
  assert.equal(ownHostModule('react'), undefined);
});

test('apps and background services are told apart by edition and flavour', () => {
  assert.equal(spellingOfMacApp('/Applications/Ambrovex.app/'), 'amx');
  assert.equal(spellingOfMacApp('Steerwright 3000.app'), 'zw');
  assert.equal(spellingOfMacApp('/Applications/Other.app'), undefined);
  // Two editions times two flavours; the set would shrink below four if any two services shared a
  // label.
  assert.equal(new Set([...workLabels('release'), ...workLabels('dev')]).size, 4);
});
