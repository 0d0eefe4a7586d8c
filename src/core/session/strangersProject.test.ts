/*
 * Puts links, a device, a pipe and huge files where a project's instructions and skills belong,
 * and checks what projectInstructions and stageSkills pass on. Cases run on fresh temporary
 * folders and need a system with mkfifo and /dev/zero.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import { stageSkills } from './projectSkills.ts';
import { INSTRUCTIONS_LIMIT, projectInstructions } from './workingCopy.ts';

const KEY = 'the captain’s key';

/** What a stranger can put in a file's place, and how much of it an agent may be given. */
const FILES: readonly (readonly [
  what: string,
  make: (path: string, folder: string) => void,
  read: string,
])[] = [
  ['a file', (path) => writeFileSync(path, 'Use tabs.'), 'Use tabs.'],
  ['a link within the project', (path) => symlinkSync(join(dirname(path), 'docs.md'), path), 'See the docs.'],
  ['a link out', (path, folder) => symlinkSync(join(folder, 'sign-in.json'), path), ''],
  ['a link to what git keeps', (path, folder) => symlinkSync(join(folder, 'project/.git/config'), path), ''],
  ['a device', (path) => symlinkSync('/dev/zero', path), ''],
  ['a pipe', (path) => execFileSync('mkfifo', [path]), ''],
  ['a circle', (path) => symlinkSync(path, path), ''],
];

// Two of the cases would hang a plain read rather than fail it: /dev/zero never ends, and opening
// a pipe waits for a writer.
test("no file of a stranger's project leads an agent out of it or holds the app up", async (t) => {
  for (const [what, make, read] of FILES) {
    const folder = testFolder(t);
    const [cwd, skill] = [join(folder, 'project'), join(folder, 'project/.claude/skills/lamp')];
    mkdirSync(join(cwd, '.git'), { recursive: true });
    mkdirSync(skill, { recursive: true });
    // Both targets exist, so an empty reading can't come from a link that leads nowhere.
    for (const path of ['sign-in.json', 'project/.git/config']) writeFileSync(join(folder, path), KEY);
    // The link within the project points to a docs.md beside itself, so the project's root and the
    // skill's folder each need one.
    for (const place of [cwd, skill]) writeFileSync(join(place, 'docs.md'), 'See the docs.');
    make(join(cwd, 'AGENTS.md'), folder);
    make(join(skill, 'SKILL.md'), folder);
    // An ignore file of the same kind must not keep the skill from being staged either.
    make(join(cwd, '.claude/skills/.gitignore'), folder);
    assert.equal(projectInstructions(cwd)?.content ?? '', read, what);
    assert.deepEqual(await stageSkills(cwd, join(folder, 'staged')), ['lamp']);
    const staged = readdirSync(join(folder, 'staged/lamp'));
    // A SKILL.md that may not be read is left out alone; the skill's folder is still staged with
    // its other file.
    assert.deepEqual(staged, read ? ['SKILL.md', 'docs.md'] : ['docs.md'], what);
    if (read) assert.equal(readFileSync(join(folder, 'staged/lamp/SKILL.md'), 'utf8'), read);
  }
});

test("a stranger's project can't fill the app's memory, nor send it round in a circle", async (t) => {
  const cwd = testFolder(t);
  // Each é takes 2 bytes, so this is 80,000 bytes for 40,000 characters. It fits the byte limit of
  // 40,001 × 3 = 120,003 and must come back uncut.
  writeFileSync(join(cwd, 'AGENTS.md'), 'é'.repeat(INSTRUCTIONS_LIMIT));
  assert.equal(projectInstructions(cwd)?.content.length, INSTRUCTIONS_LIMIT);
  // Extends the file with zero bytes to 3 GiB. The reading must still end at 40,000 characters.
  truncateSync(join(cwd, 'AGENTS.md'), 3 * 1024 ** 3);
  assert.equal(projectInstructions(cwd)?.content.length, INSTRUCTIONS_LIMIT);

  const skills = join(cwd, '.claude/skills');
  mkdirSync(join(skills, 'lamp'), { recursive: true });
  writeFileSync(join(skills, 'lamp/SKILL.md'), 'Light it.');
  writeFileSync(join(skills, 'lamp/film'), '');
  truncateSync(join(skills, 'lamp/film'), 3 * 1024 ** 3);
  // Both links lead back to the skills folder that holds them, so a walk that followed them would
  // double its paths at each level.
  for (const name of ['one', 'two']) symlinkSync('.', join(skills, name));
  symlinkSync('/usr', join(skills, 'usr'));
  const staged = join(testFolder(t), 'staged');
  // The circular links count as skills, but the one to /usr leaves the project and is dropped.
  assert.deepEqual(await stageSkills(cwd, staged), ['lamp', 'one', 'two']);
  assert.deepEqual(readdirSync(join(staged, 'lamp')), ['SKILL.md']);
});
