import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { cpSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { commit, git, repositoriesFolder } from '../test/standins/gitRepos.ts';

/** Stands for the app: says which version runs, and asks for the next one of the plan. */
const APP = `
import { appendFileSync, existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { opening } from './opening.mjs';
const starter = process.env.AMBROVEX_DEV_STARTER;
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

test('a clone moves on to what its app asked for, and goes back until the new version has opened the data', (t) => {
  const folder = repositoriesFolder('', t);
  const root = join(folder, 'clone');
  const version = (changed: Readonly<Record<string, string>>) => {
    commit(root, changed);
    return git(root, 'rev-parse', 'HEAD');
  };
  for (const name of ['ambrovex.mjs', 'begin.mjs', 'aptInstall.mjs', 'starter.ts', 'starterSession.ts']) {
    cpSync(join(import.meta.dirname, name), join(root, 'scripts', name));
  }
  git(root, 'init', '--quiet', '--initial-branch', 'main');
  const PAGES = 'scripts/buildPages.ts';
  const OPENING = 'src/main/opening.mjs';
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
  const notBuilt = version({ [PAGES]: "throw new Error('no pages');" });
  const notStarted = version({ [PAGES]: '', [OPENING]: "throw new Error('no start');" });
  const opensAndFails = version({ [OPENING]: "export const opening = 'broken';" });
  git(root, 'reset', '--quiet', '--hard', works);

  const [said, plan] = [join(folder, 'said'), join(folder, 'plan')];
  writeFileSync(plan, JSON.stringify([notBuilt, notStarted, opensAndFails]));
  const run = spawnSync(process.execPath, ['scripts/ambrovex.mjs', 'run', '--agent', 'mine'], {
    cwd: root,
    env: { ...process.env, SAID: said, PLAN: plan },
    encoding: 'utf8',
  });
  const lines = readFileSync(said, 'utf8').trim().split('\n');
  const starts = lines.map((line) => JSON.parse(line));
  assert.deepEqual(
    starts.map((start) => [start.commit, start.step]),
    [
      [works, undefined],
      [works, 'build'],
      [works, 'start'],
      [opensAndFails, undefined],
    ],
    run.stderr,
  );
  for (const { pid, edited, args } of starts) {
    assert.deepEqual([pid, edited, args], [starts[0].pid, false, ['run', '--agent', 'mine']]);
  }
  assert.deepEqual([run.status, git(root, 'rev-parse', 'HEAD')], [3, opensAndFails]);
});
