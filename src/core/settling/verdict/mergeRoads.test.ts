import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { commit, git } from '../../../../test/standins/gitRepos.ts';
import { MergeCardHome } from '../../../../test/standins/mergeCardHome.ts';
import { mergingHome } from '../../../../test/standins/mergingHome.ts';
import { offerMerge } from '../../../../test/standins/offerMerge.ts';
import { BATCH_BRANCH_PREFIX } from '../../../shared/records/batch.ts';
import type { RepoPatch } from '../../../shared/records/repo.ts';
import type { WorkShape } from '../../../shared/records/workShape.ts';

const MERGE = { id: 'merge', label: 'Merge', effect: { kind: 'merge', after: 'close' } } as const;
/**
 * Autonomy is on here, so these tests exercise the leave of the app and of the steerwright; tests
 * about clicks switch it off.
 */
const LOCAL = { delivery: 'local-only', autonomy: true } as const satisfies RepoPatch;

/** A home whose project works like this, with what the tests ask of it. */
async function roads(t: TestContext, settings: RepoPatch) {
  const home = await mergingHome(t);
  const { github, repo, services, web } = home;
  const { cards, crewmateCards, settling, tasks } = services;
  await services.repoRegistry.configure(repo.id, settings);
  return {
    ...home,
    ...services,
    /** The task's work, whose one check has passed. */
    async works(id: string, shape: WorkShape = {}) {
      // The file that the work adds is named after the task, which is why `isIn` can look for a
      // task's id among the file names on `main`.
      const made = await home.delivers(id, { [id]: 'work' }, shape);
      // A test that needs the merge to wait reports the same check once more without a conclusion.
      web.check(made.head, { name: 'test', conclusion: 'success' });
      return made;
    },
    /** Its crewmate's merge card goes up at the version. */
    shows(taskId: string, headSha: string): string {
      const card = { title: 'Merge it', body: '<p>Done.</p>', actions: [MERGE] };
      return crewmateCards.emitCrewmateCard(taskId, card, 'crewmate 1', { card, headSha });
    },
    turnEnds: (taskId: string) => cards.closeOut({ actor: 'crewmate', taskId }),
    async clicks(taskId: string, head: string): Promise<void> {
      await services.cardActions.act(offerMerge(services, taskId, head), 'merge');
      // This goes through `this`, so `clicks` has to be called on the home; pulled out of it by
      // destructuring, it would fail here.
      await this.rests(taskId);
    },
    /** Nothing settles the task any more. */
    async rests(taskId: string): Promise<void> {
      // It sleeps before the first look, because settling that was just set off may not hold the
      // task yet, and an early look would take that for rest. The loop has no limit of its own.
      do await setTimeout(50);
      while (settling.exclusion.holder(taskId) !== undefined);
    },
    asks(taskId: string): void {
      const card = { taskId, author: 'steerwright', priority: 1, meta: '', body: '<p>Which?</p>' } as const;
      const actions = [{ id: 'red', label: 'Red' }];
      // The id is built from the task's, so that a test can close the question by name, as with
      // `card-zw-leave`.
      cards.put({ ...card, id: `card-zw-${taskId}`, title: 'Which colour?', actions });
    },
    /** Several looks at the project's batches, whose checks pass. */
    async batchesGoOn(): Promise<void> {
      // One look isn't enough: a batch that is found after one pass gets its passed check then,
      // and a later pass can act on it.
      for (let look = 0; look < 4; look += 1) {
        // A pass that fails doesn't end the test; the next look tries again, and the test judges
        // by what landed.
        await services.batches.passOver(repo.id).catch(() => {});
        for (const project of github.all) {
          const batches = project.pulls.filter(({ branch }) => branch.startsWith(BATCH_BRANCH_PREFIX));
          for (const { headSha } of batches) project.check(headSha, { name: 'test', conclusion: 'success' });
        }
      }
    },
    /** What the tasks brought into the project's folder, or onto its host. */
    isIn: (id: string) =>
      [repo.path, ...github.all.map(({ dir }) => dir)].some((dir) =>
        git(dir, 'ls-tree', '--name-only', 'main').split('\n').includes(id),
      ),
    approval: (id: string) => tasks.get(id)?.delivery?.mergeAuthorization,
  };
}

