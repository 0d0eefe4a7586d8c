import assert from 'node:assert/strict';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { BitbucketCloud } from '../../../test/standins/bitbucket/bitbucketCloud.ts';
import { DataCenter } from '../../../test/standins/bitbucket/dataCenter.ts';
import { GitHub } from '../../../test/standins/github/github.ts';
import { GitLab } from '../../../test/standins/gitlab/gitlab.ts';
import { git, repositoriesFolder } from '../../../test/standins/gitRepos.ts';
import type { HostedPull } from '../../../test/standins/hosts/hostedRepository.ts';
import type { SeenRequest } from '../../../test/standins/hosts/loopbackHost.ts';
import { type BatchChange, type BatchRecord, EMPTY_BATCH_RECORD } from '../../shared/records/batch.ts';
import { BitbucketForge } from '../forge/bitbucket/bitbucketForge.ts';
import { DataCenterForge } from '../forge/dataCenter/dataCenterForge.ts';
import type { Forge } from '../forge/forge.ts';
import { GitHubForge } from '../forge/github/githubForge.ts';
import { GitLabForge } from '../forge/gitlab/gitlabForge.ts';
import { Batches } from './batches.ts';
import type { BatchTasks } from './batchesOptions.ts';
import { homeGit } from './homeGit.ts';

const folder = repositoriesFolder();
/**
 * Matches the call that merges and not GitLab's other paths: in `/merge_requests/1` an underscore
 * follows, which counts as a word character, while `/merge_requests/1/merge` and `/merge?x=1` both
 * fit.
 */
const MERGE_REQUEST = /^(?:PUT|POST) .*\/merge(?!\w)/;
const MADE = { private: true, members: { ada: 'write' } } as const;
/**
 * Sleeping resolves at once, so a forge client that waits between attempts costs the test no time.
 */
const options = (key: string) => ({ token: async () => key, onSignInRejected() {}, sleep: async () => {} });

/** A project on a code host, as batches meet it there. */
interface Hosted {
  readonly forge: Forge;
  readonly host: {
    readonly requests: readonly SeenRequest[];
    /**
     * The meeting decides what becomes of a fitting request: unless it calls `carryOut`, the host
     * doesn't do what was asked.
     */
    meet(fits: RegExp, meeting: (carryOut: () => unknown) => undefined): void;
  };
  readonly project: {
    readonly dir: string;
    readonly pulls: readonly Pick<HostedPull<unknown>, 'body' | 'state' | 'title'>[];
    push(branch: string, files: Readonly<Record<string, string>>): string;
  };
  /** Its checks ended so at a version. */
  ends(sha: string, isGreen: boolean): void;
}

const HOSTS: Readonly<Record<string, (t: TestContext) => Promise<Hosted>>> = {
  async GitHub(t) {
    const host = await GitHub.start(t);
    const project = host.make('acme/web', MADE);
    const location = { kind: 'github', owner: 'acme', name: 'web', dir: '' } as const;
    const forge = new GitHubForge(location, options(host.account('ada')));
    const ends = (sha: string, isGreen: boolean) =>
      project.check(sha, { name: 'test', conclusion: isGreen ? 'success' : 'failure' });
    return { host, project, forge, ends };
  },
  async GitLab(t) {
    const host = await GitLab.start(t, 'gitlab.com');
    const project = host.make('acme/team/web', MADE);
    const location = { kind: 'gitlab', owner: 'acme/team', name: 'web', dir: '' } as const;
    const api = { apiBaseUrl: 'https://gitlab.com/api/v4' };
    const forge = new GitLabForge(location, { ...options(host.account('ada')), ...api });
    const ends = (sha: string, isGreen: boolean) => {
      const status = isGreen ? 'success' : 'failed';
      const jobs = [{ id: host.nextId(), name: 'test', status }];
      // The new pipeline goes to the front of the list, ahead of earlier ones.
      project.pipelines.unshift({ id: host.nextId(), sha, ref: 'batch', source: 'push', status, jobs });
    };
    return { host, project, forge, ends };
  },
  async 'Bitbucket Cloud'(t) {
    const host = await BitbucketCloud.start(t);
    const project = host.make('acme/web', MADE);
    const api = { apiBaseUrl: 'https://api.bitbucket.org/2.0' };
    const location = { kind: 'bitbucket', owner: 'acme', name: 'web', dir: '' } as const;
    const forge = new BitbucketForge(location, { ...options(host.account('ada')), ...api });
    const ends = (sha: string, isGreen: boolean) =>
      void project.builds.set(sha, [{ key: 'test', state: isGreen ? 'SUCCESSFUL' : 'FAILED' }]);
    return { host, project, forge, ends };
  },
  async 'Bitbucket Data Center'(t) {
    const host = await DataCenter.start(t);
    const project = host.make('scm/shop/web', MADE);
    const location = { kind: 'bitbucket', host: host.host, owner: 'scm/shop', name: 'web', dir: '' } as const;
    const api = { serverUrl: `https://${host.host}` };
    const forge = new DataCenterForge(location, { ...options(host.account('ada')), ...api });
    const ends = (sha: string, isGreen: boolean) =>
      void project.builds.set(sha, [{ key: 'test', state: isGreen ? 'SUCCESSFUL' : 'FAILED' }]);
    return { host, project, forge, ends };
  },
};

