import assert from 'node:assert/strict';
import { test } from 'node:test';
import { approval } from '../../../../test/standins/approvals.ts';
import { commit, git } from '../../../../test/standins/gitRepos.ts';
import { mergingHome } from '../../../../test/standins/mergingHome.ts';
import { offerMerge } from '../../../../test/standins/offerMerge.ts';
import type { MergeAuthorization } from '../../../shared/records/mergeApproval.ts';
import { GUIDANCE_MARK_WORDS } from '../../wakes/crewmate.ts';
import { onItsWayIn } from '../verdict/onItsWayIn.ts';

type Home = Awaited<ReturnType<typeof mergingHome>>;

const sent = ({ github }: Home) => github.requests.filter(({ asked }) => /^PUT .*\/merge/.test(asked)).length;
const deliveryOf = ({ services }: Home, id: string) => services.tasks.get(id)?.delivery ?? {};
/**
 * Gives the stored approval whatever its status, so it also serves to read one that is consumed or
 * invalidated.
 */
const standing = (home: Home, id: string) => deliveryOf(home, id).mergeAuthorization;

/** Work that the captain approved, and whose checks have passed. */
async function approved(home: Home, id: string, files: Readonly<Record<string, string>>) {
  // The check passes at the very head that is approved. Any later push therefore leaves the
  // approval behind the branch.
  const { task, head, number: prNumber } = await home.delivers(id, files);
  home.web.check(head, { name: 'test', conclusion: 'success' });
  approve(home, id, { approvedHead: head }, { prNumber, branch: task.branch });
  return { task, head };
}

/**
 * Hands the approval straight to the service, without a card. The target is merged separately,
 * because spreading it with the other fields would replace the whole default target.
 */
function approve(
  { services, repo }: Home,
  id: string,
  more: Partial<MergeAuthorization>,
  target: Partial<MergeAuthorization['target']>,
): void {
  const yes = approval({ id: `yes-${id}`, ...more });
  services.settling.approvals.take(id, { ...yes, target: { ...yes.target, repoId: repo.id, ...target } });
}

/** The crewmate brings its branch up to date, and adds files of its own to the merge. */
function bringUpToDate(
  { web }: Home,
  { worktreeDir, branch }: { readonly worktreeDir: string; readonly branch: string },
  own: Readonly<Record<string, string>> = {},
  hasChecks = true,
) {
  git(worktreeDir, 'fetch', '-q', web.dir, 'main');
  // Taken before the merge, as this commit on main is what a repair has to declare as its new
  // base.
  const newBase = git(worktreeDir, 'rev-parse', 'FETCH_HEAD');
  git(worktreeDir, 'merge', '-q', '--no-ff', '-m', 'Bring up to date', 'FETCH_HEAD');
  const head = commit(worktreeDir, own);
  // Without the push the pull request would stay at the approved head, and there would be no
  // repair to declare.
  git(worktreeDir, 'push', '-q', web.dir, `HEAD:${branch}`);
  if (hasChecks) web.check(head, { name: 'test', conclusion: 'success' });
  return { newBase, head };
}

