/*
 * Checks how a crewmate's turns begin, take in words, fail, stop and go on, with a session that
 * the test itself answers for. Words for a task wait in its lane and open a turn as one prompt,
 * joined by blank lines, or reach a running turn as steers. How a turn ends decides whether they
 * are gone, wait on, or pass to a new conversation. The tests compare the session's prompts and
 * steers with the task's record, its lane and the wakes in the steerwright's inbox. A session
 * factory has to be in place before a conversation opens, or the test could not answer for it.
 */
import assert from 'node:assert/strict';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { QUIT_SETTLE_MS } from '../src/core/crew/turns/sessions.ts';
import { crewTools } from '../src/core/steerwright/tools/crew.ts';
import type { SteerwrightCall } from '../src/core/steerwright/tools/steerwrightTool.ts';
import { jobExitWake } from '../src/core/wakes/jobs.ts';
import { renderWake } from '../src/core/wakes/renderWake.ts';
import type { InstallResult } from '../src/core/workspace/workspace.ts';
import { CrewHome, ON_NO_MODEL } from './standins/crewHome.ts';
import { CrewSessionFactory, settled } from './standins/crewSession.ts';
import { commit, git, repositoriesFolder, repository } from './standins/gitRepos.ts';
import { testFolder } from './standins/testCore.ts';

const folder = repositoriesFolder();
/**
 * Counts up with each project, so that tests sharing one folder get a repository each.
 */
let projects = 0;
const PIXEL =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
const captain = { actor: 'captain', via: 'shell', decision: null } as const;

/** A crewmate whose session the test answers for, once its conversation is open. */
async function opening(t: TestContext, installDependencies?: () => Promise<InstallResult>) {
  const userData = testFolder(t);
  const home = await CrewHome.start(userData);
  t.after(() => home.stop());
  const opened = new CrewSessionFactory();
  // Comes before the commission, because that already opens the conversation.
  Object.assign(home.core.services.sessions, { pi: opened });
  if (installDependencies) Object.assign(home.core.services.workspace, { installDependencies });
  projects += 1;
  await home.commission('t1', 'Mend it.', repository(join(folder, String(projects))), ON_NO_MODEL);
  return { home, opened, folder: userData };
}

/** The same at its first turn. */
async function crewmate(t: TestContext) {
  const { home, opened, folder: userData } = await opening(t);
  await home.until(() => home.activity('t1') === 'running');
  const { tasks, inbox, supervisor } = home.core.services;
  // Counts words that wait as well as those given to a turn that has not ended, so a brief stays
  // listed while its first turn runs.
  const lane = () => [...inbox.allFor('t1'), ...inbox.inFlight('t1')].map(({ text }) => text);
  // The kinds of the facts that the steerwright was told about this task, in order; entries
  // without facts, or about other tasks, are left out.
  const heard = () =>
    inbox.allFor('steerwright').flatMap(({ facts, ref }) => (ref === 't1' && facts ? facts.kind : []));
  return { home, opened, folder: userData, session: opened.last, tasks, lane, heard, ...supervisor.members };
}

test('words that a turn did not read open the next one, in their order, and those it read are gone', async (t) => {
  const { session, steer, lane, tasks } = await crewmate(t);
  for (const words of ['one', 'two', 'two', 'three']) await steer.steerCrewmate('t1', words, 'captain');
  assert.deepEqual(session.steers, ['one', 'two', 'two', 'three']);
  // Of the four steers the last two count as unread, so 'two' and 'three' open the next turn. That
  // 'two' was also said earlier, and read then, must not make it drop out.
  session.unread = 2;
  await session.answer('Mended.');
  assert.deepEqual(session.prompts, ['Mend it.', 'two\n\nthree']);
  await session.answer('');
  // The second turn read all it was given, so the lane is empty and no third prompt follows.
  assert.deepEqual([lane(), session.prompts.length], [[], 2]);
  assert.equal(tasks.timeline('t1').filter(({ kind }) => kind === 'steered').length, 4);
});

