import assert from 'node:assert/strict';
import { existsSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { write } from '../../../test/standins/gitRepos.ts';
import { testFolder } from '../../../test/standins/testCore.ts';
import type { RunbookWork } from '../../shared/records/runbook.ts';
import { requireNamed } from '../git/naming.ts';
import { Runbooks } from './runbooks.ts';

const WORK: RunbookWork = {
  project: 'web',
  backend: 'pi',
  kind: 'fix',
  place: 'project',
  delivery: 'direct-pr',
  care: 'standard',
};
const NAMING = {
  pattern: '^(fix|chore): ',
  message: 'Begin with fix or chore.',
  compose: 'chore: {summary}',
};

function world(t: TestContext) {
  const folder = testFolder(t);
  const place = (...path: readonly string[]) => join(folder, ...path);
  let states: Readonly<Record<string, boolean>> = {};
  const runbook = (
    id: string,
    manifest: object,
    files: Readonly<Record<string, string>> = {},
    where = 'builtins',
  ) => {
    const words = { id, name: id, description: '', author: 'Ambrovex', version: '1.0.0', ...manifest };
    write(place(where, id, 'runbook.json'), JSON.stringify(words));
    for (const [name, text] of Object.entries(files)) write(place(where, id, name), text);
  };
  const open = () =>
    new Runbooks({
      builtins: place('builtins'),
      own: place('own'),
      settings: {
        getRunbookStates: () => states,
        setRunbookStates: (next) => {
          states = next;
        },
      },
    });
  return { place, runbook, open };
}

test('each kind of work is told what is for it, by the runbooks that are on', (t) => {
  const { runbook, open } = world(t);
  runbook('sequences', { steerwright: 's.md' }, { 's.md': '# Common workflows\n' });
  runbook('programs', { steerwright: 'p.md' }, { 'p.md': '# Programs' });
  const crew = [
    { file: 'crew.md', when: { kind: ['fix', 'implement'], place: ['project'] } },
    { file: 'review.md', when: { kind: ['review'] } },
  ];
  const skills = [{ folder: 'skills/careful' }];
  runbook(
    'testing',
    { crew, skills },
    {
      'crew.md': 'Test it.',
      'review.md': 'Judge it.',
      'skills/careful/SKILL.md': 'Carefully.',
      'skills/careful/tool.js': 'source code',
      'skills/careful/parts/quiz.html': '<p>',
    },
  );
  runbook('batches', { startsOff: true, crew: [{ file: 'c.md' }] }, { 'c.md': 'Batched.' });
  const runbooks = open();
  assert.deepEqual(runbooks.crewSections(WORK), ['Test it.']);
  assert.deepEqual(runbooks.crewSections({ ...WORK, kind: 'review', place: 'personal' }), ['Judge it.']);
  const [skill] = runbooks.crew(WORK).skills;
  assert.deepEqual(
    [skill?.name, Object.keys(skill?.files ?? {}).toSorted()],
    ['careful', ['SKILL.md', 'parts/quiz.html']],
  );

  const { text, sha } = runbooks.steerwright();
  assert.equal(text, '# Common workflows\n\n# Programs');
  runbooks.set('sequences', false);
  assert.equal(open().steerwright().text, '# Programs');
  runbooks.set('sequences', true);
  assert.deepEqual(runbooks.steerwright(), { text, sha });
  assert.throws(() => runbooks.set('nothing', true), /not available/);
  assert.equal(runbooks.list().find(({ id }) => id === 'batches')?.enabled, false);
});

test('one naming rule holds, the newest that was turned on, and none that hangs', (t) => {
  const { runbook, open } = world(t);
  runbook('naming', { naming: NAMING, crew: [{ file: 'g.md' }] }, { 'g.md': 'Name it so.' });
  const runbooks = open();
  const rule = () => runbooks.naming() ?? null;
  assert.throws(
    () => requireNamed('Mend it', 'title', rule()),
    /does not follow the naming runbook\. Begin with fix/,
  );
  runbook('ours', { naming: { ...NAMING, pattern: '^SHOP-' } }, {}, 'own');
  runbooks.set('ours', true);
  assert.deepEqual(
    runbooks.list().map(({ enabled }) => enabled),
    [false, true],
  );
  assert.deepEqual(runbooks.crewSections(WORK), []);
  assert.equal(requireNamed('SHOP-4 Mend it', 'title', rule()), 'SHOP-4 Mend it');
  runbooks.set('ours', false);
  assert.equal(rule(), null);

  runbook('slow', { naming: { ...NAMING, pattern: '^(a+)+$' } }, {}, 'own');
  runbooks.set('slow', true);
  const name = `${'a'.repeat(60)}!`;
  assert.equal(requireNamed(name, 'title', rule()), name);
  assert.equal(rule(), null);
  assert.match(runbooks.list().find(({ id }) => id === 'slow')?.error ?? '', /takes too long/);
});

test('a runbook that reaches out of its folder, can not be read or takes another id is shown with why, and not served', (t) => {
  const { place, runbook, open } = world(t);
  write(place('secret.md'), 'The key is under the mat.');
  runbook('testing', { crew: [{ file: 'crew.md' }] }, { 'crew.md': 'Test it.' });
  runbook('out', { steerwright: '../../secret.md' }, {}, 'own');
  runbook('linked', { steerwright: 'link.md' }, {}, 'own');
  symlinkSync(place('secret.md'), place('own', 'linked', 'link.md'));
  runbook('code', { steerwright: 'run.ts' }, { 'run.ts': 'code' }, 'own');
  write(place('own', 'broken', 'runbook.json'), '{');
  runbook('testing', { steerwright: 'x.md' }, { 'x.md': 'Mine.' }, 'own');
  const runbooks = open();
  assert.equal(runbooks.steerwright().text, '');
  const errors = Object.fromEntries(
    runbooks
      .list()
      .filter(({ source }) => source === 'yours')
      .map(({ id, error }) => [id, error]),
  );
  assert.match(errors.out ?? '', /must stay inside their folder/);
  assert.match(errors.linked ?? '', /must stay inside their folder/);
  assert.match(errors.code ?? '', /no file of guidance/);
  assert.match(errors.broken ?? '', /can't be used/);
  assert.match(errors.testing ?? '', /already taken/);
});

test('a copy of a built-in holds all of it, and is the person’s own', (t) => {
  const { place, runbook, open } = world(t);
  runbook(
    'lessons',
    { skills: [{ folder: 'skills/lessons' }] },
    {
      'skills/lessons/SKILL.md': 'Teach.',
      'skills/lessons/quiz.html': '<p>Quiz</p>',
    },
  );
  const runbooks = open();
  const folder = runbooks.copy('lessons', { id: 'my-lessons', name: 'My lessons' });
  assert.equal(readFileSync(join(folder, 'skills/lessons/quiz.html'), 'utf8'), '<p>Quiz</p>');
  const mine = runbooks.list().find(({ id }) => id === 'my-lessons');
  assert.deepEqual([mine?.name, mine?.source, mine?.path], ['My lessons', 'yours', folder]);
  assert.throws(() => runbooks.copy('lessons', { id: 'my-lessons', name: 'Again' }), /already taken/);
  writeFileSync(place('own', 'my-lessons', 'skills/lessons/SKILL.md'), 'Teach me.');
  runbooks.set('lessons', false);
  assert.equal(String(runbooks.crew(WORK).skills[0]?.files['SKILL.md']), 'Teach me.');
  assert.ok(existsSync(place('builtins', 'lessons')));
});
