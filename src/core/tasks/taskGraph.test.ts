/*
 * Exercises how tasks wait for, contain and replace one another, both through the graph itself and
 * through the task service that owns it. A test builds its own store, files tasks under short ids,
 * then links, closes, drops or moves them and reads back the graph's answers, the recorded lines
 * or the stored fields. Keys such as SCR-1 are given in filing order, so adding or reordering a
 * `file` call changes the keys that later assertions expect. Refusals are checked for their words,
 * and several also for leaving the board's sequence number unmoved.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { approval, repair } from '../../../test/standins/approvals.ts';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import { TaskGraphRefusal } from './refusals.ts';
import { TaskGraph } from './taskGraph.ts';

/**
 * Builds a check for `assert.throws`, which accepts the error only when this returns true. An
 * error of another class fails even if its words match, so an accidental crash can't pass for a
 * refusal.
 */
const refusal = (words: RegExp) => (error: unknown) =>
  error instanceof TaskGraphRefusal && words.test(error.message);

/** The graph's answers name tasks by their ids, which the tests read best. */
const ids = (tasks: readonly { readonly id: string }[]) => tasks.map(({ id }) => id);

/**
 * Records an approval of `head`, with one repair for each later head in `lineage`. A second call
 * for the same task stands in for the approval having moved on: `'v1', ['v2']` makes v2 the
 * version that counts.
 */
function approve(tasks: TestTasks, id: string, head: string, lineage: readonly string[] = []): void {
  const steps = lineage.map((toHead) => repair(toHead));
  const mergeAuthorization = approval({ approvedHead: head, lineage: steps, at: tasks.now });
  tasks.service.delivery.recordPermissionRecords(id, { mergeAuthorization });
}

// The keys follow filing order: a is SCR-1, b SCR-2, c SCR-3 and the part SCR-4.
test('a wait that would close a cycle is refused and leaves everything as it was', () => {
  const tasks = new TestTasks();
  const { graph } = tasks.service;
  for (const id of ['a', 'b', 'c']) tasks.file(id);
  graph.link('a', 'b', 'blocks', 'captain');
  graph.link('b', 'c', 'blocks', 'captain');
  tasks.file('part', { parentId: 'a' });
  // Taken after the setup, so that the comparison at the end covers just the refused calls and the
  // repeated link.
  const seq = tasks.service.boardSeq();
  // The path is read from the would-be blocker along what it waits for: c waits for b, b for a,
  // and a would then wait for c.
  const cycle = /the link would close a cycle, SCR-3 → SCR-2 → SCR-1 → SCR-3\.$/;
  assert.throws(() => graph.link('c', 'a', 'blocks', 'captain'), refusal(cycle));
  // Linking a task to itself is caught before the search for a circle, and so has words of its
  // own.
  assert.throws(() => graph.link('a', 'a', 'blocks', 'captain'), refusal(/itself/));
  // A part can't wait for its whole, which waits for the part.
  assert.throws(() => graph.link('a', 'part', 'blocks', 'captain'), refusal(/would close a cycle/));
  // Becoming a part also makes a wait, since a whole waits for its parts: a would wait for c,
  // which already waits for a through b.
  assert.throws(() => tasks.service.setParent('c', 'a', 'captain'), refusal(/would close a cycle/));
  assert.throws(
    () => tasks.service.setParent('a', 'part', 'captain'),
    refusal(/itself or of a task under it/),
  );
  // The same link with no stronger hold on the merge returns false before anything is written, so
  // the sequence number stays put.
  assert.equal(graph.link('a', 'b', 'blocks', 'captain'), false);
  assert.equal(tasks.service.boardSeq(), seq);
});

