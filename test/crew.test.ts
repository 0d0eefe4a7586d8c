import assert from 'node:assert/strict';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { CrewHome, serveModels } from './standins/crewHome.ts';
import { git, repositoriesFolder, repository } from './standins/gitRepos.ts';
import { ModelServer } from './standins/modelServer.ts';
import { testFolder } from './standins/testCore.ts';

const folder = repositoriesFolder();
let repositories = 0;

const bash = (command: string) => ({ calls: [{ name: 'bash', args: { command } }] });

async function world(t: TestContext) {
  const server = await ModelServer.start();
  t.after(() => server.close());
  const userData = testFolder(t);
  serveModels(userData, server);
  repositories += 1;
  const project = repository(join(folder, `project-${repositories}`), { 'greeting.txt': 'Hello, wrold.\n' });
  const start = async () => {
    const home = await CrewHome.start(userData);
    t.after(() => home.core.dispose());
    return home;
  };
  return { server, userData, project, start, home: await start() };
}

test('a crewmate works on a branch of its own, and what is said to it goes into its turn or is its next one', async (t) => {
  const { server, home, project } = await world(t);
  const { tasks, inbox, supervisor } = home.core.services;
  const { steer } = supervisor.members;
  server.answer(
    async () => {
      assert.equal(await steer.steerCrewmate('t1', 'keep the comma', 'captain'), 'mid-turn');
      return bash("sed -i 's/wrold/world/' greeting.txt && git commit -qam 'Mend the greeting'");
    },
    'The greeting is mended.',
    'It stays as it is.',
  );
  await home.commission('t1', 'Mend the greeting.', project);
  await home.until(() => home.activity('t1') === 'idle');
  assert.equal(git(project, 'show', 'zw/task-t1:greeting.txt'), 'Hello, world.');
  assert.equal(tasks.get('t1')?.outcome, 'The greeting is mended.');
  assert.deepEqual(
    server.requests.at(-1)?.turns.flatMap(({ role, text }) => (role === 'user' ? text : [])),
    ['Mend the greeting.', 'keep the comma'],
  );
  await steer.steerCrewmate('t1', 'and the full stop?', 'steerwright');
  await home.until(() => tasks.get('t1')?.outcome === 'It stays as it is.');
  assert.equal(server.requests.at(-1)?.turns.at(-1)?.text, 'and the full stop?');
  assert.deepEqual(inbox.allFor('t1'), []);
  const said = tasks.timeline('t1').filter(({ kind }) => kind === 'steered' || kind === 'briefed');
  assert.deepEqual(
    said.map(({ actor, text, data }) => [actor, text, data?.outcome]),
    [
      ['host', 'Mend the greeting.', undefined],
      ['captain', 'keep the comma', 'mid-turn'],
      ['steerwright', 'and the full stop?', 'mid-turn'],
    ],
  );
});