test('the steerwright lands only what it may merge, and nothing while the captain is asked', async (t) => {
  const home = await roads(t, { ...LOCAL, autonomy: false });
  const { settles } = home.settling;
  await home.works('leave');
  const refused = await settles.settleTask('leave', 'land');
  assert.match(refused.text, /autonomy is off for this task/);
  // With autonomy on, the question is the reason that remains, so the next refusal has to name its
  // card.
  await home.repoRegistry.configure(home.repo.id, LOCAL);
  home.asks('leave');
  assert.match((await settles.settleTask('leave', 'land')).text, /"Which colour\?" still asks the captain/);
  assert.equal(home.isIn('leave'), false);
  home.cards.close('card-zw-leave', { actor: 'steerwright' }, 'It is settled.');
  assert.equal((await settles.settleTask('leave', 'land')).ok, true);
  assert(home.isIn('leave'));
});

test('a change in line merges only where and how it was approved', async (t) => {
  const home = await roads(t, { delivery: 'direct-pr', autonomy: false });
  const { github, tasks, web } = home;
  // The task asks for the batch although its project delivers by direct pull request.
  const batched = { delivery_ask: 'queue-pr' } as const;
  for (const delivery of ['direct-pr', 'local-only'] as const) {
    const { head } = await home.works(delivery, batched);
    await home.clicks(delivery, head);
    assert.equal(tasks.get(delivery)?.delivery?.queueStatus?.kind, 'waiting');
    web.check(head, { name: 'test' });
    // The approval was given for a batch, and a batch takes work whose delivery is `queue-pr`.
    // With either of the two other deliveries the yes must not carry the change in by another
    // road.
    tasks.updateFields(delivery, { policies: { delivery } }, 'steerwright');
    await home.batchesGoOn();
    assert.equal(home.isIn(delivery), false, delivery);
  }
  const { head } = await home.works('address', batched);
  await home.clicks('address', head);
  github.make('acme/other', { members: { ada: 'write' } }, web);
  // The project now points at another repository, while the approval names the old one as its
  // target. `isIn` looks through all of the host's projects, so a landing in the new one would be
  // noticed too.
  await home.repoRegistry.configure(home.repo.id, { origin: 'https://github.com/acme/other.git' });
  await home.batchesGoOn();
  assert.equal(home.isIn('address'), false);
  assert.equal(home.approval('address')?.status, 'invalidated');
});

test('an approved change waits for what must go first and for new parts, and goes in as soon as they are done', async (t) => {
  const home = await roads(t, { delivery: 'direct-pr', autonomy: false });
  const { tasks, settling, web } = home;
  // This serves both deliveries: `rests` waits for what settles the task itself, and `batchesGoOn`
  // moves a batch along.
  const looks = async (id: string) => {
    await home.rests(id);
    await home.batchesGoOn();
    return home.isIn(id);
  };
  for (const delivery of ['direct-pr', 'queue-pr'] as const) {
    const { head } = await home.works(delivery, { delivery_ask: delivery });
    // `works` left the check passed, so a direct merge could go in at the click, before the wait
    // and the part below exist. A batched one still needs the passes over the batches.
    if (delivery === 'direct-pr') web.check(head, { name: 'test' });
    await home.clicks(delivery, head);
    const [wait, part] = [`${delivery}-wait`, `${delivery}-part`];
    const first = { title: 'First', prompt: 'Do it.', repoId: null };
    tasks.create({ ...first, id: wait });
    tasks.graph.link(wait, delivery, 'blocks', 'captain', { holdsMerge: true });
    tasks.create({ ...first, id: part, parentId: delivery });
    // The check passes only after both holds are in place, so from here on they are what keeps the
    // change out.
    web.check(head, { name: 'test', conclusion: 'success' });
    // The clock is put a minute ahead, so that looks planned within that minute are due now.
    settling.kept.runDue(Date.now() + 60_000);
    assert.equal(await looks(delivery), false, delivery);
    // After the wait is closed, the second round shows that the open part alone still holds the
    // change, and that the approval stands meanwhile.
    for (const id of [wait, part]) {
      assert.equal(home.approval(delivery)?.status, 'standing');
      assert.equal(home.isIn(delivery), false, `${delivery} before ${id}`);
      await settling.closings.closeTask(id, { status: 'done', reason: 'finished', actor: 'captain' });
      // The answer is dropped on purpose; the call is there to let a merge happen before the next
      // assertion.
      await looks(delivery);
    }
    assert.equal(home.isIn(delivery), true, `${delivery} goes in`);
    await home.home.until(() => tasks.get(delivery)?.status === 'done');
  }
});

