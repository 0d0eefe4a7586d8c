/*
 * Checks the runbooks against real folders on disk: what each kind of work is told, that a single
 * naming rule holds, that a faulty runbook is listed with its reason but not served, and that the
 * shipped built-ins fit the tools of the crewmates. Most tests make a world, write runbooks into
 * its two places and open it, while the last reads the real resources. The switches live in a
 * variable of the world, so opening it again acts like a restart with the same settings.
 */
import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { write } from '../../../test/standins/gitRepos.ts';
import { testFolder } from '../../../test/standins/testCore.ts';
import type { RunbookWork } from '../../shared/records/runbook.ts';
import { presentationCommitMessage } from '../../shared/story/commitMessage.ts';
import { namedSubject, requireNamed } from '../git/naming.ts';
import { CREWMATE_TOOLS } from '../tools/crewmateTools.ts';
import { parameterSchema } from '../tools/parameterSchema.ts';
import { Runbooks } from './runbooks.ts';
import { viewingCopy } from './viewingCopy.ts';

/**
 * The base case. Tests spread it and change just the fields whose effect they look at.
 */
const WORK: RunbookWork = {
  project: 'web',
  backend: 'pi',
  kind: 'fix',
  place: 'project',
  delivery: 'direct-pr',
  care: 'standard',
};
const BUILTINS = join(import.meta.dirname, '../../../resources/runbooks');
/** The steerwright's tools and what they take, as its passages name them, and what a lesson's card answers. */
const OTHER_NAMES = ['left_running', 'skipped_plan_because', 'review_of', 'personal_ui', 'first_try'];
/**
 * The composed name has to match the pattern, or readRunbook refuses the runbook: here "chore:
 * merge 2 approved changes" does. A test that swaps the pattern alone brings that fault about.
 */
const NAMING = {
  pattern: '^(fix|chore): ',
  message: 'Begin with fix or chore.',
  compose: 'chore: {summary}',
};

/**
 * Calling runbook again with the same id rewrites its manifest on disk, also under runbooks that
 * are already open.
 */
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
    // The manifest is spread last, so a test can replace any of these defaults, as the runbook
    // "programs" does with its name.
    const words = { id, name: id, description: '', author: 'Ambrovex', version: '1.0.0', ...manifest };
    write(place(where, id, 'runbook.json'), JSON.stringify(words));
    for (const [name, text] of Object.entries(files)) write(place(where, id, name), text);
  };
  // Each call starts afresh over the same folders and switches, so whatever carries over was
  // stored and not just remembered.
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
  runbook('programs', { steerwright: 'p.md', name: 'Programs' }, { 'p.md': 'Five places or more.' });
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
  // Its crew entry sets no condition, so nothing but startsOff keeps "Batched." out of the
  // sections below.
  runbook('batches', { startsOff: true, crew: [{ file: 'c.md' }] }, { 'c.md': 'Batched.' });
  const runbooks = open();
  assert.deepEqual(runbooks.crewSections(WORK), ['Test it.']);
  // The entry for reviews names no place, so a personal one doesn't keep it out.
  assert.deepEqual(runbooks.crewSections({ ...WORK, kind: 'review', place: 'personal' }), ['Judge it.']);
  const [skill] = runbooks.crew(WORK).skills;
  // The script in the skill's folder is missing here because readSkill takes only files that
  // isGuidance accepts. Paths are relative to the skill and use forward slashes on every platform.
  assert.deepEqual(
    [skill?.name, Object.keys(skill?.files ?? {}).toSorted()],
    ['careful', ['SKILL.md', 'parts/quiz.html']],
  );

  const { text, sha } = runbooks.steerwright();
  // A passage that brings its own heading keeps it; the other has none, so the name of its runbook
  // is set above it.
  assert.equal(text, '# Common workflows\n\n# Programs\n\nFive places or more.');
  runbooks.set('sequences', false);
  assert.equal(open().steerwright().text, '# Programs\n\nFive places or more.');
  runbooks.set('sequences', true);
  // Off and on again gives the same text in the same order, and so the same sha.
  assert.deepEqual(runbooks.steerwright(), { text, sha });
  assert.throws(() => runbooks.set('nothing', true), /not available/);
  assert.equal(runbooks.list().find(({ id }) => id === 'batches')?.enabled, false);
});