/** Batches over the project, with an approved change for each of these files. */
async function batchesOver({ project, forge }: Hosted, name: string, files: readonly string[]) {
  // The name becomes the clone's folder, so it must differ from test to test: git refuses to clone
  // into a folder that already has files.
  const path = join(folder, name.replaceAll(' ', '-'));
  git(folder, 'clone', '-q', project.dir, path);
  let record: BatchRecord = EMPTY_BATCH_RECORD;
  let now = 0;
  // A change that is only in `confirmed` has no approval yet. That is how a fix can be tried
  // before anybody approved it.
  const [approved, confirmed] = [new Map<string, BatchChange>(), new Map<string, BatchChange>()];
  const merged: string[] = [];
  const held: string[] = [];
  const tasks: BatchTasks = {
    approval: (task, head) => approved.get(task)?.head === head,
    approvedChange: (task) => approved.get(task),
    confirmedChange: (task) => confirmed.get(task),
    // Tasks close here only by merging, so this and `hasMerged` read the same list.
    isClosed: (task) => merged.includes(task),
    hasMerged: (task) => merged.includes(task),
    unmergedBase: () => undefined,
    settle: async () => {},
    settleLater() {},
    async merged(receipts) {
      merged.push(...receipts.map(({ taskId }) => taskId));
      // Answering with all receipts says that each task knows of its merge now.
      return receipts;
    },
    taskNote() {},
    leftOut() {},
    sentBack() {},
    addressMoved() {},
    rebuild() {},
    trialFailed() {},
    held: (_project, { hold }) => void held.push(hold.reason),
    declaredAbsent: () => false,
    checksRun() {},
    // GitLab takes a line that reads `/merge` in a description for a command. With it in each
    // story, a description passed on as it is could merge the batch before its checks ran.
    storyOf: ({ title }) => `${title}:\n/merge`,
  };
  let branches = 0;
  const batches = new Batches({
    tasks,
    git: homeGit(tasks),
    records: {
      read: () => record,
      save: (_, next) => {
        // The round trip through JSON keeps what a saved file would: undefined fields vanish and
        // nothing is shared with the caller. Until the next save `read` returns this same object,
        // which lets Batches see by identity that a change altered nothing.
        record = JSON.parse(JSON.stringify(next));
        return record;
      },
      // Nothing is listed as busy because tests call `passOver` themselves. A look that fails then
      // rejects in the test instead of ending as a warning.
      busy: () => [],
    },
    project: (id) => ({ id, name: 'Web', path }),
    forgeFor: () => forge,
    namingRule: () => null,
    tell() {},
    now: () => now,
    suffix: () => {
      // Counting up gives every batch branch a name of its own.
      branches += 1;
      return `${branches}`;
    },
  });
  const changeOf = (task: string, head: string): BatchChange => ({
    ...{ taskId: task, branch: `zw/${task}`, head, title: `Add ${task}`, body: '' },
    at: approved.size,
  });
  const approve = (task: string, head: string) => {
    // The approval is stored before the change goes in line, so no look can meet a queued change
    // without one. In line, the first change has `at` 1 and the second 2.
    approved.set(task, changeOf(task, head));
    return batches.enqueue('web', changeOf(task, head));
  };
  // One is awaited before the next starts, so the line keeps the order of `files`.
  for (const file of files) await approve(file, project.push(`zw/${file}`, { [file]: file }));
  return {
    ...{ approve, batches, confirmed, merged, held, changeOf },
    open: () => record.open,
    async pass(times = 1) {
      for (let time = 0; time < times; time += 1) {
        // Each look happens a minute after the one before, by a clock that moves nowhere else.
        now += 60_000;
        await batches.passOver('web');
      }
    },
  };
}

