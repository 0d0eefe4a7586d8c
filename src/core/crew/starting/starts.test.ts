import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { commit, git, repositoriesFolder } from '../../../../test/standins/gitRepos.ts';
import { StartingCrew } from '../../../../test/standins/startingCrew.ts';
import { crewCall } from '../../tools/crewCall.ts';
import { defaultTaskBranch } from '../../workspace/workspace.ts';
import { followupTools } from '../reports/followups.ts';
import { StartGates } from './startGates.ts';

const folder = repositoriesFolder();
const homes: StartingCrew[] = [];
function newHome(): StartingCrew {
  const home = new StartingCrew(join(folder, String(homes.length)));
  homes.push(home);
  return home;
}
const intent = { goal: 'Mend the login', userWords: 'the login is broken' };

test('ten dispatches of one task give one working copy, one conversation and one brief', async () => {
  const home = newHome();
  const { starts } = home.members;
  home.tasks.file('t1', { repoId: 'r1', intent });
  await Promise.all(Array.from({ length: 10 }, () => starts.dispatchQueuedTask('t1')));
  assert.deepEqual(home.opened, ['t1']);
  const { status, branch, worktreeDir, model, accountId, assignee, difficulty } = home.tasks.task('t1');
  assert.deepEqual(
    { status, branch, model, accountId, assignee, difficulty },
    {
      status: 'active',
      branch: defaultTaskBranch('t1'),
      model: 'xai/grok',
      accountId: 'grok-1',
      assignee: 'crewmate 1',
      difficulty: 'high',
    },
  );
  assert.equal(git(worktreeDir, 'branch', '--show-current'), branch);
  assert.match(home.brief('t1'), /the login is broken\n\nGoal: Mend the login\n[\s\S]*Delivery: direct-pr/);
  assert.equal(home.tasks.service.starts.startAttemptOf('t1'), undefined);
  assert.deepEqual(home.tasks.kinds('t1').slice(-3), ['dispatched', 'note', 'briefed']);
  assert.deepEqual(home.told, []);
});

test('a branch that is held elsewhere undoes the start, is told once, and the next start works', async () => {
  const home = newHome();
  const { starts } = home.members;
  const held = join(folder, 'held-t1');
  git(home.projectDir, 'worktree', 'add', '-q', '-b', defaultTaskBranch('t1'), held);
  home.tasks.file('t1', { repoId: 'r1', intent });
  await starts.dispatchQueuedTask('t1');
  const { status, startPolicy, startNotice, assignee } = home.tasks.task('t1');
  assert.deepEqual([status, startPolicy, assignee], ['open', 'on-request', null]);
  assert.match(startNotice?.reason ?? '', /^'zw\/task-t1' is already .* 'held-t1'$/);
  assert.equal(home.told.length, 1);
  assert.match(
    home.told[0] ?? '',
    /^\[zw-op\] queued task t1 "Task t1" could not start: Could not commission a crewmate: 'zw\/task-t1' is /,
  );
  assert.deepEqual(home.inbox.allFor('t1'), []);
  git(home.projectDir, 'worktree', 'remove', held);
  assert.equal(await starts.startQueuedNow('t1'), 'PRJ-1 "Task t1" is starting.');
  assert.equal(await starts.startQueuedNow('t1'), 'PRJ-1 "Task t1" has started already.');
  await untilOpened(home, 't1');
  assert.match(home.brief('t1'), /Goal: Mend the login/);
});

test('a conversation that cannot open takes the brief off the lane and leaves guidance there', async () => {
  const home = newHome();
  home.tasks.file('t1', { intent });
  home.inbox.enqueue('t1', 'Mind the tests.', 't1');
  home.open = async () => {
    throw new Error('No backend is registered to serve account "grok-1".');
  };
  await home.members.starts.dispatchQueuedTask('t1');
  assert.deepEqual(
    home.inbox.allFor('t1').map(({ text }) => text),
    ['Mind the tests.'],
  );
  const task = home.tasks.task('t1');
  assert.equal(task.workspaceState, 'present');
  home.open = async () => {};
  await home.members.starts.dispatchQueuedTask('t1');
  assert.equal(home.tasks.task('t1').worktreeDir, task.worktreeDir);
  assert.match(home.brief('t1'), /Goal: /);
});

