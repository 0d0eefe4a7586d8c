/*
 * Drives the preparing and publishing of stories from end to end, against real git folders and a
 * loopback GitHub. The tests share one builder, which sets up a pushed branch with two pictures
 * and hands out service objects that can be made anew as after a restart. Answers are lost or
 * refused on purpose through hooks on the host, and counts of the requests sent show whether
 * something went out twice. The order within a test matters, since each step goes on from the pull
 * requests, receipts and revisions that the earlier ones left.
 */
import assert from 'node:assert/strict';
import { existsSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { GitHub } from '../../../../test/standins/github/github.ts';
import { commit, git, repositoriesFolder } from '../../../../test/standins/gitRepos.ts';
import { JPEG, WEBP } from '../../../../test/standins/smallMedia.ts';
import { testFolder } from '../../../../test/standins/testCore.ts';
import { TestTasks } from '../../../../test/standins/testTasks.ts';
import type { RepoView } from '../../../shared/records/repo.ts';
import { DEFAULT_CONTRIBUTOR_DISCLOSURE } from '../../../shared/story/disclosure.ts';
import { GitHubForge } from '../../forge/github/githubForge.ts';
import { repoLocation } from '../../projects/repoLocation.ts';
import { recordValidation } from '../../tasks/validation/recordValidation.ts';
import { ChangeContext } from '../merging/changeContext.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import { ChangePresentations } from './changePresentations.ts';
import { ChangePublication } from './changePublication.ts';

repositoriesFolder();

/**
 * Holds an HTML tag and Markdown stars on purpose, to show that they come out escaped. The two
 * files are written into the working copy by the builder below.
 */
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
async function world(t: TestContext, { contributes = false } = {}) {
  const github = await GitHub.start(t);
  const key = github.account('ada');
  // A contribution goes to a public project from a fork, and the plain case is a private project
  // of its own. One test turns the privacy around later to change the audience.
  const web = github.make('acme/web', { private: !contributes, members: { ada: 'write' } });
  const pushedTo = contributes ? github.make('ada/web', {}, web) : web;
  const folder = testFolder(t);
  const [project, copy, mediaDir] = [join(folder, 'project'), join(folder, 'copy'), join(folder, 'media')];
  git(folder, 'clone', '-q', pushedTo.dir, project);
  git(project, 'worktree', 'add', '-q', '-b', BRANCH, copy);
  writeFileSync(join(copy, 'before.jpg'), JPEG);
  writeFileSync(join(copy, 'after.webp'), WEBP);
  // Commits and pushes, so local and hosted heads agree afterwards. Tests that need them apart
  // call commit alone.
  const works = (text: string) => {
    const head = commit(copy, { 'page.html': text });
    git(copy, 'push', '-q', 'origin', BRANCH);
    return head;
  };
  const tasks = new TestTasks();
  tasks.addRepo('web', 'WEB');
  tasks.file('tax', { repoId: 'web' });
  tasks.service.placement.setWorkspace('tax', { cwd: copy, branch: BRANCH, repoDir: project });
  // The origin names the upstream project even for a contribution; the fork it is pushed from
  // stands in the contribution record.
  const origin = `https://github.com/${web.fullName}.git`;
  const { id, fullName } = pushedTo;
  const fork = { id, fullName, origin: `https://github.com/${fullName}.git` };
  const repo = {
    ...{ id: 'web', name: 'Web', path: project, origin, host: { kind: 'github', name: 'github.com' } },
    ...(contributes && { contribution: { fork, destination: 'upstream' } }),
  } as RepoView;
  const forgeOf = (at: RepoView) =>
    new GitHubForge(repoLocation(at) ?? assert.fail(), { token: async () => key, onSignInRejected() {} });
  const forge = forgeOf(repo);
  const told: string[] = [];
  // Builds the services anew over restarted tasks, so what a later step still knows must come from
  // the task's record, the media folder or the host.
  const next = () => {
    const host = {
      tasks: tasks.restart(),
      taskCopies: tasks.copies,
      repoOf: () => repo,
      forgeOf,
      mediaDir: () => mediaDir,
      namingRule: () => null,
      tell: (text: string) => void told.push(text),
    } as unknown as SettleServiceHost;
    const whole = Object.assign(host, { changes: new ChangeContext(host) });
    const stories = new ChangePresentations(whole);
    return { stories, publishing: new ChangePublication(whole, stories, undefined) };
  };
  // Counts requests that arrived, including those whose answer was lost or refused.
  const sent = (fits: RegExp) => github.requests.filter(({ asked }) => fits.test(asked)).length;
  const change = async () => (await forge.changeFor(BRANCH)) ?? assert.fail('no pull request is open');
  return { github, web, tasks, forge, copy, mediaDir, told, works, next, sent, change };
}

const UPLOAD = /^POST .*user-attachments/;
const OPENING = /^POST .*\/pulls$/;

test('a story is published with its pictures, read back, and told anew after a push', async (t) => {
  const { github, web, tasks, copy, works, next, sent, change, forge } = await world(t);
  const head = works('one');
  const { publishing, stories } = next();
  // One walk both saves the story and publishes it, as the two lines in did show.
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
  // The back reference requires the end marker to carry the same eight hex digits as the start
  // marker; a region is found again by that pair.
  assert.match(
    opened.body,
    /^<!-- ambrovex-story:([\da-f]{8}):start -->\n## Why\n.*<!-- ambrovex-story:\1:end -->$/s,
  );
  assert.ok(
    opened.body.includes('see &lt;b&gt;the form&lt;/b&gt;') && opened.body.includes('It has \\*one\\*.'),
  );
  assert.ok(opened.body.includes(`![The old price](${before})`) && opened.body.includes(`(${after})`));
  assert.ok(opened.body.includes('Closes #12'));
  // Uploads follow the order of the views, and the bytes arrive unchanged.
  assert.deepEqual([...github.uploads.values()], [JPEG, WEBP]);
  assert.deepEqual([tasks.task('tax').delivery?.prNumber, tasks.kinds('tax').at(-1)], [1, 'pr_opened']);

  const card = await publishing.completionPresentation('tax', 1);
  // The card shows the app's own copy, by its random asset name, and not the uploaded address.
  assert.match(card.body, /<th[^>]*>Before<\/th>.*<img src="app-frame:\/\/images\/tax-[\da-f]{32}\.jpg"/);
  stories.assertPublished('tax', opened, forge);
  assert.equal(stories.commitMessage('tax'), 'The price has its tax.\n\nCloses #12');
  // With the same head and nothing new to say, a second walk does nothing and is still ready.
  assert.deepEqual(await publishing.walk('tax'), { did: [], ready: first.ready });

  // A story belongs to the branch it was told on. On another one the walk asks for a story of its
  // own, and even with one it stops, because the task's merge takes zw/tax.
  git(copy, 'switch', '-qc', 'aside');
  assert.match(
    (await publishing.walk('tax')).stop?.missing ?? '',
    /^aside has no prepared story\. Pass story/,
  );
  const elsewhere = await publishing.walk('tax', STORY);
  assert.match(elsewhere.stop?.missing ?? '', /is on aside, and your task's merge takes zw\/tax alone/);
  git(copy, 'switch', '-q', BRANCH);

  // The new commit is local so far, and the walk stops at the push before it touches the
  // description.
  const newer = commit(copy, { 'page.html': 'two' });
  assert.equal((await publishing.walk('tax')).stop?.step, 'push');
  git(copy, 'push', '-q', 'origin', BRANCH);
  // The description read back earlier vouches for the old head, so the same change at a newer head
  // is refused.
  assert.throws(() => stories.assertPublished('tax', { ...opened, headSha: newer }, forge), /read back/);
  // No story is passed: the saved words are repeated at the new version as revision 2.
  const again = await next().publishing.walk('tax');
  assert.deepEqual(again.did, ['Published the story on #1 and read it back.']);
  assert.equal(again.ready?.revision, 2);
  next().stories.assertPublished('tax', await change(), forge);

  const [pull] = web.pulls;
  if (pull) web.settle(pull, pull.headSha);
  const ask = { title: STORY.title, presentation: 2 };
  assert.match(await publishing.open('tax', ask), /#1 merged outside the app, so nothing was opened/);
  assert.match(await publishing.preparePresentation('tax', STORY), /merged outside/);
  // Two pictures and one opening through both revisions: confirmed receipts spare the second
  // publication its uploads.
  assert.deepEqual([sent(UPLOAD), sent(OPENING)], [2, 1]);
});

test('what was sent without an answer is read back after a restart, and sent again only when asked', async (t) => {
  const { github, tasks, works, next, sent, change } = await world(t);
  works('one');
  // Returning undefined leaves the request without an answer. Whether the host did the work is
  // decided apart from that, since the app can't tell the two cases from each other.
  const lose = (fits: RegExp, isCarriedOut = true) =>
    github.meet(fits, (carryOut) => {
      if (isCarriedOut) carryOut();
      return undefined;
    });
  const open = (more: object = {}) =>
    next().publishing.open('tax', { title: STORY.title, presentation: 1, ...more });
  const ledger = () => tasks.task('tax').delivery?.presentation;
  assert.match(await next().publishing.preparePresentation('tax', STORY), /^Saved the story as revision 1,/);

  // The first picture reaches the host and its answer is lost. That ends the attempt, so the
  // second picture isn't sent and no pull request is opened.
  lose(UPLOAD);
  await open();
  const [lost] = ledger()?.receipts ?? [];
  assert.equal(lost?.state, 'uncertain');
  assert.match(await open(), /before\.jpg may already exist on GitHub.*possible orphan/);
  // Permission to send again goes by digest; naming another file's digest doesn't release this
  // one.
  assert.match(await open({ retryUploads: ['another'] }), /may already exist/);
  assert.deepEqual([sent(UPLOAD), sent(OPENING)], [1, 0]);

  // The retried picture is confirmed but keeps its mark as a possible orphan, since the lost first
  // try may exist too. The second picture had no earlier try and gets no mark. That makes 1 + 2 =
  // 3 uploads, and then the opening is lost without being carried out.
  lose(OPENING, false);
  await open({ retryUploads: [lost.digest] });
  assert.deepEqual(
    ledger()?.receipts?.map(({ state, possibleOrphan }) => [state, possibleOrphan]),
    [
      ['confirmed', true],
      ['confirmed', undefined],
    ],
  );
  // The host shows no pull request and the opening's outcome is unknown, so it isn't repeated
  // unasked.
  assert.match(await open(), /absence is not proof.*retryOpening/);
  assert.deepEqual([sent(UPLOAD), sent(OPENING)], [3, 1]);

  // This time the pull request does get opened. The next call finds the story's region in its
  // description and confirms it without sending another opening, so the count stays at 2.
  lose(OPENING);
  await open({ retryOpening: true });
  assert.equal(ledger()?.publication?.state, 'uncertain');
  assert.match(await open(), /^Published story revision 1 on #1/);
  assert.deepEqual(
    [sent(OPENING), ledger()?.published?.number, tasks.task('tax').delivery?.prNumber],
    [2, 1, 1],
  );

  // Only the words differ. The pictures have the same digests as before, so the upload count is
  // still 3 at the end.
  await next().publishing.preparePresentation('tax', { ...STORY, why: ['It is the law.'] });
  const EDIT = /^PATCH .*\/pulls\/1$/;
  lose(EDIT, false);
  await open({ presentation: 2 });
  // The description still shows revision 1, so the record goes back to that and the call stops
  // with an explanation. One EDIT was sent; the next call may send the second.
  assert.match(await open({ presentation: 2 }), /last confirmed story is still/);
  assert.deepEqual([sent(EDIT), ledger()?.publication?.revision], [1, 1]);
  lose(EDIT);
  await open({ presentation: 2 });
  // The edit was carried out although its answer was lost, so reading back is enough and no third
  // EDIT goes out.
  assert.match(await open({ presentation: 2 }), /^Published story revision 2 on #1/);
  assert.deepEqual([sent(EDIT), sent(UPLOAD), sent(OPENING)], [2, 3, 2]);
  assert.match((await change()).body, /It is the law/);
});

test('what is known to speak against a story stops it before anything is sent', async (t) => {
  const { web, copy, mediaDir, works, next, sent, tasks, forge } = await world(t);
  works('one');
  const { publishing, stories } = next();
  writeFileSync(join(copy, '..', 'secret.jpg'), JPEG);
  symlinkSync(join(copy, '..', 'secret.jpg'), join(copy, 'link.jpg'));
  // Each entry replaces some fields of the good story and names the refusal it must meet. Paths
  // that leave the working copy are refused whether relative, absolute or through a link.
  const refusals: [object, RegExp][] = [
    [{ views: [] }, /no-picture reason/],
    [{ views: [{ file: '../secret.jpg', caption: 'x' }] }, /inside the working copy/],
    [{ views: [{ file: join(copy, '..', 'secret.jpg'), caption: 'x' }] }, /inside the working copy/],
    [{ views: [{ file: 'link.jpg', caption: 'x' }] }, /is a link/],
    [{ views: [{ file: 'page.html', caption: 'x' }] }, /no PNG, JPEG or WebP/],
    [{ views: [{ file: 'before.jpg' }] }, /caption/],
    [{ afterMerge: [{ goal: 'x'.repeat(60_000) }] }, /60,000 UTF-16 code units of JSON.*list their keys/],
    [{ afterMerge: ['NO-1'] }, /NO-1/],
  ];
  for (const [fields, refusal] of refusals) {
    assert.match(await publishing.preparePresentation('tax', { ...STORY, ...fields }), refusal);
  }
  // A refused story leaves neither a revision nor a copied file.
  assert.equal(tasks.task('tax').delivery?.presentation, undefined);
  assert.ok(!existsSync(mediaDir) || readdirSync(mediaDir).length === 0, 'no copy of a refused story stays');

  // Saves a story now and returns the call that publishes it later, so that a test can change the
  // world in between.
  const told = async (fields: object = {}) => {
    await publishing.preparePresentation('tax', { ...STORY, ...fields });
    const presentation = tasks.task('tax').delivery?.presentation?.revisions.at(-1)?.revision;
    return () => publishing.open('tax', { title: STORY.title, presentation });
  };
  // These are 12 paragraphs of 1,800 characters, 21,600 as told. The limit of 65,536 is passed
  // because markup characters grow when they are escaped.
  const long = await told({ verification: Array(12).fill('<&>'.repeat(600)) });
  assert.match(await long(), /65,536/);
  const shown = await told();
  web.isPrivate = false;
  assert.match(await shown(), /audience changed/);
  web.isPrivate = true;
  // Cutting off one byte changes the digest of each kept copy, which publishing compares before it
  // sends something.
  for (const name of readdirSync(mediaDir)) writeFileSync(join(mediaDir, name), WEBP.subarray(1));
  assert.match(await shown(), /changed after inspection/);
  // Telling the story anew makes fresh copies, so the damaged ones no longer matter and the newer
  // commit is what stops this one.
  const old = await told();
  commit(copy, { 'page.html': 'two' });
  assert.match(await old(), /code changed/);

  const { delivery } = tasks.service;
  const asked = await told();
  const revision = delivery.changePresentation('tax')?.revisions.at(-1)?.revision ?? 0;
  // Throwing here stops the publication after the checks of the record and before the first
  // upload.
  const beforePublish = () => assert.fail('Not yet.');
  const early = stories.publish('tax', { revision, forge, branch: BRANCH, beforePublish });
  await assert.rejects(early, /Not yet/);
  // The story is now meant for request 9, which isn't open for this branch. Opening a different
  // one in its place would be wrong, so nothing goes out.
  delivery.updateChangePresentation('tax', (ledger = { revisions: [] }) => ({
    ...ledger,
    opening: { selectedRequest: 9 },
  }));
  assert.match(await asked(), /The selected pull request is not open for this branch\. No replacement/);
  works('three');
  // With reviewed rigor the walk stops at the proof, whichever way the change is delivered.
  for (const way of ['direct-pr', 'local-only'] as const) {
    tasks.addRepo('web', 'WEB', { delivery: way, rigor: 'reviewed' });
    assert.equal((await publishing.walk('tax', STORY)).stop?.step, 'proof', way);
  }
  // Sums up the whole test: none of the stops above came after an upload or an opening.
  assert.deepEqual([sent(UPLOAD), sent(OPENING)], [0, 0]);
});

test('a pull request without a saved story keeps its title, and says what became of its description', async (t) => {
  const { github, web, tasks, works, next, sent, change } = await world(t);
  works('one');
  const { publishing } = next();
  const words = { title: 'By hand', body: '', draft: false };
  // Opened on the host without the app, so there is no record of a story for it, and preparing one
  // is refused. Closing it clears the way for #2.
  const byHand = web.open({ login: 'ada', from: web, branch: BRANCH, base: 'main', ...words });
  assert.match(await publishing.preparePresentation('tax', STORY), /predates saved stories/);
  assert.equal(tasks.task('tax').delivery, null);
  byHand.state = 'closed';

  const open = (ask: object) => publishing.open('tax', { title: 'Tax', ...ask });
  // A clear refusal settles the outcome, so the next call may open without a retry flag, unlike
  // after a lost answer.
  github.meet(OPENING, () => ({ status: 403, body: { message: 'Resource not accessible' } }));
  assert.match(await open({ body: 'First.' }), /Report this as a blocker/);
  assert.match(await open({ body: 'First.' }), /^Opened #2 /);
  const EDIT = /^PATCH /;
  assert.match(await open({}), /Its description is unchanged; pass body to replace it\./);
  assert.match(await open({ around: { from: 'First', to: 'Last' } }), /does not carry a saved story/);
  assert.equal(sent(EDIT), 0);
  const renamed = await open({ title: 'Taxes', body: 'Second.' });
  assert.match(renamed, /Replaced its description\. Its title stays "Tax"\.$/);
  assert.deepEqual([(await change()).title, (await change()).body], ['Tax', 'Second.']);
  // The host carries out the edit and then shows other words, so success of the request alone
  // isn't taken as proof.
  github.meet(EDIT, (carryOut) => {
    const answer = carryOut();
    for (const pull of web.pulls) pull.body += ' And mine.';
    return answer;
  });
  assert.match(await open({ body: 'Third.' }), /GitHub shows different words. Read it with github_read/);
  // The answers differ in what they prove: a 422 means that nothing was replaced, while no answer
  // leaves it open.
  github.meet(EDIT, () => ({ status: 422, body: { message: 'No.' } }));
  assert.match(await open({ body: 'Fourth.' }), /Its description was not replaced: /);
  github.meet(EDIT, () => undefined);
  assert.match(await open({ body: 'Fifth.' }), /may or may not have been replaced: /);
  // The second to the fifth body were each sent once; the calls without a body or a story sent
  // none.
  assert.equal(sent(EDIT), 4);

  // Publishes a new revision under the given title and answers with the title that the host then
  // shows.
  const titleWith = async (title: string, presentation: number) => {
    await publishing.preparePresentation('tax', { ...STORY, title });
    assert.match(await open({ title, presentation }), /^Published story revision/);
    return (await change()).title;
  };
  assert.equal(await titleWith('Show the tax', 1), 'Show the tax');
  // The host still shows the title of the last published revision, so the new one replaces it.
  // After the renaming by hand the two differ, and the person's title stays.
  assert.equal(await titleWith('Show the taxes', 2), 'Show the taxes');
  for (const pull of web.pulls) pull.title = 'Renamed by hand';
  assert.equal(await titleWith('Show tax', 3), 'Renamed by hand');
  // An empty from adds words where none stood around the story, and a filled one replaces them.
  assert.match(await open({ around: { from: '', to: 'Thanks to Bo.' } }), /Replaced its description/);
  assert.match(await open({ around: { from: 'Bo', to: 'Ann' } }), /Replaced its description/);
  await titleWith('Show no tax', 4);
  // Revision 4 replaced the region between its markers, and the thanks below it survived.
  assert.match((await change()).body, /^<!-- .*:end -->\n\nThanks to Ann\.$/s);

  // While a saved story is the description, a plain body is refused, until the user's override
  // lifts the story hold.
  assert.match(await open({ body: 'Mine.' }), /is story revision 4, so body was not written/);
  const override = { words: 'It may go in as it is.', holds: ['story'], until: 'task' } as const;
  tasks.service.delivery.recordPermissionRecords('tax', { override });
  assert.match(await open({ body: 'Mine.' }), /Replaced its description/);
  // Writing over the description leaves the ledger's last published revision as it was.
  assert.equal(tasks.task('tax').delivery?.presentation?.published?.revision, 4);
});

test("a contribution stands under the project's own words, discloses the AI and keeps its pictures on the card", async (t) => {
  const { tasks, works, next, sent, change } = await world(t, { contributes: true });
  const headSha = works('one');
  const projectText = '- [x] I have read the rules\n\nCloses #12';
  await next().publishing.walk('tax', { ...STORY, projectText });
  const { body } = await change();
  // With no description to keep yet, the project's text goes above the start marker, so it stands
  // outside the region.
  assert.ok(body.startsWith(`${projectText}\n\n<!-- ambrovex-story:`), body);
  assert.ok(body.includes('_Picture: The new price_') && body.includes(DEFAULT_CONTRIBUTOR_DISCLOSURE));
  // Pictures of a contribution are named in words in the description, and no file leaves the app.
  assert.equal(sent(UPLOAD), 0);

  const { delivery } = tasks.service;
  delivery.recordChangeEvidence('tax', { reviewVerdict: 'pass', reviewSha: headSha });
  const context = { head: headSha, now: 1 };
  const scenarios = [{ id: 'pay', drives: 'Pays with the tax.' }];
  const driven = {
    ...{ id: 'one', head: headSha, scenarioRevision: 1, completion: 'complete', verdict: 'passed' },
    observations: [{ scenario: 'pay', result: 'passed' }],
    evidence: [],
  };
  // Plan, run and review are recorded in turn, each on the record that the one before returned.
  // The run and the review point to scenario revision 1, which the plan created from 0.
  const planned = recordValidation(
    undefined,
    { kind: 'plan', previousRevision: 0, reason: 'It is new.', scenarios },
    context,
  );
  const ran = recordValidation(planned, { kind: 'run', ...driven }, context);
  const reviewer = { head: headSha, revision: 1, scenarioRevision: 1 };
  const liveValidation = recordValidation(
    ran,
    { kind: 'review', verdict: 'pass', omitted: [] },
    { ...context, reviewer },
  );
  delivery.recordCheckFacts('tax', { liveValidation });
  // The code and the words are the same, but the review and validation now add an attestation.
  // That changes the region, so it is written again, and the walk after it finds nothing left to
  // do.
  assert.deepEqual((await next().publishing.walk('tax')).did, [
    'Published the story on #1 and read it back.',
  ]);
  assert.match((await change()).body, /Reviewed independently, and tried in the running product, at /);
  assert.deepEqual((await next().publishing.walk('tax')).did, []);
});

test('an opening whose answer was lost lets no other go out, with a story or without', async (t) => {
  const { github, web, works, next, sent, tasks } = await world(t);
  works('one');
  const open = (ask: object) => next().publishing.open('tax', { title: 'Tax', ...ask });
  // The hook doesn't call on the host to do the work, so the opening is counted as sent while no
  // pull request exists.
  const lost = () => github.meet(OPENING, () => undefined);
  lost();
  await open({ body: 'By hand.' });
  // The lost opening had no story, and it still blocks one that does, through open as well as
  // through walk.
  await next().publishing.preparePresentation('tax', { ...STORY, views: [], noPicture: 'It has no looks.' });
  assert.match(await open({ presentation: 1 }), /absence is not proof/);
  assert.match((await next().publishing.walk('tax')).stop?.missing ?? '', /absence is not proof/);
  assert.equal(sent(OPENING), 1);
  assert.match(await open({ presentation: 1, retryOpening: true }), /^Published story revision 1 on #1/);

  // Keeps the revisions and drops the rest of the ledger, so that revision 1 can be opened afresh
  // once the earlier pull requests are closed.
  tasks.service.delivery.updateChangePresentation('tax', ({ revisions } = { revisions: [] }) => ({
    revisions,
  }));
  for (const pull of web.pulls) pull.state = 'closed';
  lost();
  await open({ presentation: 1 });
  // Now the other way round: the story's opening was lost, and it blocks a plain one. The three
  // sent are the first by hand, the allowed retry and the story's own.
  assert.match(await open({ body: 'By hand.' }), /absence is not proof/);
  assert.equal(sent(OPENING), 3);
});