test('an approval follows a repair that its declaration describes, and no other', async (t) => {
  const home = await mergingHome(t);
  const { web, services } = home;
  const { reviewing, kept } = services.settling;
  const { task, head: approvedHead } = await approved(home, 't1', { 'a.txt': 'hello\n' });
  const onMain = web.push('main', { 'other.txt': 'from somebody else\n' });
  // The extra file is the crewmate's own and does not come from main, so an honest declaration has
  // to name it.
  const { newBase, head } = bringUpToDate(home, task, { 'extra.txt': 'more\n' });
  assert.equal(newBase, onMain);
  await kept.runMergeAuthorization('t1');
  // The approval does not move to the new head by itself: it still names the approved one and
  // waits for a declaration.
  assert.deepEqual(standing(home, 't1')?.waiting, { on: 'repair', head: approvedHead });

  const evidence = 'Only the base moved.';
  const repair = { fromHead: approvedHead, newBase, impact: 'none', changedPaths: [] as string[], evidence };
  const stranger = 'c'.repeat(40);
  // Each pair overrides part of one declaration and gives the words expected in the refusal. The
  // last overrides nothing: it fails because changedPaths is empty although extra.txt differs.
  const refused: readonly (readonly [Partial<typeof repair>, string])[] = [
    [{ fromHead: newBase }, `a repair starts from ${approvedHead}`],
    [{ newBase: stranger }, `${stranger} is not in ${head}`],
    // Its own commits don't pass for the base.
    [{ newBase: head }, `${head} is not on the branch that your change goes into`],
    [{}, 'the declaration does not name them: extra.txt'],
  ];
  const before = standing(home, 't1');
  for (const [change, words] of refused) {
    const told = await reviewing.declareRepair('t1', { ...repair, ...change });
    assert.ok(told.includes(words), told);
  }
  // Four refusals must leave no trace on the approval, or a wrong declaration could change what
  // the next one is measured against.
  assert.deepEqual(standing(home, 't1'), before);

  // The impact is still "none": the file that was added does not rule the repair out, as long as
  // it is named.
  const told = await reviewing.declareRepair('t1', { ...repair, changedPaths: ['extra.txt'] });
  assert.ok(told.startsWith(`Repair accepted: the captain's kept merge approval now covers ${head}`), told);
  // Both readings are kept, the approved one first. The file other.txt appears in neither, since
  // it came in with the base and is no effect of this change.
  assert.deepEqual(
    deliveryOf(home, 't1').versionReadings?.map((reading) => [reading.head, Object.keys(reading.paths)]),
    [
      [approvedHead, ['a.txt']],
      [head, ['a.txt', 'extra.txt']],
    ],
  );
  // The captain speaks to the crewmate, which says what that changed.
  const line = 'Thank you, that was quick.';
  const { steer } = services.settling.crew;
  assert.deepEqual(await steer.steerFromCrewmateTab('t1', line), { ok: true });
  await home.home.until(() => standing(home, 't1')?.waiting?.on === 'guidance');
  const { latest, declared } = standing(home, 't1')?.guidance ?? {};
  // One mark was given out and none is declared yet, so the merge waits although the repair was
  // accepted.
  assert.deepEqual([latest, declared, sent(home)], [1, 0, 0]);
  const steered = services.tasks.timeline('t1').findLast(({ kind }) => kind === 'steered');
  // The captain's line is embedded in a longer text; from and to have to cut out exactly that
  // line.
  const { from, to } = (steered?.data?.words ?? {}) as { from?: number; to?: number };
  assert.equal(steered?.text.slice(from, to), line);
  assert.ok(steered?.text.includes(`${GUIDANCE_MARK_WORDS} 1 `));
  const guidance = { mark: 1, impact: 'none', evidence: 'They thanked me.' };
  // A declaration for a mark that was never given out is refused, so nobody can answer for
  // guidance that is still to come.
  assert.match(reviewing.declareGuidance('t1', { ...guidance, mark: 2 }), /newest mark is 1/);
  reviewing.declareGuidance('t1', guidance);
  await kept.runMergeAuthorization('t1');
  await home.home.until(() => services.tasks.get('t1')?.status === 'done');
  const { status, receipt, lineage } = standing(home, 't1') ?? {};
  // The approval is used up at the repaired head, with one repair in its lineage and a single
  // merge request.
  assert.deepEqual([status, receipt?.head, lineage?.length, sent(home)], ['consumed', head, 1, 1]);
});

