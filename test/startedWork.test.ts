/*
 * Runs a whole home against a scripted model server and follows work from the captain's words to a
 * crewmate's result. Each script is a function that answers any request, and it tells the two
 * kinds of model user apart by their tools: the steerwright is offered `spawn_crewmate`, a
 * crewmate is not. The first test plans two tasks and then starts, interrupts, continues and stops
 * one by the captain's presses; the second lets the steerwright start the work itself. Promises
 * that the scripts resolve tell a test when a request has come in.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import type { TaskOperation } from '../src/shared/taskWords/taskMoves.ts';
import { git, repositoriesFolder, repository } from './standins/gitRepos.ts';
import { harbourHome } from './standins/harbourHome.ts';
import type { ModelRequest } from './standins/modelServer.ts';

const ASK = 'The greeting has a typo. Have it mended.';

test('a Start goes by way of the steerwright, and work that was stopped goes on with a press', async (t) => {
  const projects = repositoriesFolder();
  const { home, server } = await harbourHome(t);
  const { tasks, repoRegistry, supervisor } = home.core.services;
  const path = repository(join(projects, 'boats'), { 'boats.txt': 'none\n' });
  const { repo } = await repoRegistry.setup({ kind: 'adopt', path });
  const plan = (title: string, more: object) => ({
    calls: [{ name: 'create_task', args: { title, goal: title, repo_id: repo.id, ...more } }],
  });
  const crew = Promise.withResolvers<void>();
  const pressed = Promise.withResolvers<void>();
  // Chooses the answer by who asks and by what the record holds, not by a fixed queue, because the
  // requests of steerwright and crewmate may come in either order once work has started.
  server.otherwise = ({ tools, turns }) => {
    if (!tools.includes('spawn_crewmate')) {
      crew.resolve();
      const goesOn = turns.at(-1)?.text.includes('The user lets you go on') === true;
      // The first crewmate request gets a promise that never resolves, so its turn stays open
      // until it is interrupted. Only a request whose last words let it go on is answered.
      return goesOn ? 'The boats are built.' : new Promise<string>(() => {});
    }
    const last = turns.at(-1);
    if (last?.role === 'user' && last.text.includes('the captain pressed Start')) {
      pressed.resolve();
      return 'Noted.';
    }
    // Each tool call leads to another request in the same turn, so the list grows step by step: no
    // task yet, plan the first; one, plan the second, blocked by the first one's key; two, end the
    // turn with words.
    const [first, second] = tasks.list().filter(({ kind }) => kind === 'work');
    if (first === undefined) return plan('Build boats', {});
    if (second === undefined) {
      return plan('Sell boats', { start_policy: 'when-ready', blocked_by: [first.key] });
    }
    return 'Both are planned.';
  };
  await home.say('Build boats, then sell them.');
  await home.turnsEnded(1);
  const [build, sell] = tasks.list().filter(({ kind }) => kind === 'work');
  assert(build && sell);
  const press = (key: string, move: TaskOperation = 'start-task') =>
    home.core.dispatch('amx:task:run', [key, move, null, { panel: 'tasks' }]);
  const refusal = `Cannot start ${sell.key} "Sell boats" now: it waits on ${build.key} "Build boats".`;
  // The blocked task is tried first, while the other is still open. The refusal must come back to
  // the one who pressed and also appear as a note, in the same words.
  assert.deepEqual(await press(sell.key), { ok: false, text: refusal });
  assert(home.events.some((event) => event.type === 'steerwright_note' && event.text === refusal));
  assert.deepEqual(await press(build.key), { ok: true });
  assert.equal(tasks.get(build.id)?.status, 'open');
  // Both must have happened before going on: the steerwright was told of the press, and the
  // crewmate's model was asked, so there is a turn to interrupt.
  await pressed.promise;
  await crew.promise;
  assert.deepEqual(await press(build.key, 'continue-task'), { ok: false, text: 'It goes on already.' });
  const stop = { actor: 'captain', via: 'crewmate-tab', decision: null } as const;
  await supervisor.members.sessions.interruptCrewmate(build.id, 'interrupt', stop);
  await home.until(() => tasks.get(build.id)?.activity === 'idle');
  const board = await home.core.dispatch('amx:tasks:board', []);
  // The record says just `idle`; the board tells an interrupted task from one that merely rests.
  assert.equal(board.tasks.find(({ id }) => id === build.id)?.activity, 'interrupted');
  assert.deepEqual(await press(build.key, 'continue-task'), { ok: true });
  await home.until(() => tasks.get(build.id)?.outcome === 'The boats are built.');
  const lines = tasks.timeline(build.id).map(({ text }) => text);
  // Going on takes up the work that was there: a second `starting` line would mean that the press
  // had started the task afresh.
  assert.equal(lines.filter((line) => line === 'starting').length, 1);
  assert(!lines.some((line) => line.startsWith('started without')));
  // An outcome doesn't close the first task, so the second, which waits on it, has not been
  // started or closed.
  assert.equal(tasks.get(sell.id)?.status, 'open');
  assert.deepEqual(await press(build.key, 'stop-task'), { ok: true });
  assert.equal(tasks.get(build.id)?.closedReason, 'discarded');
});

test('what the captain asks for is worked on in a copy of the project, in their own words', async (t) => {
  const projects = repositoriesFolder();
  const { home, server } = await harbourHome(t);
  const { tasks, repoRegistry } = home.core.services;
  const path = repository(join(projects, 'greeting'), { 'greeting.txt': 'Hello, wrold.\n' });
  const { repo } = await repoRegistry.setup({ kind: 'adopt', path });
  const isCrew = ({ tools }: ModelRequest) => !tools.includes('spawn_crewmate');
  const first = Promise.withResolvers<ModelRequest>();
  server.otherwise = (request) => {
    if (isCrew(request)) {
      first.resolve(request);
      return 'The greeting is mended.';
    }
    // Ends the turn after the tool's result, and also when a task is active already. Without this
    // the script would ask for another crewmate at each request.
    if (request.turns.at(-1)?.role === 'tool' || tasks.listActive().length > 0) return 'It is being mended.';
    const args = {
      title: 'Mend the greeting',
      goal: 'greeting.txt says world',
      user_words: ASK,
      repo_id: repo.id,
    };
    return { calls: [{ name: 'spawn_crewmate', args }] };
  };
  await home.say(ASK);
  const { turns } = await first.promise;
  // The brief is the last user turn of the crewmate's first request. It must open with the
  // captain's words unchanged, ahead of the goal that the steerwright put in its own words.
  const brief = turns.findLast(({ role }) => role === 'user')?.text ?? '';
  assert.match(brief, new RegExp(`^The user's words, verbatim.*\n${ASK}\n\nGoal: greeting.txt says world\n`));
  const [task = assert.fail()] = tasks.list().filter(({ kind }) => kind === 'work');
  assert.equal(git(task.worktreeDir, 'branch', '--show-current'), `zw/task-${task.id}`);
  // The task also leads back to the message it came from, so the words can be found without the
  // brief.
  assert.equal(tasks.capture.messageBehind(task.id)?.text, ASK);
  await home.until(() => tasks.get(task.id)?.outcome === 'The greeting is mended.');
  // The steerwright's turns are gathered over all its requests. The tool's result is among them,
  // which shows that it was told the task's id and that the work was starting.
  const told = server.requests.filter((request) => !isCrew(request)).flatMap((request) => request.turns);
  assert(
    told.some(
      ({ role, text }) => role === 'tool' && text.startsWith(`Recorded task ${task.id}; it is starting`),
    ),
  );
});
