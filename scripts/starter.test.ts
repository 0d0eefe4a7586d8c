/*
 * Runs the real starter scripts in a small git repository, with a short script in the app's place,
 * and follows updates that work, fail or are killed. Each test commits one version per outcome,
 * resets the clone to the version that works, and hands the other commits to a run. The app's
 * script takes one commit at a time from a plan file, writes it down as its request and begins the
 * starter again in the same process. Each start that gets far enough adds a line to a second file,
 * and the tests judge by these lines, the exit status and what git says.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { commit, git, repositoriesFolder } from '../test/standins/gitRepos.ts';

/** Stands for the app: says which version runs, and asks for the next one of the plan. */
const APP = `
import { appendFileSync, existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { opening } from './opening.mjs';
const starter = process.env.AMBROVEX_DEV_STARTER;
if (process.argv[2] === 'work') process.exit(starter && existsSync(starter) ? 0 : 4);
const { commit, edited, last } = JSON.parse(readFileSync(starter + '/session.json', 'utf8'));
rmSync(starter + '/trial.json', { force: true });
appendFileSync(process.env.SAID, JSON.stringify({ pid: process.pid, commit, edited, step: last?.step, args: process.argv.slice(2) }) + '\\n');
if (opening === 'broken') process.exit(3);
const [to, ...later] = JSON.parse(readFileSync(process.env.PLAN, 'utf8'));
writeFileSync(process.env.PLAN, JSON.stringify(later));
if (to) {
  writeFileSync(starter + '/update.json', JSON.stringify({ from: commit, to }));
  process.execve(process.execPath, [process.execPath, 'scripts/ambrovex.mjs', ...process.argv.slice(2)], process.env);
}
`;

/**
 * Decides whether a version can be built: empty it succeeds, and a throw fails the build.
 */
const PAGES = 'scripts/buildPages.ts';
/**
 * The app's script imports this before its own first line runs. A throw here therefore ends the
 * start while trial.json still stands, which leads back; the word 'broken' ends it with 3 after
 * trial.json is gone, which doesn't.
 */
const OPENING = 'src/main/opening.mjs';

/** A clone with a version that works, and how to run its app, which asks for one version after another. */
function clone(t: TestContext) {
  const folder = repositoriesFolder('', t);
  const root = join(folder, 'clone');
  // Commits on top of whatever is checked out, so changes add up from version to version until a
  // reset.
  const version = (changed: Readonly<Record<string, string>>) => {
    commit(root, changed);
    return git(root, 'rev-parse', 'HEAD');
  };
  // These scripts are the real ones under test; the other files of the clone are stubs.
  const own = [
    'ambrovex.mjs',
    'begin.mjs',
    'aptInstall.mjs',
    'cloneMove.mjs',
    'starter.ts',
    'starterSession.ts',
  ];
  for (const name of own) cpSync(join(import.meta.dirname, name), join(root, 'scripts', name));
  git(root, 'init', '--quiet', '--initial-branch', 'main');
  const works = version({
    '.gitignore': '/out/\nnode_modules/\n',
    'package.json': '{"type":"module"}',
    'package-lock.json': '{"packages":{}}',
    'scripts/messages.ts': '',
    [PAGES]: '',
    'src/main/keepCompiledCode.mjs': 'export function keepCompiledCode() {}',
    'src/main/start.mjs': APP,
    [OPENING]: "export const opening = 'well';",
  });
  mkdirSync(join(root, 'node_modules'));
  // A marker: while it is there, the clone has the packages folder that it began with.
  writeFileSync(join(root, 'node_modules/of-works'), '');
  // Both lie beside the clone, so git status there doesn't show them.
  const [said, plan] = [join(folder, 'said'), join(folder, 'plan')];
  // The app only appends to the first file, so it is emptied before each run. With no versions
  // given, the app asks for nothing and ends with 0 after one start.
  const run = (...versions: readonly string[]) => {
    writeFileSync(said, '');
    writeFileSync(plan, JSON.stringify(versions));
    const { status, stderr } = spawnSync(
      process.execPath,
      ['scripts/ambrovex.mjs', 'run', '--agent', 'mine'],
      {
        cwd: root,
        env: { ...process.env, SAID: said, PLAN: plan },
        encoding: 'utf8',
      },
    );
    const lines = readFileSync(said, 'utf8').split('\n').filter(Boolean);
    return { status, stderr, starts: lines.map((line) => JSON.parse(line)) };
  };
  return { root, works, version, run };
}

