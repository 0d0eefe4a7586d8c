/*
 * Checks on a temporary home folder which instructions and skills personalResources finds, and how
 * personalInstructionsText words them. The home is first read empty, then filled with doubles and
 * with entries that must not count.
 */
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import { personalInstructionsText, personalResources } from './personalResources.ts';

test("a person's instructions and skills are found once each, without the skill of the app's own tool", (t) => {
  const home = testFolder(t);
  const write = (path: string, text: string) => {
    mkdirSync(dirname(join(home, path)), { recursive: true });
    writeFileSync(join(home, path), text);
  };
  assert.deepEqual(personalResources(home), { instructions: [], skills: [] });
  // Differs from the next file by a line break at the end. Texts are trimmed before they are
  // compared, so the second counts as a double and the first path is kept.
  write('AGENTS.md', 'Use tabs.\n');
  write('.claude/CLAUDE.md', 'Use tabs.');
  write('.claude/settings.json', '{}');
  // Both roots get the same three folders: release counts once, from the root that is searched
  // first, and notes not at all, as it has no SKILL.md.
  for (const root of ['.agents/skills', '.claude/skills']) {
    write(`${root}/ambrovex-axi/SKILL.md`, 'The tool.');
    write(`${root}/release/SKILL.md`, 'Steps.');
    write(`${root}/notes/readme.txt`, 'No skill.');
  }
  write('.claude/skills/unique/SKILL.md', 'Steps.');
  const found = personalResources(home);
  assert.deepEqual(found.skills, [
    { name: 'release', dir: join(home, '.agents/skills/release') },
    { name: 'unique', dir: join(home, '.claude/skills/unique') },
  ]);
  assert.equal(personalInstructionsText(found), `From ${join(home, 'AGENTS.md')}:\nUse tabs.`);
});
