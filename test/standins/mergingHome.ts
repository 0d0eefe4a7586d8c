import type { TestContext } from 'node:test';
import type { TaskRecord } from '../../src/shared/records/task.ts';
import type { WorkShape } from '../../src/shared/records/workShape.ts';
import { CrewHome, serveModels } from './crewHome.ts';
import { GitHub } from './github/github.ts';
import { commit, git, repositoriesFolder } from './gitRepos.ts';
import { ModelServer } from './modelServer.ts';
import { testFolder } from './testCore.ts';

/**
 * A home with a project on a loopback GitHub that really merges, signed in, with a crewmate whose committed and pushed
 * work is pull request 1. The crewmate's model says what the test lets it; by default it ends its turn.
 */
export async function mergingHome(t: TestContext) {
  repositoriesFolder('', t);
  const [github, server] = [await GitHub.start(t), await ModelServer.start()];
  t.after(() => server.close());
  const key = github.account('ada');
  const web = github.make('acme/web', { private: true, members: { ada: 'write' } });
  const userData = testFolder(t);
  serveModels(userData, server);
  server.otherwise = () => 'Aye.';
  let home = await CrewHome.start(userData);
  t.after(() => home.stop());
  const { forgeSignIns, repoRegistry } = home.core.services;
  await forgeSignIns.signInWithKey({ kind: 'github', address: 'github.com', key });
  const { repo } = await repoRegistry.setup({ kind: 'clone', origin: 'https://github.com/acme/web.git' });
  await repoRegistry.configure(repo.id, { delivery: 'direct-pr' });

  return {
    github,
    web,
    server,
    repo,
    userData,
    get home() {
      return home;
    },
    get services() {
      return home.core.services;
    },
    /** The task, once its crewmate has ended its first turn with `files` committed, pushed and opened as a pull request. */
    async delivers(
      id: string,
      files: Readonly<Record<string, string>>,
      shape: WorkShape = {},
    ): Promise<{ readonly task: TaskRecord; readonly head: string; readonly number: number }> {
      const { tasks } = home.core.services;
      await home.commission(id, `Do ${id}.`, repo.path, undefined, shape, repo.id);
      await home.until(() => home.activity(id) === 'idle');
      const task = tasks.graph.mustResolve(id);
      const { branch, worktreeDir } = task;
      const head = commit(worktreeDir, files, `Work of ${id}`);
      git(worktreeDir, 'push', '-q', web.dir, `HEAD:${branch}`);
      const words = { title: `fix: work of ${id}`, body: '', draft: false };
      const { number } = web.open({ login: 'ada', from: web, branch, base: 'main', ...words });
      tasks.delivery.recordChangeEvidence(id, { prNumber: number, changeLabel: `#${number}` });
      tasks.delivery.recordCheckFacts(id, { headSha: head });
      return { task: tasks.graph.mustResolve(id), head, number };
    },
    /** The app ends, and begins again on the same folder. */
    async restart(): Promise<void> {
      await home.stop();
      home = await CrewHome.start(userData);
    },
  };
}