test('both ends of a link and the tasks around them read its lines', () => {
  const tasks = new TestTasks();
  const { graph } = tasks.service;
  tasks.file('whole');
  tasks.file('waiter', { title: 'Deploy', parentId: 'whole' });
  tasks.file('blocker', { title: 'Build' });
  graph.link('blocker', 'waiter', 'blocks', 'steerwright');
  // The line of a `blocks` link stands on the waiter, not on the blocker; the blocker gets to read
  // it as a line that concerns it.
  assert.equal(tasks.lastLine('waiter'), 'waits for "Build" (SCR-3)');
  // The id `stranger` belongs to no task here, and the note is still taken.
  tasks.service.note('waiter', 'could not merge', { about: ['blocker', 'stranger'] });
  graph.unlink('blocker', 'waiter', 'blocks', 'steerwright');
  assert.equal(tasks.lastLine('waiter'), 'no longer blocked by "Build"');
  assert.equal(graph.unlink('blocker', 'waiter', 'blocks', 'steerwright'), false);

  // The relation tells how the task that bears the line stands to the one reading it, so the
  // blocker reads `linked waiter`.
  const read = (id: string) =>
    tasks.service.graph.concerning(id).map(({ kind, relation }) => `${kind} ${relation}`);
  assert.deepEqual(read('blocker'), ['linked waiter', 'note waiter', 'unlinked waiter']);
  // The note is absent here: the whole reads that its part was created, linked and unlinked, but
  // not what was noted on it.
  assert.deepEqual(read('whole'), ['created part', 'linked part', 'unlinked part']);

  tasks.file('again');
  // A `replaced-by` link runs from the old task to the new one, and its line stands on the new
  // one.
  graph.link('waiter', 'again', 'replaced-by', 'host');
  tasks.close('again');
  assert.deepEqual(read('waiter'), ['linked replacement', 'status replacement']);
  // The replacement was filed without a parent, yet its lines reach the whole as those of a part,
  // because it replaced one. The slice skips the three lines checked above.
  assert.deepEqual(read('whole').slice(3), ['linked part', 'status part']);
});

test('a replacement takes over the waits, except one that it waits for itself', () => {
  const tasks = new TestTasks();
  const { graph } = tasks.service;
  for (const id of ['old', 'kept', 'moved']) tasks.file(id);
  // This wait is what makes the exception: if `kept` were handed over to `new`, the two would wait
  // for each other.
  tasks.file('new', { blockedBy: ['kept'] });
  graph.link('old', 'kept', 'blocks', 'captain');
  graph.link('old', 'moved', 'blocks', 'captain', { holdsMerge: true });
  tasks.service.placement.recordShape('moved', {});
  tasks.service.dropWithChildren('old', 'Started again', 'captain', 'new');
  // The wait that can't be carried over stays on the dropped task instead of vanishing.
  assert.deepEqual(ids(graph.blockers('kept')), ['old']);
  assert.deepEqual(ids(graph.blockers('moved')), ['new']);
  // The hold on the merge travels with the wait; a carried link that lost it would let `moved`
  // close too early.
  assert.deepEqual(ids(graph.blockersHoldingClose('moved')), ['new']);
  assert.equal(graph.replacementOf('old'), 'SCR-4');
  assert.deepEqual(ids(graph.continuations('old')), ['new']);
  assert.equal(tasks.task('old').closedReason, 'superseded');
});

test('a drop takes live parts along, and never replaces work by what it takes along or what was dropped', () => {
  const tasks = new TestTasks();
  const { service } = tasks;
  tasks.file('whole');
  tasks.file('part', { parentId: 'whole' });
  tasks.file('deep', { parentId: 'part' });
  tasks.file('gone');
  tasks.file('other', { parentId: 'whole' });
  service.dropWithChildren('gone', 'No use', 'captain');
  // Counts the lines of the whole as well as the board's sequence, so a refusal that came after a
  // partial write would show.
  const before = [tasks.kinds('whole').length, service.boardSeq()];
  // The three cases are the task itself, a part two levels down that the drop would take along,
  // and a task dropped earlier.
  for (const replacement of ['whole', 'deep', 'gone']) {
    assert.throws(() => service.dropWithChildren('whole', 'No', 'captain', replacement), TaskGraphRefusal);
  }
  assert.deepEqual([tasks.kinds('whole').length, service.boardSeq()], before);
  // Only direct parts are named: `deep` is SCR-3 and open too, but it stands under SCR-2.
  assert.throws(
    () => tasks.close('whole'),
    refusal(/^Cannot close SCR-1 while its child is still open: SCR-2 "Task part", SCR-5 "Task other"\.$/),
  );
  service.dropWithChildren('whole', 'No longer wanted', 'captain');
  assert.deepEqual(
    ['whole', 'part', 'deep'].map((id) => tasks.task(id).status),
    ['dropped', 'dropped', 'dropped'],
  );
  assert.equal(tasks.task('part').closing?.note, 'No longer wanted');
  // Closing a task that is already dropped doesn't throw and doesn't rewrite its reason, even when
  // the new reason is a merge.
  tasks.close('whole', 'merged');
  assert.equal(tasks.task('whole').closedReason, 'cancelled');
});

