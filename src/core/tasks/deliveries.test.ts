/*
 * Exercises what a task's delivery record keeps, takes away and refuses, what a merge sets going
 * afterwards, and how an evidence recording lands on disk. Most tests build their own task store,
 * write through its delivery service, and read the result back from the task, its timeline, the
 * graph or the board sequence. The merge tests depend on an order: story and offer first, then the
 * consumed approval, then the close that files the agreed steps. Keys such as SCR-2 follow the
 * order in which a test files its tasks, so moving or adding a filing changes the expected keys.
 */
import assert from 'node:assert/strict';
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { approval } from '../../../test/standins/approvals.ts';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import { type AfterMergeStep, afterMergeStepsSchema } from '../../shared/records/taskAfterMerge.ts';
import { deliveryViewOf } from '../../shared/records/taskDelivery.ts';
import { ChangeStore } from '../storage/tasks/changeStore.ts';
import { writeEvidenceFile } from './evidenceFile.ts';

/**
 * The offer, the approval, the merge click and the required actions below all name this one card
 * and offer, which is how a merge is matched to what its card listed. The expected allowance also
 * carries this card id.
 */
const CARD = { cardId: 'card-1', offerId: 'offer-1' };

/** A task whose merge card shows these steps, in the revision that its newest offer names. */
function withStory(tasks: TestTasks, id: string, afterMerge: readonly AfterMergeStep[]): void {
  const { delivery } = tasks.service;
  // The updater ignores the ledger it is handed and writes both revisions outright. Revision 1 is
  // there as a decoy: if its step "Never agreed" were ever filed, the steps would have been read
  // from a revision that the offer does not name.
  delivery.updateChangePresentation(id, () => ({
    revisions: [
      { revision: 1, afterMerge: [{ title: 'Never agreed', goal: 'g', why: 'w' }] },
      { revision: 2, afterMerge },
    ],
    completion: { revision: 2 },
  }));
  // The offer ties the card to revision 2. It is appended to the offers already there, so a second
  // call for the same task would make this one no longer the newest.
  delivery.recordCompletionOffer(id, { ...CARD, headSha: 'v1', presentationRevision: 2 });
}

/**
 * Records the approval before the close, because the close itself files the agreed steps and has
 * to find out by then who allowed the merge. Without an issuer the authorization is undefined,
 * which as a fact means none is kept.
 */
function merge(tasks: TestTasks, id: string, issuer?: 'captain' | 'autonomy'): void {
  const card = { id: CARD.cardId, offerId: CARD.offerId, actionId: 'merge' };
  const mergeAuthorization = issuer && approval({ status: 'consumed', issuer, card });
  tasks.service.delivery.recordPermissionRecords(id, { mergeAuthorization });
  tasks.service.close(id, { status: 'done', reason: 'merged', actor: 'host' });
}

