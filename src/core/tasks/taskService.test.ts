import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import { openInMemoryDatabase } from '../storage/database.ts';
import { TaskGraphRefusal } from './refusals.ts';
import { TaskService } from './taskService.ts';

test('tasks are numbered within their project, and found by id or key', () => {
  const tasks = new TestTasks();
  tasks.addRepo('alpha', 'ALP');
  // The counter belongs to the project and not to the whole board. Tasks a and c take ALP-1 and
  // ALP-2 although b is filed between them, while b, with no repo, and d, with an unknown one,
  // share the SCR numbers.
  const keys = [
    tasks.file('a', { repoId: 'alpha' }).key,
    tasks.file('b').key,
    tasks.file('c', { repoId: 'alpha' }).key,
    tasks.file('d', { repoId: 'nobody-knows-it' }).key,
  ];
  assert.deepEqual(keys, ['ALP-1', 'SCR-1', 'ALP-2', 'SCR-2']);
  assert.equal(tasks.service.resolve(' alp-2 ')?.id, 'c');
  assert.equal(tasks.service.resolve('b')?.key, 'SCR-1');
  assert.equal(tasks.service.resolve('  '), undefined);
  assert.deepEqual(
    tasks.service.timeline('a').map(({ text, feed, actor }) => ({ text, feed, actor })),
    [{ text: 'created "Task a"', feed: false, actor: 'steerwright' }],
  );
});

test('an id that could name another folder, or a project or parent that is not there, files nothing', () => {
  const tasks = new TestTasks();
  // Length is tested on both sides of its limit: 65 letters are refused here and 64 are taken at
  // the end of the test. The last id has the allowed letters but is refused all the same.
  for (const id of ['../up', 'a/b', 'a.b', 'é', 'a'.repeat(65), '', 'steerwright']) {
    assert.throws(() => tasks.file(id), TaskGraphRefusal, id);
  }
  assert.throws(() => tasks.file('a', { projectId: 'gone' }), /Unknown project "gone"/);
  assert.throws(() => tasks.file('a', { parentId: 'gone' }), /Unknown parent "gone"/);
  // The shape names no blockers at all, so a start that hangs on the approval of SCR-7 would wait
  // for a task this one isn't tied to.
  assert.throws(
    () => tasks.file('a', { shape: { start_at_approval: 'SCR-7' } }),
    /^TaskGraphRefusal: start_at_approval names SCR-7, which is not one of this task's blocked_by/,
  );
  assert.deepEqual(tasks.service.list(), []);
  // A refused filing must not use up a change number, so the board still stands at 0 after all of
  // these attempts.
  assert.equal(tasks.service.boardSeq(), 0);
  for (const id of ['a', 'Fix_Login-2', 'B'.repeat(64)]) assert.equal(tasks.file(id).id, id);
});

test('a key typed for a project is put in capitals, and a wrong or taken one is refused in a sentence', () => {
  const { service } = new TestTasks();
  const keyed = (id: string, key: string) => service.projects.ensureForRepo({ id, name: id, key }).key;
  assert.equal(keyed('boat', ' ab1 '), 'AB1');
  assert.throws(() => keyed('tide', 'Ab1'), /^TaskGraphRefusal: boat has the task key AB1 already/);
  assert.throws(() => keyed('tide', 'scr'), /^TaskGraphRefusal: Scratch has the task key SCR already/);
  // The last two guard the order of checking and capitalising: in JavaScript "aß" becomes "ASS" in
  // capitals, three plain letters, so a test made on the capitals alone would let it pass.
  for (const wrong of ['', 'A', 'ABCDE', 'A-1', 'ÄB', 'aß']) {
    assert.throws(() => keyed('tide', wrong), /^TaskGraphRefusal: A task key has two to four letters/, wrong);
  }
  // The two are boat and Scratch. The refused attempts for tide left no project behind.
  assert.equal(service.projects.list().length, 2);
});

