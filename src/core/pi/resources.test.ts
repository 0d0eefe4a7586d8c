import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { NO_SHELL } from '../../../test/standins/noShell.ts';
import { startPiWorld } from '../../../test/standins/piWorld.ts';
import { createCrewmateResourceLoader } from './resources.ts';

function newFolder(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'pi-resources-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/**
 * The returned path is also the `filePath` to expect where a skill is loaded straight from its
 * folder, without staging.
 */
function addSkill(cwd: string, root: string, name: string, steps = 'Steps.'): string {
  const folder = join(cwd, root, name);
  mkdirSync(folder, { recursive: true });
  const path = join(folder, 'SKILL.md');
  writeFileSync(path, `---\nname: ${name}\ndescription: How to ${name}.\n---\n${steps}\n`);
  return path;
}

test('the first folder that holds a skill wins, and a reload reads them afresh', async (t) => {
  const [cwd, sessionsDir] = [newFolder(t), newFolder(t)];
  // No file to read instructions from, and so none.
  mkdirSync(join(cwd, 'AGENTS.md'));
  addSkill(cwd, '.agents/skills', 'release', 'Theirs.');
  const loader = await createCrewmateResourceLoader('You are crew.', { cwd, sessionsDir });
  // The file ends in a line break, so splitting leaves an empty last piece and `at(-2)` is the
  // line of steps. That line tells the two skills named release apart.
  const read = () =>
    loader
      .getSkills()
      .skills.map(({ name, filePath }) => [name, readFileSync(filePath, 'utf8').split('\n').at(-2)]);
  assert.deepEqual(read(), [['release', 'Theirs.']]);
  addSkill(cwd, '.claude/skills', 'release', 'Ours.');
  addSkill(cwd, '.agents/skills', 'review');
  // Still the old list: `getSkills` hands out what the last `reload` built.
  assert.deepEqual(read(), [['release', 'Theirs.']]);
  await loader.reload();
  assert.deepEqual(read(), [
    ['release', 'Ours.'],
    ['review', 'Steps.'],
  ]);
});

test("the working copy's skill outranks the person's own, and that one a runbook's", async (t) => {
  const [cwd, sessionsDir, home, runbook] = [newFolder(t), newFolder(t), newFolder(t), newFolder(t)];
  const own = addSkill(home, '.claude/skills', 'lessons');
  const others = ['lessons', 'release'].map((name) => addSkill(runbook, 'skills', name));
  const skills = () => [own, ...others].map(dirname);
  const loader = await createCrewmateResourceLoader('You are crew.', { cwd, sessionsDir, skills });
  const paths = () => loader.getSkills().skills.map(({ filePath }) => filePath);
  // The folders rank in the order given, so `own` takes the name lessons and the runbook is left
  // with release.
  assert.deepEqual(paths(), [own, others[1]]);
  addSkill(cwd, '.claude/skills', 'lessons');
  await loader.reload();
  // The winner's path lies under the sessions folder, because the working copy's skills are staged
  // there before they are loaded.
  assert.deepEqual(paths(), [join(sessionsDir, 'project-skills/lessons/SKILL.md'), others[1]]);
});

test('a crewmate reads what its working copy says, a seat only its own words, and both leave the home alone', async (t) => {
  const home = newFolder(t);
  const before = process.env.HOME;
  process.env.HOME = home;
  t.after(() => {
    process.env.HOME = before;
  });
  const cwd = newFolder(t);
  writeFileSync(join(cwd, 'AGENTS.md'), 'Use tabs here.');
  addSkill(cwd, '.claude/skills', 'release');
  const { factory, binding, model, server } = await startPiWorld(t, newFolder(t));
  const common = { binding, model, cwd, sessionsDir: newFolder(t), tools: [] };
  const crewmate = await factory.open({
    ...common,
    role: 'crewmate',
    owner: 't1',
    instructions: { base: 'You are crew.' },
    commands: NO_SHELL,
  });
  t.after(() => crewmate.dispose());
  await crewmate.prompt('hello');
  const read = server.requests.at(-1)?.system ?? '';
  assert(
    read.startsWith('You are crew.') && read.includes('Use tabs here.') && read.includes('How to release.'),
  );

  const seat = await factory.open({
    ...common,
    role: 'seat',
    owner: 's1',
    instructions: { base: 'You steer.' },
  });
  t.after(() => seat.dispose());
  await seat.prompt('hello');
  // An exact match, so neither AGENTS.md nor the skill in the shared `cwd` got in.
  assert.equal(server.requests.at(-1)?.system, 'You steer.');
  seat.serveInstructions?.({ text: 'Speak of ships.', sha: 'a1' });
  await seat.prompt('and now?');
  const last = server.requests.at(-1);
  // The three turns are the greeting, its answer and the new question: changed instructions do not
  // start the conversation anew.
  assert.deepEqual([last?.system, last?.turns.length], ['You steer.\n\nSpeak of ships.', 3]);
  assert.deepEqual(readdirSync(home), []);
});
