/*
 * Takes approved merges from the click on a merge card to what the task's record and the code host
 * show afterwards. Each test gets its own home from `mergingHome`, delivers changes, sets their
 * checks, and in places replaces the host's answer through `github.meet`. The click may return
 * before its run is over, so the tests wait for a change in the record or for the task's claim to
 * be free before they look. Counting the PUT requests shows whether a merge was sent, apart from
 * what the record says. Lapsed time is played by passing a later clock or setting an attempt's
 * `at` to 0.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { commit } from '../../../../test/standins/gitRepos.ts';
import { mergingHome } from '../../../../test/standins/mergingHome.ts';
import { offerMerge } from '../../../../test/standins/offerMerge.ts';

type Home = Awaited<ReturnType<typeof mergingHome>>;

/**
 * Counts merges that were asked for, not merges that happened: a request that the host drops or
 * leaves unanswered counts too.
 */
const sent = ({ github }: Home) => github.requests.filter(({ asked }) => /^PUT .*\/merge/.test(asked)).length;

/** Nothing settles the task any more. */
async function atRest({ services }: Home, taskId: string): Promise<void> {
  // A run keeps its claim until its outcome is written, so once there is no holder the record can
  // be read.
  while (services.settling.exclusion.holder(taskId) !== undefined) await setTimeout(20);
}

/** Runs the task's kept merge once whatever else settles it has ended. */
async function runs(home: Home, taskId: string): Promise<void> {
  // Another settle can take the claim between the wait and the run. The run then answers with
  // `contention` and has done nothing, so both steps are repeated. No standing approval gives
  // undefined, which ends the loop as well.
  const { kept } = home.services.settling;
  do await atRest(home, taskId);
  while ((await kept.runMergeAuthorization(taskId))?.contention);
}

test('one click merges once, as soon as the checks let it, and closes the task', async (t) => {
  const home = await mergingHome(t);
  const { web, services } = home;
  const { head, number } = await home.delivers('t1', { 'a.txt': 'hello' });
  // Without a conclusion the check is still running, which is what the merge has to wait on.
  web.check(head, { name: 'test' });
  await services.cardActions.act(offerMerge(services, 't1', head), 'merge');
  const delivery = () => services.tasks.get('t1')?.delivery;
  await home.home.until(() => delivery()?.mergeAuthorization?.waiting?.on === 'checks');
  assert.equal(sent(home), 0);
  await atRest(home, 't1');
  // However long they run, its crewmate isn't asked for more.
  services.supervisor.members.ladder.reconcileIdle(Date.now() + 60 * 60_000);
  assert.equal(services.tasks.get('t1')?.recoveryRung, 0);

  // No turn and no restart is needed for it to go in, only the clock.
  web.check(head, { name: 'test', conclusion: 'success' });
  // The wait on checks set `retryAt` to its own time plus 60,000 ms. The same span added to a
  // later present reaches it, so the approval counts as due. `runDue` doesn't wait for the run it
  // starts, hence the `until` below.
  services.settling.kept.runDue(Date.now() + 60_000);
  await home.home.until(() => services.tasks.get('t1')?.status === 'done');
  const { closedReason, delivery: merged } = services.tasks.get('t1') ?? {};
  assert.deepEqual(
    [closedReason, merged?.mergeAuthorization?.status, merged?.mergeAuthorization?.receipt?.head],
    ['merged', 'consumed', head],
  );
  assert.equal(sent(home), 1);
  assert.equal(web.pulls.find((pull) => pull.number === number)?.state, 'closed');
});