test('a task moves between projects with its live parts, and keys given up name nothing', () => {
  const tasks = new TestTasks();
  const { service } = tasks;
  const project = tasks.addRepo('alpha', 'ALP');
  tasks.file('home', { projectId: project });
  tasks.file('a');
  tasks.file('part', { parentId: 'a' });
  // ALP-2 names no task yet at this point; it becomes the key of `a` after the move, which sets up
  // the duplicate checked below.
  tasks.file('names-it', { shape: { basis: 'SCR-1', needs_merge: ['ALP-2', 'SCR-1'] } });
  // Taking a parent in another project is itself a move: the task and its part get that project's
  // next keys, after ALP-1 for `home`.
  service.setParent('a', 'home', 'captain');
  assert.deepEqual(
    ['a', 'part'].map((id) => [tasks.task(id).key, tasks.task(id).repoId, tasks.task(id).projectId]),
    [
      ['ALP-2', 'alpha', project],
      ['ALP-3', 'alpha', project],
    ],
  );
  assert.equal(service.byKey('SCR-1'), undefined);
  assert.deepEqual(tasks.kinds('a'), ['created', 'moved', 'moved']);
  assert.equal(service.timeline('a')[1]?.text, 'moved to Project alpha as ALP-2 (was SCR-1)');
  const { basis, needs_merge } = tasks.task('names-it').shape ?? {};
  // SCR-1 is rewritten to ALP-2 in both fields, and the list, which would then name ALP-2 twice,
  // keeps it once.
  assert.deepEqual([basis, needs_merge], ['ALP-2', ['ALP-2']]);
  // SCR-1 and SCR-2 are free after the move but aren't handed out again, so an old key can't come
  // to mean another task.
  assert.equal(tasks.file('next').key, 'SCR-4');

  // Moving back doesn't restore the old keys either; the numbering goes on after SCR-4.
  service.moves.toProject('a', 'scratch', 'captain');
  assert.deepEqual([tasks.task('a').key, tasks.task('part').key], ['SCR-5', 'SCR-6']);
});

test('work that is under way or can not be delivered there does not move', () => {
  const tasks = new TestTasks();
  const { service } = tasks;
  const project = tasks.addRepo('alpha', 'ALP');
  const local = tasks.addRepo('local', 'LOC', { origin: null, name: 'Notes' });
  tasks.file('whole');
  tasks.file('part', { parentId: 'whole', status: 'active' });
  tasks.file('pull', { shape: { delivery_ask: 'direct-pr' } });
  tasks.file('here', { shape: { delivery_ask: 'local-only' } });
  const seq = service.boardSeq();
  // An active task can't move, nor can a whole with an active part, nor work that needs a pull
  // request where there is no remote.
  const moves = [
    ['part', project, /SCR-2 is active and cannot move/],
    ['whole', project, /"Task part" \(SCR-2\) is active/],
    [
      'pull',
      local,
      /^Refused: SCR-3 asks to ship as a pull request \(direct-pr\), and Notes has no remote to open one on, so SCR-3 cannot move there\. Configure a remote for Notes, or set SCR-3's delivery to local-only first\.$/,
    ],
  ] as const;
  for (const [id, to, words] of moves) {
    assert.throws(() => service.moves.toProject(id, to, 'captain'), refusal(words));
  }
  assert.equal(service.boardSeq(), seq);
  service.moves.toProject('here', local, 'captain');
  // LOC-1 also shows that the refused move of `pull` used up no number in that project.
  assert.equal(tasks.task('here').key, 'LOC-1');
});

