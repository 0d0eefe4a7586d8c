import assert from 'node:assert/strict';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { workFolder } from '../src/core/helper/workFolder.ts';
import { serveModels } from './standins/crewHome.ts';
import { git, repositoriesFolder, repository } from './standins/gitRepos.ts';
import { ModelServer } from './standins/modelServer.ts';
import { LAPTOP, PlacedCrew } from './standins/placedCrew.ts';

const folder = repositoriesFolder();

test('a crewmate on another computer works, reports and merges as if it sat here', async (t) => {
  const server = await ModelServer.start();
  t.after(() => server.close());
  const origin = join(folder, 'shop.git');
  const seed = repository(join(folder, 'seed'));
  git(seed, 'clone', '-q', '--bare', '.', origin);
  git(folder, 'clone', '-q', origin, 'shop');
  const crew = new PlacedCrew(t);
  serveModels(crew.homeFolder, server);
  serveModels(crew.workDir, server);
  const home = await crew.startHome();
  await crew.startWork();
  crew.link.join();
  const { repoRegistry, tasks, supervisor } = home.core.services;
  const { repo } = await repoRegistry.setup({ kind: 'adopt', path: join(folder, 'shop') });
  await repoRegistry.configure(repo.id, { delivery: 'local-only' });
  repoRegistry.setRunsOn(repo.id, LAPTOP);
  server.answer(
    {
      calls: [
        {
          name: 'bash',
          args: { command: 'echo Open >> README.md && git commit -qam "feat: say that it is open"' },
        },
      ],
    },
    { calls: [{ name: 'report', args: { text: 'It says so now.' } }] },
    'Done.',
  );
  const handle = await supervisor.members.intake.commission({
    title: 'Say that it is open',
    intent: { goal: 'Say so', userWords: 'Say so' },
    repoId: repo.id,
    shape: { kind: 'implement' },
  });
  await handle.started;
  const id = handle.taskId;
  const reported = () => tasks.timeline(id).some(({ kind }) => kind === 'report');
  await home.until(() => reported() && home.activity(id) === 'idle');
  assert.equal(tasks.get(id)?.deviceId, LAPTOP);
  const project = join(folder, 'shop');
  const copy = join(workFolder(crew.workDir).worktreesDir, id);
  assert.ok(existsSync(copy));

  const { settles } = home.core.services.settling;
  const merged = await settles.settleTask(id, 'land', { actor: 'captain' });
  assert.match(merged.text, /^Merged SHO-1/);
  assert.match(readFileSync(join(project, 'README.md'), 'utf8'), /Open/);
  await home.until(() => tasks.get(id)?.workspaceState === 'removed');
  assert.equal(existsSync(copy), false);
  assert.equal(git(project, 'for-each-ref', '--format=%(refname)', 'refs/heads'), 'refs/heads/main');
});