test('facts of a change are added to those there, under the way it is delivered', () => {
  const tasks = new TestTasks();
  tasks.addRepo('alpha', 'ALP', { delivery: 'direct-pr' });
  tasks.file('a', { repoId: 'alpha' });
  tasks.file('own', { repoId: 'alpha', shape: { delivery_ask: 'local-only' } });
  const { delivery } = tasks.service;
  const opened = { kind: 'pr_opened', actor: 'host', text: 'Opened #7', feed: true } as const;
  // The caller never passes a mode: it is worked out from the task's policies with each change or
  // check fact. So "a" gets direct-pr from its repository, while "own" gets local-only from the
  // ask in its shape.
  delivery.recordChangeEvidence('a', { prNumber: 7, prUrl: 'https://host.test/7' }, opened);
  const checked = { kind: 'ci', actor: 'host', text: 'Checks passed' } as const;
  delivery.recordCheckFacts('a', { ci: 'green', ciAt: 5, headSha: 'v1' }, checked);
  delivery.recordChangeEvidence('own', { changeLabel: 'b' });
  assert.deepEqual(tasks.task('a').delivery, {
    prNumber: 7,
    prUrl: 'https://host.test/7',
    mode: 'direct-pr',
    ci: 'green',
    ciAt: 5,
    headSha: 'v1',
  });
  assert.equal(tasks.task('own').delivery?.mode, 'local-only');
  // The first entry was there before any fact was recorded. The other two are the events passed
  // along with the facts, and just the one for the opened request asked for the feed.
  assert.deepEqual(
    tasks.service.timeline('a').map(({ feed }) => feed),
    [false, true, false],
  );
  // A store opened anew on the same database shows that recording facts also projects them into
  // the change row, where the head v1 appears as the delivered version.
  const change = new ChangeStore(tasks.db).get('a');
  assert.deepEqual([change?.repoId, change?.prNumber, change?.versions.get('delivered')], ['alpha', 7, 'v1']);
  const seq = tasks.service.boardSeq();
  // Green is already saved and the mode works out the same, so the patch changes nothing. The task
  // is then not touched, and the board sequence must stay where it was.
  assert.equal(delivery.recordCheckFacts('a', { ci: 'green' }), false);
  assert.equal(tasks.service.boardSeq(), seq);
  delivery.recordChangeEvidence('a', { prUrl: undefined });
  assert.equal(tasks.task('a').delivery?.prUrl, undefined);
  // The url went one step earlier, so with the number gone the change row disappears too, although
  // the check facts stay on the task.
  delivery.recordChangeEvidence('a', { prNumber: undefined });
  assert.equal(new ChangeStore(tasks.db).get('a'), undefined);

  tasks.file('none');
  tasks.close('none');
  assert.equal(deliveryViewOf(tasks.task('none').delivery), null);
});

test('a kept write is handed out once, and its outcome stays with it', () => {
  const tasks = new TestTasks();
  tasks.file('a');
  const { delivery } = tasks.service;
  delivery.keepWriteAsk('a', { id: 'w1', kind: 'web' });
  assert.equal(delivery.takeWriteAsk('a', 'w1')?.kind, 'web');
  tasks.restart();
  // Taking the write stamped it with a time on the saved record, so even a restart between taking
  // and sending does not hand it out a second time.
  assert.equal(tasks.service.delivery.takeWriteAsk('a', 'w1'), undefined);
  const outcome = { kind: 'answered', status: 201, requestId: null } as const;
  tasks.service.delivery.recordWriteAskOutcome('a', 'w1', outcome);
  tasks.restart();
  tasks.service.delivery.keepWriteAsk('a', { id: 'w2', kind: 'web' });
  // A write kept together with an outcome is settled before anyone took it. It stays in the list
  // in its place, but taking it answers undefined.
  tasks.service.delivery.keepWriteAsk('a', {
    id: 'w3',
    kind: 'web',
    outcome: { kind: 'refused', why: 'Newer.' },
  });
  assert.equal(tasks.service.delivery.takeWriteAsk('a', 'w3'), undefined);
  const asks = tasks.task('a').delivery?.writeAsks;
  assert.deepEqual(
    asks?.map((ask) => ask.outcome),
    [outcome, undefined, { kind: 'refused', why: 'Newer.' }],
  );
});

test('a yes stands until it is taken back by its card', () => {
  const tasks = new TestTasks();
  tasks.file('a');
  const { delivery } = tasks.service;
  delivery.recordAllowance('a', { words: 'Yes', covers: 'the test server', card: 'card-1' });
  // Withdrawing filters by card. For card-2 the list comes out equal to the saved one, so nothing
  // changes and the answer is false.
  assert.equal(delivery.withdrawAllowance('a', 'card-2'), false);
  assert.equal(delivery.withdrawAllowance('a', 'card-1'), true);
  // When the last yes goes, the field is removed instead of being left as an empty list, and the
  // delivery of a task without other facts reads as null again.
  assert.equal(tasks.task('a').delivery, null);
});