test('only work with nothing left to wait for is ready, the most urgent first', () => {
  const tasks = new TestTasks();
  const { service } = tasks;
  tasks.file('plain');
  tasks.file('urgent', { priority: 0 });
  tasks.file('backlog', { startPolicy: 'on-request' });
  tasks.file('held', { gate: { kind: 'at-time', until: 5 } });
  tasks.file('whole');
  tasks.file('part', { parentId: 'whole' });
  tasks.file('done');
  tasks.file('after-done', { blockedBy: ['done'] });
  tasks.file('dropped');
  tasks.file('after-dropped', { blockedBy: ['dropped'] });
  // Needs its blocker merged, not just closed, which sets it apart from `after-done`.
  tasks.file('merged-only', { blockedBy: ['done'], shape: { needs_merge: ['done'] } });
  service.dropWithChildren('dropped', 'no', 'captain');
  const ready = () => ids(service.graph.listReady());
  // `whole` is missing because it waits for its part, while the part itself may start.
  assert.deepEqual(ready(), ['urgent', 'plain', 'part', 'done']);
  tasks.close('done');
  // `done` was closed without a merge, which is enough for `after-done` but not for `merged-only`.
  // A dropped blocker doesn't free its waiter either.
  assert.deepEqual(ready(), ['urgent', 'plain', 'part', 'after-done']);
  service.graph.unlink('dropped', 'after-dropped', 'blocks', 'captain');
  // Removing the wait also strikes `done` from the waiter's `needs_merge`, and linking again
  // doesn't bring it back. The new wait is a plain one, which the closed blocker already
  // satisfies.
  service.graph.unlink('done', 'merged-only', 'blocks', 'captain');
  service.graph.link('done', 'merged-only', 'blocks', 'captain');
  assert.deepEqual(ready(), ['urgent', 'plain', 'part', 'after-done', 'after-dropped', 'merged-only']);
});

test('in a batched project a task starts on the approved version of what it waits for', () => {
  const tasks = new TestTasks();
  const { service } = tasks;
  tasks.addRepo('alpha', 'ALP', { delivery: 'queue-pr' });
  tasks.addRepo('beta', 'BET', { delivery: 'direct-pr' });
  const repoId = 'alpha';
  tasks.file('first', { repoId });
  tasks.file('second', { repoId });
  const blockedBy = ['first', 'second'];
  tasks.file('marked', { repoId, blockedBy, shape: { start_at_approval: 'second' } });
  tasks.file('needs-merge', { repoId, blockedBy: ['first'], shape: { needs_merge: ['ALP-1'] } });
  tasks.file('unbatched', { repoId: 'beta', blockedBy: ['first'] });
  tasks.file('next', { repoId, blockedBy: ['first'] });
  // The two blockers are left out because they can be ready themselves, and sorting by id keeps
  // the order of urgency out of these checks.
  const ready = () =>
    ids(service.graph.listReady())
      .filter((id) => id !== 'first' && id !== 'second')
      .toSorted();

  approve(tasks, 'first', 'v1');
  // The approval of `first` frees only `next`: `marked` still waits for `second`, `needs-merge`
  // insists on the merge, and `unbatched` lies in a project with another kind of delivery.
  assert.deepEqual(ready(), ['next']);
  approve(tasks, 'first', 'v1', ['v2']);
  const base = service.graph.approvedBase(tasks.task('next'));
  assert.deepEqual([base?.task.id, base?.head], ['first', 'v2']);
  // The head must equal the approval's current one, v2. With v1 here, `first` would no longer
  // count as going in ahead, and this record would not lift a hold on closing.
  service.placement.setBuiltOn('next', { key: 'ALP-1', branch: 'zw/task-first', head: 'v2' });
  assert.deepEqual(ids(service.graph.blockersHoldingClose('next')), []);
  assert.equal(service.graph.unmergedBuiltOn(tasks.task('next'))?.task.id, 'first');
  // This task has no record of being built on `first`, so the open blocker still holds its merge.
  assert.match(
    service.graph.blockerRefusal('needs-merge')?.text ?? '',
    /ALP-1 "Task first", which is still open/,
  );

  // A consumed approval keeps its lineage, and that is where the merged version, v2, is read from
  // afterwards.
  const spent = approval({ status: 'consumed', lineage: [repair('v2')] });
  service.delivery.recordPermissionRecords('first', { mergeAuthorization: spent });
  tasks.close('first', 'merged');
  assert.deepEqual(ready(), ['needs-merge', 'next', 'unbatched']);
  assert.equal(TaskGraph.mergedAt(tasks.task('first')), 'v2');
  assert.equal(service.graph.unmergedBuiltOn(tasks.task('next')), undefined);
  // The wait that the mark names is open: nothing but its approval or its end lets the marked task start.
  approve(tasks, 'second', 'v9');
  assert.deepEqual(ready(), ['marked', 'needs-merge', 'next', 'unbatched']);
});