test('one naming rule holds, the newest that was turned on, and none that hangs', (t) => {
  const { runbook, open } = world(t);
  runbook('naming', { naming: NAMING, crew: [{ file: 'g.md' }] }, { 'g.md': 'Name it so.' });
  const runbooks = open();
  // Asked anew each time, because switches and edits on disk both change the answer.
  const rule = () => runbooks.naming() ?? null;
  assert.throws(
    () => requireNamed('Mend it', 'title', rule()),
    /does not follow the naming runbook\. Begin with fix/,
  );
  runbook(
    'ours',
    { naming: { ...NAMING, pattern: '^SHOP-', compose: 'SHOP-0 {summary}', footers: ['Refs:'] } },
    {},
    'own',
  );
  runbooks.set('ours', true);
  // Turning on the second rule has turned off the first, and the crew passage of that runbook goes
  // with it.
  assert.deepEqual(
    runbooks.list().map(({ enabled }) => enabled),
    [false, true],
  );
  assert.deepEqual(runbooks.crewSections(WORK), []);
  assert.equal(requireNamed('SHOP-4 Mend it', 'title', rule()), 'SHOP-4 Mend it');
  const story = {
    whatChanged: ['It is mended.'],
    projectText: 'Closes #3\nRefs: SHOP-4\nBREAKING CHANGE: none',
  };
  // Only footers that the rule names are kept: "Refs: SHOP-4" stays, while the "Closes" and
  // "BREAKING CHANGE" lines fall away.
  assert.equal(presentationCommitMessage(story, rule()?.footers), 'It is mended.\n\nRefs: SHOP-4');
  runbooks.set('ours', false);
  // The rule that was displaced earlier does not come back by itself.
  assert.equal(rule(), null);

  // The composed name takes the quick second branch, so the runbook reads as usable. Only a name
  // that enters the first branch shows how slow the pattern is.
  runbook('slow', { startsOff: true, naming: { ...NAMING, pattern: '^(?:(a+)+|chore: .*)$' } }, {}, 'own');
  runbooks.set('slow', true);
  // A run of 60 letters can be split into groups in 2^59 ways, and the "!" at the end makes each
  // of them fail, so backtracking doesn't finish in any useful time.
  const name = `${'a'.repeat(60)}!`;
  // A name that can't be decided in time is let through, so a bad pattern doesn't block work. From
  // then on the runbook carries an error and gives no rule.
  assert.equal(requireNamed(name, 'title', rule()), name);
  assert.equal(rule(), null);
  const errorOf = (id: string) => runbooks.list().find((one) => one.id === id)?.error;
  assert.match(errorOf('slow') ?? '', /takes too long/);
  runbook('slow', { startsOff: true, naming: { ...NAMING, pattern: '^chore\\: ' } }, {}, 'own');
  assert.equal(errorOf('slow'), undefined, 'once its pattern is mended');
  // The switch was never turned off, so the mended rule holds again without another call of set.
  assert.throws(() => requireNamed(name, 'title', rule()), /does not follow/);
});

test('a naming runbook that the person writes or copies holds in the place of the one before, also for what crewmates read', (t) => {
  const { runbook, open } = world(t);
  runbook('naming', { naming: NAMING, crew: [{ file: 'g.md' }] }, { 'g.md': 'Name it so.' });
  const runbooks = open();
  runbooks.copy({ of: 'naming', id: 'ours', name: 'Ours' });
  const on = () => runbooks.list().flatMap(({ id, enabled }) => (enabled ? id : []));
  // Copying turned the copy on and the original off. Were both on, the same passage would be told
  // twice.
  assert.deepEqual([on(), runbooks.crewSections(WORK)], [['ours'], ['Name it so.']]);
  runbooks.set('ours', false);
  assert.deepEqual(on(), [], 'nothing is turned on that nobody asked for');
  runbooks.set('naming', true);
  assert.deepEqual(on(), ['naming']);
});

