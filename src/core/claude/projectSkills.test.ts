import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import { stageProjectSkills } from './projectSkills.ts';

test("the client gets the working copy's skills, and added ones under names of their own", async (t) => {
  const folder = testFolder(t);
  const [cwd, into] = [join(folder, 'copy'), join(folder, 'staged')];
  const skill = (path: string, words: string) => {
    const file = join(folder, path, 'SKILL.md');
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, words);
    return dirname(file);
  };
  const added = [skill('home/release', 'mine'), skill('home/review', 'mine'), join(folder, 'gone')];
  assert.equal(await stageProjectSkills(cwd, into), undefined);
  skill('copy/.claude/skills/release', "the project's");
  assert.equal(await stageProjectSkills(cwd, into, added), into);
  const staged = ['release', 'review'].map((name) =>
    readFileSync(join(into, 'skills', name, 'SKILL.md'), 'utf8'),
  );
  assert.deepEqual(staged, ["the project's", 'mine']);

  execFileSync('mkfifo', [join(skill('copy/.claude/skills/broken', 'x'), 'pipe')]);
  await stageProjectSkills(cwd, into, added);
  assert.deepEqual(readdirSync(join(into, 'skills')), ['broken', 'release', 'review']);
  assert.deepEqual(readdirSync(join(into, 'skills/broken')), ['SKILL.md'], 'without what no copy can hold');
});