test('what the app lands by itself is the version on the merge card', async (t) => {
  const home = await roads(t, LOCAL);
  const { head, task } = await home.works('version');
  const cardId = home.shows('version', head);
  // The commit comes after the card, so the worktree is past the version that the card shows.
  // Neither version may land then, and the card stays up.
  commit(task.worktreeDir, { later: 'more' }, 'More');
  home.turnEnds('version');
  await home.rests('version');
  assert.deepEqual([home.isIn('version'), home.isIn('later')], [false, false]);
  assert(home.cards.has(cardId));
});

test('careful work goes in without a click only once a review has passed it', async (t) => {
  const home = await roads(t, LOCAL);
  const { settles } = home.settling;
  const { head } = await home.works('review', { rigor_ask: 'reviewed' });
  // The verdict is recorded for `head`, since a pass counts for the versions that it covers and
  // for no others.
  const judged = (reviewVerdict: string) =>
    home.tasks.delivery.recordChangeEvidence('review', { reviewVerdict, reviewSha: head });
  assert.equal((await settles.settleTask('review', 'land')).ok, false);
  judged('findings');
  const cardId = home.shows('review', head);
  // Findings have to stop both ways in without a click: the app's own landing at the end of the
  // turn, and the steerwright's request below.
  home.turnEnds('review');
  await home.rests('review');
  assert.equal((await settles.settleTask('review', 'land')).ok, false);
  assert.equal(home.isIn('review'), false);
  assert.equal(home.cards.shown(cardId)?.actions[0]?.id, 'merge', 'the captain may decide');
  judged('pass');
  assert.equal((await settles.settleTask('review', 'land')).ok, true);
});

test('a click that comes to nothing brings its card back, and says why', async (t) => {
  const home = await roads(t, { delivery: 'direct-pr', autonomy: false });
  const { cards, settling, web } = home;
  const words = (taskId: string) => cards.shown(`card-${taskId}-merge`)?.body;
  const { head, number } = await home.works('closed');
  // The running check keeps the click waiting, which leaves time to close the pull request under
  // it.
  web.check(head, { name: 'test' });
  await home.clicks('closed', head);
  assert.equal(words('closed'), undefined, 'it waits');
  // If the pull request isn't found, `assert.fail()` ends the test here, instead of the state
  // being set on nothing.
  Object.assign(web.pulls.find((pull) => pull.number === number) ?? assert.fail(), { state: 'closed' });
  await settling.kept.runMergeAuthorization('closed');
  assert.match(words('closed') ?? '', /This was not merged: its pull request was closed/);

  const here = await home.works('here');
  await home.repoRegistry.configure(home.repo.id, { delivery: 'local-only' });
  const [file = ''] = git(home.repo.path, 'ls-files').split('\n');
  // An uncommitted edit to a tracked file in the project's folder makes the local merge come to
  // nothing.
  writeFileSync(join(home.repo.path, file), 'Not committed.');
  await home.clicks('here', here.head);
  await home.home.until(() => words('here') !== undefined);
  assert.match(words('here') ?? '', /This was not merged: /);
  // This puts the tracked files back, so that a click on the very card that came back can now
  // succeed.
  git(home.repo.path, 'checkout', '-q', '--', '.');
  await home.cardActions.act('card-here-merge', 'merge');
  await home.home.until(() => home.tasks.get('here')?.status === 'done');
});

test("a merge card goes up where the captain's words pass the waits, and never for work that brings no change", async (t) => {
  const home = new MergeCardHome(t);
  const { service } = home.world.tasks;
  home.world.tasks.file('first', { repoId: 'web' });
  service.graph.link('first', 't1', 'blocks', 'captain', { holdsMerge: true });
  assert.match(await home.show(), /Missing \(waits\)/);
  // The override names `waits`, the same hold that the refusal above reported, so the link can
  // stay in place while the card goes up.
  const override = { words: 'Never mind the waits', holds: ['waits'], until: 'task' } as const;
  service.delivery.recordPermissionRecords('t1', { override });
  assert.match(await home.show(), /Showed the merge card/);

  // The shape is given when the home is made, so work that delivers an answer needs a home of its
  // own.
  const reader = new MergeCardHome(t, { shape: { deliverable: 'answer' } });
  assert.match(await reader.show(), /delivers an answer, not a change/);
  assert.deepEqual(reader.cards.snapshot(), []);
});