test('an edit writes all of its fields in one line, or nothing', () => {
  const tasks = new TestTasks();
  // The goal line stands in the prompt twice, once inside the user's own words and once as a
  // field. An edit of the goal may change the second alone, because the first is a quotation.
  const intent = { goal: 'Old', userWords: 'Do it\nGoal: Old' };
  const prompt = 'The words:\nDo it\nGoal: Old\n\nGoal: Old\nDelivery: local-only';
  tasks.file('a', { title: 'One', prompt, intent });
  // Moves the clock past the filing, so that the later check of updatedAt can tell the edit's time
  // from the time of creation.
  tasks.now += 5;
  const edit = (edits: Parameters<TaskService['updateFields']>[1]) =>
    tasks.service.updateFields('a', edits, 'captain');

  // Both values are what the task has already, so the edit answers an empty list and adds no line
  // to the timeline.
  assert.deepEqual(edit({ title: 'One', priority: 2 }), []);
  assert.deepEqual(tasks.kinds('a'), ['created']);
  assert.deepEqual(edit({ title: 'Two', priority: 0 }), ['title "Two"', 'priority 0']);
  assert.equal(tasks.lastLine('a'), 'updated: title "Two", priority 0');
  // In a JavaScript replacement string "$&" stands for the matched text. The goal has to go in
  // literally, or the old goal line would turn up inside the new one.
  edit({ goal: 'New $& goal' });
  const task = tasks.task('a');
  assert.equal(task.prompt, 'The words:\nDo it\nGoal: Old\n\nGoal: New $& goal\nDelivery: local-only');
  assert.deepEqual(task.intent, { goal: 'New $& goal', userWords: 'Do it\nGoal: Old' });
  assert.equal(task.updatedAt, tasks.now);

  // Each refused edit below pairs a good title and policy with one bad field. Comparing record,
  // board number and line count shows that the good fields weren't written ahead of the refusal.
  const before = { task: tasks.task('a'), seq: tasks.service.boardSeq(), lines: tasks.kinds('a').length };
  const policies = { autonomy: false };
  assert.throws(
    () => edit({ title: 'Three', policies, parent: 'nope' }),
    /^TaskGraphRefusal: Unknown parent "nope"\.$/,
  );
  assert.throws(() => edit({ title: 'Three', policies, project: 'NO' }), /Unknown project "NO"\./);
  assert.throws(() => edit({ title: 'Three', policies, programBound: 3 }), /runs no program/);
  assert.deepEqual(
    { task: tasks.task('a'), seq: tasks.service.boardSeq(), lines: tasks.kinds('a').length },
    before,
  );
});

test('choices of computer, speed and reasoning are worded, and stay where a task has started', () => {
  const tasks = new TestTasks();
  tasks.file('a');
  const edit = (edits: Parameters<TaskService['updateFields']>[1]) =>
    tasks.service.updateFields('a', edits, 'steerwright');
  const direction = 'd:fast';
  assert.deepEqual(edit({ speed: 'fast', reasoning: 'high', direction }), [
    'crew speed fast, from d:fast',
    'reasoning high, from d:fast',
  ]);
  // Null takes a choice back, and the words then say what the task follows instead: the model
  // default for speed, Models for reasoning.
  assert.deepEqual(edit({ speed: null, reasoning: null, direction }), [
    'crew speed follows the model default, from d:fast',
    'reasoning follows Models, from d:fast',
  ]);
  const studio = { ask: 'studio', words: 'Studio (This task)' };
  assert.deepEqual(edit({ runsOn: studio }), ['Runs on: Studio (This task)']);
  assert.deepEqual(edit({ runsOn: studio }), []);
  tasks.file('earlier');
  // The id and the key SCR-2 name the same task, so the second edit finds the basis in place and
  // answers that nothing changed.
  assert.deepEqual([edit({ basis: 'earlier' }), edit({ basis: 'scr-2' })], [['basis SCR-2'], []]);
  assert.equal(tasks.task('a').shape?.runs_on_ask, 'studio');

  tasks.file('b', { status: 'active' });
  assert.throws(
    () => tasks.service.updateFields('b', { runsOn: studio }, 'captain'),
    /a started task finishes where it started/,
  );
  assert.throws(
    () => tasks.service.updateFields('b', { internalStep: true }, 'captain'),
    /internal_step can only change on open work that has not started\./,
  );
  assert.equal(tasks.task('b').shape, null);
});

