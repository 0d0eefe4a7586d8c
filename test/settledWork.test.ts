import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { git, repositoriesFolder, repository } from './standins/gitRepos.ts';
import { harbourHome } from './standins/harbourHome.ts';

const projects = repositoriesFolder();

test("a click on a crewmate's card lands its work once its turn is over, and closes its task", async (t) => {
  const { home, server } = await harbourHome(t);
  const { tasks, repoRegistry, supervisor, settling, workspace } = home.core.services;
  const path = repository(join(projects, 'harbour'), { a: 'a' });
  const { repo } = await repoRegistry.setup({ kind: 'adopt', path });
  const land = { id: 'land', label: 'Put it in', default: true, effect: { kind: 'settle', mode: 'land' } };
  const card = { id: 'done', title: 'The light turns', body: '<p>It turns.</p>', actions: [land] };
  const commit = (name: string) => ({
    calls: [{ name: 'bash', args: { command: `echo 1 > ${name} && git add . && git commit -qm ${name}` } }],
  });
  const more = Promise.withResolvers<void>();
  const asked = Promise.withResolvers<void>();
  const answers = [
    () => commit('lamp'),
    () => ({ calls: [{ name: 'emit_card', args: card }] }),
    () => 'It turns.',
    async () => {
      asked.resolve();
      await more.promise;
      return commit('lens');
    },
  ];
  server.otherwise = ({ tools }) => (tools.includes('bash') && answers.shift()?.()) || 'Done.';
  const intent = { goal: 'Turn the light', userWords: '' };
  const work = { title: 'Turn the light', intent, repoId: repo.id };
  const { taskId } = await supervisor.members.intake.commission(work);
  await home.until(() => tasks.get(taskId)?.activity === 'idle');
  const { worktreeDir = '' } = tasks.get(taskId) ?? {};
  assert(existsSync(worktreeDir));

  // The crewmate is at work again, and the click waits for it.
  await supervisor.members.steer.steerCrewmate(taskId, 'Clean the lens as well.', 'captain');
  await asked.promise;
  await home.press(`card-${taskId}-done`, 'land');
  assert.equal(tasks.get(taskId)?.pendingSettle?.mode, 'land');
  const second = await settling.settles.settleTask(taskId, 'discard', { confirm: true });
  assert.match(second.text, /another settle of it is already in progress/);
  more.resolve();
  await home.until(() => !existsSync(worktreeDir));
  const { status, closedReason, pendingSettle } = tasks.get(taskId) ?? {};
  assert.deepEqual([status, closedReason, pendingSettle], ['done', 'landed', null]);
  assert.equal(git(path, 'ls-tree', '--name-only', 'main'), 'a\nlamp\nlens');
  await home.until(() => JSON.stringify(server.requests).includes('into main.'));
  await workspace.poolSettled();
});