test('an approved change without checks merges after its repair, and nobody is asked twice', async (t) => {
  const home = await mergingHome(t);
  const { web, services } = home;
  const { reviewing, kept, checks } = services.settling;
  const { task, head: approvedHead, number: prNumber } = await home.delivers('t1', { 'a.txt': 'hello\n' });
  // Declares for one head that it has no checks. The helper is called once for the approved head
  // and once for the repaired one.
  const absent = (headSha: string, more = {}) =>
    checks.checkForCrew('t1', {
      absentChecks: { headSha, evidence: 'There is no workflow.', localGate: 'npm test', ...more },
    });
  await absent(approvedHead);
  approve(home, 't1', { approvedHead }, { prNumber, branch: task.branch });
  web.push('main', { 'other.txt': 'from somebody else\n' });
  // The last argument leaves the new head without any check, so the repair alone can't make the
  // change ready.
  const { newBase, head } = bringUpToDate(home, task, {}, false);
  const evidence = 'Only the base moved.';
  const repair = { fromHead: approvedHead, newBase, impact: 'none', changedPaths: [], evidence };
  // What was declared about absent checks at the approved head does not carry over: the answer
  // asks for it again at the new one.
  assert.match(
    await reviewing.declareRepair('t1', repair),
    new RegExp(`absentChecks at ${head}; with project`),
  );
  const heard = () => services.tasks.timeline('t1').filter(({ text }) => text.includes('has begun none at'));
  const isOnItsWay = () => onItsWayIn(services.settling, services.tasks.graph.mustResolve('t1')).inLine;
  // The first look only waits, because checks may still begin at a head this new. The crewmate
  // hears nothing yet.
  await kept.runMergeAuthorization('t1');
  assert.deepEqual(
    [standing(home, 't1')?.waiting?.on, heard().length],
    ['checks', 0],
    'some may still begin',
  );
  // Two more looks, of which just one may lead to a message; the count below would be 2 if each of
  // them asked.
  for (const _ of [1, 2]) await kept.runMergeAuthorization('t1');
  // Waits for the crewmate's turn to end as well, since a running turn could still count as being
  // on its way.
  await home.home.until(() => heard().length > 0 && home.home.activity('t1') === 'idle');
  assert.deepEqual([heard().length, isOnItsWay(), sent(home)], [1, false, 0]);
  // With project set the declaration holds for the whole project, which the registry shows at the
  // end.
  await absent(head, { project: true });
  await kept.runMergeAuthorization('t1');
  await home.home.until(() => services.tasks.get('t1')?.status === 'done');
  assert.equal(sent(home), 1);
  assert.ok(services.repoRegistry.get(home.repo.id)?.noChecks);
});

