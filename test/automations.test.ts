/*
 * Checks what wakes the steerwright and what an automation carries from one run to the next. The
 * first test feeds workflow runs and task closings to the scheduler and the ticker, and counts the
 * scheduled messages in the steerwright's inbox, which must grow by one per cause however often
 * they look. The second lets two timed automations spawn crewmates in the same turn; a scripted
 * model plays both roles, and the briefs of the second run show whose notes came back.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { renderWake } from '../src/core/wakes/renderWake.ts';
import { repositoriesFolder, repository } from './standins/gitRepos.ts';
import { harbourHome } from './standins/harbourHome.ts';
import { mergingHome } from './standins/mergingHome.ts';

test('a red run on GitHub wakes the steerwright once, and so does a parked part whose way is free', async (t) => {
  const world = await mergingHome(t);
  const { web, home } = world;
  const told = () =>
    world.services.inbox
      .allFor('steerwright')
      .filter(({ facts }) => facts?.kind === 'scheduled')
      .map(renderWake);
  const look = () => world.services.scheduler.lookNow('github');
  const spec = {
    ...{ kind: 'event', integration: 'github', event: 'workflow_run_failed' },
    filter: { repository: 'acme/web', branch: 'main' },
  } as const;
  const asked = { name: 'Red runs', prompt: 'Find out why.', spec, enable: true };
  const rule = await home.core.dispatch('amx:automation:save', [asked]);
  assert.deepEqual([rule.state, rule.failing], ['enabled', undefined]);
  const run = { name: 'CI', headSha: 'a'.repeat(40), artifacts: [] };
  const job = { name: 'build', log: '' };
  // Run 501 succeeded and run 502 failed on the branch next, so the filter on failures of main
  // passes over both. Run 503 is the one to be told of.
  web.runs.push(
    { ...run, id: 501, conclusion: 'success', jobs: [] },
    { ...run, id: 502, conclusion: 'failure', branch: 'next', jobs: [] },
    {
      ...{ ...run, id: 503, conclusion: 'failure' },
      jobs: [{ ...job, id: 1, conclusion: 'failure', failedStep: 'npm test' }],
    },
  );
  await look();
  // A second look at the same runs must add nothing, which the empty rest of the list proves.
  await look();
  const [words = '', ...others] = told();
  assert.match(
    words,
    /on 1 new event - A workflow run fails in GitHub.*\n- Run 503 .*build at step "npm test"/s,
  );
  assert.deepEqual(others, []);
  // What was already told has to be remembered on disk: a restarted home that looks again still
  // has one message.
  await world.restart();
  await look();
  assert.equal(told().length, 1);

  const { tasks, ticker } = world.services;
  const file = (id: string, parentId?: string) =>
    tasks.create({
      ...{ id, title: `Task ${id}`, prompt: '', repoId: null, startPolicy: 'on-request' },
      ...(parentId && { parentId }),
    });
  // The parent is created first, because the two parts name it.
  for (const part of ['main', 'first', 'second']) file(part, part === 'main' ? undefined : 'main');
  tasks.graph.link('first', 'second', 'blocks', 'steerwright');
  // The task first is still open, so second stays parked and the count stays at 1.
  ticker.tick();
  assert.equal(told().length, 1);
  tasks.close('first', { status: 'done', reason: 'merged', actor: 'captain' });
  ticker.tick();
  // The second tick finds the way just as free, but the task has been announced already, so the
  // count stops at 2.
  ticker.tick();
  assert.equal(told().length, 2);
  assert.match(told()[1] ?? '', /"Task second": all that it was parked behind has closed/);
});

test('automations that run in one turn leave each its own notes for the next run', async (t) => {
  const projects = repositoriesFolder();
  const { home, server } = await harbourHome(t);
  const path = repository(join(projects, 'boats'), { 'boats.txt': 'one\n' });
  const { repo } = await home.core.services.repoRegistry.setup({ kind: 'adopt', path });
  const { scheduler, tasks } = home.core.services;
  const rules = ['Tides', 'Winds'].map((name) =>
    scheduler.create({ kind: 'every', minutes: 30 }, `Look at the ${name}.`, true, name),
  );
  const briefs: string[] = [];
  server.otherwise = ({ tools, turns }) => {
    // The tool answers so far say how far a crewmate is: at 0 it writes its notes, at 1 it
    // reports, and at 2 it ends in plain words.
    const steps = turns.filter(({ role }) => role === 'tool').length;
    if (tools.includes('spawn_crewmate')) {
      const spawn = ({ id, name = '' }: (typeof rules)[number]) => ({
        name: 'spawn_crewmate',
        args: { title: name, goal: `Look at the ${name}.`, repo_id: repo.id, automation_id: id },
      });
      // What comes of the work wakes the steerwright as well.
      const { role, text = '' } = turns.at(-1) ?? {};
      const isRun = role !== 'tool' && rules.some(({ id }) => text.includes(id));
      return isRun ? { calls: rules.map(spawn) } : 'It is being looked at.';
    }
    const [{ text: brief = '' } = {}] = turns.filter(({ text }) => text.includes('automation-notes.md'));
    // The brief itself names the automation and the path of its notes file. Writing to that path,
    // and not to one made up here, is what lets the next run find the notes.
    const [, name, file = ''] = /automation "(\w+)".* as (\S+)\.\n/.exec(brief) ?? [];
    // Later requests of the same crewmate carry the brief again, so it is kept on the first step
    // alone.
    if (steps === 0) briefs.push(brief);
    const write = { name: 'write', args: { path: file, content: `Learned of ${name}.` } };
    const report = { name: 'report', args: { text: 'Seen.', finished: true, files: [file] } };
    return steps < 2 ? { calls: [steps === 0 ? write : report] } : 'Seen.';
  };
  for (const run of [1, 2]) {
    // The rules are due every 30 minutes, so steps of 31 and 62 minutes from now make both due
    // once per pass.
    scheduler.tick(Date.now() + run * 31 * 60_000);
    // Two crewmates finish per run, so this waits for 2 and then 4 outcomes. The next tick must
    // not come sooner, or its briefs could be written before the notes are.
    await home.until(() => tasks.list().filter(({ outcome }) => outcome === 'Seen.').length === run * 2);
  }
  // Four briefs come in an order that is not fixed, hence the sort. A first brief yields the name
  // alone and a second one also the line learned, which must bear the same name.
  const learned = briefs.map((brief) => brief.match(/automation "\w+"|Learned of \w+/g)?.join());
  assert.deepEqual(learned.toSorted(), [
    'automation "Tides"',
    'automation "Tides",Learned of Tides',
    'automation "Winds"',
    'automation "Winds",Learned of Winds',
  ]);
});
