/*
 * Exercises the personal workspace on real git repositories in test folders: seeding and healing,
 * committing turns, and reading and stamping a panel's sources. Results are read back through git
 * and from disk, so the state of the index and the working tree is checked along with the return
 * values. Steps within a test build on one another, so moving one changes what later ones find.
 * The launch test needs no folder, because its record lives in a variable.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { write } from '../../../../test/standins/gitRepos.ts';
import { testFolder } from '../../../../test/standins/testCore.ts';
import { git } from '../../git/gitProcess.ts';
import type { LaunchRecord } from '../../storage/settings/records.ts';
import { LaunchWatch } from './launchWatch.ts';
import { MANAGED_FILES } from './managedFiles.ts';
import { extensionSources, readStamp, stampOrigin } from './panelSources.ts';
import { seedPersonalWorkspace } from './seedPersonalWorkspace.ts';
import { changedExtensionIds, commitWorkspace, splitMessage } from './workspaceCommits.ts';

const CHORE = { pattern: '', message: '', compose: 'chore: {summary}' };

test('a workspace is seeded in one commit, and healed in another without what is no longer kept', async (t) => {
  const dir = join(testFolder(t), 'personal');
  // Collects the commits that seeding puts off, so that the test decides when they run.
  const later: (() => Promise<void>)[] = [];
  const seed = () =>
    seedPersonalWorkspace({ dir, namingRule: CHORE, commitLater: (commit) => later.push(commit) });
  const paths = MANAGED_FILES.map(({ path }) => path);
  const log = () => git(dir, ['log', '--format=%an: %s']);
  assert.deepEqual(await seed(), { created: true, healed: paths });
  assert.equal(await git(dir, ['branch', '--show-current']), 'main');
  assert.equal(await log(), 'Ambrovex: chore: seed the personal workspace');
  for (const { path, content } of MANAGED_FILES) assert.equal(readFileSync(join(dir, path), 'utf8'), content);
  // Array items are evaluated from left to right, so the status is read after the second seeding
  // and shows that it left nothing changed.
  assert.deepEqual(
    [await seed(), await git(dir, ['status', '--porcelain'])],
    [{ created: false, healed: [] }, ''],
  );

  write(join(dir, 'steerwright-env.d.ts'), "declare module '@steerwright/contracts';");
  write(join(dir, 'tsconfig.json'), '{}');
  // With the old files in HEAD, healing has something to change and must show up as a commit of
  // its own.
  await commitWorkspace(dir, 'An earlier edition', CHORE);
  write(join(dir, 'clock/panel.tsx'), 'half a panel');
  // What is left of a git that ended with the computer.
  write(join(dir, '.git/index.lock'), '');
  // Dates the lock to one second after the epoch. Git won't write the index while a lock exists,
  // so the refresh commit below needs it gone.
  utimesSync(join(dir, '.git/index.lock'), 1, 1);
  // Drops whatever earlier seedings queued, so that `later[0]` belongs to the next one.
  later.length = 0;
  assert.deepEqual(await seed(), { created: false, healed: ['tsconfig.json'] });
  await later[0]?.();
  assert.equal((await log()).split('\n')[0], 'Ambrovex: chore: refresh managed files');
  // The unfinished panel must stay out of the refresh commit.
  assert.equal(await git(dir, ['status', '--porcelain']), '?? clock/');
  assert.equal(existsSync(join(dir, 'steerwright-env.d.ts')), false);
});

test("a turn's words become a subject and a body, and nothing of them is lost", () => {
  // 86 characters, over the limit of 72: the subject takes the first 72, and the body repeats the
  // whole text.
  const long = `${'a'.repeat(80)}. tail`;
  for (const [text, subject, body] of [
    ['Rows are smaller now', 'Rows are smaller now', ''],
    ['First line\nsecond line', 'First line', 'second line'],
    [long, 'a'.repeat(72), long],
    ['   ', 'Update the personal workspace', ''],
  ] as const) {
    assert.deepEqual(splitMessage(text), { subject, body });
  }
});

test('turns are committed while others look what changed, each without the panels of others', async (t) => {
  const dir = join(testFolder(t), 'personal');
  await seedPersonalWorkspace({ dir, namingRule: null });
  write(join(dir, 'other/panel.tsx'), 'not theirs');
  // Staging `other` beforehand means that skipping it in `git add` is not enough: the commit
  // itself must pass over it too, by `--only` with the same exclusions.
  await git(dir, ['add', '--all']);
  let isOver = false;
  const reader = async () => {
    while (!isOver) assert.ok((await changedExtensionIds(dir)).includes('other'));
  };
  const readers = [reader(), reader(), reader()];
  for (let turn = 1; turn <= 10; turn++) {
    write(join(dir, 'clock/panel.tsx'), `turn ${turn}`);
    assert.deepEqual(await commitWorkspace(dir, `Turn ${turn}\n# and why`, null, ['other']), {
      committed: true,
    });
  }
  // The readers loop until this is set, so it has to come before the wait for them.
  isOver = true;
  await Promise.all(readers);
  assert.equal(await git(dir, ['rev-list', '--count', 'HEAD', '--', 'clock']), '10');
  assert.equal(await git(dir, ['log', '-1', '--format=%B']), 'Turn 10\n\n# and why');
  assert.deepEqual(await changedExtensionIds(dir), ['other']);
  // Only the excluded folder still has changes, so the staged list for these paths is empty and no
  // commit is made.
  assert.deepEqual(await commitWorkspace(dir, 'Nothing', null, ['other']), { committed: false });
});

test("a panel's sources are its modules and its manifest, which names the task that builds it", async (t) => {
  const dir = testFolder(t);
  for (const path of ['panel.tsx', 'lib/util.ts', 'manifest.json', 'notes.md', '.old/panel.tsx']) {
    write(join(dir, 'clock', path), path === 'manifest.json' ? '{"title":"Clock"}' : path);
  }
  const sources = await extensionSources(dir, 'clock');
  assert.deepEqual(
    sources.map(({ path }) => path),
    ['lib/util.ts', 'manifest.json', 'panel.tsx'],
  );
  assert.deepEqual(await extensionSources(dir, 'tokyo'), []);
  assert.equal(await readStamp(dir, 'tokyo'), null);
  for (const id of ['tokyo', 'clock']) {
    await stampOrigin(dir, id, 't-1');
    assert.equal(await readStamp(dir, id), 't-1');
  }
  const manifest = join(dir, 'clock/manifest.json');
  assert.deepEqual(JSON.parse(readFileSync(manifest, 'utf8')), { title: 'Clock', origin: { taskId: 't-1' } });
  // Broken JSON and an origin without a task both read as no stamp instead of throwing.
  for (const text of ['{ "title": ', '{ "origin": {} }']) {
    write(manifest, text);
    assert.equal(await readStamp(dir, 'clock'), null);
  }
});

test('two launches that end early leave the next one without panels, until one has lived', () => {
  let record: LaunchRecord = { settled: true, unsettled: 0 };
  // Each launch gets a new watch, so `record` alone carries what earlier launches left. One that
  // dies early never calls `settle`.
  const launch = (lives: boolean) =>
    new LaunchWatch({
      read: () => record,
      write: (next) => {
        record = next;
      },
      schedule: (settle) => lives && settle(),
    }).begin();
  // Launches 2 and 3 die, so 4 starts without panels. It dies too, so 5 does as well, but 5 lives
  // and 6 has panels again.
  assert.deepEqual([true, false, false, false, true, true].map(launch), [
    false,
    false,
    false,
    true,
    true,
    false,
  ]);
});