for (const [name, start] of Object.entries(HOSTS)) {
  test(`on ${name} approved changes go in as one pull request, once, whatever answers are lost`, async (t) => {
    const hosted = await start(t);
    const { host, project, ends } = hosted;
    const home = await batchesOver(hosted, name, ['a', 'b']);
    // Counts every merge request the host has seen, also one that it never carried out.
    const merges = () => host.requests.filter(({ asked }) => MERGE_REQUEST.test(asked)).length;
    const subjects = () => git(project.dir, 'log', '--format=%s', 'main').split('\n');
    await home.pass(2);
    assert.deepEqual([home.merged, home.held], [[], []], 'its checks have yet to run');
    ends(home.open()?.head ?? '', false);
    await home.pass(2);
    // Two looks at the failed version leave a single entry: a hold is told once.
    assert.deepEqual([home.merged, home.held], [[], ['checks']]);

    // Somebody merges meanwhile, and the next version is on top of that.
    project.push('main', { 'other.txt': 'x' });
    const again = { action: 'try-again', head: home.open()?.hold?.head ?? '' } as const;
    // Undefined means that the answer was taken; words would come back for another head. With no
    // awaited task, `answer` also looks over the batch before it resolves, so the head read next
    // is the one after that look.
    assert.equal(await home.batches.answer('web', again), undefined);
    ends(home.open()?.head ?? '', true);
    // This merge is neither carried out nor answered. Three looks still ask just once, and the
    // batch is held for `merge-way` instead of trying again by itself.
    host.meet(MERGE_REQUEST, () => undefined);
    await home.pass(3);
    assert.deepEqual([home.merged, home.held, merges()], [[], ['checks', 'merge-way'], 1]);

    const unanswered = { action: 'try-again', head: home.open()?.hold?.head ?? '' } as const;
    assert.equal(await home.batches.answer('web', unanswered), undefined);
    assert.deepEqual(
      project.pulls.map(({ state, title }) => [state, title]),
      [
        ['closed', 'merge 2 approved changes'],
        ['open', 'merge 2 approved changes'],
      ],
    );
    ends(home.open()?.head ?? '', true);
    host.meet(MERGE_REQUEST, (carryOut) => {
      // Now the merge does happen and only its answer is lost. The looks must learn from the host
      // that it merged, so the count stops at 2.
      carryOut();
      return undefined;
    });
    await home.pass(2);
    assert.deepEqual([home.merged, home.open(), merges()], [['a', 'b'], undefined, 2]);
    for (const file of ['a', 'b']) {
      // Exactly one commit for each change shows that the attempt before left nothing behind
      // twice.
      assert.equal(subjects().filter((subject) => subject === `Add ${file}`).length, 1, file);
    }
  });
}

test('a fix is tried on the held batch and merges with it, generated files and all', async (t) => {
  const hosted = await (HOSTS.GitHub ?? assert.fail())(t);
  const { project, ends } = hosted;
  const marks = { '.gitattributes': 'out/** linguist-generated\n' };
  // The marks must be on main before the batch is formed, so that its version already says which
  // files are generated.
  project.push('main', marks);
  const home = await batchesOver(hosted, 'fixed', ['a', 'b']);
  await home.pass();
  const { branch = '', head: first = '' } = home.open() ?? {};
  // Pushed straight onto the batch's own branch, as a job that generates files would do.
  const generated = project.push(branch, { 'out/list.js': 'made' });
  await home.pass();
  const held = home.open()?.head ?? '';
  // The next look replaces the pushed commit: the head is neither the first version nor the one
  // with the push, yet the file is in it.
  assert.ok(![first, generated].includes(held), 'the files are in a commit of the app');
  assert.equal(git(project.dir, 'show', `${branch}:out/list.js`), 'made');
  ends(held, false);
  await home.pass();
  assert.deepEqual(home.held, ['checks']);

  // The fix starts from the held version itself, so it already contains a, b and the generated
  // file.
  git(project.dir, 'branch', 'zw/fix', held);
  const fix = project.push('zw/fix', { a: 'mended' });
  assert.equal(await home.batches.declareFix('web', 'fix', fix, held), undefined);
  // Confirmed but not approved is enough for a trial, though not for a merge.
  home.confirmed.set('fix', home.changeOf('fix', fix));
  await home.pass();
  const run = home.open()?.trial?.head ?? '';
  // During the trial the branch on the host carries the fix, while the record keeps the held
  // version as its head.
  assert.deepEqual([git(project.dir, 'rev-parse', branch), home.open()?.head], [run, held]);
  ends(run, true);
  // The approval comes after the green trial; the looks that follow merge the fix along with the
  // other two.
  await home.approve('fix', fix);
  await home.pass(2);
  assert.deepEqual(home.merged, ['a', 'b', 'fix']);
  assert.deepEqual(
    ['a', 'b', 'out/list.js'].map((file) => git(project.dir, 'show', `main:${file}`)),
    ['mended', 'b', 'made'],
  );
  const log = git(project.dir, 'log', '--format=%s', 'main').split('\n');
  // Newest first: the fix lies on top, and the commit with the generated file sits between it and
  // the two changes.
  assert.deepEqual(log.slice(0, 4), ['Add fix', 'Change files', 'Add b', 'Add a']);
});