test('a start that fails while nothing can be saved is taken back once that works again', async (t) => {
  const home = newHome();
  home.tasks.file('t1', { intent });
  home.open = async () => {
    throw new Error('no room');
  };
  const withdraw = t.mock.method(home.inbox, 'withdraw', () => 0);
  const logged = t.mock.method(console, 'error', () => {});
  // The first call belongs to the dispatch.
  withdraw.mock.mockImplementationOnce(() => {
    throw new Error('database or disk is full');
  }, 1);
  await home.members.starts.dispatchQueuedTask('t1');
  assert.deepEqual([home.tasks.task('t1').status, home.told, logged.mock.callCount()], ['active', [], 1]);
  withdraw.mock.restore();
  home.members.starting.sweepGates(home.tasks.now);
  assert.deepEqual([home.tasks.task('t1').status, home.told.length], ['open', 1]);
  assert.deepEqual(home.inbox.allFor('t1'), []);
});

test('the crewmate reads the goal as it stands when its conversation opens, and runs on the model named last', async () => {
  const home = newHome();
  home.tasks.file('t1', { intent });
  const started = home.members.starts.dispatchQueuedTask('t1');
  home.tasks.service.updateFields('t1', { goal: 'Replace the login', model: 'grok-5' }, 'steerwright');
  await started;
  assert.match(home.brief('t1'), /the login is broken\n\nGoal: Replace the login\n/);
  assert.equal(home.routed.at(-1)?.override_model_id, 'grok-5');
  assert.match(home.told.join(), /queued task t1 "Task t1" started - its wait ended.* on xai\/grok/);
});

test('a task that closes while it starts gets no crewmate and keeps no copy', async () => {
  const home = newHome();
  home.tasks.file('t1', { intent });
  const started = home.members.starts.startFiled('t1');
  home.tasks.service.close('t1', { status: 'dropped', reason: 'cancelled', actor: 'captain' });
  await started;
  assert.deepEqual([home.opened, home.ended, home.told], [[], ['copy of t1'], []]);
  assert.equal(home.tasks.task('t1').status, 'dropped');
});

test('work that is ready together begins in a turn of the loop each, and only if it is ready then', async (t) => {
  const { tasks } = newHome();
  for (const id of ['t1', 't2', 't3']) tasks.file(id, { intent });
  let turn = 0;
  const pass = () => {
    turn += 1;
    next = setImmediate(pass);
  };
  let next = setImmediate(pass);
  t.after(() => clearImmediate(next));
  const begun = new Map<number, string>();
  const gates = new StartGates({
    tasks: tasks.service,
    quotaGates: { quotaGateCleared: () => true },
    waitsForLevel: () => false,
    findsModel: () => true,
    dispatch: async (id) => void begun.set(turn, id),
    tellSteerwright() {},
    now: () => tasks.now,
  });
  const starts = [...gates.sweep(tasks.now), ...gates.sweep(tasks.now)];
  tasks.service.updateFields('t3', { startPolicy: 'on-request' }, 'captain');
  await Promise.all(starts);
  assert.deepEqual([...begun.values()], ['t1', 't2']);
});

test('work that asks for a premium model waits for one, and starts on less only when somebody says so', async () => {
  const home = newHome();
  home.quotaScopes.set('bucket:premium', false);
  const choice = { provider: 'xai', id: 'grok' };
  home.route = {
    requiresReasoningWait: true,
    result: { choice, bucket: 'premium', servedBucket: 'high', rule: 'R1a', reasons: [] },
  };
  home.tasks.file('t1', { intent, shape: { premium_ask: true } });
  const { gates, starts } = home.members;
  await Promise.all(gates.sweep(home.tasks.now));
  await Promise.all(gates.sweep(home.tasks.now));
  assert.deepEqual(home.told, [
    '[zw-op] task t1 "Task t1" needs a premium model and none has quota right now; it waits on the premium quota reset unless you say otherwise, and a high model could serve it now.',
  ]);
  assert.deepEqual([home.tasks.task('t1').status, home.opened], ['open', []]);
  await starts.startQueuedNow('t1');
  await untilOpened(home, 't1');
  assert.match(home.notes.join(), /^"Task t1" is a premium task on a model for hard tasks\. /);
});

