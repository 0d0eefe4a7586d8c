/*
 * Runs crewmates on real repositories with a scripted model server, and checks what survives
 * steering, provider failures, interruptions and a killed app. Each test builds a world of its
 * own, queues answers or holds a request, and then acts at the moment that the hold marks out.
 * Results are read from several sides: the turns in the newest request, the task's timeline, the
 * inboxes and git itself. An empty inbox for t1 means that nothing said to it is still waiting.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { renderWake } from '../src/core/wakes/renderWake.ts';
import { CrewHome, serveModels } from './standins/crewHome.ts';
import { git, repositoriesFolder, repository } from './standins/gitRepos.ts';
import { ModelServer } from './standins/modelServer.ts';
import { testFolder } from './standins/testCore.ts';

const folder = repositoriesFolder();
/**
 * Numbers the project folders, so that two worlds in this process never share a repository.
 */
let repositories = 0;

const bash = (command: string, background = false) => ({
  calls: [{ name: 'bash', args: { command, background } }],
});

/**
 * Comes with a home that is already running. A further start opens another one on the same user
 * data, so the one before must be disposed first.
 */
async function world(t: TestContext) {
  const server = await ModelServer.start();
  t.after(() => server.close());
  const userData = testFolder(t);
  serveModels(userData, server);
  repositories += 1;
  const project = repository(join(folder, `project-${repositories}`), { 'greeting.txt': 'Hello, wrold.\n' });
  const start = async () => {
    const home = await CrewHome.start(userData);
    t.after(() => home.stop());
    return home;
  };
  return { server, userData, project, start, home: await start() };
}

test('a crewmate works on a branch of its own, and what is said to it goes into its turn or is its next one', async (t) => {
  const { server, home, project } = await world(t);
  const { tasks, inbox, cards, supervisor } = home.core.services;
  const { steer } = supervisor.members;
  // The first answer is a function, so the steering happens while the model's reply is still due
  // and the turn is certainly open.
  server.answer(
    async () => {
      assert.equal(await steer.steerCrewmate('t1', 'keep the comma', 'captain'), 'mid-turn');
      return bash("sed -i 's/wrold/world/' greeting.txt && git commit -qam 'Mend the greeting'");
    },
    'The greeting is mended.',
    'It stays as it is.',
  );
  await home.commission('t1', 'Mend the greeting.', project);
  assert.deepEqual(
    cards.snapshot().map(({ title }) => title),
    ['A crewmate is on it'],
  );
  await home.until(() => home.activity('t1') === 'idle');
  // Read through the project and not the working copy, which shows that the commit lies on the
  // task's own branch.
  assert.equal(git(project, 'show', 'zw/task-t1:greeting.txt'), 'Hello, world.');
  assert.equal(tasks.get('t1')?.outcome, 'The greeting is mended.');
  // Both texts are in one conversation: the words said in mid-turn became a user turn of their own
  // and joined the next request.
  assert.deepEqual(
    server.requests.at(-1)?.turns.flatMap(({ role, text }) => (role === 'user' ? text : [])),
    ['Mend the greeting.', 'keep the comma'],
  );
  // The crewmate is idle now, so the same call starts a new turn. The timeline still records its
  // outcome as 'mid-turn'.
  await steer.steerCrewmate('t1', 'and the full stop?', 'steerwright');
  await home.until(() => tasks.get('t1')?.outcome === 'It stays as it is.');
  assert.equal(server.requests.at(-1)?.turns.at(-1)?.text, 'and the full stop?');
  assert.deepEqual(inbox.allFor('t1'), []);
  const said = tasks.timeline('t1').filter(({ kind }) => kind === 'steered' || kind === 'briefed');
  assert.deepEqual(
    said.map(({ actor, text, data }) => [actor, text, data?.outcome]),
    [
      ['host', 'Mend the greeting.', undefined],
      ['captain', 'keep the comma', 'mid-turn'],
      ['steerwright', 'and the full stop?', 'mid-turn'],
    ],
  );
});

const refusal = (status: number, message: string, headers = {}) => ({
  status,
  headers,
  body: { error: { message, type: 'invalid_request_error' } },
});