test('there is nothing to tell about when nothing that was waited for reached its project', () => {
  const tasks = new TestTasks();
  // The pairs differ in one thing: the part of `change` is merged, the part of `answer` is merely
  // closed. Neither whole is merged itself.
  for (const id of ['answer', 'change']) {
    tasks.file(id);
    tasks.file(`${id}-part`, { parentId: id });
    tasks.file(`tell-${id}`, { blockedBy: [id], shape: { side_effect: true } });
  }
  tasks.close('answer-part');
  tasks.close('change-part', 'merged');
  tasks.close('answer');
  tasks.close('change');
  const { graph } = tasks.service;
  assert.deepEqual(ids(graph.nothingMerged(tasks.task('tell-answer')) ?? []), ['answer']);
  // A merged part counts for its whole, so `tell-change` may start, while `tell-answer` stays back
  // although its blocker is closed.
  assert.deepEqual(ids(graph.listReady()), ['tell-change']);
});

test('a chain of waits is told by where it stops', () => {
  const tasks = new TestTasks();
  const { graph } = tasks.service;
  tasks.file('end', { status: 'active', gate: { kind: 'at-time', until: 77 } });
  tasks.file('middle', { blockedBy: ['end'] });
  tasks.file('start', { blockedBy: ['middle'] });
  assert.deepEqual(graph.waitChain(tasks.task('start')), { on: 'SCR-2', end: 'SCR-1', until: 77 });
  // With a single step there is no separate `end`, yet the time still comes from the last task,
  // here SCR-1.
  assert.deepEqual(graph.waitChain(tasks.task('middle')), { on: 'SCR-1', until: 77 });
  // A gate alone makes no chain; the task has to wait for another live task.
  assert.equal(graph.waitChain(tasks.task('end')), undefined);

  tasks.file('built', { status: 'active' });
  tasks.file('review', { status: 'active', shape: { review_of: 'built', kind_source: 'host:review' } });
  tasks.service.delivery.recordCheckFacts('review', { headSha: 'v1' });
  assert.deepEqual(graph.waitChain(tasks.task('built')), { on: 'SCR-5' });
  // The verdict counts when it names this review and the version the review looked at. With a
  // `reviewSha` other than v1, `built` would still wait for SCR-5.
  tasks.service.delivery.recordChangeEvidence('built', { reviewFrom: 'review', reviewSha: 'v1' });
  assert.equal(graph.waitChain(tasks.task('built')), undefined);
});

