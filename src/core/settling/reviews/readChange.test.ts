/*
 * Checks in a git repository that merging main into a branch leaves the digests of readChange as
 * they were, and that differingPaths names just the paths whose effect changed afterwards.
 */
import assert from 'node:assert/strict';
import { rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { commit, git, repositoriesFolder, repository } from '../../../../test/standins/gitRepos.ts';
import { differingPaths, readChange } from './readChange.ts';

const folder = repositoriesFolder();
/**
 * Both ends count: lines(1, 3) gives three lines.
 */
const lines = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, at) => `line ${from + at}\n`).join('');

test('an update leaves the reading of a change as it was, and whatever else moved is named', async () => {
  const files = {
    'page.txt': lines(1, 40),
    'seed.sql': '-- keep\nselect 1;\n',
    'latin.txt': '',
    old: 'old\n',
  };
  const dir = repository(join(folder, 'web'), files);
  git(dir, 'checkout', '-q', '-b', 'work');
  // This byte alone is not valid UTF-8, so the file has to be compared by its blob.
  writeFileSync(join(dir, 'latin.txt'), Buffer.from([0xe9]));
  const page = `${lines(1, 30)}mine\n${lines(32, 40)}`;
  const approved = commit(dir, { 'page.txt': page, 'ümlaut\n': 'new', 'seed.sql': '-- keep\nselect 2;\n' });
  git(dir, 'checkout', '-q', 'main');
  // A new first line on main moves the changed line from 31 to 32, which must not alter its
  // digest.
  commit(dir, { 'page.txt': `first\n${lines(1, 40)}`, 'beside.txt': 'somebody else' });
  git(dir, 'checkout', '-q', 'work');
  git(dir, 'merge', '-q', '-m', 'Bring up to date', 'main');
  const read = (head: string) => readChange(dir, 'main', head);
  const before = await read(approved);
  const updated = await read(git(dir, 'rev-parse', 'HEAD'));
  assert.deepEqual(Object.keys(before.paths).toSorted(), ['latin.txt', 'page.txt', 'seed.sql', 'ümlaut\n']);
  assert.deepEqual(differingPaths(before, updated), []);

  // Lines that read like the headings of a patch, letters that no text shows, and another kind of file.
  writeFileSync(join(dir, 'latin.txt'), Buffer.from([0xe8]));
  rmSync(join(dir, 'old'));
  symlinkSync('page.txt', join(dir, 'old'));
  // Dropping "-- keep" shows in the patch as "--- keep", which must not be taken for a heading.
  const changed = await read(commit(dir, { 'seed.sql': 'select 2;\n' }));
  assert.deepEqual(differingPaths(updated, changed), ['latin.txt', 'old', 'seed.sql']);
});