test('a provider that fails keeps the brief waiting, and the steerwright hears of each trouble once', async (t) => {
  // Only Date is faked. Real timers go on, so the waits for the home still work while the pauses
  // between tries are skipped.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const { server, home, project } = await world(t);
  const { tasks, inbox, supervisor } = home.core.services;
  const { watch, steer } = supervisor.members;
  // Keeps the kinds of the facts about t1, in inbox order, and drops rows without facts.
  const heard = () =>
    inbox.allFor('steerwright').flatMap(({ facts, ref }) => (ref === 't1' && facts ? facts.kind : []));
  /** The next try, once its time has come. */
  const again = async () => {
    // Activity is idle before the try as well, so only a grown request count proves that a new one
    // was made. The twenty minutes are more than the 600 seconds that one refusal asks for.
    const { length } = server.requests;
    t.mock.timers.tick(20 * 60_000);
    await watch.sweepInbox();
    await home.until(() => server.requests.length > length && home.activity('t1') === 'idle');
  };
  server.answer(refusal(500, 'out of order'));
  await home.commission('t1', 'Mend the greeting.', project);
  await home.until(() => home.activity('t1') === 'idle');
  // The brief itself is still undelivered, so new words queue up behind it.
  assert.equal(await steer.steerCrewmate('t1', 'and the comma', 'captain'), 'recorded-queued');
  // The last six differ only in the id at the end, from req_01234560 to req_01234565. They must
  // count as one trouble, or the steerwright would hear of each. With the 500 above, nine failures
  // lead to two notices.
  const troubles = [
    refusal(401, 'no such key'),
    refusal(429, 'slow down', { 'retry-after': '600' }),
    ...Array.from({ length: 6 }, (_, at) => refusal(400, `too many messages (request id: req_0123456${at})`)),
  ];
  for (const trouble of troubles) {
    server.answer(trouble);
    await again();
  }
  assert.deepEqual(heard(), ['outage-failed', 'lane-stuck']);
  server.answer('Mended.');
  await again();
  // Everything that waited goes out as one user turn, joined by a blank line, and the failed tries
  // leave no copies of the brief behind.
  const last = server.requests.at(-1)?.turns.filter(({ role }) => role === 'user');
  assert.deepEqual(
    last?.map(({ text }) => text),
    ['Mend the greeting.\n\nand the comma'],
  );
  assert.deepEqual([tasks.get('t1')?.outcome, inbox.allFor('t1')], ['Mended.', []]);
  assert.deepEqual(heard(), ['outage-failed', 'lane-stuck', 'report', 'outage-recovered']);
});

test('a stopped crewmate stands still until it is spoken to, and a cancelled one leaves its work saved', async (t) => {
  const { server, home, project } = await world(t);
  const { tasks, inbox, supervisor, workspace } = home.core.services;
  const { sessions, steer } = supervisor.members;
  const source = { actor: 'captain', via: 'shell', decision: null } as const;
  // The report is answered first and the hold takes the second request, so the interruption falls
  // after the report has been made but before the turn can end.
  server.answer({ calls: [{ name: 'report', args: { text: 'Found the typo.' } }] });
  const first = server.hold();
  await home.commission('t1', 'Mend the greeting.', project);
  await first.asked;
  await sessions.interruptCrewmate('t1', 'interrupt', source);
  await home.until(() => home.activity('t1') === 'idle');
  // Still the same two requests: being interrupted does not make the crewmate ask the model again.
  assert.equal(server.requests.length, 2);
  const told = inbox.allFor('steerwright').map((row) => renderWake(row));
  assert.match(told.join('\n'), /reported on task t1 .*: Found the typo\.$/, 'what it reported is not lost');
  // The shell writes its own process id and then sleeps, so there is a live background job when
  // the task is cancelled.
  server.answer(bash('echo more > more.txt; echo $$ > pid; sleep 60', true));
  const second = server.hold();
  await steer.steerCrewmate('t1', 'carry on', 'captain');
  // The brief is still there, so the interruption ended the turn but not the conversation.
  const { turns } = await second.asked;
  assert.deepEqual(
    turns.flatMap(({ role, text }) => (role === 'user' ? text : [])),
    ['Mend the greeting.', 'carry on'],
  );
  const pid = join(tasks.get('t1')?.worktreeDir ?? '', 'pid');
  // The shell creates the file before it fills it, so existence is not enough. An empty text would
  // become 0, and a signal to process 0 goes to the test's own group and would not fail.
  while (!existsSync(pid) || readFileSync(pid, 'utf8') === '') await wait(10);
  const shell = Number(readFileSync(pid, 'utf8'));
  await sessions.interruptCrewmate('t1', 'cancel', source, 'Not needed.');
  await home.until(() => tasks.get('t1')?.workspaceState === 'removed');
  const task = tasks.get('t1');
  assert.deepEqual(
    [task?.closedReason, task?.closing?.note, task?.workspaceState, sessions.conversationHeld('t1')],
    ['cancelled', 'Not needed.', 'removed', false],
  );
  // Signal 0 delivers nothing and throws when there is no such process.
  assert.throws(() => process.kill(shell, 0), 'its background job has ended');
  // The crewmate never committed more.txt, yet it is in the kept commit after the working copy has
  // been removed.
  const kept = await workspace.keptHead(project, 't1');
  assert.equal(git(project, 'show', `${kept}:more.txt`), 'more');
  const effects = tasks
    .timeline('t1')
    .flatMap(({ kind, data }) => (kind === 'interrupted' ? data?.effect : []));
  // Each of the two interruptions leaves a pair: the request, then its effect on the turn.
  assert.deepEqual(effects, ['requested', 'aborted-turn', 'requested', 'aborted-turn']);
  await assert.rejects(steer.steerCrewmate('t1', 'wait', 'captain'), /start_again/);
});