test('a repaired change with a story merges on the click that came before the repair', async (t) => {
  const home = await mergingHome(t);
  const { web, services } = home;
  const { checks, kept, publishing } = services.settling;
  const { task, head: approvedHead } = await approved(home, 't1', { 'a.txt': 'hello\n' });
  const words = { why: ['It was dark.'], whatChanged: ['It is lit.'], noPicture: 'It has no looks.' };
  // The story is published at the approved head, so the repair leaves it one version behind.
  assert.equal(
    (await publishing.walk('t1', { title: 'feat: light it', ...words })).ready?.head,
    approvedHead,
  );
  web.push('main', { 'other.txt': 'from somebody else\n' });
  const { newBase } = bringUpToDate(home, task, { 'extra.txt': 'more\n' });
  const repair = { fromHead: approvedHead, newBase, impact: 'none', changedPaths: ['extra.txt'] };
  const conflictRepair = { ...repair, evidence: 'Only the base moved.' };
  // Declares the repair by way of the check call this time, which has to accept it and publish the
  // story anew in one answer.
  const told = await checks.checkForCrew('t1', { conflictRepair });
  // The s flag lets the dot match line breaks, as the acceptance and the note on the story stand
  // on separate lines.
  assert.match(told, /^Repair accepted: .*\nPublished the story on #1 and read it back\.$/s);
  // No second approval is given in between: the one from before the repair has to carry the merge.
  await kept.runMergeAuthorization('t1');
  await home.home.until(() => services.tasks.get('t1')?.status === 'done');
  assert.equal(sent(home), 1);
});

test('a repair that changed the work, or that nobody can judge in time, ends the approval', async (t) => {
  const home = await mergingHome(t);
  const { web, services } = home;
  const { reviewing, kept, approvals } = services.settling;
  // Gathers how each approval ended, so that one comparison at the end shows the cases side by
  // side.
  const ends: Record<string, unknown> = {};
  // Each task writes a file named after its id, and so does main beside it. The tasks can't
  // conflict, and only the declared impact decides what happens.
  const declare = async (id: string, impact: string) => {
    const { task, head: fromHead } = await approved(home, id, { [id]: 'work\n' });
    web.push('main', { [`beside-${id}`]: 'moved' });
    const { newBase, head } = bringUpToDate(home, task);
    const declared = { fromHead, newBase, impact, changedPaths: [], evidence: 'As it says.' };
    // Records a passed review at the old head, which the last case needs to show that it carries
    // over to the repaired one.
    services.tasks.delivery.recordChangeEvidence(id, { reviewVerdict: 'pass', reviewSha: fromHead });
    await reviewing.declareRepair(id, declared);
    return { declared, head };
  };
  const end = (id: string) => {
    const { status, holds, reason, undecided } = standing(home, id) ?? {};
    ends[id] = [status, holds, reason, undecided?.assessment.verdict];
  };
  // Declared as changed work, the approval ends at once. No assessor is asked, so its verdict
  // stays undefined below.
  await declare('changed', 'changed-work');
  end('changed');

  // The id of the assessment is on the approval before its task exists. It is read first, and the
  // wait is for the task to become active.
  const assessor = async (id: string) => {
    const { taskId = '' } = standing(home, id)?.undecided?.assessment ?? {};
    await home.home.until(() => services.tasks.get(taskId)?.status === 'active');
    return taskId;
  };
  // An assessor that no model can take leaves nothing, and is filed anew.
  const nothing = { bucket: 'high', servedBucket: 'high', rule: 'R8', reasons: [] } as const;
  const { taskRouter: router } = services;
  // Bound before the mock takes its place; calling router.decide from inside the mock would call
  // the mock again.
  const decide = router.decide.bind(router);
  // Only the task "late" itself is still routed. Its assessor has a random id, finds no model and
  // so can't start.
  const routing = t.mock.method(router, 'decide', (...asked: Parameters<typeof decide>) =>
    asked[0] === 'late' ? decide(...asked) : nothing,
  );
  await declare('late', 'unknown');
  await home.home.until(() => standing(home, 'late')?.retryAt !== undefined);
  const { taskId: unstarted = '' } = standing(home, 'late')?.undecided?.assessment ?? {};
  // The record of the failed start is gone while the approval keeps its id, under which the next
  // look files it again.
  assert.equal(services.tasks.get(unstarted), undefined);
  assert.match(
    services.tasks.timeline('late').at(-1)?.text ?? '',
    /^Nobody could begin to assess its repair/,
  );
  routing.mock.restore();
  const { starts } = services.supervisor.members;
  // Claims the assessor's task without starting a crewmate, so that no report comes except those
  // that the test records.
  t.mock.method(starts, 'startFresh', async (id: string) => void services.tasks.starts.claimForDispatch(id));
  await kept.runMergeAuthorization('late');
  const late = await assessor('late');
  // Without a verdict, and with time left, another look changes nothing and the merge goes on
  // waiting.
  await kept.runMergeAuthorization('late');
  assert.equal(standing(home, 'late')?.waiting?.on, 'evidence');
  assert.deepEqual(
    [services.tasks.get(late)?.parentId, services.tasks.get(late)?.goal],
    ['late', 'Assess whether bringing "Task late" up to date kept the approved change.'],
  );
  const { undecided } = standing(home, 'late') ?? {};
  // Dating the assessment to 0 makes the wait longer than ASSESSMENT_BOUND_MS, which is 7,200,000
  // ms or two hours, without the test having to sit it out.
  approvals.patchStanding('late', {
    undecided: undecided && { ...undecided, assessment: { taskId: late, at: 0 } },
  });
  await kept.runMergeAuthorization('late');
  end('late');
  // Ending the approval also closes the assessor's task, as nobody waits for its verdict any more.
  await home.home.until(() => services.tasks.get(late)?.closedReason === 'superseded');

  // An open assessment would keep its task from every close.
  await declare('withdrawn', 'unknown');
  const unasked = await assessor('withdrawn');
  approvals.revokeMergeAuthorization('withdrawn', 'the captain withdrew it');
  await home.home.until(() => services.tasks.get(unasked)?.closedReason === 'superseded');

  const { head } = await declare('judged', 'unknown');
  const judge = await assessor('judged');
  // Begins with the word but is no verdict: after "Kept" comes a space and another letter, which
  // the pattern rules out. The merge has to go on waiting.
  services.tasks.turns.recordReport(judge, 'Kept reading: nothing to say yet.', {});
  await home.home.until(() => standing(home, 'judged')?.waiting?.on === 'evidence');
  // Here the word ends its line, so it counts. The report itself sets the merge going again; the
  // test makes no call for it.
  services.tasks.turns.recordReport(judge, 'Verdict: kept\nOnly the base moved.', {});
  await home.home.until(() => services.tasks.get('judged')?.status === 'done');
  end('judged');
  assert.equal(standing(home, 'judged')?.receipt?.head, head);
  // What the update left alone needs no second review.
  assert.equal(deliveryOf(home, 'judged').reviewCarrySha, head);
  const changed = 'its crewmate declared that its repair changed the approved work';
  const unfinished = 'the independent assessment of its repair did not finish';
  // The accepted case shows no verdict either, in contrast to "late", whose approval keeps
  // "failed" as the reason why nobody could judge it.
  assert.deepEqual(ends, {
    changed: ['invalidated', true, changed, undefined],
    late: ['invalidated', true, unfinished, 'failed'],
    judged: ['consumed', undefined, undefined, undefined],
  });
  // Of the four approvals only the one judged as kept led to a merge request.
  assert.equal(sent(home), 1);
});

test("a contributor's change is merged at the reviewed version, once, beside the task's own", async (t) => {
  const home = await mergingHome(t);
  const { github, web, services } = home;
  const { reviewing } = services.settling;
  await home.delivers('t1', { 'a.txt': 'hello\n' });
  github.account('bob');
  const fork = github.make('bob/web', {}, web);
  // Opens a pull request from the fork, with a file named after its branch so that several can go
  // in without a conflict.
  const opens = (branch: string) => {
    const head = fork.push(branch, { [branch]: 'from bob' });
    web.check(head, { name: 'test', conclusion: 'success' });
    const words = { title: `feat: add ${branch}`, body: '', draft: false };
    const { number } = web.open({ login: 'bob', from: fork, branch, base: 'main', ...words });
    return { head, number };
  };
  // Takes the newest review of a number, as a task can hold more than one for the same pull
  // request.
  const reviewOf = (number: number) =>
    deliveryOf(home, 't1').mergeReviews?.findLast((review) => review.number === number);
  const prepare = async (branch: string, past = false) => {
    const { head, number } = opens(branch);
    // Skipping the rules needs the exact head and a method; left undefined, this asks for a plain
    // review.
    const skipRules = past ? { headSha: head, method: 'squash' } : undefined;
    await reviewing.prepareReview('t1', { pull: number, skipRules });
    return { head, number, id: reviewOf(number)?.id ?? '' };
  };
  const none = 'merge review none is not on this task.';
  assert.equal(reviewing.reviewGate('t1', 'none'), `Card refused: ${none}`);
  assert.equal((await reviewing.mergeReview('t1', 'none')).text, `Cannot merge: ${none}`);

  const plain = await prepare('plain');
  assert.equal(reviewing.reviewGate('t1', plain.id), undefined);
  const pull = web.pulls.find(({ number }) => number === plain.number) ?? assert.fail();
  // A title that does not fit stops the merge by name. The review stays usable, and the same id
  // goes through once the title is put right.
  pull.title = 'Add it';
  assert.equal((await reviewing.mergeReview('t1', plain.id)).stop, 'name');
  await home.home.until(() =>
    JSON.stringify(home.server.requests).includes('Have it renamed on its code host'),
  );
  pull.title = 'feat: add it';
  // With continues set the merge does not finish the task, which is still active below.
  const yes = { approvedHead: plain.head, review: { id: plain.id }, continues: true } as const;
  approve(home, 't1', yes, { prNumber: plain.number, branch: 'plain' });
  await services.settling.kept.runMergeAuthorization('t1');
  const { by, head: merged } = reviewOf(plain.number)?.receipt ?? {};
  assert.deepEqual([standing(home, 't1')?.status, by, merged], ['consumed', 'captain', plain.head]);
  assert.equal(services.tasks.get('t1')?.status, 'active');
  // The number of requests before the repeated call. It has to stay the same, since the stored
  // receipt answers without the code host.
  const asked = github.requests.length;
  const again = await reviewing.mergeReview('t1', plain.id);
  assert.equal(again.text, `Pull request #${plain.number} was already merged at ${plain.head}.`);
  assert.equal(github.requests.length, asked);
  const { ci, landedMode } = deliveryOf(home, 't1');
  // The merge belongs to the contributor's pull request, so the task's own change must not look
  // merged.
  assert.notEqual(ci, 'merged');
  assert.equal(landedMode, undefined);
  const entry = services.tasks.delivery
    .changesFor('t1')
    .map(({ prNumber, receipt }) => [prNumber, receipt?.outcome]);
  assert.deepEqual(entry, [[plain.number, 'merged']]);

  const moved = await prepare('moved');
  const newer = fork.push('moved', { moved: 'something else' });
  // The guard names the newer head, as the pull request does. Only the review is older, and that
  // alone has to stop the merge.
  const guard = {
    head: newer,
    prNumber: moved.number,
    unattended: true,
    beforeDispatch: () => undefined,
    leaves() {},
  };
  assert.equal((await reviewing.mergeReview('t1', moved.id, guard)).stop, 'moved');
  assert.equal(sent(home), 1);

  // Past the rules it leaves once, whatever becomes of it.
  web.requiredChecks = ['never'];
  const past = await prepare('past', true);
  // The handler carries the merge out but passes on no answer of its own. It still has to be
  // reported as merged, with its receipt stored.
  github.meet(/^PUT .*\/merge/, (carryOut) => void carryOut());
  const outcome = await reviewing.mergeReview('t1', past.id);
  assert.deepEqual(
    [outcome.text, outcome.receipt?.head, reviewOf(past.number)?.receipt?.head],
    [`Merged #${past.number} on GitHub, skipping the branch rules.`, past.head, past.head],
  );
  const refused = await prepare('refused', true);
  // A refusal after sending uses the review up: the first call ends as "spent", and the second is
  // turned away before a request goes out.
  github.meet(/^PUT .*\/merge/, () => ({ status: 403, body: { message: 'Not yours' } }));
  assert.equal((await reviewing.mergeReview('t1', refused.id)).stop, 'spent');
  assert.match((await reviewing.mergeReview('t1', refused.id)).text, /never sent again/);
  // One request each for plain, past and refused; neither the moved review nor the repeated calls
  // added any.
  assert.equal(sent(home), 3);
});

test('three changes without checks, two of them in one file, merge on three clicks', async (t) => {
  const home = await mergingHome(t);
  const { web, services } = home;
  const { checks } = services.settling;
  const made = new Map<string, Awaited<ReturnType<typeof home.delivers>>>();
  for (const id of ['one', 'two', 'other']) {
    // "one" and "two" both write a.txt, so whichever merges second meets a conflict, while "other"
    // stays clear of them.
    made.set(id, await home.delivers(id, { [id === 'other' ? 'b.txt' : 'a.txt']: `${id}\n` }));
  }
  const absent = { evidence: 'There is no workflow.', localGate: 'npm test', project: true } as const;
  // Declared once, by one task, but for the whole project, so the other two need no declaration of
  // their own.
  await checks.checkForCrew('one', { absentChecks: { headSha: made.get('one')?.head, ...absent } });
  // All three clicks come at once, which leaves open in what order the merges go in.
  await Promise.all(
    [...made].map(([id, { head }]) => services.cardActions.act(offerMerge(services, id, head), 'merge')),
  );
  const open = () => [...made.keys()].filter((id) => services.tasks.get(id)?.status !== 'done');
  // Which of the two is left depends on that order, so the test looks it up instead of naming it.
  await home.home.until(
    () => open().length === 1 && standing(home, open()[0] ?? '')?.waiting?.on === 'conflict',
  );
  const [id = ''] = open();

  // Its crewmate does what the steerwright is woken for.
  const { task, head: fromHead } = made.get(id) ?? assert.fail();
  const { worktreeDir: cwd, branch } = task;
  git(cwd, 'fetch', '-q', web.dir, 'main');
  const newBase = git(cwd, 'rev-parse', 'FETCH_HEAD');
  // A plain merge would stop at the conflict in a.txt. With "-X ours" the lines of the task's
  // branch win where both sides differ.
  git(cwd, 'merge', '-q', '--no-ff', '-X', 'ours', '-m', 'Bring up to date', 'FETCH_HEAD');
  git(cwd, 'push', '-q', web.dir, `HEAD:${branch}`);
  const conflictRepair = {
    fromHead,
    newBase,
    impact: 'none',
    changedPaths: ['a.txt'],
    evidence: 'Its line stays.',
  };
  assert.match(await checks.checkForCrew(id, { conflictRepair }), /^Repair accepted/);
  // The end of its turn runs the merge again.
  await services.settling.kept.runMergeAuthorization(id);
  await home.home.until(() => open().length === 0);
  // Counted on the code host, so the tasks are not merely marked as done.
  assert.equal(web.pulls.filter(({ mergedAs }) => mergedAs !== undefined).length, 3);
});
