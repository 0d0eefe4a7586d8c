/*
 * Takes approved changes through a project whose delivery is queue-pr, where a click on a merge
 * card puts a change in line and a pass over the project does the rest. A pass can gather the line
 * into one pull request, leave out what clashes, hold the batch on a failed check, or merge it and
 * close the tasks. The tests call passOver by hand and report checks for the batch's own head in
 * between, so each step is seen apart. A held batch is answered once by a crewmate and once by the
 * captain in Settings. Two further cases cover an approval revoked during the merge and a project
 * that stops batching.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { EMPTY_FIRST_RUN } from '../src/shared/records/firstRun.ts';
import { commit, git } from './standins/gitRepos.ts';
import { openWindow } from './standins/homeWindow.ts';
import { mergingHome } from './standins/mergingHome.ts';
import { offerMerge } from './standins/offerMerge.ts';
import { JPEG } from './standins/smallMedia.ts';

/**
 * The texts are told apart later: the line under why is looked for in the body of the pull
 * request, and the one under whatChanged in the commit messages.
 */
const STORY = {
  title: 'fix: steady the meter',
  why: ['It jumped on every reading.'],
  whatChanged: ['The reading is averaged over two seconds.'],
  before: ['It showed 12.48, 12.91 and 12.37.'],
  after: ['It shows 12.6.'],
  views: [{ file: 'shot.jpg', caption: 'The meter at rest', side: 'after' }],
};

type Home = Awaited<ReturnType<typeof mergingHome>>;

/** A task whose crewmate pushed this work in a project that merges in batches, with its merge card up. */
async function offers(
  { home, repo, services, web }: Home,
  id: string,
  files: Readonly<Record<string, string>>,
) {
  const { tasks } = services;
  await home.commission(id, `Do ${id}.`, repo.path, undefined, {}, repo.id);
  // The crewmate has to be at rest before the test commits in its worktree, or both could be
  // working there at once.
  await home.until(() => home.activity(id) === 'idle');
  const { branch, worktreeDir } = tasks.graph.mustResolve(id);
  const head = commit(worktreeDir, files, `Work of ${id}`);
  git(worktreeDir, 'push', '-q', web.dir, `HEAD:${branch}`);
  // Three things have to agree on the same commit before the card is offered: the pushed branch,
  // the recorded head and the passed check.
  tasks.delivery.recordCheckFacts(id, { headSha: head });
  web.check(head, { name: 'test', conclusion: 'success' });
  return { head, card: offerMerge(services, id, head) };
}

test('approved changes of a batched project go in together, one commit each', {
  timeout: 240_000,
}, async (t) => {
  const home = await mergingHome(t);
  const { services, web, repo } = home;
  // From here on a click on merge opens no pull request for the single change, as the count of 0
  // below confirms.
  await services.repoRegistry.configure(repo.id, { delivery: 'queue-pr' });
  const { batches, cardActions, tasks } = services;
  const first = await offers(home, 'one', { 'one.txt': '1\n' });
  const second = await offers(home, 'two', { 'two.txt': '2\n' });
  // Writes the same new file as the task two with other contents, so the two cannot both go in.
  const clash = await offers(home, 'three', { 'two.txt': 'Other words\n' });

  // The clicks go one after another because their order is the order of the line: two comes before
  // three, so three is the one left out.
  for (const { card } of [first, second, clash]) await cardActions.act(card, 'merge');
  await home.home.until(() => batches.record(repo.id).line.length === 3);
  assert.equal(tasks.get('one')?.delivery?.queueStatus?.kind, 'waiting');
  assert.equal(web.pulls.length, 0, 'no change opens a pull request of its own');

  // The first pass opens the batch with one and two; three stays behind with its own standing.
  await batches.passOver(repo.id);
  const open = batches.open(repo.id);
  assert.deepEqual(
    open?.members.map(({ taskId }) => taskId),
    ['one', 'two'],
  );
  assert.equal(web.pulls[0]?.title, 'chore: merge 2 approved changes');
  assert.equal(batches.standing(repo.id, 'three', clash.head)?.state, 'left-out');

  await batches.passOver(repo.id);
  assert.equal(web.pulls[0]?.state, 'open', 'no check has run on it yet');
  // The checks of the members do not count for the batch. It has a head of its own, and that is
  // where the check has to pass.
  web.check(open?.head ?? '', { name: 'test', conclusion: 'success' });
  await batches.passOver(repo.id);
  await home.home.until(() => tasks.get('two')?.status === 'done');
  assert.deepEqual([tasks.get('one')?.closedReason, tasks.get('two')?.closedReason], ['merged', 'merged']);
  // The log lists the newest commit first, so the changes appear in the reverse of the order in
  // which they went in.
  const log = git(web.dir, 'log', '--format=%s', 'main').split('\n');
  assert.deepEqual(
    log.slice(0, 2),
    ['two', 'one'].map((id) => `chore: ${tasks.get(id)?.title}`),
  );
  // Being left out closes nothing: the task goes on although the batch that it missed has merged.
  assert.equal(tasks.get('three')?.status, 'active');
  assert.equal(batches.open(repo.id), undefined);
});