test('whatever ends the yes while its merge is prepared, nothing leaves', async (t) => {
  const home = await mergingHome(t);
  const { github, services, repo } = home;
  const { approvals } = services.settling;
  // Each key is also the id of the task that its act is done to, so the cases share a home without
  // sharing an approval.
  const acts: Readonly<Record<string, (id: string) => unknown>> = {
    withdrawn: (id) => approvals.revokeMergeAuthorization(id, 'the captain withdrew it'),
    'asks-first': (id) => services.tasks.updateFields(id, { policies: { autonomy: false } }, 'steerwright'),
    'newer-words': (id) => approvals.holdForGuidance(id),
    'passed-checks': (id) => services.tasks.delivery.recordPermissionRecords(id, { override: undefined }),
    moved: () => services.repoRegistry.configure(repo.id, { origin: 'https://github.com/acme/other.git' }),
  };
  const ends: Record<string, unknown> = {};
  for (const [id, act] of Object.entries(acts)) {
    const { head } = await home.delivers(id, { [id]: 'work' });
    // This case needs a failed check that the captain's words let pass; taking those words back
    // must then stop the merge.
    const isPassed = id === 'passed-checks';
    home.web.check(head, { name: 'test', conclusion: isPassed ? 'failure' : 'success' });
    const override = { words: 'Never mind the checks', holds: ['checks'], until: 'task' } as const;
    if (isPassed) services.tasks.delivery.recordPermissionRecords(id, { override });
    // The last thing that is read before the request would leave.
    github.meet(/^GET .*\/pulls\/\d+$/, (carryOut) => {
      // The run reads the pull request once when it starts and judges the record after that.
      // Acting on the first read would be caught by that judgement, so the first is answered as
      // usual and the act is kept for the second.
      github.meet(/^GET .*\/pulls\/\d+$/, async (answer) => {
        await act(id);
        return answer();
      });
      return carryOut();
    });
    await services.cardActions.act(offerMerge(services, id, head), 'merge');
    await atRest(home, id);
    const { mergeAuthorization: approval } = services.tasks.get(id)?.delivery ?? {};
    // An `attempt` left on the record would count as a merge that is out, and later runs would
    // read it back instead of merging.
    ends[id] = [approval?.status, approval?.waiting?.on, approval?.attempt];
  }
  // Withdrawing, asking first and a new address end the approval for good. Guidance and checks can
  // still be settled, so there it stands and keeps what it waits on.
  assert.deepEqual(ends, {
    withdrawn: ['revoked', undefined, undefined],
    'asks-first': ['invalidated', undefined, undefined],
    'newer-words': ['standing', 'guidance', undefined],
    'passed-checks': ['standing', 'checks', undefined],
    moved: ['invalidated', undefined, undefined],
  });
  assert.equal(sent(home), 0);
});

test('a merge whose answer is lost is read back, and is never sent again without a new click', async (t) => {
  const home = await mergingHome(t);
  const { github, services, web } = home;
  const { approvals } = services.settling;
  const made = await home.delivers('made', { made: 'work' });
  const lost = await home.delivers('lost', { lost: 'work' });
  for (const { head } of [made, lost]) web.check(head, { name: 'test', conclusion: 'success' });
  // The host carries the merge out but its answer is dropped, so the task can close only by what
  // is read back.
  github.meet(/^PUT .*\/merge/, (carryOut) => void carryOut());
  await services.cardActions.act(offerMerge(services, 'made', made.head), 'merge');
  await home.home.until(() => services.tasks.get('made')?.status === 'done');
  assert.equal(sent(home), 1);

  // Here the merge is neither carried out nor answered. To the app this looks the same as the case
  // before until it reads the pull request.
  github.meet(/^PUT .*\/merge/, () => undefined);
  const card = offerMerge(services, 'lost', lost.head);
  await services.cardActions.act(card, 'merge');
  const standing = () => services.tasks.get('lost')?.delivery?.mergeAuthorization;
  await atRest(home, 'lost');
  assert.equal(standing()?.waiting?.on, 'outcome');
  // The attempt is still recent, so this run goes on waiting and the count stays at 2: one for
  // `made`, one for `lost`.
  await runs(home, 'lost');
  assert.equal(sent(home), 2);
  const { attempt } = standing() ?? {};
  assert.equal(attempt?.head, lost.head);
  // It stays open on its host for so long that the captain is asked again.
  approvals.patchStanding('lost', { attempt: attempt && { ...attempt, at: 0 } });
  // With `at` at 0 the time for reading back is over. The approval ends with `holds` set, and its
  // attempt is kept under `unsettled`.
  await runs(home, 'lost');
  assert.deepEqual(
    [standing()?.status, standing()?.holds, standing()?.unsettled?.length],
    ['invalidated', true, 1],
  );
  assert.equal(sent(home), 2);
  // The new approval has no attempt of its own, and the unsettled one is too old to hold it, so a
  // third request may leave.
  await services.cardActions.act(offerMerge(services, 'lost', lost.head), 'merge');
  await home.home.until(() => services.tasks.get('lost')?.status === 'done');
  assert.equal(sent(home), 3);
});

test('a yes that was taken back while its merge was out lets the next one send nothing until that is known', async (t) => {
  const home = await mergingHome(t);
  const { github, services, web } = home;
  const { approvals, exclusion } = services.settling;
  const { head } = await home.delivers('t1', { 'a.txt': 'hello' });
  web.check(head, { name: 'test', conclusion: 'success' });
  const approval = () => services.tasks.get('t1')?.delivery?.mergeAuthorization;
  github.meet(/^PUT .*\/merge/, () => undefined);
  await services.cardActions.act(offerMerge(services, 't1', head), 'merge');
  // The revocation has to come after the request left; before that there would be nothing
  // unsettled to pass on.
  await home.home.until(() => approval()?.waiting?.on === 'outcome');
  assert.equal(exclusion.mergeWasSent('t1'), true);
  approvals.revokeMergeAuthorization('t1', 'the captain withdrew it');
  await atRest(home, 't1');
  await services.cardActions.act(offerMerge(services, 't1', head), 'merge');
  await home.home.until(() => approval()?.waiting?.on === 'outcome');
  // The second approval inherits the first one's attempt, which is still recent, so the run reads
  // back and sends nothing.
  await runs(home, 't1');
  assert.equal(sent(home), 1);
  // Ageing the inherited attempt lifts the hold. As this approval sent nothing itself, it goes on
  // to merge instead of ending as lost.
  approvals.patchStanding('t1', { unsettled: approval()?.unsettled?.map((one) => ({ ...one, at: 0 })) });
  await runs(home, 't1');
  assert.deepEqual([sent(home), services.tasks.get('t1')?.closedReason], [2, 'merged']);
});