test('a crewmate that deleted its working copy gets it again from its branch, and hears what that means', async (t) => {
  const { home, opened, session, steer, tasks } = await crewmate(t);
  const { worktreeDir } = tasks.graph.mustResolve('t1');
  // The commit puts the file on the branch, which outlives the folder that is deleted next.
  const head = commit(worktreeDir, { 'kept.txt': 'kept' });
  rmSync(worktreeDir, { recursive: true });
  await session.answer('Done.');
  await steer.steerCrewmate('t1', 'Go on.', 'captain');
  // The next words have to come to another session than the one whose working copy was deleted.
  await home.until(() => opened.last !== session && opened.last.prompts.length > 0);
  // The notice and the words may stand in either order.
  assert.match(
    opened.last.prompts.join(),
    /Your working copy was gone[\s\S]*Go on\.|Go on\.[\s\S]*Your working copy was gone/,
  );
  assert.equal(git(worktreeDir, 'rev-parse', 'HEAD'), head);
});

test('as soon as a turn is told of, its crewmate counts as working', async (t) => {
  const { home } = await crewmate(t);
  const told = home.events.flatMap((event) =>
    event.type === 'task_changed' && event.activity === 'running' ? [event.workPosture?.state] : [],
  );
  // Comparing sets fails if one event tells of another state, and also if no event told of a
  // running turn at all.
  assert.deepEqual(new Set(told), new Set(['active']));
});

test('newer words never overtake older ones that wait for their provider, unless just these are refused', async (t) => {
  const { session, steer, home } = await crewmate(t);
  await session.answer('Mended.');
  // Notes the number of prompts before it speaks, so that a turn which begins during the call is
  // still counted as new.
  const say = async (words: string) => {
    const { length } = session.prompts;
    await steer.steerCrewmate('t1', words, 'captain');
    await home.until(() => session.prompts.length > length);
  };
  await say('Rename it.');
  // After this error the words wait on and lead the next prompt, with the newer ones behind them.
  await session.answer({ error: '500 out of order' });
  await say('No, keep its name.');
  // This error refuses the words themselves, so they are dropped and 'Go on.' comes alone.
  await session.answer({ error: '400 too many messages' });
  await say('Go on.');
  // The slice leaves out the brief, which was the first prompt.
  assert.deepEqual(session.prompts.slice(1), ['Rename it.', 'Rename it.\n\nNo, keep its name.', 'Go on.']);
});

test('nothing is served while packages are installed, and a cancel then starts no turn', async (t) => {
  const installed = Promise.withResolvers<InstallResult>();
  // The installation ends only when the test resolves its promise, yet the commission has returned
  // by then, so there is a time in which the task exists and can't be served.
  const { home, opened } = await opening(t, () => installed.promise);
  const { tasks, supervisor } = home.core.services;
  const { sessions, steer, watch } = supervisor.members;
  assert.equal(await steer.steerCrewmate('t1', 'and the comma', 'captain'), 'recorded-queued');
  await watch.sweepTaskLane('t1');
  // Not awaited here, since it ends only after the installation. Until then the task is already
  // closed as cancelled, but its workspace is still there.
  const over = sessions.interruptCrewmate('t1', 'cancel', captain);
  await settled();
  assert.deepEqual(
    [tasks.get('t1')?.closedReason, tasks.get('t1')?.workspaceState],
    ['cancelled', 'present'],
  );
  installed.resolve({ outcome: 'offline', ms: 2_300 });
  await over;
  // The conversation was opened, but it never got a prompt, not even the brief.
  assert.deepEqual([opened.opened.length, opened.last.prompts], [1, []]);
  assert.equal(tasks.get('t1')?.workspaceState, 'removed');
});

