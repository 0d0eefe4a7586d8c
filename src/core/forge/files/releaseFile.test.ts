/*
 * Builds a throwaway folder on the real file system and runs takeReleaseFile against it: one built
 * file must come back with its details and bytes, and each bad path must be refused with its own
 * words.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';
import { ForgeError } from '../failures.ts';
import { takeReleaseFile } from './releaseFile.ts';

test('a release takes plain files of the working copy, and nothing that a link leads to', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'ambrovex-release-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const copy = join(folder, 'copy');
  mkdirSync(join(copy, 'dist/empty'), { recursive: true });
  mkdirSync(join(folder, 'private'));
  writeFileSync(join(folder, 'private/key.txt'), 'secret');
  writeFileSync(join(copy, 'dist/App.DMG'), 'built');
  symlinkSync('App.DMG', join(copy, 'dist/link.dmg'));
  // The link is a folder in the middle of out/key.txt, so lstat on the whole path finds a plain
  // file; only the check after opening refuses it.
  symlinkSync(join(folder, 'private'), join(copy, 'out'));
  // Opened for reading without O_NONBLOCK, a pipe that has no writer would hang the test here.
  execFileSync('mkfifo', [join(copy, 'pipe')]);

  const { stream, ...file } = await takeReleaseFile(copy, 'dist/App.DMG');
  assert.deepEqual(file, { name: 'App.DMG', size: 5, mediaType: 'application/x-apple-diskimage' });
  // Reading to the end also closes the file handle.
  assert.equal(await text(stream), 'built');
  const refusals = {
    'missing.dmg': 'There is no missing.dmg',
    'dist/link.dmg': 'is a link',
    'out/key.txt': 'never a link',
    '../private/key.txt': 'never a link',
    [join(folder, 'private/key.txt')]: 'never a link',
    'dist/empty': 'is no plain file',
    pipe: 'is no plain file',
    'a\0b': "can't be opened",
    [`dist/${'x'.repeat(300)}`]: "can't be opened (ENAMETOOLONG)",
  };
  for (const [path, words] of Object.entries(refusals)) {
    const refused = (error: unknown) => error instanceof ForgeError && error.message.includes(words);
    await assert.rejects(takeReleaseFile(copy, path), refused, path);
  }
});