test('a clone moves on to what its app asked for, and goes back until the new version has opened the data', (t) => {
  const { root, works, version, run } = clone(t);
  const notBuilt = version({ [PAGES]: "throw new Error('no pages');" });
  // Builds on the version before, so the pages have to be mended here for the update to get as far
  // as the start.
  const notStarted = version({ [PAGES]: '', [OPENING]: "throw new Error('no start');" });
  const opensAndFails = version({ [OPENING]: "export const opening = 'broken';" });
  // The later commits stay in the repository and can still be asked for by their hashes.
  git(root, 'reset', '--quiet', '--hard', works);

  const { status, stderr, starts } = run(notBuilt, notStarted, opensAndFails);
  // Each failed update brings a second start of the old commit, with the step that failed. The
  // last version has opened the data before it exits with 3, so the clone stays on it, and no step
  // is told because the next update deletes the earlier outcome.
  assert.deepEqual(
    starts.map((start) => [start.commit, start.step]),
    [
      [works, undefined],
      [works, 'build'],
      [works, 'start'],
      [opensAndFails, undefined],
    ],
    stderr,
  );
  // The process number stays the same because each start replaces the program within one process,
  // and the words of the command line have to survive every replacement.
  for (const { pid, edited, args } of starts) {
    assert.deepEqual([pid, edited, args], [starts[0].pid, false, ['run', '--agent', 'mine']]);
  }
  assert.deepEqual([status, git(root, 'rev-parse', 'HEAD')], [3, opensAndFails]);
  // What works for another home from this clone is seen by whoever would update it.
  assert.equal(spawnSync(process.execPath, ['scripts/ambrovex.mjs', 'work'], { cwd: root }).status, 0);
});

test('an update that is killed at any step leads back to the version before', (t) => {
  const { root, works, version, run } = clone(t);
  const kills = "process.kill(process.ppid, 'SIGKILL'); throw new Error('killed');";
  // Git writes the files in the order of their names, and dies at the last.
  const whileMoving = version({
    '.gitattributes': 'zz filter=cut\n',
    added: 'new',
    [OPENING]: 'half',
    zz: 'new',
  });
  git(root, 'reset', '--quiet', '--hard', works);
  const whileBuilding = version({ [PAGES]: kills, 'package-lock.json': '{"packages":{"":{}}}' });
  git(root, 'reset', '--quiet', '--hard', works);
  // Dies while its imports load, before trial.json is deleted. SIGKILL runs no exit handler, so
  // going back is left to the next run.
  const whileStarting = version({
    [OPENING]: "export const opening = process.kill(process.pid, 'SIGKILL');",
  });
  git(root, 'reset', '--quiet', '--hard', works);
  // The commit works with an empty status means that no half-written or added file is left either.
  const standing = () => [git(root, 'rev-parse', 'HEAD'), git(root, 'status', '--porcelain')];

  // The parent of the filter's shell is git, so git alone dies here. The starter lives on, sees
  // the move fail and goes back within the same run.
  git(root, 'config', 'filter.cut.smudge', 'kill -9 $PPID');
  const moving = run(whileMoving);
  assert.deepEqual(
    [moving.starts.map(({ step }) => step), standing()],
    [
      [undefined, 'move'],
      [works, ''],
    ],
  );
  // The starter dies with git.
  git(root, 'config', 'filter.cut.smudge', "kill -9 $(cut -d' ' -f4 /proc/$PPID/stat) $PPID");
  for (const killed of [whileMoving, whileBuilding, whileStarting]) {
    // spawnSync gives null for a process that a signal ended, so this proves that the run was
    // killed and didn't just fail.
    assert.equal(run(killed).status, null);
    const { status, stderr, starts } = run();
    assert.match(stderr, /was broken off, so this copy goes back/);
    assert.deepEqual([status, starts.length, standing()], [0, 1, [works, '']]);
    assert.ok(existsSync(join(root, 'node_modules/of-works')));
  }

  // An update that goes on is left alone, also one that the starter of an earlier version began.
  const going = join(root, 'out/starter', String(process.pid));
  // Named after this test's own process, which is running, so the starter doesn't clear the folder
  // away as a leftover. Going back by this trial would check out whileMoving, and the commit below
  // shows that it didn't happen.
  mkdirSync(going);
  writeFileSync(join(going, 'trial.json'), JSON.stringify({ from: whileMoving, to: works }));
  run();
  assert.deepEqual(standing(), [works, '']);
});