test('work that no model can take waits for one, and starts by itself once there is', async () => {
  const home = newHome();
  home.route = { result: { bucket: 'medium', servedBucket: 'medium', rule: 'R4', reasons: [] } };
  home.tasks.file('t1', { intent });
  const { gates } = home.members;
  for (let pass = 0; pass < 3; pass += 1) await Promise.all(gates.sweep(home.tasks.now));
  assert.deepEqual(home.told, [
    '[zw-op] task t1 "Task t1" waits, and starts by itself once a model can take it. No model stands at any level of work. Place one in Settings → Intelligence, or sign in to an account.',
  ]);
  const { status, hold, startPolicy } = home.tasks.task('t1');
  assert.deepEqual([status, hold?.kind, startPolicy, home.opened], ['open', 'no-model', 'when-ready', []]);
  home.route = {};
  await Promise.all(gates.sweep(home.tasks.now));
  assert.deepEqual(home.opened, ['t1']);
});

test('queued work starts when its time, its quota or the task before it lets it', async () => {
  const home = newHome();
  const { gates } = home.members;
  const { now } = home.tasks;
  home.quotaScopes.set('xai', false);
  home.tasks.file('time', { intent, gate: { kind: 'at-time', until: now + 1 } });
  home.tasks.file('quota', { intent, gate: { kind: 'quota-reset', ref: 'xai' } });
  home.tasks.file('first', { intent, startPolicy: 'on-request' });
  home.tasks.file('second', { intent, blockedBy: ['first'] });
  await Promise.all(gates.sweep(now));
  assert.deepEqual(home.opened, []);
  await Promise.all(gates.sweep(now + 1));
  assert.deepEqual(home.opened, ['time']);
  home.quotaScopes.set('xai', true);
  home.tasks.close('first');
  await Promise.all(gates.sweep(now + 1));
  assert.deepEqual(home.opened.toSorted(), ['quota', 'second', 'time']);
});

test('a wait that can never end is told once, with the edge that is dead', async () => {
  const home = newHome();
  home.tasks.file('first', { intent, startPolicy: 'on-request' });
  home.tasks.file('second', { intent, blockedBy: ['first'] });
  home.tasks.service.close('first', { status: 'dropped', reason: 'failed', actor: 'host' });
  await Promise.all(home.members.gates.sweep(0));
  await Promise.all(home.members.gates.sweep(0));
  assert.deepEqual(home.told, [
    '[zw-op] queued task second SCR-2 "Task second" waits on SCR-1 "Task first", which was failed, so its wait can never end; the dead edge is blocks SCR-1 -> SCR-2.',
  ]);
});

test('a stage begins at the last commit of the one before it, also when that one is gone', async () => {
  for (const isGone of [false, true]) {
    const home = newHome();
    const { starts } = home.members;
    home.tasks.file('first', { intent });
    await starts.dispatchQueuedTask('first');
    const { worktreeDir: cwd, branch, repoDir } = home.tasks.task('first');
    const head = commit(cwd, { 'a.txt': 'a\n' });
    if (isGone) {
      home.tasks.service.close('first', { status: 'dropped', reason: 'cancelled', actor: 'captain' });
      await home.workspace.removeTaskWorktree({ taskId: 'first', cwd, branch, repoDir });
    }
    home.tasks.file('second', { intent, shape: { branch_from: 'first' } });
    await starts.dispatchQueuedTask('second');
    const second = home.tasks.task('second').worktreeDir;
    assert.equal(git(second, 'merge-base', 'HEAD', head), head);
    assert.match(
      home.brief('second'),
      /Your working copy starts at SCR-1 "Task first"'s last commit \(zw\/task-first\), not at the default branch/,
    );
  }
});

