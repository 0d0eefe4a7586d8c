import assert from 'node:assert/strict';
import { test } from 'node:test';
import { renderWake } from '../src/core/wakes/renderWake.ts';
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
  web.runs.push(
    { ...run, id: 501, conclusion: 'success', jobs: [] },
    { ...run, id: 502, conclusion: 'failure', branch: 'next', jobs: [] },
    {
      ...{ ...run, id: 503, conclusion: 'failure' },
      jobs: [{ ...job, id: 1, conclusion: 'failure', failedStep: 'npm test' }],
    },
  );
  await look();
  await look();
  const [words = '', ...others] = told();
  assert.match(
    words,
    /on 1 new event - A workflow run fails in GitHub.*\n- Run 503 .*build at step "npm test"/s,
  );
  assert.deepEqual(others, []);
  await world.restart();
  await look();
  assert.equal(told().length, 1);

  const { tasks, ticker } = world.services;
  const file = (id: string, parentId?: string) =>
    tasks.create({
      ...{ id, title: `Task ${id}`, prompt: '', repoId: null, startPolicy: 'on-request' },
      ...(parentId && { parentId }),
    });
  for (const part of ['main', 'first', 'second']) file(part, part === 'main' ? undefined : 'main');
  tasks.graph.link('first', 'second', 'blocks', 'steerwright');
  ticker.tick();
  assert.equal(told().length, 1);
  tasks.close('first', { status: 'done', reason: 'merged', actor: 'captain' });
  ticker.tick();
  ticker.tick();
  assert.equal(told().length, 2);
  assert.match(told()[1] ?? '', /"Task second": all that it was parked behind has closed/);
});