test('a crewmate whose app was killed goes on in its conversation, and reports once', async (t) => {
  const { server, userData, project, home: first, start } = await world(t);
  // The world's own home has to let go of the user data before the separate process opens it.
  await first.core.dispose();
  /** Runs the app until the model is asked for the last of these answers, and kills it then. */
  const killed = async (...args: readonly string[]) => {
    // The hold stands behind the answers already queued. The app therefore carries out the bash
    // call and is killed while it waits for the reply to the next request.
    const request = server.hold();
    const program = fileURLToPath(new URL('standins/crewHome.ts', import.meta.url));
    const app = spawn(process.execPath, [program, userData, ...args], { stdio: 'inherit' });
    t.after(() => app.kill('SIGKILL'));
    await request.asked;
    app.kill('SIGKILL');
    // Waits for the real end of the process, so two apps are never open on the same data.
    await once(app, 'exit');
  };
  server.answer(bash('echo more > more.txt; sleep 60', true));
  await killed(project, 'Mend the greeting.');
  // The new app sees a clock that is five minutes ahead and stands still, while real timers run
  // on.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 5 * 60_000 });
  server.answer('Mended.');
  const home = await start();
  const { tasks, inbox } = home.core.services;
  await home.until(() => tasks.get('t1')?.outcome === 'Mended.');
  const { turns } = server.requests.at(-1) ?? { turns: [] };
  // One user turn carries the restart notice, the brief again and the news that the background job
  // has ended.
  assert.match(
    turns.at(-1)?.text ?? '',
    /^The app restarted .*\n\nMend the greeting\.\n\n\[job\] .*"echo more .* ended unexpectedly/s,
  );
  // The first brief, the call and its result come from before the kill, so the conversation was
  // continued and not begun anew.
  assert.deepEqual(
    turns.map(({ role }) => role),
    ['user', 'assistant', 'tool', 'user'],
  );
  assert.deepEqual(inbox.allFor('t1'), []);
  assert.equal(tasks.timeline('t1').filter(({ kind }) => kind === 'report').length, 1);
  // One line for the project and one for the crewmate's copy. A third would mean that the restart
  // had made another copy.
  assert.equal(git(project, 'worktree', 'list').split('\n').length, 2);
});

test("a card that a crewmate has shown isn't announced to the steerwright as still to come", async (t) => {
  const { server, home, project } = await world(t);
  const { inbox } = home.core.services;
  const call = (name: string, args: object) => ({ calls: [{ name, args: { ...args } }] });
  const ask = (text: string) => call('report', { text, needs_steerwright: 'it blocks me' });
  const card = { title: 'Two ways', body: '<p>One is shorter.</p>', actions: [] };
  // The empty answer ends the turn without any words of its own.
  server.answer(ask('Start the other task.'), '');
  await home.commission('t1', 'Mend the greeting.', project);
  await home.until(() => home.activity('t1') === 'idle');
  server.answer(call('emit_card', card), ask('Start it now.'), '');
  await home.core.services.supervisor.members.steer.steerCrewmate('t1', 'well?', 'captain');
  await home.until(() => inbox.allFor('steerwright').length === 4);
  // Only the first message, asked before any card was emitted, may speak of one to come. The
  // request in the second turn follows its card.
  const isComing = inbox.allFor('steerwright').map((row) => /card is still coming/.test(renderWake(row)));
  assert.deepEqual(isComing, [true, false, false, false]);
});
