/*
 * Checks which tests are picked for a change, in small Git repositories made for each case. The
 * first test follows a change through imports, pages and files named in strings; the second
 * settles which main a clone is compared with. Their steps build on each other, so the order
 * matters.
 */
import assert from 'node:assert/strict';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { commit, git, repositoriesFolder, repository, write } from '../test/standins/gitRepos.ts';
import { testsOfChange } from './changedTests.ts';

test('a change runs the tests that it can reach, also through the app and its pages', () => {
  const root = repository(join(repositoriesFolder(), 'clone'), {
    'package.json': '{}',
    'scripts/pages.ts': "const entry = './src/renderer/src/main.tsx';",
    'src/renderer/src/main.tsx': "import './button.tsx';",
    'src/renderer/src/button.tsx': '',
    'src/core/bell.ts': '',
    'src/core/bell.test.ts': "import './bell.ts';",
    'src/core/types.test.ts': "import type { Bell } from './bell.ts';",
    'test/home.test.ts': "const pages = join(import.meta.dirname, '../out/pages');",
    'test/data.test.ts': "const seed = join(import.meta.dirname, '../resources/seed.json');",
    'resources/seed.json': '{}',
  });
  assert.deepEqual(testsOfChange(root), []);

  git(root, 'switch', '-q', '-c', 'mine');
  commit(root, { 'src/renderer/src/button.tsx': "import './icon.tsx';" });
  // The way leads from the button through main.tsx and scripts/pages.ts to the test that names
  // out/pages.
  assert.deepEqual(testsOfChange(root), ['test/home.test.ts']);

  // From here on nothing is committed: a deleted, a changed and an untracked file must count as
  // well. types.test.ts stays out, as it imports just a type.
  rmSync(join(root, 'resources/seed.json'));
  write(join(root, 'src/core/bell.ts'), 'export interface Bell {}');
  write(join(root, 'src/core/new.test.ts'), '');
  assert.deepEqual(testsOfChange(root).toSorted(), [
    'src/core/bell.test.ts',
    'src/core/new.test.ts',
    'test/data.test.ts',
    'test/home.test.ts',
  ]);

  write(join(root, 'package-lock.json'), '{}');
  // The lock file concerns all tests, so types.test.ts joins the four above.
  assert.equal(testsOfChange(root).length, 5);
});

test("a commit on a clone's own main is a change until it is pushed, and below it only what a branch adds", () => {
  const origin = repository(join(repositoriesFolder(), 'origin'), {
    'package.json': '{}',
    'scripts/a.test.ts': '',
    'src/b.test.ts': '',
    'test/c.test.ts': '',
    'resources/d.test.ts': '',
  });
  const clone = join(repositoriesFolder(), 'clone');
  git(origin, 'clone', '-q', origin, clone);
  commit(clone, { 'src/b.test.ts': '//' });
  assert.deepEqual(testsOfChange(clone), ['src/b.test.ts']);
  git(clone, 'switch', '-q', '-c', 'mine');
  commit(clone, { 'test/c.test.ts': '//' });
  // The local main is now the nearest base, so its unpushed change to b.test.ts no longer counts.
  assert.deepEqual(testsOfChange(clone), ['test/c.test.ts']);
  git(clone, 'switch', '-q', 'main');
  // Sets the clone's record of origin's main to its own, as a push would.
  git(clone, 'update-ref', 'refs/remotes/origin/main', 'main');
  assert.deepEqual(testsOfChange(clone), []);
});
