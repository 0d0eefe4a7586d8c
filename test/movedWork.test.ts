/*
 * Runs four crewmates in a home, stops it, moves its folder and starts a second home on the new
 * place to see whether the work goes on. Each crewmate learns a word before the move and is told
 * to go on after it. The model server then shows whether the old conversation came along, and git
 * shows whether the commit landed on the moved branch. The home has to be idle and stopped before
 * the move.
 */
import assert from 'node:assert/strict';
import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { runMove } from '../src/core/folderMove/folderMove.ts';
import { CLAUDE_PROVIDER_ID } from '../src/shared/providers.ts';
import { StandInClaude } from './standins/claude/standIn.ts';
import { CrewHome, ON_NO_MODEL, serveModels } from './standins/crewHome.ts';
import { moveDeps } from './standins/earlierEdition.ts';
import { git, repositoriesFolder, repository } from './standins/gitRepos.ts';
import { ModelServer } from './standins/modelServer.ts';

const root = repositoriesFolder();

test('crewmates go on with their conversations and commit after the earlier edition’s work was moved', async (t) => {
  const move = { from: join(root, 'config/steerwright-3000'), to: join(root, 'config/ambrovex') };
  mkdirSync(dirname(move.from), { recursive: true });
  const server = await ModelServer.start();
  t.after(() => server.close());
  const client = new StandInClaude(server.url, {
    models: [{ value: 'claude-sonnet-5-5', displayName: 'Sonnet' }],
  });
  t.after(() => client.remove());
  Object.assign(process.env, client.env);
  // Only the older folder is set up with the model server here; nothing repeats this for the new
  // one.
  serveModels(move.from, server);
  server.otherwise = ({ turns, tools }) => {
    const last = turns.at(-1) ?? { role: 'user', text: '' };
    // Only a user turn with "Go on." leads to a commit. The tool's result gets "Noted.", which
    // ends the turn.
    if (last.role === 'tool' || !last.text.includes('Go on.')) return 'Noted.';
    const name = tools.find((tool) => tool.toLowerCase() === 'bash') ?? '';
    return { calls: [{ name, args: { command: 'git commit -q --allow-empty -m Moved' } }] };
  };

  const before = await CrewHome.start(move.from);
  const { core } = before;
  await core.dispatch('amx:accounts:add', [CLAUDE_PROVIDER_ID, 'oauth', { signInId: 'window-1' }]);
  const [account = assert.fail()] = core.services.accounts.list(CLAUDE_PROVIDER_ID);
  const onClaude = {
    accountId: account.id,
    model: { provider: CLAUDE_PROVIDER_ID, id: 'claude-sonnet-5-5' },
  };
  const project = repository(join(root, 'project'));
  const own = await core.services.workspace.ensureDefaultRepo();
  const crew = [
    ['in-process', project, ON_NO_MODEL],
    ['in-process-alone', own, ON_NO_MODEL],
    ['claude', project, onClaude],
    ['claude-alone', own, onClaude],
  ] as const;
  for (const [id, repoDir, on] of crew) await before.commission(id, `The word is ${id}.`, repoDir, on);
  const idle = (home: CrewHome) => () => crew.every(([id]) => home.activity(id) === 'idle');
  await before.until(idle(before));
  await before.stop();

  assert.deepEqual(await runMove(move, moveDeps(client.configDir)), { kind: 'moved' });
  const after = await CrewHome.start(move.to);
  t.after(() => after.stop());
  const { tasks, supervisor } = after.core.services;
  // Counting the requests before anyone is steered lets slice(asked) leave out all that was said
  // before the move.
  const asked = server.requests.length;
  for (const [id] of crew) await supervisor.members.steer.steerCrewmate(id, 'Go on.', 'captain');
  for (const [id] of crew) {
    const { worktreeDir, branch } = tasks.graph.mustResolve(id);
    assert.equal(worktreeDir, join(move.to, 'worktrees', id));
    // The full stop keeps the ids apart: "The word is claude." does not match the brief of
    // claude-alone.
    const heard = () =>
      server.requests
        .slice(asked)
        .find(({ turns }) => turns.some(({ text }) => text.includes(`The word is ${id}.`)));
    await after.until(() => heard() !== undefined && after.activity(id) === 'idle');
    const words = heard()?.turns.map(({ text }) => text) ?? [];
    // An index of -1 would mean that the earlier answer was lost, and 0 that nothing stood before
    // it, so only a place after the brief passes.
    assert.ok(
      words.indexOf('Noted.') > 0 && words.at(-1)?.includes('Go on.'),
      `${id} goes on with its conversation`,
    );
    assert.equal(git(worktreeDir, 'log', '-1', '--format=%s', branch), 'Moved', id);
  }
  assert.doesNotMatch(git(own, 'log', '--all', '--format=%s'), /Moved/, 'the older folder has none of it');
});
