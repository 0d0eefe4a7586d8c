/*
 * Saves and reads recovery copies through a recorded web view whose answers the test swaps between
 * steps, with real files in a test folder. Later steps rely on the files that earlier ones left
 * there.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { RecordingWebView } from '../../../../test/standins/recordingWebView.ts';
import { testFolder } from '../../../../test/standins/testCore.ts';
import { secretRecoveryFiles } from './recoveryFiles.ts';

test('a copy is saved as two files of its own, and an earlier pair stays whole', async (t) => {
  const folder = testFolder(t);
  const webView = new RecordingWebView();
  const { person } = webView;
  const files = secretRecoveryFiles(webView, () => new Date('2027-02-03'));
  const save = (words: string) => files.save(Buffer.from(`archive ${words}`), Buffer.from(`key ${words}`));
  assert.equal(await save('none'), undefined);
  // The archive gets a place and the key's dialog is dismissed. The folder stays empty because
  // both places are asked for before the first write.
  person.savePath = ({ name }) => (name.endsWith('.key') ? null : join(folder, name));
  assert.equal(await save('half'), undefined);
  assert.deepEqual(readdirSync(folder), []);

  person.savePath = ({ name }) => join(folder, name);
  // Both saves propose the same names, so the second finds them taken and moves on to -2.
  assert.deepEqual([await save('one'), await save('two')], ['saved', 'saved']);
  // A hyphen sorts before a dot, so the -2 pair comes first and the first pair sits at indexes 2
  // and 3.
  const names = readdirSync(folder).toSorted();
  assert.deepEqual(names, [
    'ambrovex-secrets-2027-02-03-2.archive',
    'ambrovex-secrets-2027-02-03-2.key',
    'ambrovex-secrets-2027-02-03.archive',
    'ambrovex-secrets-2027-02-03.key',
  ]);
  assert.deepEqual(new Set(names.map((name) => statSync(join(folder, name)).mode & 0o777)), new Set([0o600]));
  assert.equal(readFileSync(join(folder, names[3] ?? ''), 'utf8'), 'key one');

  // The key's folder doesn't exist, so opening it fails after the archive is already written.
  person.savePath = ({ name }) => join(folder, name.endsWith('.key') ? 'missing/key' : 'third');
  assert.equal(await save('three'), 'archive-only');
  assert.equal(readFileSync(join(folder, 'third'), 'utf8'), 'archive three');

  assert.equal(await files.read(), undefined);
  // Each dialog takes the next name: the archive first, then the key.
  const chosen = [names[2], names[3]];
  person.files = () => [join(folder, chosen.shift() ?? '')];
  const read = await files.read();
  assert.deepEqual(
    [read?.archive, read?.key].map((bytes) => Buffer.from(bytes ?? []).toString()),
    ['archive one', 'key one'],
  );
});