test('a task with an open part is not cancelled, and its crewmate works on', async (t) => {
  const { session, tasks, sessions } = await crewmate(t);
  // A part that names the task as its parent and stays open is what makes the cancel refuse.
  const part = { id: 'part', title: 'The comma', prompt: '', parentId: 't1', repoId: null };
  tasks.create({ ...part, startPolicy: 'on-request' });
  await assert.rejects(
    sessions.interruptCrewmate('t1', 'cancel', captain),
    /^TaskGraphRefusal: .*still open/,
  );
  // The refusal has to come before anything is stopped: the turn still runs and the task is still
  // active.
  assert.deepEqual([session.isStreaming(), tasks.get('t1')?.status], [true, 'active']);
});

test('work that somebody else closes takes its crewmate along, and its lane', async (t) => {
  const { session, tasks, lane, live, home } = await crewmate(t);
  tasks.close('t1', { status: 'done', reason: 'answered', actor: 'captain' });
  // The lane is empty as soon as the task is closed; the stop of the session and the removal of
  // the workspace follow later and are waited for.
  assert.deepEqual(lane(), []);
  await home.until(() => tasks.get('t1')?.workspaceState === 'removed');
  assert.deepEqual([session.isStreaming(), live.size, tasks.get('t1')?.closedReason], [false, 0, 'answered']);
});