test('a runbook that reaches out of its folder, can not be read or takes another id is shown with why, and not served', (t) => {
  const { place, runbook, open } = world(t);
  write(place('secret.md'), 'The key is under the mat.');
  runbook('testing', { crew: [{ file: 'crew.md' }] }, { 'crew.md': 'Test it.' });
  // From own/out, two steps up lead to the world's folder, where the secret file does exist. The
  // refusal is therefore about the place and not about a missing file.
  runbook('out', { steerwright: '../../secret.md' }, {}, 'own');
  runbook('linked', { steerwright: 'link.md' }, {}, 'own');
  // The link lies inside its folder, so the written path passes the first check of runbookPath.
  // Comparing the real paths is what catches it.
  symlinkSync(place('secret.md'), place('own', 'linked', 'link.md'));
  runbook('unlike', { naming: { ...NAMING, pattern: '^SHOP-' } }, {}, 'own');
  runbook('regexp', { naming: { ...NAMING, pattern: '(' } }, {}, 'own');
  // This file exists and lies inside the folder; its extension alone rules it out.
  runbook('code', { steerwright: 'run.ts' }, { 'run.ts': 'code' }, 'own');
  write(place('own', 'broken', 'runbook.json'), '{');
  // The built-in of the same id keeps it, and the person's runbook is the one listed with an
  // error.
  runbook('testing', { steerwright: 'x.md' }, { 'x.md': 'Mine.' }, 'own');
  const runbooks = open();
  // The built-in has no steerwright passage, so any text here would come from a runbook that must
  // not be served.
  assert.equal(runbooks.steerwright().text, '');
  // Two entries share the id "testing". Without the filter by source one would overwrite the other
  // in this object.
  const errors = Object.fromEntries(
    runbooks
      .list()
      .filter(({ source }) => source === 'yours')
      .map(({ id, error }) => [id, error]),
  );
  assert.match(errors.out ?? '', /must stay inside their folder/);
  assert.match(errors.linked ?? '', /must stay inside their folder/);
  assert.match(errors.code ?? '', /no file of guidance/);
  assert.match(errors.unlike ?? '', /"chore: merge 2 approved changes", as compose names a change/);
  assert.match(errors.regexp ?? '', /the pattern can't be used/);
  assert.match(errors.broken ?? '', /can't be used/);
  assert.match(errors.testing ?? '', /^testing\/runbook\.json: the id "testing" is already taken/);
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
  const mine = runbooks.copy({ of: 'lessons', id: 'my-lessons', name: 'My lessons' });
  const folder = place('own', 'my-lessons');
  assert.equal(readFileSync(join(folder, 'skills/lessons/quiz.html'), 'utf8'), '<p>Quiz</p>');
  assert.deepEqual([mine.name, mine.source, mine.path], ['My lessons', 'yours', folder]);
  // An id in use is refused, so a second copy can't write over the edits in the first.
  assert.throws(() => runbooks.copy({ of: 'lessons', id: 'my-lessons', name: 'Again' }), /already taken/);
  // Changed on disk while the runbooks are open; the next call of crew has to give the new text.
  writeFileSync(place('own', 'my-lessons', 'skills/lessons/SKILL.md'), 'Teach me.');
  // With the built-in off, the first skill can only be that of the copy.
  runbooks.set('lessons', false);
  assert.equal(String(runbooks.crew(WORK).skills[0]?.files['SKILL.md']), 'Teach me.');
  assert.ok(existsSync(place('builtins', 'lessons')));
});

test('what crewmates read of runbooks shows one that can be used', (t) => {
  const { place, open } = world(t);
  const skill = readFileSync(join(BUILTINS, '../personal/skills/personal-runbook.md'), 'utf8');
  // Takes the first two JSON blocks of the guide: a whole manifest, and a fragment with the naming
  // rule to add to it.
  const [manifest = '', rule = ''] = [...skill.matchAll(/^```json.*\n([\s\S]*?)^```/gm)].map(
    ([, text]) => text,
  );
  // Cutting two characters drops the closing brace and the line break before it. The fragment then
  // follows after a comma, and a new brace closes the object. This works as long as the guide's
  // manifest ends with a brace on its own line.
  const files = {
    'runbook.json': `${manifest.trimEnd().slice(0, -2)},\n${rule}}`,
    'steerwright.md': '#',
    'crew.md': '#',
  };
  for (const [name, text] of Object.entries({ ...files, 'release-notes/SKILL.md': '#' })) {
    write(place('own', 'release-notes', name), text);
  }
  const runbooks = open();
  // No built-ins were written in this world, so the example is the only entry.
  assert.deepEqual(
    runbooks.list().map(({ id, enabled, error }) => [id, enabled, error]),
    [['release-notes', true, undefined]],
  );
  const naming = runbooks.naming() ?? null;
  assert.equal(
    requireNamed(namedSubject('merge 2 changes', naming), 'title', naming),
    'SHOP-0 merge 2 changes',
  );
  assert.equal(runbooks.crew({ ...WORK, kind: 'review' }).text, '');
});

test('a runbook is looked at in a copy that can not be changed, and only where it has plain files', (t) => {
  const { place, runbook, open } = world(t);
  runbook('testing', { crew: [{ file: 'crew.md' }] }, { 'crew.md': 'Test it.' });
  const folder = open().folderOf('testing') ?? '';
  const copy = viewingCopy(folder);
  t.after(() => rmSync(dirname(copy), { recursive: true, force: true }));
  assert.equal(readFileSync(join(copy, 'crew.md'), 'utf8'), 'Test it.');
  // The mask leaves the permission bits and drops those for the type of file. A folder needs the
  // execute bit to be entered, hence 555 beside 444.
  const modes = [copy, join(copy, 'crew.md')].map((path) => (statSync(path).mode & 0o777).toString(8));
  assert.deepEqual(modes, ['555', '444']);
  // The target was never written in this world, so the refusal is for the link itself and not for
  // what it leads to.
  symlinkSync(place('secret.md'), join(folder, 'link.md'));
  assert.throws(() => viewingCopy(folder), /must contain plain files/);
});

test('the built-ins can all be used, tell each kind of work what is for it, and name no tool that nobody serves', () => {
  const settings = { getRunbookStates: () => ({}), setRunbookStates: () => {} };
  // No own place and no stored switches: each built-in stands as it does before anyone has chosen
  // anything.
  const runbooks = new Runbooks({ builtins: BUILTINS, settings });
  const folders = readdirSync(BUILTINS).toSorted();
  const listed = runbooks.list();
  assert.deepEqual(listed.map(({ id }) => id).toSorted(), folders, 'each has its place in the order');
  assert.deepEqual(
    listed.filter(({ error }) => error !== undefined),
    [],
  );
  const { text } = runbooks.steerwright();
  // These sentences are held word for word, so rewording the passages means changing the patterns
  // here too.
  assert.match(
    text,
    /An effect, not code, is an operation: declare operation\. Code chores remain changes\./,
  );
  assert.match(text, /^- Skip the plan only when /m);
  assert.match(text, /^- Plan skipping follows the Common workflows skip rule\.$/m);

  // Takes the first line of each passage without its "# ", so "# Testing rules" becomes "Testing
  // rules".
  const headings = (work: Partial<RunbookWork>) =>
    runbooks.crewSections({ ...WORK, ...work }).map((passage) => passage.split('\n', 1)[0]?.slice(2));
  // Each row changes the base case and gives the headings in the order they are told. Local
  // delivery, for example, drops both passages about pull requests from the first row.
  const told: readonly (readonly [work: Partial<RunbookWork>, headings: readonly string[]])[] = [
    [{}, ['Testing rules', 'Pull requests', 'Comments on your pull request', 'Commit and PR naming']],
    [{ delivery: 'local-only' }, ['Testing rules', 'Commit and PR naming']],
    [{ kind: 'plan', delivery: 'local-only', care: 'none' }, ['Testing rules']],
    [{ kind: 'research', delivery: 'local-only', care: 'none' }, []],
    [{ kind: 'fix', place: 'personal', delivery: 'local-only' }, []],
    [
      { kind: 'review', delivery: 'local-only', care: 'none' },
      ['How a review judges', 'Testing rules for a review'],
    ],
  ];
  for (const [work, expected] of told) assert.deepEqual(headings(work), expected, JSON.stringify(work));
  const skills = (work: Partial<RunbookWork>) =>
    runbooks.crew({ ...WORK, ...work }).skills.map(({ name }) => name);
  assert.ok(skills({ care: 'reviewed' }).includes('careful-change'));
  assert.ok(!skills({}).includes('careful-change') && !skills({}).includes('batch-repair'));
  assert.ok(skills({ delivery: 'queue-pr' }).includes('batch-repair'));
  assert.ok(skills({ kind: 'chore', delivery: 'local-only', care: 'none' }).includes('bring-secrets'));
  // Compared as a whole list, so a further skill that also fits such work fails here until it is
  // added.
  assert.deepEqual(skills({ kind: 'unclear', place: 'personal', delivery: 'local-only', care: 'none' }), [
    'lessons',
    'advanced-architecture',
  ]);

  const rule = runbooks.naming() ?? null;
  assert.equal(namedSubject('merge 4 approved changes', rule), 'chore: merge 4 approved changes');
  assert.equal(requireNamed('fix(web)!: ship it', 'title', rule), 'fix(web)!: ship it');
  // Each misses in its own way: no type with a colon, no space after the colon, a type that the
  // rule doesn't know, and nothing after the type.
  for (const name of ['Fix it', 'fix:ship it', 'repair: ship it', 'fix: ']) {
    assert.throws(() => requireNamed(name, 'title', rule), /does not follow the naming runbook/);
  }

  // Finds only lower-case words joined by underscores, such as review_of. A tool whose name is a
  // single word goes unchecked.
  const snakes = (text: string) => text.match(/\b[a-z]+(?:_[a-z]+)+\b/g) ?? [];
  // The schemas are searched as text, so the names of nested parameters are found as well.
  const taken = CREWMATE_TOOLS.map(({ parameters }) => JSON.stringify(parameterSchema(parameters)));
  const served = new Set([
    ...CREWMATE_TOOLS.map(({ name }) => name),
    ...taken.flatMap(snakes),
    ...OTHER_NAMES,
  ]);
  for (const file of readdirSync(BUILTINS, { recursive: true, encoding: 'utf8' })) {
    if (!file.endsWith('.md')) continue;
    // Leaves just the names that nobody serves, so a failure shows them together with the file
    // they stand in.
    assert.deepEqual(
      snakes(readFileSync(join(BUILTINS, file), 'utf8')).filter((name) => !served.has(name)),
      [],
      file,
    );
  }
});
