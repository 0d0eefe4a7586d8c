/*
 * Checks under which names a data folder has its stores in the keyring, and how these follow a
 * folder that was moved. The last argument of both functions stands for the person's own data
 * folder; a temporary one takes its place here, except where it is left out on purpose.
 */
import assert from 'node:assert/strict';
import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { testFolder } from '../../../../test/standins/testCore.ts';
import { writeMoveRecord } from '../../../core/folderMove/moveRecord.ts';
import { keyringStoreName, keyringStoresOf } from './keyringNames.ts';

test("only the person's own data folder has the plain name in their keyring", (t) => {
  const folder = testFolder(t);
  const [own, trial, link] = ['own', 'trial', 'link'].map((name) => join(folder, name));
  assert.ok(own && trial && link);
  for (const path of [own, trial]) mkdirSync(path);
  symlinkSync(own, link);
  const nameOf = (userDataDir: string, flavor: 'release' | 'dev' = 'release') =>
    keyringStoreName('secrets', { flavor, userDataDir }, own);
  assert.equal(nameOf(own), 'Ambrovex Secrets');
  // The link leads to `own`, so it counts as the same folder under another path.
  assert.equal(nameOf(link), 'Ambrovex Secrets');
  assert.equal(nameOf(own, 'dev'), 'Ambrovex Secrets (development)');
  assert.match(nameOf(trial), /^Ambrovex Secrets [0-9a-f]{16}$/);
  // The sixteen digits differ from folder to folder, so two trial runs don't share a store.
  assert.notEqual(nameOf(trial), nameOf(folder));
  const lock = keyringStoreName('standby-lock', { flavor: 'release', userDataDir: own }, own);
  assert.equal(lock, 'Ambrovex Standby Lock');
  // A trial run that borrows another home folder, as tests do, is none of the person's own either.
  assert.match(keyringStoreName('secrets', { flavor: 'release', userDataDir: own }), /[0-9a-f]{16}$/);
});

test('moved secrets are found under the name that their key has, and a reset takes every key of the folder', (t) => {
  const folder = testFolder(t);
  const [own, older, copy] = ['own', 'older', 'copy'].map((name) => join(folder, name));
  assert.ok(own && older && copy);
  for (const path of [own, older, copy]) mkdirSync(path);
  const nameOf = (userDataDir: string) =>
    keyringStoreName('secrets', { flavor: 'release', userDataDir }, own);
  // Read before a move is recorded, so this is the name that `older` has by its own path.
  const before = nameOf(older);
  // Both folders get the same record, but only `own` is the person's, so only it takes over the
  // name of `older`.
  for (const path of [own, copy]) writeMoveRecord(path, { state: 'done', from: older, outside: [] });
  assert.equal(nameOf(own), before);
  assert.notEqual(nameOf(copy), before, 'a copy of the folder is a trial run');
  const stores = keyringStoresOf({ flavor: 'release', userDataDir: own }, own);
  // The name taken over from `older` comes first and the plain one second, so a reset reaches
  // both; the copy has two stores in all, despite the same record.
  assert.deepEqual([stores.length, stores.slice(0, 2)], [4, [before, 'Ambrovex Secrets']]);
  assert.equal(keyringStoresOf({ flavor: 'release', userDataDir: copy }, own).length, 2);
});
