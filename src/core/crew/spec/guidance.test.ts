/*
 * Checks runbookGuidance against the runbooks in resources/runbooks, with the switches held in
 * memory and copies made under a test folder. It asks for both backends and requires equal
 * answers, then follows one skill from a copied runbook into the pi loader and the staged Claude
 * plugin. The steps share one set of runbooks and switches, so their order counts: the original is
 * switched off before the skill is looked for, and its copy last.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { test } from 'node:test';
import { testFolder } from '../../../../test/standins/testCore.ts';
import { TestTasks } from '../../../../test/standins/testTasks.ts';
import type { WorkShape } from '../../../shared/records/workShape.ts';
import { stageProjectSkills } from '../../claude/projectSkills.ts';
import { createCrewmateResourceLoader } from '../../pi/resources.ts';
import { Runbooks } from '../../runbooks/runbooks.ts';
import type { TaskRepo } from '../../tasks/policies.ts';
import { runbookGuidance } from './guidance.ts';

const BUILTINS = join(import.meta.dirname, '../../../../resources/runbooks');

test('each work is told what is for it on either runtime, as the runbooks are switched, copied and changed', async (t) => {
  const folder = testFolder(t);
  let states: Readonly<Record<string, boolean>> = {};
  const runbooks = new Runbooks({
    builtins: BUILTINS,
    own: join(folder, 'own'),
    settings: {
      getRunbookStates: () => states,
      setRunbookStates: (next) => {
        states = next;
      },
    },
  });
  const home = new TestTasks();
  const guides = (shape: WorkShape, policies: Partial<TaskRepo> = {}) => {
    // Numbered by the tasks on the list, so a call made after another task was filed gets a repo
    // of its own and doesn't meet the policies of an earlier case.
    const id = `r${home.service.list().length}`;
    home.addRepo(id, id.toUpperCase(), policies);
    const task = home.file(`${id}-task`, { repoId: id, shape });
    const sources = { paths: { crewmatesDir: join(folder, 'crewmates') }, runbooks, tasks: home.service };
    return (['pi', 'claude'] as const).map((backend) => runbookGuidance(task, backend, sources));
  };
  const told = (...asked: Parameters<typeof guides>) => {
    // Takes top-level headings only: "# Pull requests" gives "Pull requests", while a line that
    // starts with "##" doesn't match.
    const [pi, claude] = guides(...asked).map(({ text, skills }) => ({
      headings: [...text.matchAll(/^# (.+)$/gm)].map(([, heading]) => heading),
      skills: skills().map((path) => basename(path)),
    }));
    assert.deepEqual(pi, claude);
    return pi;
  };
  assert.deepEqual(told({ kind: 'fix' })?.headings, [
    'Testing rules',
    'Pull requests',
    'Comments on your pull request',
    'Commit and PR naming',
  ]);
  assert.deepEqual(told({ kind: 'research' })?.headings, []);
  assert.deepEqual(told({ kind: 'review' })?.headings, ['How a review judges', 'Testing rules for a review']);
  assert.ok(told({ kind: 'fix' }, { delivery: 'queue-pr' })?.skills.includes('batch-repair'));

  const careful = { rigor: 'reviewed' } as const;
  runbooks.copy({ of: 'care', id: 'my-care', name: 'My care' });
  // With care off, the careful-change skill that is found next has to come from the copy.
  runbooks.set('care', false);
  assert.ok(told({ kind: 'fix' }, careful)?.skills.includes('careful-change'));
  // The guidance is kept for the end of the test, where its skills are asked for a second time.
  const [guidance] = guides({ kind: 'fix' }, careful);
  const folders = guidance?.skills() ?? [];
  const { getSkills } = await createCrewmateResourceLoader('', {
    ...{ cwd: folder, sessionsDir: join(folder, 'sessions') },
    skills: () => folders,
  });
  const plugin = (await stageProjectSkills(folder, join(folder, 'plugin'), folders)) ?? '';
  assert.ok(getSkills().skills.some(({ name }) => name === 'careful-change'));
  const skill = 'careful-change/SKILL.md';
  // Copying the runbook and staging it twice must leave the skill's text as it was in the
  // original.
  assert.deepEqual(
    readFileSync(join(plugin, 'skills', skill), 'utf8'),
    readFileSync(join(BUILTINS, 'care', skill), 'utf8'),
  );

  runbooks.set('my-care', false);
  // The path is remembered from before the switch. Asking the same guidance again has to come
  // before the look at the disk, because skills() is what stages the folder anew.
  const staged = folders.find((path) => basename(path) === 'careful-change') ?? '';
  assert.ok(!guidance?.skills().includes(staged));
  assert.equal(existsSync(join(staged, 'SKILL.md')), false);
});
