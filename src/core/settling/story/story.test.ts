import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { GitHub } from '../../../../test/standins/github/github.ts';
import { commit, git, repositoriesFolder } from '../../../../test/standins/gitRepos.ts';
import { JPEG, WEBP } from '../../../../test/standins/smallMedia.ts';
import { testFolder } from '../../../../test/standins/testCore.ts';
import { TestTasks } from '../../../../test/standins/testTasks.ts';
import type { RepoView } from '../../../shared/records/repo.ts';
import { GitHubForge } from '../../forge/github/githubForge.ts';
import { ChangeContext } from '../merging/changeContext.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import { ChangePresentations } from './changePresentations.ts';
import { ChangePublication } from './changePublication.ts';

repositoriesFolder();

const STORY = {
  title: 'Show the price with its tax',
  why: ['Customers asked for it, see <b>the form</b>.'],
  whatChanged: ['The price has its tax.'],
  before: ['It had none.'],
  after: ['It has *one*.'],
  verification: ['Bought a sail.'],
  views: [
    { file: 'before.jpg', caption: 'The old price', side: 'before' },
    { file: 'after.webp', caption: 'The new price', side: 'after' },
  ],
  projectText: 'Closes #12',
};
const BRANCH = 'zw/tax';

/** A task with a committed and pushed change, on a loopback GitHub; each `next` is the app after a restart. */
async function world(t: TestContext, { private: isPrivate = true } = {}) {
  const github = await GitHub.start(t);
  const key = github.account('ada');
  const web = github.make('acme/web', { private: isPrivate, members: { ada: 'write' } });
  const folder = testFolder(t);
  const [copy, mediaDir] = [join(folder, 'copy'), join(folder, 'media')];
  git(folder, 'clone', '-q', web.dir, copy);
  git(copy, 'checkout', '-q', '-b', BRANCH);
  writeFileSync(join(copy, 'before.jpg'), JPEG);
  writeFileSync(join(copy, 'after.webp'), WEBP);
  const works = (text: string) => {
    const head = commit(copy, { 'page.html': text });
    git(copy, 'push', '-q', 'origin', BRANCH);
    return head;
  };
  const tasks = new TestTasks();
  tasks.addRepo('web', 'WEB');
  tasks.file('tax', { repoId: 'web' });
  tasks.service.placement.setWorkspace('tax', { cwd: copy, branch: BRANCH, repoDir: copy });
  const location = { kind: 'github', owner: 'acme', name: 'web', dir: copy } as const;
  const forge = new GitHubForge(location, { token: async () => key, onSignInRejected() {} });
  const told: string[] = [];
  const next = () => {
    const host = {
      tasks: tasks.restart(),
      repoOf: () => ({ id: 'web', name: 'Web', host: { kind: 'github', name: 'github.com' } }) as RepoView,
      forgeOf: () => forge,
      mediaDir: () => mediaDir,
      namingRule: () => null,
      tell: (text: string) => void told.push(text),
    } as unknown as SettleServiceHost;
    const whole = Object.assign(host, { changes: new ChangeContext(host) });
    const stories = new ChangePresentations(whole);
    return { stories, publishing: new ChangePublication(whole, stories, undefined) };
  };
  const sent = (fits: RegExp) => github.requests.filter(({ asked }) => fits.test(asked)).length;
  const change = async () => (await forge.changeFor(BRANCH)) ?? assert.fail('no pull request is open');
  return { github, web, tasks, forge, copy, mediaDir, told, works, next, sent, change };
}

const UPLOAD = /^POST .*user-attachments/;
const OPENING = /^POST .*\/pulls$/;

test('a story is published with its pictures, read back, and told anew after a push', async (t) => {
  const { github, tasks, copy, works, next, sent, change, forge } = await world(t);
  const head = works('one');
  const { publishing, stories } = next();
  const first = await publishing.walk('tax', STORY);
  assert.deepEqual(first, {
    did: [
      'Prepared story revision 1 at the committed version.',
      'Published the story on #1 and read it back.',
    ],
    ready: { revision: 1, title: STORY.title, head },
  });
  const opened = await change();
  const [before, after] = [...github.uploads.keys()];
  assert.match(
    opened.body,
    /^<!-- ambrovex-story:([\da-f]{8}):start -->\n## Why\n.*<!-- ambrovex-story:\1:end -->$/s,
  );
  assert.ok(
    opened.body.includes('see &lt;b&gt;the form&lt;/b&gt;') && opened.body.includes('It has \\*one\\*.'),
  );
  assert.ok(opened.body.includes(`![The old price](${before})`) && opened.body.includes(`(${after})`));
  assert.ok(opened.body.includes('Closes #12'));
  assert.deepEqual([...github.uploads.values()], [JPEG, WEBP]);
  assert.deepEqual([tasks.task('tax').delivery?.prNumber, tasks.kinds('tax').at(-1)], [1, 'pr_opened']);

  const card = await publishing.completionPresentation('tax', 1);
  assert.match(card.body, /<th[^>]*>Before<\/th>.*<img src="app-frame:\/\/images\/tax-[\da-f]{32}\.jpg"/);
  stories.assertPublished('tax', opened, forge);
  assert.equal(stories.commitMessage('tax'), 'The price has its tax.\n\nCloses #12');
  assert.deepEqual(await publishing.walk('tax'), { did: [], ready: first.ready });

  const newer = commit(copy, { 'page.html': 'two' });
  assert.equal((await publishing.walk('tax')).stop?.step, 'push');
  git(copy, 'push', '-q', 'origin', BRANCH);
  assert.throws(() => stories.assertPublished('tax', { ...opened, headSha: newer }, forge), /read back/);
  const again = await next().publishing.walk('tax');
  assert.deepEqual(again.did, ['Published the story on #1 and read it back.']);
  assert.equal(again.ready?.revision, 2);
  next().stories.assertPublished('tax', await change(), forge);
  assert.equal(sent(UPLOAD), 2);
  assert.equal(sent(OPENING), 1);
});