test('asking to be asked first counts every time and takes back a settle', () => {
  const tasks = new TestTasks();
  tasks.addRepo('alpha', 'ALP');
  tasks.file('a', { repoId: 'alpha' });
  const policies = () => tasks.service.policiesOf(tasks.task('a'));
  const pending = { mode: 'merge-pr', actor: 'steerwright', requestedAt: 1 } as const;
  // The second round sets autonomy to false when it is false already. Unlike other edits that
  // repeat a value, it still raises the revision, from 1 to 2, and clears the settle that was set
  // again just before.
  for (const revision of [1, 2]) {
    tasks.service.delivery.setPendingSettle('a', pending);
    tasks.service.updateFields('a', { policies: { autonomy: false } }, 'captain');
    assert.deepEqual([policies().revision, policies().autonomy.value], [revision, false]);
    assert.equal(tasks.task('a').pendingSettle, null);
  }
  tasks.service.updateFields('a', { policies: { autonomy: true, rigor: 'reviewed' } }, 'captain');
  assert.deepEqual(policies().rigor, { value: 'reviewed', source: 'task' });
  // Two policies change in one edit, so the revision goes from 2 to 3 and not to 4. The generation
  // reads 2 after the two rounds above.
  assert.deepEqual([policies().revision, policies().generation], [3, 2]);
  tasks.service.updateFields('a', { policies: { autonomy: null, rigor: null } }, 'captain');
  assert.deepEqual(policies().autonomy, { value: true, source: 'project' });
  // Once the last choice of its own is taken back, the task has no shape at all rather than an
  // empty one.
  assert.equal(tasks.task('a').shape, null);
});

test('a closed task keeps the policies it had, whatever its project says later, and starts no more', () => {
  const tasks = new TestTasks();
  tasks.addRepo('alpha', 'ALP', { autonomy: true });
  tasks.file('a', { repoId: 'alpha' });
  tasks.close('a');
  // Adding the same repo again changes the project's policies after the close. The task must still
  // answer autonomy true and direct-pr, and its shape stays null, so the kept policies are not
  // written there as if somebody had chosen them.
  tasks.addRepo('alpha', 'ALP', { autonomy: false, delivery: 'local-only' });
  const { autonomy, delivery } = tasks.service.policiesOf(tasks.task('a'));
  assert.deepEqual([autonomy.value, delivery.value], [true, 'direct-pr']);
  assert.equal(tasks.task('a').shape, null);
  for (const edits of [{ policies: { autonomy: false } }, { startPolicy: 'when-ready' }] as const) {
    assert.throws(() => tasks.service.updateFields('a', edits, 'captain'), /is closed/);
  }
});

test('a classifier decides what is derived, and leaves what the captain chose meanwhile', () => {
  const tasks = new TestTasks();
  const asked = { rigor_ask: 'quick', runs_on_ask: 'studio', override_speed: 'fast' } as const;
  tasks.file('a', { shape: { ...asked, basis: 'elsewhere' } });
  tasks.service.updateFields('a', { policies: { rigor: 'reviewed' }, speed: null }, 'captain');
  // The classifier hands back the asks it started from, with rigor quick and speed fast, although
  // the captain has since changed one and cleared the other. Writing them as given would undo both
  // choices, so the result keeps reviewed and has no speed.
  tasks.service.placement.recordShape('a', { ...asked, kind: 'fix', deliverable: 'change' }, 'high');
  assert.deepEqual(tasks.task('a').shape, {
    rigor_ask: 'reviewed',
    runs_on_ask: 'studio',
    basis: 'elsewhere',
    basis_verified: false,
    kind: 'fix',
    kind_confidence: 'high',
    deliverable: 'change',
  });
});