test('the date of a wait is when that wait began, and a restart or another edit keeps it', () => {
  const tasks = new TestTasks();
  const { service } = tasks;
  const wait = () => [tasks.task('a').waitingOn, tasks.task('a').waitingSince];
  const at = (now: number) => {
    tasks.now = now;
  };
  at(10);
  tasks.file('a', { startPolicy: 'on-request' });
  for (const id of ['one', 'two']) tasks.file(id);
  at(20);
  service.updateFields('a', { title: 'Other' }, 'captain');
  assert.deepEqual(wait(), ['word', 10]);
  service.graph.link('one', 'a', 'blocks', 'captain');
  at(30);
  service.graph.link('two', 'a', 'blocks', 'captain');
  // A second blocker doesn't restart the clock: the wait is still one for tasks, begun at 20.
  assert.deepEqual(wait(), ['tasks', 20]);
  tasks.close('one');
  tasks.close('two');
  assert.deepEqual(wait(), ['word', 30]);
  at(40);
  tasks.file('part', { parentId: 'a' });
  at(50);
  tasks.close('part');
  // While the part was open, the task waited for that instead, so the wait for a word begins anew
  // at 50, not at 30.
  assert.deepEqual(wait(), ['word', 50]);
  at(60);
  service.placement.setHold('a', { kind: 'at-time', until: 99, reason: 'later' });
  at(70);
  service.placement.setHold('a', { kind: 'at-time', until: 99, reason: 'in other words' });
  // The wait is identified by its kind and time, not by its reason, so rewording the hold at 70
  // keeps the date 60.
  assert.deepEqual(wait(), ['gate:at-time::99', 60]);
  at(80);
  service.placement.setHold('a', null);
  tasks.restart();
  assert.deepEqual(wait(), ['word', 80]);
});

test('a start that failed leaves nobody waiting for it, and its parts where it was', () => {
  const tasks = new TestTasks();
  // The row for `whole` has no second element, so its parent reads as undefined and is turned into
  // null below.
  for (const [id, parentId] of [['whole'], ['failed', 'whole'], ['part', 'failed']] as const) {
    tasks.file(id, { parentId: parentId ?? null });
  }
  tasks.file('waiter', { blockedBy: ['failed'] });
  tasks.now += 5;
  tasks.service.archive.discardFailedSpawn('failed');
  // With its only blocker gone, the waiter waits just for its turn, dated from the discard.
  assert.deepEqual([tasks.task('waiter').waitingOn, tasks.task('waiter').waitingSince], ['turn', tasks.now]);
  assert.equal(tasks.task('part').parentId, 'whole');
  const { taskIds = [], removed } = tasks.changes.at(-1) ?? {};
  // The announced change has to name the waiter and the moved part too, since both changed
  // although neither was discarded.
  assert.deepEqual([taskIds.toSorted(), removed], [['part', 'waiter'], ['failed']]);
  tasks.service.archive.discardFailedSpawn('part');
  assert.equal(tasks.task('whole').waitingOn, 'turn');
});

test('nothing live lies under a closed task', () => {
  const tasks = new TestTasks();
  const { service } = tasks;
  for (const id of ['closed', 'old', 'live']) tasks.file(id);
  for (const id of ['closed', 'old']) tasks.close(id);
  // Filing under a closed parent isn't refused; the task is filed without a parent. Moving an
  // existing live task there is refused.
  assert.equal(tasks.file('new', { parentId: 'closed' }).parentId, null);
  // A bare pattern is tested against the error's string form, which puts the error's name before
  // its message.
  const words = /^TaskGraphRefusal: SCR-1 is closed and takes no open parts\.$/;
  assert.throws(() => service.setParent('live', 'closed', 'captain'), words);
  assert.throws(() => service.updateFields('live', { parent: 'SCR-1' }, 'captain'), words);
  // A closed task may go under a closed one, as that leaves no open part there.
  assert.equal(service.setParent('old', 'closed', 'captain'), true);
});

test('work goes on with the answer of what replaced its basis, whichever came first', () => {
  for (const answersFirst of [false, true]) {
    const tasks = new TestTasks();
    for (const id of ['asked', 'again']) tasks.file(id);
    tasks.file('build', { shape: { basis: 'asked' } });
    const basis = () => [tasks.task('build').shape?.basis, tasks.task('build').shape?.basis_verified];
    assert.deepEqual(basis(), ['SCR-1', false]);
    const steps = [
      () => tasks.service.dropWithChildren('asked', 'no', 'captain', 'again'),
      () => tasks.close('again', 'answered'),
    ];
    // The check before each step shows that neither the replacement nor the answer is enough
    // alone; the basis moves to SCR-2 once both are there.
    for (const step of answersFirst ? steps.toReversed() : steps) {
      assert.equal(basis()[1], false);
      step();
    }
    assert.deepEqual(basis(), ['SCR-2', true]);
  }
});