test('work that is told to build on other work after a start failed begins there', async () => {
  const home = newHome();
  const { starts } = home.members;
  home.tasks.file('first', { intent });
  await starts.dispatchQueuedTask('first');
  const head = commit(home.tasks.task('first').worktreeDir, { 'a.txt': 'a\n' });
  home.tasks.file('t1', { intent });
  home.open = async () => {
    throw new Error('no room');
  };
  await starts.dispatchQueuedTask('t1');
  home.tasks.service.updateFields('t1', { branchFrom: 'first' }, 'steerwright');
  home.open = async () => {};
  await starts.dispatchQueuedTask('t1');
  const { worktreeDir, branch } = home.tasks.task('t1');
  assert.deepEqual([git(worktreeDir, 'rev-parse', 'HEAD'), branch], [head, defaultTaskBranch('t1')]);
});

test('a start that was held up begins at what the project has by then, unless somebody worked in its copy', async () => {
  const home = newHome();
  const { starts } = home.members;
  for (const id of ['held', 'begun']) {
    home.tasks.file(id, { repoId: 'r1', intent });
    home.open = async () => {
      throw new Error('no room');
    };
    await starts.dispatchQueuedTask(id);
  }
  const begun = await home.workspace.findTaskWorktree('begun');
  const own = commit(begun?.cwd ?? '', { 'own.txt': 'own' });
  const newest = commit(home.projectDir, { 'later.txt': 'later' });
  home.open = async () => {};
  for (const [id, head] of [
    ['held', newest],
    ['begun', own],
  ] as const) {
    await starts.dispatchQueuedTask(id);
    assert.equal(git(home.tasks.task(id).worktreeDir, 'rev-parse', 'HEAD'), head, id);
  }
});

test('a dropped task starts again as a new one that knows what was reported', async () => {
  const home = newHome();
  const { service } = home.tasks;
  home.tasks.file('t1', { intent });
  assert.match(
    await home.members.starts.startAgain('t1').then((again) => (again.ok ? '' : again.text)),
    /not closed/,
  );
  service.turns.recordReport('t1', 'The session table is gone.');
  service.close('t1', { status: 'dropped', reason: 'cancelled', actor: 'captain' });
  assert.match(await home.members.starts.startQueuedNow('t1'), /start_again/);
  const again = await home.members.starts.startAgain('t1');
  assert(again.ok);
  assert.equal(await again.started, 'SCR-2 "Task t1" is starting.');
  await untilOpened(home, again.task.id);
  assert.match(home.brief(again.task.id), /starts SCR-1 "Task t1" again\.[\s\S]*The session table is gone\./);
});

test('work that waited for an approval starts again without that wait', async () => {
  const home = newHome();
  home.tasks.file('first', { intent, startPolicy: 'on-request' });
  home.tasks.file('t1', { intent, blockedBy: ['first'], shape: { start_at_approval: 'first' } });
  home.tasks.service.close('t1', { status: 'dropped', reason: 'cancelled', actor: 'captain' });
  const again = await home.members.starts.startAgain('t1');
  assert(again.ok);
  assert.equal(await again.started, 'SCR-3 "Task t1" is starting.');
  await untilOpened(home, again.task.id);
});

test('what is no work, and what its parts do, starts on nobody’s word', async () => {
  const home = newHome();
  const { starts } = home.members;
  home.tasks.file('asked', { kind: 'decision', startPolicy: 'on-request' });
  home.tasks.file('whole', { intent, startPolicy: 'on-request' });
  home.tasks.file('part', { intent, parentId: 'whole', startPolicy: 'on-request' });
  assert.equal(await starts.startQueuedNow('asked'), 'SCR-1 "Task asked" is no work that could start.');
  assert.equal(
    await starts.startQueuedNow('whole'),
    'Cannot start SCR-2 "Task whole" now: it waits on SCR-3 "Task part".',
  );
  home.tasks.close('part');
  assert.equal(await starts.startQueuedNow('whole'), 'SCR-2 "Task whole" is starting.');
  await untilOpened(home, 'whole');
});

