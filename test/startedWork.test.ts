import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { git, repositoriesFolder, repository } from './standins/gitRepos.ts';
import { grokHere } from './standins/grokHere.ts';
import type { ModelRequest } from './standins/modelServer.ts';
import { saveAccounts } from './standins/savedAccounts.ts';
import { TalkingHome } from './standins/talkingHome.ts';
import { Vendors } from './standins/vendors.ts';

const ASK = 'The greeting has a typo. Have it mended.';

test('what the captain asks for is worked on in a copy of the project, in their own words', async (t) => {
  const projects = repositoriesFolder();
  const { folder, server } = await grokHere(t);
  const vendors = await Vendors.start(t);
  vendors.accounts.set('key-harbour', { left: [90] });
  saveAccounts(folder, [{ id: 'Harbour', providerId: 'xai', key: 'key-harbour' }]);
  const home = await TalkingHome.start(folder);
  t.after(() => home.core.dispose());
  const { accounts, tasks, repoRegistry } = home.core.services;
  await home.until(() => accounts.modelsOf('Harbour').length > 0);
  const path = repository(join(projects, 'greeting'), { 'greeting.txt': 'Hello, wrold.\n' });
  const { repo } = await repoRegistry.setup({ kind: 'adopt', path });
  const isCrew = ({ tools }: ModelRequest) => !tools.includes('spawn_crewmate');
  const first = Promise.withResolvers<ModelRequest>();
  server.otherwise = (request) => {
    if (isCrew(request)) {
      first.resolve(request);
      return 'The greeting is mended.';
    }
    if (request.turns.at(-1)?.role === 'tool' || tasks.listActive().length > 0) return 'It is being mended.';
    const args = {
      title: 'Mend the greeting',
      goal: 'greeting.txt says world',
      user_words: ASK,
      repo_id: repo.id,
    };
    return { calls: [{ name: 'spawn_crewmate', args }] };
  };
  await home.say(ASK);
  const { turns } = await first.promise;
  const brief = turns.findLast(({ role }) => role === 'user')?.text ?? '';
  assert.match(brief, new RegExp(`^The user's words, verbatim.*\n${ASK}\n\nGoal: greeting.txt says world\n`));
  const [task = assert.fail()] = tasks.list().filter(({ kind }) => kind === 'work');
  assert.equal(git(task.worktreeDir, 'branch', '--show-current'), `zw/task-${task.id}`);
  assert.equal(tasks.capture.messageBehind(task.id)?.text, ASK);
  await home.until(() => tasks.get(task.id)?.outcome === 'The greeting is mended.');
  const told = server.requests.filter((request) => !isCrew(request)).flatMap((request) => request.turns);
  assert(
    told.some(
      ({ role, text }) => role === 'tool' && text.startsWith(`Recorded task ${task.id}; it is starting`),
    ),
  );
});