test('each story belongs to one branch of the task', () => {
  const tasks = new TestTasks();
  tasks.file('a');
  const { delivery } = tasks.service;
  delivery.updateChangePresentation('a', (ledger) => ({ ...ledger, revisions: [{ revision: 1 }] }));
  // Keeps whatever ledger the update was handed under "was". Had the other branch been given the
  // story of the current one, that story would show up in the comparison below; an undefined value
  // leaves no trace once saved.
  const other = (ledger: unknown) => ({ was: ledger, revisions: [{ revision: 2 }] });
  delivery.updateChangePresentation('a', other, 'other');
  assert.deepEqual(delivery.changePresentation('a'), { revisions: [{ revision: 1 }] });
  assert.deepEqual(delivery.changePresentation('a', 'other'), { revisions: [{ revision: 2 }] });
  assert.equal(delivery.changePresentation('a', 'third'), undefined);
});

test('a step that can not follow the merge is refused by what is wrong with it', () => {
  const tasks = new TestTasks();
  const { service } = tasks;
  tasks.addRepo('alpha', 'WEB', { name: 'Shared' });
  // Puts a second repository into the project with the key WEB, so that the key alone is
  // ambiguous, while the repository id "beta" still names one place.
  tasks.addRepo('beta', 'NONE', { name: 'Second', projectId: 'proj-alpha' });
  tasks.file('merged');
  tasks.file('running', { status: 'active' });
  tasks.file('closed');
  tasks.close('closed');
  tasks.file('own-start');
  tasks.file('waits', { blockedBy: ['merged'] });
  tasks.file('backlog', { startPolicy: 'on-request' });
  // Gives the loop cases their first half: this task waits for "backlog", so anything that makes
  // "backlog" wait for it in turn closes a circle.
  tasks.file('after-backlog', { blockedBy: ['backlog'] });
  const step = { title: 'Announce', goal: 'Tell', why: 'They wait' };
  // Each case pairs a step with the words its refusal must hold, and undefined means that the step
  // is accepted. In the last loop case the new step waits for "after-backlog", that waits for
  // "backlog", and "backlog" is held by the new step.
  const cases: readonly (readonly [AfterMergeStep, RegExp | undefined])[] = [
    [{ task: 'running' }, /already running/],
    [{ task: 'closed' }, /closed/],
    [{ task: 'merged' }, /this task itself/],
    [{ task: 'own-start' }, /already set to start on its own/],
    [{ task: 'waits' }, undefined],
    [{ task: 'backlog' }, undefined],
    [{ task: 'backlog', blockedBy: ['after-backlog'] }, /nothing could ever start/],
    [{ ...step, why: ' ' }, /needs a title, a goal and why/],
    [{ ...step, project: 'NOPE' }, /Unknown project "NOPE"/],
    [{ ...step, project: 'WEB' }, /has several repositories.*alpha \(Shared\), beta \(Second\)/],
    [{ ...step, project: 'beta' }, undefined],
    [{ ...step, blockedBy: ['NOPE-1'] }, /no task "NOPE-1"/],
    [{ ...step, holds: ['backlog'], blockedBy: ['after-backlog'] }, /nothing could ever start/],
    [{ ...step, doer: 'steerwright' }, undefined],
    [{ ...step, doer: 'steerwright', uses: 'mail' }, /is the steerwright's change in the app/],
    [{ doer: 'steerwright', task: 'backlog' }, /is the steerwright's change in the app/],
    [{ ...step, project: 'scr', uses: 'mail', blockedBy: ['running'] }, undefined],
  ];
  for (const [faulty, words] of cases) {
    // A good step goes first each time, so the refusal has to look past it to the second one.
    const refusal = service.delivery.afterMergeRefusal('merged', [step, faulty]);
    if (words === undefined) assert.equal(refusal, undefined, JSON.stringify(faulty));
    else assert.match(refusal ?? '', words, JSON.stringify(faulty));
  }
  // Waits are given as ids and shown as keys. The closed task drops out, which leaves SCR-2 for
  // "running", and the spaces around "mail" are trimmed.
  assert.deepEqual(
    service.delivery.afterMergeShown([
      { ...step, uses: ' mail ', blockedBy: ['running', 'closed'] },
      { task: 'backlog' },
    ]),
    [
      { title: 'Continue: Announce', goal: 'Tell', uses: 'mail', waitsFor: ['SCR-2'] },
      { title: 'Task backlog', goal: '', waitsFor: [] },
    ],
  );
});

test('steps that repeat long words are refused, and the same work named by keys is taken', () => {
  // Eight characters repeated 500 times make 4,000, and 16 such steps make 64,000 for the reasons
  // alone, which is over the limit of 60,000. The 16 steps named by keys pass below, so it is the
  // length that is refused and not the number.
  const long = { title: 'Step', goal: 'Go on', why: 'because '.repeat(500) };
  const steps = Array.from({ length: 16 }, () => long);
  const refused = afterMergeStepsSchema.safeParse(steps);
  assert.match(
    refused.error?.issues[0]?.message ?? '',
    /60,000 UTF-16 code units of JSON\. .*list their keys instead/,
  );
  const keys = steps.map((_, index) => ({ task: `SCR-${index}` }));
  assert.ok(afterMergeStepsSchema.safeParse(keys).success);
});

test('a merged close files the agreed steps once, with their waits and what the captain allowed', () => {
  const tasks = new TestTasks();
  const { service } = tasks;
  tasks.addRepo('alpha', 'ALP');
  tasks.file('merged', { title: 'Login', repoId: 'alpha' });
  tasks.file('blocker', { repoId: 'alpha' });
  tasks.file('waiter', { blockedBy: ['merged'] });
  tasks.file('backlog', { startPolicy: 'on-request' });
  const why = 'It was promised';
  // Covers the four ways a step can go: a new task with waits and an allowance, a new task in
  // another project, an existing task that is released, and a change by the steerwright, for which
  // no task is filed.
  withStory(tasks, 'merged', [
    {
      title: 'Announce',
      goal: 'Tell them',
      why,
      uses: ' the mail account ',
      blockedBy: ['blocker'],
      holds: ['waiter'],
    },
    { title: 'Measure', goal: 'See it work', why, project: 'SCR' },
    { task: 'backlog' },
    { title: 'Theme', goal: 'New colours', why, doer: 'steerwright' },
  ]);
  merge(tasks, 'merged', 'captain');
  // The close has already filed the steps, so this second run must add nothing. Filing twice would
  // show as extra entries in the list read next.
  service.delivery.activateAfterMergeSteps('merged', 'captain');

  const filed = service.get('merged')?.delivery?.afterMergeSteps ?? [];
  assert.deepEqual(
    filed.map(({ key, title }) => [key, title]),
    [
      ['ALP-3', 'Continue: Announce'],
      ['SCR-3', 'Continue: Measure'],
    ],
  );
  const announce = service.byKey('ALP-3');
  assert.ok(announce);
  assert.equal(announce.shape?.internal_step, true);
  assert.match(announce.prompt, /It was promised/);
  assert.deepEqual(
    service.graph.discoveredOrigins(announce.id).map(({ id }) => id),
    ['merged'],
  );
  // The waiter was blocked by the merged task. Because the step holds it, the wait passes on to
  // the step, and the waiter does not become ready when the merge closes its old blocker.
  assert.deepEqual(
    service.graph.blockers('waiter').map(({ id }) => id),
    [announce.id],
  );
  // An allowance is written just for the step that names something it uses. "Measure" names
  // nothing, so its delivery stays null.
  assert.deepEqual(
    announce.delivery?.captainAllowances?.map(({ words, covers, card }) => [words, covers, card]),
    [['Merge, on the merge card of "Login" (ALP-1), which listed this step', 'the mail account', 'card-1']],
  );
  assert.equal(service.byKey('SCR-3')?.delivery, null);
  assert.deepEqual(
    service.graph
      .listReady()
      .map(({ key }) => key)
      .toSorted(),
    ['ALP-2', 'SCR-2', 'SCR-3'],
  );
  tasks.close('blocker', 'merged');
  assert.ok(service.graph.listReady().some(({ key }) => key === 'ALP-3'));
});

test('what became of a step after the merge stays, also when the steps are gone through again', () => {
  const tasks = new TestTasks();
  const { service } = tasks;
  tasks.file('merged');
  tasks.file('backlog', { startPolicy: 'on-request' });
  withStory(tasks, 'merged', [
    { title: 'Announce', goal: 'Tell', why: 'w' },
    { task: 'backlog', uses: 'mail' },
  ]);
  // No approval is recorded in this test: the click on the card and the activation in the
  // captain's name come before the task is closed.
  service.delivery.recordMergeClick('merged', CARD.cardId, CARD.offerId);
  service.delivery.activateAfterMergeSteps('merged', 'captain');
  const [step] = service.get('merged')?.delivery?.afterMergeSteps ?? [];
  // The captain now changes each result of the first run: the title of the filed step, the start
  // policy of the released task, and the yes it was given. The close below goes through the steps
  // again and must not undo these.
  service.updateFields(step?.id ?? '', { title: 'Tell everybody' }, 'captain');
  service.updateFields('backlog', { startPolicy: 'on-request' }, 'captain');
  assert.equal(service.delivery.withdrawAllowance('backlog', CARD.cardId), true);

  service.close('merged', { status: 'done', reason: 'merged', actor: 'captain' });
  assert.deepEqual(
    service.listLive().map(({ title, startPolicy, delivery }) => [title, startPolicy, delivery]),
    [
      ['Task backlog', 'on-request', null],
      ['Tell everybody', 'when-ready', null],
    ],
  );
});

test('a merge that the captain did not click allows nothing, and a wait that can not be kept never stops it', () => {
  const tasks = new TestTasks();
  const { service } = tasks;
  tasks.file('merged', { title: 'Login' });
  tasks.file('backlog', { title: 'Next', startPolicy: 'on-request' });
  tasks.file('after-backlog', { title: 'Last', blockedBy: ['backlog', 'merged'] });
  // "backlog" is asked to wait for a task that already waits for it. "Loop" both waits for
  // "after-backlog" and holds it, so its second wait would close a circle.
  withStory(tasks, 'merged', [
    { title: 'Announce', goal: 'Tell', why: 'w', uses: 'mail' },
    { task: 'backlog', blockedBy: ['after-backlog'], uses: 'mail' },
    { title: 'Loop', goal: 'g', why: 'w', blockedBy: ['after-backlog'], holds: ['after-backlog'] },
  ]);
  merge(tasks, 'merged', 'autonomy');
  assert.equal(tasks.task('merged').closedReason, 'merged');
  assert.equal(tasks.task('backlog').startPolicy, 'when-ready');
  // The wait that failed is told on the timeline of the task that was to wait, and the merge goes
  // through all the same: the task is closed and "backlog" is released.
  assert.match(
    tasks.lastLine('backlog'),
    /^could not wait for "Last" \(SCR-3\) as its merge card listed: .*would close a cycle/,
  );
  assert.equal(
    tasks.lastLine('after-backlog'),
    'could not keep waiting for the rest of "Login" (SCR-1) in "Continue: Loop" (SCR-5), as its merge card listed: the wait would close a cycle',
  );
  // Two of the steps name "mail", yet without a click by the captain neither gets an allowance.
  assert.ok(service.listLive().every(({ delivery }) => !delivery?.captainAllowances));
});

test('what only the captain can do becomes a task after the merge, and ends as it was agreed', () => {
  const tasks = new TestTasks();
  const { delivery } = tasks.service;
  tasks.file('merged');
  // Activating consumes what was declared: it answers the id of the new task, and a further call
  // without a new declaration answers undefined, as checked below.
  const declare = (completion: 'manual' | 'device-version') => {
    const actions = [{ label: 'Restart the phone', completion }];
    delivery.declareRequiredActions('merged', { ...CARD, actions, head: 'v1' });
    const id = delivery.activateRequiredActions('merged');
    assert.ok(id);
    return id;
  };
  const byHand = declare('manual');
  const byDevice = declare('device-version');
  assert.equal(delivery.activateRequiredActions('merged'), undefined);
  assert.deepEqual(
    [tasks.task(byHand).title, tasks.task(byHand).gate?.kind],
    ['Restart the phone', 'captain'],
  );

  // Tries to end an action in a given mode and generation. An action done by hand ends when the
  // captain confirms the generation shown, and one that a device reports ends by a check, which
  // needs no showing here.
  const end = (id: string, mode: 'confirmed' | 'checked', generation: number) =>
    delivery.completeCaptainAction(id, { mode, generation, result: 'Restarted' });
  assert.equal(end(byHand, 'confirmed', 1), false, 'the captain has not seen it');
  delivery.recordActionShown(byHand);
  assert.equal(end(byHand, 'confirmed', 2), false, 'another generation');
  assert.equal(end(byHand, 'checked', 1), false, 'no device tells');
  assert.equal(tasks.task(byHand).status, 'open');
  assert.equal(end(byHand, 'confirmed', 1), true);
  assert.equal(end(byDevice, 'checked', 1), true);
  assert.deepEqual(
    [byHand, byDevice].map((id) => [tasks.task(id).closedReason, tasks.service.timeline(id).at(-1)?.actor]),
    [
      ['answered', 'captain'],
      ['answered', 'host'],
    ],
  );
  const putOff = declare('manual');
  // Putting an action off succeeds but does not close its task, and a confirmation for generation
  // 1 is then refused.
  assert.equal(delivery.deferCaptainAction(putOff), true);
  assert.equal(tasks.task(putOff).status, 'open');
  assert.equal(end(putOff, 'confirmed', 1), false);
});

test('a recording reaches the evidence folder whole and replaces nothing', async (t) => {
  // Only the outer folder exists at first; the evidence folder in it has to be made by the first
  // write. The clean-up therefore removes the parent.
  const folder = join(await mkdtemp(join(tmpdir(), 'ambrovex-evidence-')), 'evidence');
  t.after(() => rm(join(folder, '..'), { recursive: true }));
  // Yields the text in two pieces, such as "fi" and "rst", so a writer that kept just one of them
  // would fail the comparison.
  async function* bytes(text: string) {
    yield Buffer.from(text.slice(0, 2));
    yield Buffer.from(text.slice(2));
  }
  const first = await writeEvidenceFile(folder, 'demo.mp4', bytes('first'));
  const second = await writeEvidenceFile(folder, 'demo.mp4', bytes('second'));
  // The name points two folders up and ends in capitals. The file must still land inside the
  // evidence folder, with its ending in lower case.
  const outside = await writeEvidenceFile(folder, '../../Up.MP4', bytes('third'));
  assert.deepEqual([first, second], [join(folder, 'demo.mp4'), join(folder, 'demo-2.mp4')]);
  assert.ok(outside.startsWith(`${folder}/`) && outside.endsWith('.mp4'));
  assert.deepEqual(await Promise.all([first, second, outside].map((path) => readFile(path, 'utf8'))), [
    'first',
    'second',
    'third',
  ]);
  async function* broken() {
    yield Buffer.from('half');
    throw new Error('The crewmate went');
  }
  await assert.rejects(writeEvidenceFile(folder, 'broken.mp4', broken()), /went/);
  // The three files from before are all there is, so the half that arrived before the error left
  // nothing behind.
  assert.equal((await readdir(folder)).length, 3);
});