test('an approved merge waits for open parts, and one that others made leaves newer work open', async (t) => {
  const home = await mergingHome(t);
  const { services, web } = home;
  const { tasks, cardActions } = services;
  const { head, task, number } = await home.delivers('t1', { 'a.txt': 'hello' });
  web.check(head, { name: 'test', conclusion: 'success' });
  tasks.create({ id: 'part', title: 'A part', prompt: 'Do it.', parentId: 't1', repoId: null });
  await cardActions.act(offerMerge(services, 't1', head), 'merge');
  await atRest(home, 't1');
  const approval = () => tasks.get('t1')?.delivery?.mergeAuthorization;
  // Open parts have no wait word of their own, so what holds the merge is found in `reason` and
  // not in `waiting`.
  assert.deepEqual(
    [approval()?.status, approval()?.reason, sent(home)],
    ['standing', 'parts of its task are still open', 0],
  );

  // This commit comes after the delivery and isn't part of what gets merged, so closing the task
  // would leave it behind.
  commit(task.worktreeDir, { 'b.txt': 'more' }, 'More');
  const pull = web.pulls.find((one) => one.number === number) ?? assert.fail();
  web.merge(pull, { method: 'squash' });
  // A run looks at whether the pull request is merged before it looks at what holds it, so the
  // open part doesn't keep the merge from being recorded.
  await runs(home, 't1');
  const { status, delivery } = tasks.get('t1') ?? {};
  assert.deepEqual([status, delivery?.ci, approval()?.status], ['active', 'merged', 'consumed']);
});

test('news of a task whose merge waits for an answer never holds the app up while another settle has it', async (t) => {
  const home = await mergingHome(t);
  const { services, web } = home;
  const { approvals, exclusion } = services.settling;
  const { head } = await home.delivers('t1', { 'a.txt': 'hello' });
  web.check(head, { name: 'test' });
  await services.cardActions.act(offerMerge(services, 't1', head), 'merge');
  await atRest(home, 't1');
  // The task must be at rest first, as a claim is refused while another settle has it. Holding
  // this one makes every run of the merge meet contention.
  const claim = exclusion.claim('t1', 'discard');
  // An approval that waits on questions is due at any news. If each refused run wrote to the
  // record, that write would be news again, and so on without end.
  approvals.patchStanding('t1', { waiting: { on: 'questions', head } });
  let writes = 0;
  t.after(
    services.tasks.onChange(() => {
      writes += 1;
      // A loop that never yields would keep the timer below from firing, so the listener breaks it
      // and the test can fail instead of hanging.
      if (writes > 50) throw new Error('It writes for ever.');
    }),
  );
  services.tasks.note('t1', 'News.', {});
  await setTimeout(50);
  claim?.release();
  // The note is itself a write, so the bound allows a few rather than none.
  assert.ok(writes < 5, `${writes} writes`);
});

test('a conflict is noticed at once, though the host is still working out whether there is one', async (t) => {
  const home = await mergingHome(t);
  const { github, services, web } = home;
  // Both changes write the same file with different content, so merging `one` puts `other` in
  // conflict.
  const [one, other] = [
    await home.delivers('one', { a: 'one' }),
    await home.delivers('other', { a: 'other' }),
  ];
  for (const { head } of [one, other]) web.check(head, { name: 'test', conclusion: 'success' });
  await services.cardActions.act(offerMerge(services, 'one', one.head), 'merge');
  await home.home.until(() => services.tasks.get('one')?.status === 'done');
  const unknown = (looks: number) =>
    github.meet(new RegExp(`^GET .*/pulls/${other.number}$`), (carryOut) => {
      const answer = carryOut();
      // Each answer arranges the next, so `unknown(4)` covers four reads of this pull request,
      // counting 4, 3, 2, 1; later ones get the host's real answer.
      if (looks > 1) unknown(looks - 1);
      return { status: 200, body: { ...Object(answer.body), mergeable: null, mergeable_state: 'unknown' } };
    });
  unknown(4);
  await services.cardActions.act(offerMerge(services, 'other', other.head), 'merge');
  await atRest(home, 'other');
  assert.equal(services.tasks.get('other')?.delivery?.mergeAuthorization?.waiting?.on, 'conflict');
});