test('work that the app files itself leaves no record when it cannot start', async () => {
  const home = newHome();
  home.tasks.file('t1', { intent });
  home.open = async () => {
    throw new Error('no room');
  };
  await assert.rejects(home.members.starts.startFresh('t1'), /no room/);
  assert.equal(home.tasks.service.get('t1'), undefined);
  assert.deepEqual(home.told, []);
});

test('a start that dies with the app leaves one copy and one brief to the next run', async () => {
  for (const diesAt of ['route', 'copy', 'open'] as const) {
    const home = newHome();
    home.tasks.file('t1', { repoId: 'r1', intent });
    home.diesAt = diesAt;
    void home.members.starts.dispatchQueuedTask('t1');
    await home.died.promise;
    home.restart();
    await Promise.all(home.members.gates.sweep(home.tasks.now));
    const { status, worktreeDir } = home.tasks.task('t1');
    assert.equal(status, 'active', diesAt);
    assert.match(home.brief('t1'), /Goal: Mend the login/, diesAt);
    assert.equal(git(home.projectDir, 'worktree', 'list').split('\n').length, 2, diesAt);
    assert.equal(git(worktreeDir, 'status', '--porcelain'), '', diesAt);
    // What had its dispatch already is opened by whoever serves its lane.
    assert.deepEqual(home.opened, diesAt === 'open' ? [] : ['t1'], diesAt);
  }
});

test('a follow-up is handed what its origin found, and a pictures of a message go with the brief', async () => {
  const home = newHome();
  const { service } = home.tasks;
  home.tasks.file('t1', { intent, repoId: 'r1' });
  const { onFollowup } = followupTools('t1', { tasks: service, runtimeOf: () => undefined });
  const found = { title: 'Clear the cache', goal: 'Empty it', why: 'It is stale.', blocksMe: false };
  const answer = await onFollowup?.(found, crewCall(new AbortController().signal));
  assert.equal(answer, 'Filed PRJ-2 "Clear the cache". The steerwright decides when it starts.');
  service.turns.recordReport('t1', 'The cache holds old names.');
  const { id } = service.byKey('PRJ-2') ?? assert.fail();
  const picture = { kind: 'image', name: 'a.png', file: 'a.png', mimeType: 'image/png', sha256: '0' };
  service.capture.openAsk({ id: 'a1', text: 'clear it', attachments: [picture] });
  service.capture.attachAsk('a1', id, { via: 'tool:update_task', started: true });
  await home.members.starts.dispatchQueuedTask(id);
  const brief = home.brief(id);
  assert.match(brief, /^Goal: Empty it\n[\s\S]*\nIt is stale\.\n\nDelivery: direct-pr/);
  assert.match(brief, /Recorded origin PRJ-1 "Task t1"[\s\S]*The cache holds old names\./);
  assert.doesNotMatch(brief, /with the tasks query/);
  const [row] = home.inbox.allFor(id);
  assert.deepEqual(row?.facts?.attachments, [picture]);
});

async function untilOpened(home: StartingCrew, taskId: string): Promise<void> {
  while (!home.opened.includes(taskId)) await new Promise(setImmediate);
}

test('the kind of work is asked while git prepares the copy, and decides on the route', async () => {
  const home = newHome();
  const { starts } = home.members;
  home.tasks.file('t1', { repoId: 'r1', intent });
  home.decide = async ({ taskId = '' }) => {
    while ((await home.workspace.findTaskWorktree(taskId)) === undefined) await setTimeout(5);
    const said = { value: 'fix', outcome: 'answered', source: 'adapted/v1', version: '', model: 'xai/grok' };
    return { kind: said } as never;
  };
  await starts.dispatchQueuedTask('t1');
  assert.equal(home.routed.at(-1)?.kind, 'fix');
  const { kind_source, deliverable } = home.tasks.task('t1').shape ?? {};
  assert.deepEqual([kind_source, deliverable], ['classifier:xai/grok', 'change']);
});
