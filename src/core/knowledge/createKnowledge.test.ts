import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { repositoriesFolder, repository } from '../../../test/standins/gitRepos.ts';
import { testCore } from '../../../test/standins/testCore.ts';
import type { SteerwrightActor } from '../../shared/actions/actor.ts';

const folder = repositoriesFolder();

test('in a home, repositories of one project read as one, and only a yes to a removal retires entries', async (t) => {
  const { services, dispatch } = await testCore(t);
  const { knowledge, repoRegistry, tasks } = services;
  const adopt = async (name: string) =>
    (await repoRegistry.setup({ kind: 'adopt', path: repository(join(folder, name)) })).repo;
  const [web, api] = [await adopt('web'), await adopt('api')];
  await dispatch('amx:repos:move', [{ repoIds: [api.id], projectId: web.projectId }]);
  const change = (text: string, actor?: SteerwrightActor) =>
    dispatch('amx:knowledge:direction:change', [{ op: 'add', scope: api.id, text }], actor);
  const tabs = await change('Use tabs.');
  assert.equal(tabs.heard, 'window');
  const steerwright = {
    kind: 'steerwright',
    wake: 'captain',
    evidence: 'asked',
    action: 'direction',
  } as const;
  const quoting = { ...steerwright, quotes: 'Fine! USE short names\nNever leave out tests.' };
  assert.equal((await change('Use short names.', quoting)).heard, 'turn');
  const worded = await change('Names have at most ten letters.', quoting);
  assert.deepEqual([worded.origin, worded.heard], ['captain', undefined]);
  assert.equal((await change('Leave out tests.', quoting)).heard, undefined);
  assert.equal((await change('Test all.', steerwright)).origin, 'steerwright');
  const read = await dispatch('amx:knowledge:collections', []);
  assert(read.state === 'ready');
  assert.deepEqual(
    read.collections.map(({ scope, directions }) => [scope, directions]),
    [
      ['captain', 0],
      [web.id, 5],
    ],
  );
  assert.equal(knowledge.directions.applying(web.id).length, 5);

  const crewmate = { kind: 'crewmate', taskId: 't1' } as const;
  tasks.create({ id: 't1', title: 'Tidy up', prompt: '', repoId: web.id });
  const { id, revision } = tabs;
  const override = { words: 'Go on', holds: ['checks'], until: 'task', direction: { id, revision } } as const;
  assert.equal(services.supervisor.members.overrides.declareOverride('t1', override).ok, true);
  const revise = { op: 'revise', id, revision, text: 'Use blanks.' } as const;
  await dispatch('amx:knowledge:direction:change', [revise]);
  assert.equal(tasks.get('t1')?.delivery?.override, undefined);

  const publish = (requestId: string) =>
    knowledge.record(crewmate, { action: 'publish', requestId, kind: 'concept', title: requestId });
  const ids = [...(await publish('one')).ids, ...(await publish('two')).ids];
  const [one, two] = ids;
  const retire = async () =>
    (await knowledge.record(crewmate, { action: 'retire_many', requestId: 'go', ids, task: 't1' })).text;
  tasks.delivery.recordAllowance('t1', { words: 'Yes', covers: `a comment on ${two}`, card: 'card-1' });
  assert.match(await retire(), /^Nothing was retired: no entry of the list was approved on t1/);
  tasks.delivery.recordAllowance('t1', { words: 'Yes', covers: `Remove ${one}`, card: 'card-2' });
  assert.equal(
    await retire(),
    `Retired 1 entry approved on t1: ${one}. Its history and evidence stay readable. Left alone: ${two} (not approved).`,
  );
});
