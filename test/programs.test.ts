import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { appOnProject } from './standins/appOnProject.ts';
import { dyingGit } from './standins/dyingGit.ts';
import { git, repositoriesFolder, repository } from './standins/gitRepos.ts';
import { grokHere } from './standins/grokHere.ts';
import type { ModelAnswer, ModelRequest } from './standins/modelServer.ts';
import { passGrace } from './standins/passGrace.ts';
import { saveAccounts } from './standins/savedAccounts.ts';
import { TalkingHome } from './standins/talkingHome.ts';
import { Vendors } from './standins/vendors.ts';

const projects = repositoriesFolder();
const runUntil = dyingGit(projects);
const FILES = ['a.txt', 'b.txt', 'c.txt', 'd.txt', 'e.txt', 'f.txt'];
/** Each file has two steps, of which the second builds on the first. The last part joins what all of them changed. */
const SCRIPT = `const files = await Promise.all(args.files.map(async (file) => {
  await task('Step one of ' + file + ' for app ' + args.pid, { label: file });
  await log('one step of ' + file);
  return task('Step two of ' + file + ' for app ' + args.pid, { label: 'two ' + file, from: file });
}));
const [first, ...others] = args.files.map((file) => 'two ' + file);
await task('Step three of all for app ' + args.pid, { label: 'all', from: first, after: others });
return { branch: 'all', files };`;
const GOAL = /Goal: Step (one|two|three) of (\S+) for app (\d+)/;

test('a program whose app is killed halfway files no part and writes no line twice', async (t) => {
  const { folder, server } = await grokHere(t);
  saveAccounts(folder, [{ id: 'Harbour', providerId: 'xai', key: 'key-harbour' }]);
  const project = repository(
    join(projects, 'files'),
    Object.fromEntries(FILES.map((file) => [file, 'A list:\n'])),
  );
  /** The first steps end one after another, the last file's before the others. */
  const gates = new Map(FILES.map((file) => [file, Promise.withResolvers<void>()]));
  const begun = Promise.withResolvers<void>();
  const firsts = new Set<string>();
  let isKilled = false;
  const crewmate = async ({ turns }: ModelRequest): Promise<ModelAnswer> => {
    const said = turns.map(({ text }) => text).join('\n');
    const [, step = '', file = '', app = ''] = GOAL.exec(said) ?? [];
    const last = turns.at(-1) ?? { role: 'user', text: '' };
    if (last.role === 'tool' && last.text.includes('Reported.')) return '';
    if (last.role === 'tool')
      return { calls: [{ name: 'report', args: { text: last.text.trim() || 'Joined.', finished: true } }] };
    if (!isKilled && step === 'one') {
      firsts.add(file);
      if (firsts.size === FILES.length) begun.resolve();
      await begun.promise;
      await (file === FILES.at(-1) ? undefined : gates.get(file)?.promise);
    }
    if (!isKilled && step === 'two') {
      if (file === 'd.txt') {
        isKilled = true;
        process.kill(Number(app), 'SIGKILL');
      }
      gates.get(FILES[FILES.indexOf(file) - 1] ?? '')?.resolve();
      if (!isKilled) await new Promise(() => {});
    }
    const command = `grep -q ${step} ${file} || { echo ${step} >> ${file}; git commit -qam '${step}'; }; tail -n +2 ${file}`;
    const kept = new Set(said.match(/refs\/ambrovex\/kept\/\S+/g));
    const join = [...kept].map((reference) => `git merge -q --no-edit ${reference}`).join(' && ');
    return { calls: [{ name: 'bash', args: { command: step === 'three' ? join : command } }] };
  };
  server.otherwise = (request) => (request.tools.includes('spawn_crewmate') ? 'Aye.' : crewmate(request));
  await runUntil(appWithProgram(folder, project), ['DIE_BEFORE', 'no step']);
  for (const gate of gates.values()) gate.resolve();
  passGrace(folder);

  const vendors = await Vendors.start(t);
  vendors.accounts.set('key-harbour', { left: [90] });
  const home = await TalkingHome.start(folder);
  t.after(() => home.core.dispose());
  const { tasks } = home.core.services;
  const program = tasks.list().find(({ shape }) => shape?.program) ?? assert.fail();
  await home.until(() => tasks.get(program.id)?.status === 'done');
  const files = FILES.map(() => 'one\ntwo');
  assert.deepEqual(tasks.turns.latestResult(program.id)?.value, { branch: 'all', files });
  const { id: last } = tasks.graph.children(program.id).at(-1) ?? assert.fail();
  await home.until(() => tasks.get(last)?.workspaceState === 'removed');
  const joined = FILES.map((file) => git(project, 'show', `refs/ambrovex/kept/${last}:${file}`));
  assert.deepEqual(
    joined,
    files.map((text) => `A list:\n${text}`),
  );
  const calls = tasks.graph.children(program.id).map(({ shape }) => shape?.program_part?.call ?? -1);
  assert.deepEqual(
    calls.toSorted((one, other) => one - other),
    [...Array(13).keys()],
  );
  const lines = tasks
    .timeline(program.id)
    .flatMap(({ text }) => (text.startsWith('one step of') ? text : []));
  assert.deepEqual(lines.slice(0, 2), ['one step of f.txt', 'one step of e.txt']);
  assert.deepEqual(
    lines.toSorted(),
    FILES.map((file) => `one step of ${file}`),
  );
  const isTold = ({ tools, turns }: ModelRequest) =>
    tools.includes('spawn_crewmate') &&
    turns.some(({ text }) => text.includes(`the program on task ${program.key}`));
  await home.until(() => server.requests.some(isTold));
});

/** The app with one program to start. */
function appWithProgram(folder: string, project: string): string {
  return appOnProject(
    folder,
    project,
    `const args = { files: ${JSON.stringify(FILES)}, pid: process.pid };
    const program = { title: 'Two steps', goal: 'Two steps each', userWords: '', repoId: repo.id };
    await services.programStarts.start({ ...program, args, bound: 13, script: ${JSON.stringify(SCRIPT)} });`,
  );
}