test('a write is one change, a refused or empty one none, and the number survives a restart', () => {
  const tasks = new TestTasks();
  const { service, changes } = tasks;
  tasks.file('a');
  // One call writes a task, a note and two links, yet it counts as a single change: number 2, with
  // all four lines in it and both task ids.
  service.fileFollowup({
    id: 'b',
    originId: 'a',
    title: 'Found',
    goal: 'Mend it',
    why: 'It broke',
    prompt: 'Mend it',
    blocksOrigin: true,
  });
  assert.equal(changes.length, 2);
  assert.deepEqual(changes[1]?.seq, 2);
  assert.deepEqual(changes[1]?.taskIds.toSorted(), ['a', 'b']);
  assert.deepEqual(
    changes[1]?.events.map(({ kind }) => kind),
    ['created', 'linked', 'note', 'linked'],
  );

  // The followup blocks a already, so a blocking b would close a circle. The three calls after
  // this one are allowed but alter nothing, and they must not take a number either.
  assert.throws(() => service.graph.link('a', 'b', 'blocks', 'captain'), TaskGraphRefusal);
  service.setParent('a', null, 'captain');
  service.updateFields('a', { title: 'Task a' }, 'captain');
  service.refreshPresentation(['gone']);
  assert.equal(changes.length, 2);
  assert.equal(service.boardSeq(), 2);

  // Views are told to rebuild without any record changing. That still takes number 3, with no
  // events, and the id that names no task is left out.
  service.refreshPresentation(['a', 'gone']);
  assert.deepEqual(changes.at(-1), { seq: 3, taskIds: ['a'], events: [], removed: [] });
  tasks.restart();
  assert.equal(tasks.service.boardSeq(), 3);
});

test('what is undone inside a change is not told, and a thrown change leaves nothing', () => {
  const tasks = new TestTasks();
  const { service, changes } = tasks;
  tasks.file('a');
  const order: string[] = [];
  service.onChange(({ seq }) => order.push(`heard ${seq}`));
  service.atomic(
    () => {
      // The inner change fails and its error is caught here, so the outer one goes on. Its note
      // and the filing of b are rolled back alone, and neither may show in the events or the task
      // ids that listeners get.
      assert.throws(() =>
        service.atomic(() => {
          service.note('a', 'undone');
          tasks.file('b');
          throw new Error('no');
        }),
      );
      service.note('a', 'kept');
    },
    () => order.push('kept'),
  );
  assert.deepEqual(
    changes.at(-1)?.events.map(({ text }) => text),
    ['kept'],
  );
  assert.deepEqual(changes.at(-1)?.taskIds, ['a']);
  assert.deepEqual(order, ['kept', 'heard 2']);

  const undone = () =>
    service.atomic(() => {
      service.note('a', 'lost');
      throw new Error('no');
    });
  assert.throws(undone);
  // The two lines are the created one and "kept". The thrown change gave its number back, so the
  // next note is change 3 with no gap.
  assert.deepEqual([service.boardSeq(), changes.length, tasks.kinds('a').length], [2, 2, 2]);
  service.note('a', 'next');
  assert.equal(changes.at(-1)?.seq, 3);
});

test('a listener that writes makes a change of its own, which everyone hears after the first', () => {
  const tasks = new TestTasks();
  tasks.file('a');
  const heard: [string, number][] = [];
  tasks.service.onChange(({ seq }) => {
    heard.push(['first', seq]);
    // The check for 2 keeps the listener from answering its own answer without end. Change 3 has
    // to wait until the second listener has heard 2, or that one would hear them in the wrong
    // order.
    if (seq === 2) tasks.service.note('a', 'answer');
  });
  tasks.service.onChange(({ seq }) => heard.push(['second', seq]));
  tasks.service.note('a', 'question');
  assert.deepEqual(heard, [
    ['first', 2],
    ['second', 2],
    ['first', 3],
    ['second', 3],
  ]);
});

test('records read together are put together once, and a write in between is seen', () => {
  const tasks = new TestTasks();
  tasks.file('a');
  tasks.file('b');
  const { service } = tasks;
  service.readProjection(() => {
    const [first] = service.listLive();
    // Strict equality compares identity here, so get must hand out the very object that the list
    // put into the view.
    assert.equal(service.get('a'), first);
    assert.throws(() =>
      service.atomic(() => {
        service.updateFields('a', { title: 'undone' }, 'captain');
        // Reads inside a write go past the view, so they see the new title but don't store it.
        // After the rollback the board number is unchanged, the view still counts as current, and
        // a stored "undone" would be served from it.
        assert.equal(service.get('a')?.title, 'undone');
        throw new Error('no');
      }),
    );
    assert.equal(service.get('a')?.title, 'Task a');
    service.updateFields('a', { title: 'kept' }, 'captain');
    // The kept write raised the board number, which empties the view at the next read, both its
    // records and its lists.
    assert.equal(service.get('a')?.title, 'kept');
    assert.equal(service.listLive()[0]?.title, 'kept');
  });
  // This copy is never saved, so its title can come from nowhere but the view. The last check
  // shows that it is gone once the projection ends.
  const held = { ...tasks.task('b'), title: 'held' };
  assert.equal(
    service.readProjection(() => service.get('b')?.title, [held]),
    'held',
  );
  assert.equal(service.get('b')?.title, 'Task b');
});

