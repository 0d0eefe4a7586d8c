/*
 * Checks the search for Git for Windows without touching a real disk or program: the probe answers
 * from lists of folders that each case gives.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findWindowsGit } from './windowsGit.ts';

const env = { LOCALAPPDATA: 'C:\\Users\\me\\AppData\\Local', ProgramFiles: 'C:\\Program Files' };
const OWN = 'C:\\Users\\me\\AppData\\Local\\Programs\\Git';
const SHARED = 'C:\\Program Files\\Git';

/** Answers with whole installations at `whole`, of which those in `broken` do not run. */
function find(whole: readonly string[], broken: readonly string[] = [], onPath?: string) {
  const files = whole.flatMap((root) => [`${root}\\cmd\\git.exe`, `${root}\\bin\\bash.exe`]);
  return findWindowsGit(env, {
    ...(onPath === undefined ? {} : { onPath }),
    exists: (path) => files.includes(path),
    version: async (git) => (broken.some((root) => git.startsWith(root)) ? undefined : '2.54.0'),
  });
}

test('the first whole Git for Windows that runs is taken', async () => {
  assert.deepEqual(await find([SHARED]), {
    root: SHARED,
    git: `${SHARED}\\cmd\\git.exe`,
    bash: `${SHARED}\\bin\\bash.exe`,
    version: '2.54.0',
  });
  // The order in this list plays no part: the folder under LOCALAPPDATA is tried before the one
  // under ProgramFiles.
  assert.equal((await find([SHARED, OWN]))?.root, OWN);
  assert.equal((await find([SHARED, OWN], [OWN]))?.root, SHARED);
  // Both paths lead back to D:\Git. Two folders up from the second lies mingw64, so the search
  // steps up once more.
  for (const place of ['cmd\\git.exe', 'mingw64\\bin\\git.exe']) {
    assert.equal((await find(['D:\\Git', OWN], [], `D:\\Git\\${place}`))?.root, 'D:\\Git');
  }
  assert.equal(await find([OWN], [OWN]), undefined);
  assert.equal(await find([]), undefined);
});