test('a client that is gone in mid-turn ends the task, and its work is saved before its copy goes', async (t) => {
  const { session, tasks, heard, home } = await crewmate(t);
  // Marks the turn as one that really reached its model. Without this event a lost client leaves
  // the task active and the brief in its lane, as a test further down shows.
  session.emit({ type: 'request_started' });
  tasks.delivery.recordChangeEvidence('t1', { prNumber: 7 });
  await session.settle(new Error('the client exited with api_key=hunter2secret'));
  const { closedReason, closing } = tasks.get('t1') ?? {};
  // The error is kept with the task, but what looks like a credential in it is replaced first.
  assert.deepEqual(
    [closedReason, closing?.error],
    ['failed', 'the client exited with [redacted credential]'],
  );
  assert.deepEqual(heard(), ['task-failed']);
  const [wake] = home.core.services.inbox.allFor('steerwright').filter(({ ref }) => ref === 't1');
  // The pull request recorded above outlives the failed task, and the wake has to say so.
  assert.match(wake ? renderWake(wake) : '', /Its pull request #7 stays open/);
  await home.until(() => tasks.get('t1')?.workspaceState === 'removed');
});

test('work with an open part outlives its client, and is served again', async (t) => {
  const { session, tasks, lane, heard, home } = await crewmate(t);
  const part = { id: 'part', title: 'The comma', prompt: '', parentId: 't1', repoId: null };
  tasks.create({ ...part, startPolicy: 'on-request' });
  // The same loss that fails a task without parts; here the open part keeps the task from being
  // closed.
  session.emit({ type: 'request_started' });
  await session.settle(new Error('the client exited'));
  // The brief is back in the lane, to be served again, and the steerwright hears of an outage
  // instead of a failed task.
  assert.deepEqual(
    [tasks.get('t1')?.status, home.activity('t1'), lane(), heard()],
    ['active', 'idle', ['Mend it.'], ['outage-failed']],
  );
});

test('a brief that its model can not read is told of at once, and as what it is', async (t) => {
  const { session, home, heard, postures, tasks } = await crewmate(t);
  // The very first request overflows, before any sign that one had started. A new conversation
  // would get the same brief, so the lane is reported as stuck.
  await session.answer({ error: 'Prompt is too long', contextOverflow: true });
  assert.deepEqual(heard(), ['lane-stuck']);
  const [wake] = home.core.services.inbox.allFor('steerwright').filter(({ ref }) => ref === 't1');
  assert.match(wake ? renderWake(wake) : '', /more than its model can read: Prompt is too long\n/);
  const task = tasks.get('t1') ?? assert.fail();
  assert.equal(postures.workPosture(task).atProvider, 'stuck');
});

test('a client that dies of a stop ends no task, and one that never began keeps the brief', async (t) => {
  const { session, sessions, steer, tasks, lane, heard, home } = await crewmate(t);
  // Makes the stop itself end the client with an error, which must not be taken for a failure of
  // the work.
  session.abort = () => session.settle(new Error('the client exited'));
  await sessions.interruptCrewmate('t1', 'interrupt', captain);
  // The brief is in the lane again, but no second prompt follows by itself.
  assert.deepEqual([home.activity('t1'), lane(), session.prompts.length], ['idle', ['Mend it.'], 1]);
  await steer.steerCrewmate('t1', 'carry on', 'captain');
  await home.until(() => session.prompts.length === 2);
  // The kept brief comes first, then the words that set the crewmate going again.
  assert.equal(session.prompts[1], 'Mend it.\n\ncarry on');
  // No request had started in this turn either, so both texts return to the lane and the task
  // stays active.
  await session.settle(new Error('the client could not start'));
  assert.deepEqual(
    [tasks.get('t1')?.status, lane(), heard()],
    ['active', ['Mend it.', 'carry on'], ['outage-failed']],
  );
});

test('a stop that fails leaves the crewmate at work, and its words reach the record without their secrets', async (t) => {
  const { session, sessions, tasks, home } = await crewmate(t);
  session.abortFailure = new Error('no answer; password=hunter2secret');
  // The caller within the core gets the error as it was; the record and the tool below give it out
  // redacted.
  await assert.rejects(sessions.interruptCrewmate('t1', 'interrupt', captain), /hunter2secret/);
  const stops = tasks.timeline('t1').filter(({ kind }) => kind === 'interrupted');
  // A stop leaves two entries, one for the request and one for its effect, so a failed stop can be
  // told from one that was merely asked for.
  assert.deepEqual(
    stops.map(({ data }) => [data?.effect, data?.error]),
    [
      ['requested', null],
      ['abort-failed', 'no answer; [redacted credential]'],
    ],
  );
  assert.equal(home.activity('t1'), 'running');
  const call = { tie() {}, turn: {} } as unknown as SteerwrightCall;
  const tool = crewTools(home.core.services).find(({ name }) => name === 'interrupt_crewmate');
  await assert.rejects(
    async () => tool?.run({ task_id: 't1', mode: 'interrupt' }, call),
    /^Error: no answer; \[redacted credential\]$/,
  );
});

test('a conversation that is let go in mid-turn keeps its task, and goes on with the next words', async (t) => {
  const { session, opened, sessions, steer, tasks, heard, home } = await crewmate(t);
  session.emit({ type: 'request_started' });
  const { dispose } = session;
  // Has the client exit with an error at the moment it is let go, ahead of the real disposal, so
  // that the error arrives while the turn still counts as running.
  session.dispose = () => {
    void session.settle(new Error('the client exited'));
    dispose.call(session);
  };
  assert.equal(await sessions.releaseConversation('t1'), true);
  await settled();
  // Letting go on purpose is no outage: the task stays active and the steerwright hears nothing.
  assert.deepEqual([tasks.get('t1')?.status, home.activity('t1'), heard()], ['active', 'idle', []]);
  await steer.steerCrewmate('t1', 'go on', 'captain');
  await home.until(() => opened.opened[1]?.prompts.length === 1);
  assert.deepEqual(opened.last.prompts, ['go on']);
});

test('a crewmate that was stopped stands still until it is spoken to, whatever waits for it', async (t) => {
  // Only the date is mocked, so waits on timers still run in real time while the clock can jump
  // ahead.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const { session, home, folder: userData, ...crew } = await crewmate(t);
  const { sessions, steer, operations, watch, facts } = crew;
  // Two ways to take a crewmate off its work, which have to hold equally well.
  const stops = [
    () => sessions.interruptCrewmate('t1', 'interrupt', captain),
    () => operations.runTaskOp('t1', 'unqueue-task'),
  ];
  for (const [at, stop] of stops.entries()) {
    // The error leaves the words in the lane, so there is something waiting that could start a
    // turn against the stop.
    await session.answer({ error: 'out of order' });
    await stop();
    // Lets twenty minutes go by, so that neither time nor the job's result below may wake the
    // crewmate.
    t.mock.timers.tick(20 * 60_000);
    const job = { ownerId: 't1', jobId: `job-${at}`, command: 'make', exitCode: 0, durationMs: 1, tail: '' };
    watch.deliverJobResult('t1', jobExitWake(job, 'crewmate'));
    await watch.sweepInbox();
    // In the first round there is still one prompt, in the second two: only the words spoken below
    // add another.
    assert.equal(session.prompts.length, at + 1);
    assert.deepEqual([at, facts.crewCounts().working], [at, 0]);
    await steer.steerCrewmate('t1', 'carry on', 'captain');
    await home.until(() => session.prompts.length === at + 2);
  }
  // A third stop, this time followed by a restart, as the stop has to outlive the app.
  await sessions.interruptCrewmate('t1', 'interrupt', captain);
  await home.stop();
  const next = await CrewHome.start(userData);
  t.after(() => next.stop());
  const opened = new CrewSessionFactory();
  Object.assign(next.core.services.sessions, { pi: opened });
  const again = next.core.services.supervisor.members;
  await again.watch.sweepInbox();
  await again.turns.begun('t1');
  assert.equal(opened.opened.length, 0);
  await again.steer.steerCrewmate('t1', 'now', 'captain');
  await next.until(() => next.activity('t1') === 'running');
  // None of the turns was answered well, so everything is still there in the order it came: the
  // brief, then a job's result and the words after it for each round, then 'now'. As the dot
  // matches no line break, each result has to be a single line.
  assert.match(
    opened.last.prompts[0] ?? '',
    /^Mend it\.\n\n.*job-0.*\n\ncarry on\n\n.*job-1.*\n\ncarry on\n\nnow$/,
  );
});

test('what is said while the next turn is put together goes into it', async (t) => {
  const { session, steer, home } = await crewmate(t);
  await session.answer('Mended.');
  const { attachments } = home.core.services;
  // Holds the reading of pictures open, so the turn is begun but can't be sent until the test lets
  // it.
  const read = Promise.withResolvers<readonly []>();
  t.mock.method(attachments, 'loadImages', () => read.promise);
  const picture = { name: 'a.png', mimeType: 'image/png', data: PIXEL };
  assert.deepEqual(await steer.steerFromCrewmateTab('t1', 'look', [picture]), { ok: true });
  await settled();
  // Not awaited before the pictures are resolved: these words come while the prompt is still being
  // put together.
  const said = steer.steerCrewmate('t1', 'and be quick', 'steerwright');
  read.resolve([]);
  assert.equal(await said, 'mid-turn');
  // The picture's words made the second prompt, and the later ones joined that turn as a steer
  // instead of opening a third.
  assert.deepEqual([session.prompts.length, session.steers], [2, ['and be quick']]);
});

test('a start whose conversation does not open leaves nothing that begins to work', async (t) => {
  const home = await CrewHome.start(testFolder(t));
  t.after(() => home.stop());
  const opened = new CrewSessionFactory();
  const open = t.mock.method(opened, 'open', () => Promise.reject(new Error('not signed in')));
  Object.assign(home.core.services.sessions, { pi: opened });
  projects += 1;
  const project = repository(join(folder, String(projects)));
  await assert.rejects(home.commission('t1', 'Mend it.', project, ON_NO_MODEL), /not signed in/);
  // Waits for whatever the failed start may have left behind; the count below shows that the
  // conversation was not tried a second time.
  await home.core.services.supervisor.members.turns.begun('t1');
  assert.equal(open.mock.callCount(), 1);
});

test('what a client does by itself is a turn of its crewmate, whose words count', async (t) => {
  const { session, steer, tasks, home } = await crewmate(t);
  await session.answer('Waiting for the checks.');
  assert.equal(home.activity('t1'), 'idle');
  // The client reports work that no prompt asked for, and the task counts as running from then on.
  session.emit({ type: 'continuation_started' });
  assert.equal(home.activity('t1'), 'running');
  await steer.steerCrewmate('t1', 'and?', 'captain');
  // Words said during such work steer it, just as in a turn that was opened by a prompt.
  assert.deepEqual(session.steers, ['and?']);
  // The closing text of the client's own turn becomes the outcome of the task, in place of the
  // earlier answer.
  session.emit({ type: 'continuation_ended' }, { type: 'turn_closed', text: 'The checks pass.' });
  await settled();
  assert.deepEqual([tasks.get('t1')?.outcome, home.activity('t1')], ['The checks pass.', 'idle']);
});

test('a turn that a client had begun by itself goes on after a restart', async (t) => {
  const { session, home, folder: userData } = await crewmate(t);
  await session.answer('Waiting for the checks.');
  // The turn is open when the home stops, though its brief was answered long before. The next
  // start therefore has to know of the turn itself, not just of words that wait.
  session.emit({ type: 'continuation_started' });
  await home.stop();
  const next = await CrewHome.start(userData);
  t.after(() => next.stop());
  const opened = new CrewSessionFactory();
  Object.assign(next.core.services.sessions, { pi: opened });
  await next.until(() => next.activity('t1') === 'running');
  assert.match(opened.last.prompts[0] ?? '', /^The app restarted while you were at work\./);
});

test('a conversation that its model can no longer hold is left for one that knows the brief', async (t) => {
  const { session, opened, steer, home } = await crewmate(t);
  // With a request already under way the overflow is put down to the conversation, so a new one is
  // opened; without this event the first test of an overflow sees a stuck lane.
  session.emit({ type: 'request_started' });
  await session.answer({ error: 'too long', contextOverflow: true });
  await home.until(() => opened.opened[1]?.prompts.length === 1);
  // The s flag lets the dot cross line breaks. The new conversation knows nothing of the old, so
  // the prompt ends with the brief.
  assert.match(opened.last.prompts[0] ?? '', /could not be carried on.*you go on\.\n\nMend it\.$/s);
  await opened.last.answer('Half of it is mended.');
  await steer.steerCrewmate('t1', 'go on', 'captain');
  await opened.last.answer({ error: 'too long', contextOverflow: true });
  await home.until(() => opened.opened[2]?.prompts.length === 1);
  // The brief had been answered in the meantime, but the third conversation gets it again,
  // followed by the words that the overflowing turn had not dealt with.
  assert.match(opened.last.prompts[0] ?? '', /could not be carried on.*\n\nMend it\.\n\ngo on$/s);
});

test('a quit waits for a client that does not answer no longer than its bound', async (t) => {
  const { session, home, lane } = await crewmate(t);
  // The client gives no sign when it is stopped, so only the bound can end the wait.
  session.isSilent = true;
  // Mocked only now, as setting up the crewmate needs timers that really run.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  let isOver = false;
  const over = home.core.services.supervisor.disposeAll().then(() => {
    isOver = true;
  });
  // One millisecond short of the bound the quit still waits, and the next tick ends it.
  t.mock.timers.tick(QUIT_SETTLE_MS - 1);
  await settled();
  assert.equal(isOver, false);
  t.mock.timers.tick(1);
  await over;
  // Gives the real timers back before the clean-up stops the home.
  t.mock.timers.reset();
  assert.deepEqual([home.activity('t1'), lane()], ['running', ['Mend it.']], 'the next start takes it up');
});