test('a crewmate brings its change into a batch by its card, and answers when the batch fails', {
  timeout: 240_000,
}, async (t) => {
  const home = await mergingHome(t);
  const { services, web, repo, server } = home;
  const { batches, cardActions, cards, tasks, supervisor } = services;
  await services.repoRegistry.configure(repo.id, { delivery: 'queue-pr' });
  const other = await offers(home, 'other', { 'other.txt': '1\n' });
  await home.home.commission('meter', 'Steady it.', repo.path, undefined, {}, repo.id);
  await home.home.until(() => home.home.activity('meter') === 'idle');
  const { branch, worktreeDir } = tasks.graph.mustResolve('meter');
  const head = commit(worktreeDir, { 'meter.txt': 'steady\n' }, 'Steady');
  // Written after the commit, so the picture lies in the worktree alone and is not part of the
  // pushed change. The story names it as its view.
  writeFileSync(join(worktreeDir, 'shot.jpg'), JPEG);
  git(worktreeDir, 'push', '-q', web.dir, `HEAD:${branch}`);
  web.check(head, { name: 'test', conclusion: 'success' });
  const steer = (words: string) => supervisor.members.steer.steerCrewmate('meter', words, 'steerwright');
  // The answers are queued before the crewmate is steered, since that message is what starts its
  // turn.
  server.answer({ calls: [{ name: 'show_merge_card', args: { id: 'meter', story: STORY } }] }, 'Done.');
  await steer('Show it.');
  const shown = () => cards.shown('card-meter-meter');
  // The card can be up while it still awaits something; its label is read once that has cleared.
  await home.home.until(() => shown() !== undefined && shown()?.awaiting === undefined);
  assert.deepEqual([shown()?.actions[0]?.label, web.pulls.length], ['Merge in the next batch', 0]);

  await cardActions.act('card-meter-meter', 'merge');
  await cardActions.act(other.card, 'merge');
  await home.home.until(() => batches.record(repo.id).line.length === 2);
  await batches.passOver(repo.id);
  const open = () => batches.open(repo.id);
  assert.match(web.pulls[0]?.body ?? '', /It jumped on every reading/);
  assert.match(git(web.dir, 'log', '--format=%B', open()?.branch ?? ''), /averaged over two seconds/);
  // The failed head is kept as a value, because open() reads the batch anew on each call and the
  // refusals below must leave it where it was.
  const held = open()?.head ?? '';
  web.check(held, { name: 'test', conclusion: 'failure' });
  await batches.passOver(repo.id);
  assert.equal(open()?.hold?.reason, 'checks');

  const declare = (batch: object) => services.settling.checks.checkForCrew('meter', { batch });
  const said = 'The log names it.';
  // Each case gives a name, what the crewmate declares, and the refusal that it must meet. They
  // run against the same held batch, so one that slipped through would show in the head or the
  // number of members.
  const cases: readonly [string, object, RegExp][] = [
    ['no reason to believe it', { fix: true, evidence: ' ' }, /say in evidence/],
    ['nothing said', { evidence: said }, /say one of/],
    [
      'two answers',
      { passed: held, sendBack: [{ task: 'other', reason: 'x' }], evidence: said },
      /sends nothing back/,
    ],
    ['another version', { passed: head, evidence: said }, /not at the one that you named/],
    [
      'a stranger',
      { sendBack: [{ task: 'nobody', reason: 'x' }], evidence: said },
      /carries no change of nobody/,
    ],
    ['no reason for its crewmate', { sendBack: [{ task: 'other', reason: ' ' }], evidence: said }, /say why/],
  ];
  for (const [name, batch, refusal] of cases) {
    assert.match(await declare(batch), refusal, name);
    assert.deepEqual([open()?.head, open()?.members.length], [held, 2], name);
  }
  // The change is named by its task's key here, where the refused cases used the id.
  const back = [{ task: tasks.graph.mustResolve('other').key, reason: 'It breaks the list.' }];
  assert.match(await declare({ sendBack: back, evidence: said }), /Sent 1 change back/);
  // Sending back lifts the hold and leaves meter alone in the batch, which stays open.
  assert.deepEqual([open()?.hold, open()?.members.map(({ taskId }) => taskId)], [undefined, ['meter']]);
  const approved = services.settling.approvals.coveredRefusal('other', other.head);
  // The old approval does not simply cover the same version again: the refusal tells the crewmate
  // of other where to get its repair.
  assert.match(approved ?? '', /sent that version back.* conflictRepair from /, 'its crewmate has to act');

  // The head is read again, because the batch no longer holds what it held when the first check
  // failed.
  web.check(open()?.head ?? '', { name: 'test', conclusion: 'failure' });
  await batches.passOver(repo.id);
  const alone = await services.settling.kept.runMergeAuthorization('meter');
  assert.match(alone?.text ?? '', /^Cannot merge yet - the checks of its batch, #1, failed: test\./);
  // The change's own check passed at the start, so red can come only from the batch.
  const { ci, queueStatus } = tasks.get('meter')?.delivery ?? {};
  assert.deepEqual([ci, queueStatus?.kind], ['red', 'failed'], 'it answers for its batch alone');
  // The same check reported again as a success is enough for the next pass to merge and close the
  // task.
  web.check(open()?.head ?? '', { name: 'test', conclusion: 'success' });
  await batches.passOver(repo.id);
  await home.home.until(() => tasks.get('meter')?.status === 'done');
  assert.equal(git(web.dir, 'show', 'main:meter.txt'), 'steady');
  const { delivery } = tasks.graph.mustResolve('other');
  assert.equal(
    delivery?.mergeAuthorization?.status,
    'standing',
    'the approval of what was sent back is kept',
  );
});

test('what merges closes its task whatever was taken back meanwhile, and the end of batches loses no change', {
  timeout: 240_000,
}, async (t) => {
  const home = await mergingHome(t);
  const { services, web, repo, server } = home;
  const { batches, cardActions, settling, tasks } = services;
  await services.repoRegistry.configure(repo.id, { delivery: 'queue-pr' });
  // The length counts the changes that still wait. A click is recorded some time after the card is
  // acted on, so a pass has to wait for it.
  const line = (length: number) => home.home.until(() => batches.record(repo.id).line.length === length);
  const clicked = async (id: string) =>
    cardActions.act((await offers(home, id, { [`${id}.txt`]: `${id}\n` })).card, 'merge');
  await clicked('one');
  await clicked('two');
  await line(2);
  await batches.passOver(repo.id);
  web.check(batches.open(repo.id)?.head ?? '', { name: 'test', conclusion: 'success' });
  // Bound to its object, so the real merge still works when the wrapper calls it.
  const merge = web.merge.bind(web);
  web.merge = (pull, order) => {
    // Revokes one in the moment between the decision to merge and the merge itself. Both changes
    // are in the batch by then, so both tasks have to close as merged.
    settling.approvals.revokeMergeAuthorization('one', 'the captain took it back');
    return merge(pull, order);
  };
  await batches.passOver(repo.id);
  assert.deepEqual(
    ['one', 'two'].map((id) => tasks.get(id)?.closedReason),
    ['merged', 'merged'],
  );

  await clicked('three');
  await line(1);
  await batches.passOver(repo.id);
  // Clicked after the pass, so three is in an open batch while four is still in line. The end of
  // batching has to reach both.
  await clicked('four');
  await line(1);
  // Changing the delivery closes the batch and its pull request. That is index 1, since the merged
  // one before it took index 0.
  await services.repoRegistry.configure(repo.id, { delivery: 'direct-pr' });
  assert.deepEqual([batches.open(repo.id), web.pulls[1]?.state], [undefined, 'closed']);
  settling.kept.runDue(Date.now());
  // Looks for the notice in what was sent to the model, which shows that it got as far as the
  // crewmate and was not merely stored.
  const heard = (id: string) =>
    server.requests.some(({ body }) =>
      JSON.stringify(body).includes(`merge of zw/task-${id} did not happen: its project no longer merges in`),
    );
  await home.home.until(() => heard('three') && heard('four'));
});

test('the captain answers a held batch in Settings', { timeout: 240_000 }, async (t) => {
  const home = await mergingHome(t);
  const { services, web, repo } = home;
  const { batches, cardActions, tasks } = services;
  const { press, person, until, window } = await openWindow(t, home.home, {
    'amx:app:first-run': () => EMPTY_FIRST_RUN,
  });
  await until('document.querySelector("textarea")');
  window.push('amx:keyboard:command', { command: 'settings.open' });
  await press('Projects', '[role="tablist"]');
  await press('web', '.projects-row, ');
  await until('document.querySelector("[data-setting=delivery]")');
  // Picks the second of the delivery choices, which the wait below confirms to be queue-pr. The
  // setting for the gap appears once it is chosen.
  await person.read('document.querySelectorAll("[data-setting=delivery] input")[1].click()');
  await until('document.querySelector("[data-setting=batch-gap]")');
  await home.home.until(() => services.repoRegistry.get(repo.id)?.delivery === 'queue-pr');
  for (const id of ['one', 'two'])
    await cardActions.act((await offers(home, id, { [id]: id })).card, 'merge');
  await home.home.until(() => batches.record(repo.id).line.length === 2);
  await batches.passOver(repo.id);
  // The name of the check is looked for in the window, so this proves that the hold shown there is
  // the real one.
  web.check(batches.open(repo.id)?.head ?? '', { name: 'build (linux)', conclusion: 'failure' });
  await batches.passOver(repo.id);
  await until('document.querySelector("[data-setting=batch]")?.innerText.includes("build (linux)")');
  await press('Send back with a reason', '[data-setting=batch]');
  // The first press opens the form and the second sends it with nothing chosen, which must bring
  // the request to choose and leave the batch alone.
  await press('Send back with a reason', '[data-setting=batch]');
  await until('document.querySelector("[data-setting=batch]").innerText.includes("Choose the changes")');
  await person.read('document.querySelector("[data-setting=batch] [type=checkbox]").click()');
  // The text goes to whatever has the focus, so typing waits until the focus has moved into the
  // field for the reason.
  await until('document.activeElement.closest("[data-setting=batch]") && document.activeElement.placeholder');
  await person.read("document.execCommand('insertText', false, 'It breaks the build on Linux.')");
  await press('Send back with a reason', '[data-setting=batch]');
  // One of the two members is gone from the batch, and the reason typed in the window is the one
  // on record.
  await home.home.until(() => batches.open(repo.id)?.members.length === 1);
  assert.equal(batches.record(repo.id).sentBack?.[0]?.reason, 'It breaks the build on Linux.');
  await until('document.querySelector("[data-setting=batch]").innerText.includes("1 change was sent back")');
  assert.equal(tasks.get('two')?.status, 'active');
});