test('a start that began nothing is back in the queue after a restart, and a cut turn reads interrupted', () => {
  const tasks = new TestTasks();
  for (const id of ['nothing', 'running', 'idle', 'open']) {
    tasks.file(id, { status: id === 'open' ? 'open' : 'active' });
  }
  // The ids double as the activities they are given. The task called nothing has neither session
  // file nor activity, which is how a start that began nothing looks after a restart.
  for (const id of ['running', 'idle'] as const) {
    tasks.service.turns.setSessionFile(id, `/sessions/${id}.jsonl`);
    tasks.service.turns.setActivity(id, id);
  }
  const service = tasks.restart();
  assert.deepEqual(
    ['nothing', 'running', 'idle', 'open'].map((id) => [tasks.task(id).status, tasks.task(id).activity]),
    [
      ['open', null],
      ['active', 'interrupted'],
      ['active', 'idle'],
      ['open', null],
    ],
  );
  // The task whose turn was cut changes its activity without a line here. The return to the queue
  // is the one boot event.
  assert.deepEqual(
    service.bootEvents.map(({ taskId, text, feed }) => ({ taskId, text, feed })),
    [{ taskId: 'nothing', text: 'returned to the queue - the start did not finish', feed: true }],
  );
  assert.ok(service.graph.listReady().some(({ id }) => id === 'nothing'));
});

test('a strict service refuses rows that lack what every task has; another starts over them', () => {
  for (const missing of ['key', 'project_id', 'updated_at']) {
    // A fresh database for each column keeps the cases apart, so a refusal is owed to the one
    // column that was emptied.
    const db = openInMemoryDatabase();
    new TestTasks({ db }).file('a');
    db.exec(`UPDATE tasks SET ${missing} = NULL`);
    assert.throws(() => new TaskService({ db, strict: true }), /lack key\/project_id\/updated_at/, missing);
    assert.equal(new TaskService({ db }).get('a')?.title, 'Task a', missing);
  }
});

test('a long timeline folds its oldest ordinary lines, never what was said, decided or is read elsewhere', () => {
  const tasks = new TestTasks();
  tasks.file('whole');
  tasks.file('part', { parentId: 'whole' });
  const plan = [{ label: 'Build', state: 'doing' }];
  tasks.service.noteProgress('part', 'planned', 'crewmate', plan);
  tasks.service.turns.recordReport('part', 'First words. More.');
  for (let line = 0; line < 600; line += 1) tasks.service.noteProgress('part', `line ${line}`);

  const timeline = tasks.service.timeline('part');
  assert.equal(timeline.length, 500);
  assert.deepEqual(
    timeline.slice(0, 3).map(({ kind, text }) => [kind, text]),
    [
      ['created', 'created "Task part"'],
      ['report', 'First words. More.'],
      ['compacted', '104 earlier lines'],
    ],
  );
  assert.equal(timeline.at(-1)?.text, 'line 599');
  // The line that brought the plan has been folded away, so the plan must be held apart from the
  // timeline.
  assert.deepEqual(tasks.task('part').plan?.items, plan);
  assert.deepEqual(
    tasks.service.graph.concerning('whole').map(({ kind, relation }) => [kind, relation]),
    [['created', 'part']],
  );

  tasks.file('talk');
  for (let line = 0; line < 14; line += 1) tasks.service.noteProgress('talk', `line ${line}`);
  for (let line = 0; line < 501; line += 1) {
    tasks.service.turns.recordInterrupt('talk', { actor: 'captain', mode: 'interrupt', effect: 'no-turn' });
  }
  // One created line, 14 of progress and 501 interrupts make 516. Folding the 14 into one would
  // still leave 503, and here nothing is folded.
  assert.equal(tasks.kinds('talk').length, 516);
  assert.ok(!tasks.kinds('talk').includes('compacted'));
});
