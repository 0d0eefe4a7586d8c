import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GitHub } from '../../../../test/standins/github/github.ts';
import type { HostedRun } from '../../../../test/standins/github/hostedRuns.ts';
import { repositoriesFolder } from '../../../../test/standins/gitRepos.ts';
import { apiAnswerText, readApi } from '../api/apiAnswer.ts';
import { GitHubForge } from './githubForge.ts';
import { type LookMark, lookAtRuns } from './workflowRunLook.ts';

repositoriesFolder();
const RED = { id: 1, name: 'test', conclusion: 'failure', log: '', failedStep: 'Run tests' } as const;
const GREEN = { id: 2, name: 'build', conclusion: 'success', log: '' } as const;

test('a look tells each run that failed since the last one, once, also when it ends between two looks', async (t) => {
  const github = await GitHub.start(t);
  const web = github.make('acme/web');
  const fork = github.make('ada/web', {}, web);
  const token = github.account('acme');
  const location = { kind: 'github', dir: '' } as const;
  const { api } = new GitHubForge(location, { token: async () => token, onSignInRejected() {} });
  const read = async (path: string) => apiAnswerText(api, await readApi(api, api.route('GET', path, 0)));
  const headSha = web.tip('main') ?? '';
  const run = (id: number, run: Partial<HostedRun> = {}): HostedRun => {
    const made: HostedRun = { id, name: 'CI', headSha, jobs: [RED, GREEN], artifacts: [], ...run };
    // Newest first, the order in which the pages are expected to list them.
    web.runs.unshift(made);
    return made;
  };
  const filter = { repository: 'acme/web', workflow: 'ci.yml', branch: 'main' };
  let mark: LookMark | undefined;
  const look = async () => {
    const seen = await lookAtRuns('workflow_run_failed', filter, read, mark);
    // The round trip through JSON shows that a mark still works after being kept as text.
    mark = JSON.parse(JSON.stringify(seen.mark));
    return seen.told.map(({ words }) => words);
  };

  run(1, { conclusion: 'failure' });
  // The first look has no mark: it tells nothing, although run 1 failed, and only notes where to
  // begin.
  assert.deepEqual(await look(), []);
  // Without a conclusion this run is still going, so the mark has to remember it until it ends.
  const slow = run(2);
  run(3, { conclusion: 'failure', name: 'Docs' });
  run(4, { conclusion: 'failure', branch: 'next' });
  run(5, { conclusion: 'success', jobs: [GREEN] });
  run(6, { conclusion: 'failure', from: fork });
  run(7, { conclusion: 'cancelled', jobs: [GREEN] });
  // Cancelled like run 7, but with a failed job, and so the only one told. Run 3 is of another
  // workflow, 4 on another branch, 5 succeeded and 6 comes from a fork.
  run(8, { conclusion: 'cancelled' });
  // Has no mark of its own and leaves the shared one alone. With `underWay` set, the first look
  // also notes run 2, which is still going.
  const held = await lookAtRuns('workflow_run_finished', filter, read, undefined, true);
  assert.deepEqual(held, { told: [], mark: { newest: 8, going: [2] } });
  assert.deepEqual(await look(), [
    `Run 8 of workflow "CI" (.github/workflows/ci.yml) in acme/web on branch main, from push: ended cancelled, ` +
      `attempt 1, at version ${headSha}. Failed jobs: test at step "Run tests".`,
  ]);
  assert.deepEqual(await look(), []);
  // These 31 runs fill more than a page of 20, so run 2 can later be found only through `going`.
  // They keep the default failed job, yet aren't told, since they ended in success.
  for (let id = 9; id < 40; id += 1) run(id, { conclusion: 'success' });
  assert.deepEqual([await look(), mark], [[], { newest: 39, going: [2] }]);
  slow.conclusion = 'failure';
  const before = github.requests.length;
  assert.match((await look()).join(), /^Run 2 .* ended failure, .*"Run tests"\.$/);
  assert.equal(github.requests.length - before, 3, 'a page, the run that went on, and its jobs');
  assert.deepEqual([await look(), mark], [[], { newest: 39, going: [] }]);

  // A run that begins while the pages are read moves one of them on to the next page.
  for (let id = 41; id < 66; id += 1) run(id, { conclusion: id === 46 ? 'failure' : 'success' });
  // Runs 65 down to 46 fill the first page. Run 66 begins right after it is read and pushes 46
  // onto the second page, so 46 is seen twice and must be told once.
  const moving = async (path: string) => {
    const page = await read(path);
    if (path.endsWith('/runs?per_page=20')) run(66, { conclusion: 'success' });
    return page;
  };
  const { told } = await lookAtRuns('workflow_run_failed', filter, moving, mark);
  assert.deepEqual(
    told.map(({ id }) => id),
    ['46'],
  );
  // Removes runs 41 to 66, so that 39 is the newest again, as the mark says.
  web.runs.splice(0, 26);

  run(40, { conclusion: 'success' });
  const finished = await lookAtRuns('workflow_run_finished', filter, read, mark);
  assert.match(
    finished.told.map(({ words }) => words).join(),
    /^Run 40 .* ended success, attempt 1, at version \w+\.$/,
  );
  const gone = lookAtRuns('workflow_run_failed', { repository: 'acme/gone' }, read, mark);
  await assert.rejects(gone, /^Error: GitHub answered 404 for \/repos\/acme\/gone\/actions\/runs/);
  // Text that isn't an answer from GitHub must surface as the error itself, not pass for an empty
  // list of runs.
  const cut = lookAtRuns('workflow_run_failed', filter, async () => 'Cannot call GitHub.', mark);
  await assert.rejects(cut, /^Error: Cannot call GitHub\.$/);
});
