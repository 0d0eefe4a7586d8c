/*
 * Drives sessions through the life of their client process: its start, its death or silence, its
 * forced stop, and its giving way to a task that needs the store alone. Each test builds a world
 * with startClaudeWorld, queues or holds the model's answers, and prompts a session. It then
 * checks what reached the server, which events came out, and often whether hasActiveSession still
 * counts a client on the store. Limits of minutes are crossed by moving the world's clock, while
 * short real waits poll for things that other processes do.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { test } from 'node:test';
import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises';
import { z } from 'zod';
import { startClaudeWorld } from '../../../../test/standins/claude/claudeWorld.ts';
import { claudeFolderMissing, claudeSaysNothing } from '../../../shared/i18n/messages.ts';
import { processAlive } from '../../common/liveProcess.ts';
import { boundTool } from '../../tools/boundTool.ts';
import { CLAUDE_CLIENT_MISSING_TEXT } from '../client/words.ts';
import { GO_ON_WORDS } from '../modelWords.ts';
import { hasActiveSession, LET_GO_LIMIT_MS, runExclusiveStoreTask } from '../storeLease.ts';

const MINUTE_MS = 60_000;

test("a crewmate's client starts with its task's shell, its project's skills and no sign-in but the login", async (t) => {
  const world = await startClaudeWorld(
    t,
    {},
    {
      // This is a function because it reads `world`, which is assigned only once startClaudeWorld
      // has resolved; reading it sooner would throw.
      env: () => ({
        ...world.client.env,
        PATH: ['/usr/bin', '/app/axi', '/bin'].join(delimiter),
        AWS_PROFILE: 'work',
        ANTHROPIC_API_KEY: 'sk-person',
        CLAUDE_CODE_USE_VERTEX: '1',
        CLAUDE_CODE_USE_FOUNDRY: '1',
        ANTHROPIC_FOUNDRY_API_KEY: 'key',
        CLAUDE_CONFIG_DIR: '/elsewhere',
        CLAUDE_CODE_MAX_OUTPUT_TOKENS: '9000',
      }),
    },
  );
  const { client, cwd, server, sessionsDir } = world;
  mkdirSync(join(cwd, '.claude', 'skills', 'release'), { recursive: true });
  writeFileSync(join(cwd, '.claude', 'skills', 'release', 'SKILL.md'), '---\nname: release\n---');
  writeFileSync(join(client.configDir, 'memory.md'), 'Ada likes tabs.');
  const { session } = await world.crewmate({
    shell: { env: { AMBROVEX_AXI_KEY: '/keys/task-1' }, path: ['/app/axi'] },
  });
  assert.equal(client.launches.length, 0, 'a client runs only for a prompt');
  await session.prompt('work');
  const [launch] = client.conversations;
  assert.equal(launch?.env.AMBROVEX_AXI_KEY, '/keys/task-1');
  // The shell's own path moves to the front and is not repeated where the inherited PATH already
  // had it.
  assert.equal(launch.env.PATH, ['/app/axi', '/usr/bin', '/bin'].join(delimiter));
  assert.equal(launch.env.CLAUDE_CODE_MAX_OUTPUT_TOKENS, '9000');
  // Of the variables for providers, sign-in and the config folder, one name may remain. The token
  // limit above shows that not every CLAUDE_CODE_ variable is dropped.
  assert.deepEqual(
    Object.keys(launch.env).filter((name) => /^(AWS|ANTHROPIC)_|_USE_|CONFIG_DIR$/.test(name)),
    ['ANTHROPIC_BASE_URL'],
  );
  assert.equal(launch.cwd, cwd);
  const [request] = server.requests;
  assert(request);
  assert(request.system.includes('Skill project:release'));
  // The file lies in the client's config folder, and neither its text nor its name may reach the
  // model.
  assert(!/Ada likes tabs|Co-Authored-By|memory\.md/.test(JSON.stringify(request.body)));
  assert(request.tools.includes('Bash') && !request.tools.some((name) => name.startsWith('mcp__')));
  assert(session.recordPath()?.startsWith(sessionsDir));
});

test("the seat's client has the app's tools alone, and shortens the conversation where the app says", async (t) => {
  const switches = { DISABLE_COMPACT: '1', CLAUDE_CODE_AUTO_COMPACT_WINDOW: '1', DISABLE_AUTO_COMPACT: '' };
  const world = await startClaudeWorld(t, {}, { env: () => ({ ...world.client.env, ...switches }) });
  const tool = boundTool({
    name: 'crew_status',
    label: 'Crew',
    description: 'The crew.',
    parameters: z.object({}),
    run: async () => 'idle',
  });
  const { session } = await world.seat({
    tools: [tool],
    compaction: () => ({ maxContextTokens: 300_000, belowPriceStep: true }),
    thinking: { level: 'low' },
  });
  // The client starts at "low", so the first prompt needs no change, and neither does the second
  // "medium". Four prompts therefore send two setting changes, "medium" and then "low".
  for (const level of ['low', 'medium', 'medium', 'low'] as const) {
    session.setThinkingLevel?.(level);
    await session.prompt('steer');
  }
  const [launch] = world.client.conversations;
  // The settings travel as JSON in the argument right after the flag.
  const settings = JSON.parse(launch?.args[launch.args.indexOf('--settings') + 1] ?? '');
  assert.deepEqual([settings.autoCompactEnabled, settings.autoCompactWindow], [true, 321_192]);
  // Testing with `in` demands that the name itself is gone; a variable left in place with an empty
  // value would fail.
  for (const name of Object.keys(switches)) assert(!(name in (launch?.env ?? {})), name);
  assert.deepEqual(world.server.requests[0]?.tools, ['mcp__ambrovex__crew_status']);
  const changes = world.client.controls.filter(({ subtype }) => subtype === 'apply_flag_settings');
  assert.deepEqual(
    changes.map(({ settings: changed }) => changed),
    [{ effortLevel: 'medium' }, { effortLevel: 'low' }],
  );
});

test('a call that the app refuses does not run, and the model reads why', async (t) => {
  const { crewmate, server, cwd } = await startClaudeWorld(
    t,
    {},
    {
      // A returned text refuses the call and becomes what the model reads as its result; undefined
      // lets the call run.
      refuseCall: ({ toolName }) =>
        toolName === 'Write' ? 'Write to the code host with its tool.' : undefined,
    },
  );
  const { session } = await crewmate();
  const file_path = join(cwd, 'notes');
  server.answer({ calls: [{ name: 'Write', args: { file_path, content: 'x' } }] });
  await session.prompt('write');
  assert.equal(existsSync(file_path), false);
  assert.deepEqual(server.requests.at(-1)?.turns.at(-1), {
    role: 'tool',
    text: 'Write to the code host with its tool.',
  });
});

test('a client that dies in a turn fails the prompt, and the next one goes on with the conversation', async (t) => {
  const { crewmate, server, client } = await startClaudeWorld(t);
  const { session, events } = await crewmate();
  await session.prompt('the word is heron');
  server.answer({ calls: [{ name: 'Die', args: { code: 3 } }] });
  await assert.rejects(session.prompt('work'), /code 3/);
  // The rejected prompt already reports the failure, so no turn_failed event may tell of it a
  // second time.
  assert.equal(events.filter(({ type }) => type === 'turn_failed').length, 0);
  assert.deepEqual(events.at(-1), { type: 'background_work_changed' });
  assert.equal(hasActiveSession(client.configDir), false);
  await session.prompt('which word?');
  // The word was said to the client that died, so finding it here proves that the new one resumed
  // the conversation.
  assert(server.requests.at(-1)?.turns.some(({ text }) => text.includes('heron')));

  client.order({ failsToStart: 'No space left.' });
  // Detaching lets go of the running client, so the next prompt has to start one and meets the
  // ordered failure.
  await session.detach?.();
  // The rejection is watched at once but not awaited, since the steer below has to arrive while
  // this prompt is still pending.
  const refused = assert.rejects(session.prompt('work'), /code 1: No space left\./);
  await session.steer('and hurry');
  await refused;
  // No client ever read the steer, so the session hands it back instead of losing it with the
  // failed turn.
  assert.deepEqual(session.takeUndeliveredSteers(), ['and hurry']);
});

test('no command runs on behind a client that was killed, and the next client waits for that', async (t) => {
  const { crewmate, server, client, cwd } = await startClaudeWorld(t);
  const { session } = await crewmate();
  // The shell ignores TERM and writes down its own process id, so a polite signal would leave it
  // running and the test can look for it later.
  const command = `trap '' TERM; echo $$ > running; while :; do sleep 0.1; done`;
  server.answer({ calls: [{ name: 'Bash', args: { command } }] });
  const lost = assert.rejects(session.prompt('build it'), /SIGKILL/);
  const running = join(cwd, 'running');
  // The redirect creates the file before echo fills it, so waiting for its existence alone could
  // read an empty id.
  while (!existsSync(running) || readFileSync(running, 'utf8') === '') await wait(10);
  process.kill(client.conversations.at(-1)?.pid ?? 0, 'SIGKILL');
  await lost;
  // The answer is a function, so the look at the old command happens when the next client's
  // request is answered, not now. "false" as the closing text means that the command was dead by
  // then.
  server.answer(() => String(processAlive(Number(readFileSync(running, 'utf8')))));
  const { session: same, events } = await crewmate({ resumeToken: session.sessionId });
  await session.detach?.();
  await same.prompt('go on');
  assert.deepEqual(events.at(-1), { type: 'turn_closed', text: 'false' });
});

test('what a killed client had not written down yet is told to the next one', async (t) => {
  const { crewmate, server, client } = await startClaudeWorld(t);
  const { session } = await crewmate();
  await session.prompt('hello');
  await session.detach?.();
  // The earlier detach makes the next prompt start a client under this order. It holds its writes
  // back until its end, so SIGKILL loses the whole exchange.
  client.order({ writesAtEnd: true });
  server.answer('The word is heron.');
  await session.prompt('which word?');
  process.kill(client.conversations.at(-1)?.pid ?? 0, 'SIGKILL');
  await session.detach?.();
  await session.prompt('say it again');
  const said = server.requests.at(-1)?.turns ?? [];
  // The lost question and its answer come ahead of the new prompt inside one message.
  assert.match(said.at(-1)?.text ?? '', /which word\?(.|\n)*The word is heron\.(.|\n)*say it again$/);
  // The three turns are "hello", the answer to it, and that one message; the lost exchange does
  // not come back as turns of its own.
  assert.equal(said.length, 3);
});

test('a missing client refuses the prompt, and settings that send work elsewhere start none', async (t) => {
  let isThere = true;
  let settings: object = {};
  const { crewmate, client } = await startClaudeWorld(
    t,
    {},
    {
      // The check reads the flag at each call, so the client can vanish after the session was
      // made.
      checkClient: async () =>
        isThere ? { state: 'ready', executable: client.executable } : { state: 'missing' },
      resolveWorkSettings: async () => settings,
    },
  );
  const { session } = await crewmate();
  isThere = false;
  await assert.rejects(session.prompt('work'), { message: CLAUDE_CLIENT_MISSING_TEXT() });
  // Making a session checks for the client as well, not just prompting one.
  await assert.rejects(crewmate(), { message: CLAUDE_CLIENT_MISSING_TEXT() });
  isThere = true;
  settings = { env: { CLAUDE_CODE_USE_BEDROCK: '1' } };
  await assert.rejects(session.prompt('work'), /send work to Amazon Bedrock/);
  assert.equal(client.launches.length, 0);
  // A start that was refused may not leave the store marked as in use, or a later exclusive task
  // would wait for a client that never ran.
  assert.equal(hasActiveSession(client.configDir), false);
});

test('a client that cannot even be started fails the prompt, and a skill that leads nowhere does not', async (t) => {
  const { crewmate, client, cwd } = await startClaudeWorld(t);
  mkdirSync(join(cwd, '.claude', 'skills'), { recursive: true });
  // The link's target does not exist, and the prompt below has to succeed all the same.
  symlinkSync('../../../elsewhere/skill', join(cwd, '.claude', 'skills', 'shared'));
  const { session } = await crewmate();
  await session.prompt('work');
  await session.detach?.();
  // The executable still exists but can no longer be run, so the failure comes from starting the
  // process and not from the check before it.
  writeFileSync(client.executable, 'no program');
  await assert.rejects(session.prompt('work'));
  rmSync(cwd, { recursive: true });
  // The executable is still broken too, yet the error names the missing folder.
  await assert.rejects(session.prompt('work'), { message: claudeFolderMissing({ folder: cwd }) });
  assert.equal(hasActiveSession(client.configDir), false);
});

test('a session that ends stops a client that never answers, also when no clock runs any more', async (t) => {
  const { crewmate, server, client } = await startClaudeWorld(t, { ignoresInterrupts: true });
  const { session } = await crewmate();
  const request = server.hold();
  const prompt = session.prompt('think');
  await request.asked;
  // The timers are replaced only after the request has reached the server, so the client's start
  // runs on real ones. What dispose sets afterwards fires with the tick below, without the world's
  // clock moving.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  session.dispose();
  t.mock.timers.tick(10_000);
  await Promise.all([prompt, session.closed()]);
  assert.equal(hasActiveSession(client.configDir), false);
});

test('the clock ends what the client leaves hanging: an interrupt, and its own exit', async (t) => {
  const { crewmate, server, client, cwd, minutes } = await startClaudeWorld(t, {
    ignoresInterrupts: true,
    ignoresEnd: true,
  });
  const { session, events } = await crewmate();
  const request = server.hold();
  const prompt = session.prompt('think');
  await request.asked;
  // This is not awaited yet: the client ignores the interrupt, so nothing would settle until the
  // clock moves.
  const aborted = session.abort('The turn ran out of time.');
  await minutes(1);
  await Promise.all([aborted, prompt]);
  assert.deepEqual(
    events.filter(({ type }) => type.startsWith('turn_')).map(({ type }) => type),
    ['turn_failed', 'turn_end', 'turn_closed'],
  );

  client.order({ ignoresEnd: true });
  const command = `trap '' TERM; echo $$ > server; while :; do sleep 0.1; done`;
  server.answer({ calls: [{ name: 'Bash', args: { command, run_in_background: true } }] }, 'It runs.');
  await session.prompt('go on');
  const ignored = () => client.controls.filter(({ subtype }) => subtype === 'end_ignored').length;
  // An earlier client may have reported an ignored end already, so the loop waits for the count to
  // rise above this one.
  const before = ignored();
  session.dispose();
  while (ignored() === before) await wait(10);
  assert.equal(hasActiveSession(client.configDir), true, 'a client holds the store until it has exited');
  // One minute is well past the five seconds that an ended client has for its last writes, so the
  // next tick stops it.
  await minutes(1);
  await session.closed();
  assert.equal(hasActiveSession(client.configDir), false);
  const left = Number(readFileSync(join(cwd, 'server'), 'utf8'));
  // The background command ignores TERM, so this loop ends only if the command was killed along
  // with its client.
  while (processAlive(left)) await wait(10);
});

test('a client that never says a word fails the prompt, and Stop never waits for one', async (t) => {
  // This promise never settles, which leaves the check of the client hanging once isStuck is set.
  const version = Promise.withResolvers<never>();
  let isStuck = false;
  const { crewmate, client, minutes } = await startClaudeWorld(
    t,
    { saysNothing: true },
    {
      checkClient: async () =>
        isStuck ? version.promise : { state: 'ready', executable: client.executable },
    },
  );
  const { session } = await crewmate();
  const silent = assert.rejects(session.prompt('work'), { message: claudeSaysNothing() });
  // Silence is counted from the client's start, so the clock may not move before there is one. Two
  // minutes then meet FIRST_WORD_MS exactly, which is enough because the limit is inclusive.
  while (client.conversations.length === 0) await wait(10);
  await minutes(2);
  await silent;
  isStuck = true;
  const stopped = session.prompt('work');
  await wait(10);
  // The prompt hangs in the check, before any client exists, and abort still has to return and let
  // it resolve.
  await session.abort();
  await stopped;
});

test('a prompt waits for a sign-in, and one that is given up meanwhile starts nothing', async (t) => {
  const { seat, server, client } = await startClaudeWorld(t);
  const { session } = await seat();
  const signedIn = Promise.withResolvers<void>();
  // The task keeps the store to itself until signedIn resolves, so both prompts below have to
  // queue behind it.
  const signIn = runExclusiveStoreTask(client.configDir, () => signedIn.promise);
  const abandoned = session.prompt('never mind');
  await nextTurn();
  await session.detach?.();
  await session.abort();
  await abandoned;
  const waiting = session.prompt('good morning');
  await nextTurn();
  assert.equal(hasActiveSession(client.configDir), false);
  signedIn.resolve();
  await Promise.all([signIn, waiting]);
  // One conversation for two prompts: the abandoned one did not start a client after the store
  // became free.
  assert.equal(client.conversations.length, 1);
  assert.deepEqual(
    server.requests.at(-1)?.turns.map(({ text }) => text),
    ['good morning'],
  );
});

test('a turn lets a sign-in have the store between two calls, and goes on behind it', async (t) => {
  // These two promises hold the tool call open inside the app, so the store can be asked for in
  // the middle of a turn.
  const work = { started: Promise.withResolvers<void>(), done: Promise.withResolvers<string>() };
  const { crewmate, server, client } = await startClaudeWorld(t);
  const idle = await crewmate({ owner: 'task-2' });
  await idle.session.prompt('hello');
  const { session, events } = await crewmate({
    tools: [
      boundTool({
        name: 'build',
        label: 'Build',
        description: 'Builds.',
        parameters: z.object({}),
        run: () => {
          work.started.resolve();
          return work.done.promise;
        },
      }),
    ],
  });
  server.answer({ calls: [{ name: 'mcp__ambrovex__build' }] });
  const prompt = session.prompt('build it');
  await work.started.promise;
  const waitedFor: (readonly string[])[] = [];
  let isRewritten = false;
  const signIn = runExclusiveStoreTask(client.configDir, async (store) => {
    await store.withoutClients((owners) => waitedFor.push(owners));
    assert.equal(hasActiveSession(client.configDir), false);
    isRewritten = true;
  });
  // The owners are reported again as clients leave: first both, then "task-1" alone, since the
  // idle client can go at once while the running call keeps the other.
  while (waitedFor.length < 2) await wait(10);
  assert.equal(isRewritten, false);
  // The steer arrives while the old client is on its way out, and must still reach the one that
  // takes over.
  await session.steer('with tests');
  work.done.resolve('built');
  server.answer('All built.', 'Tested.');
  await signIn;
  await prompt;
  assert.deepEqual(waitedFor, [['task-2', 'task-1'], ['task-1']]);
  const said = server.requests.at(-1)?.turns.map(({ text }) => text) ?? [];
  // The next client is told the finished call's result, the words to go on, and the steer, so
  // nothing is lost in the change.
  assert(
    said.includes('built') && said.includes(GO_ON_WORDS) && said.includes('with tests'),
    said.join(' | '),
  );
  // A single prompt spans both answers, and the change of clients does not show up as a failed
  // turn.
  assert.deepEqual(
    events.filter(({ type }) => type === 'turn_closed' || type === 'turn_failed'),
    [
      { type: 'turn_closed', text: 'All built.' },
      { type: 'turn_closed', text: 'Tested.' },
    ],
  );
});

test('a call that runs on holds a sign-in up no longer than the limit', async (t) => {
  const { crewmate, server, client, cwd, minutes } = await startClaudeWorld(t);
  const { session } = await crewmate();
  // With exec, sleep takes the shell's place. Its 600 seconds outlast the test, so the turn can go
  // on only by the call being cut off.
  server.answer(
    { calls: [{ name: 'Bash', args: { command: 'touch begun; exec sleep 600' } }] },
    'Slept enough.',
  );
  const prompt = session.prompt('sleep');
  while (!existsSync(join(cwd, 'begun'))) await wait(10);
  const asked = Promise.withResolvers<void>();
  const signIn = runExclusiveStoreTask(client.configDir, (store) =>
    store.withoutClients(() => asked.resolve()),
  );
  await asked.promise;
  // This stops one minute short of the limit, and the short real wait after it gives a release
  // that comes too early time to show.
  await minutes(LET_GO_LIMIT_MS / MINUTE_MS - 1);
  await wait(50);
  assert.equal(hasActiveSession(client.configDir), true);
  await minutes(1);
  await signIn;
  await prompt;
  assert(server.requests.at(-1)?.turns.some(({ text }) => text === GO_ON_WORDS));
});

test("a sign-in waits for what runs in a client's background", async (t) => {
  const { crewmate, server, client, cwd } = await startClaudeWorld(t);
  const { session, next } = await crewmate();
  // The command runs until the test creates "ready", so the client has background work left after
  // its turn has closed.
  const command = 'until [ -e ready ]; do sleep 0.02; done; touch built';
  server.answer({ calls: [{ name: 'Bash', args: { command, run_in_background: true } }] }, 'Started.');
  await session.prompt('build it');
  const asked = Promise.withResolvers<void>();
  const signIn = runExclusiveStoreTask(client.configDir, (store) =>
    store.withoutClients(() => asked.resolve()),
  );
  await asked.promise;
  assert.equal(hasActiveSession(client.configDir), true);
  // The event is awaited before the file is written, because the client starts this turn by itself
  // and it could close before a later listener was in place.
  const told = next('turn_closed');
  server.answer('It is built.');
  writeFileSync(join(cwd, 'ready'), '');
  assert.deepEqual(await told, { type: 'turn_closed', text: 'It is built.' });
  await signIn;
  assert(existsSync(join(cwd, 'built')));
});

test('a turn whose client had to be stopped for a sign-in goes on behind it as well', async (t) => {
  const { crewmate, server, client, minutes } = await startClaudeWorld(t, { ignoresInterrupts: true });
  const { session, events } = await crewmate();
  const request = server.hold();
  const prompt = session.prompt('think');
  await request.asked;
  // The running client keeps ignoring interrupts; the order is cleared for the one that follows
  // it.
  client.order({});
  const asked = Promise.withResolvers<void>();
  const signIn = runExclusiveStoreTask(client.configDir, (store) =>
    store.withoutClients(() => asked.resolve()),
  );
  await asked.promise;
  server.answer('Thought.');
  // The extra minute lets the ignored interrupt run out as well, after which the client is stopped
  // by force.
  await minutes(LET_GO_LIMIT_MS / MINUTE_MS + 1);
  await signIn;
  await prompt;
  assert.deepEqual(events.at(-1), { type: 'turn_closed', text: 'Thought.' });
  // Nothing of the turn was answered, so the prompt is put again as it was: once, and without
  // words to go on.
  assert.deepEqual(
    server.requests.at(-1)?.turns.map(({ text }) => text),
    ['think'],
  );
});

test('a seat renews its conversation for changed instructions and for a changed contract, and tells it once', async (t) => {
  const { seat, server, client, log } = await startClaudeWorld(t);
  const served = (text: string) => ({ text, sha: `sha of ${text}` });
  const stamp = {
    version: '1.1',
    promptSha: 'p',
    instructionsSha: 'sha of one',
    toolsSha: 't',
    tools: { a: '1' },
  };
  const spec = { instructions: { base: 'You steer.', served: served('one') }, stamp };
  const { session } = await seat(spec);
  const before = session.sessionId;
  // A change is not acted on when it is served. Going back to "one" before the prompt leaves
  // nothing to renew.
  session.serveInstructions?.(served('two'));
  assert.equal(session.sessionId, before);
  session.serveInstructions?.(served('one'));
  await session.prompt('hello');
  assert.equal(session.takeRenewal?.(), undefined);
  assert(server.requests.at(-1)?.system.endsWith('You steer.\n\none'));

  const request = server.hold();
  const running = session.prompt('think');
  await request.asked;
  // The instructions change during a turn, which still finishes in the old conversation; the next
  // prompt opens the new one.
  session.serveInstructions?.(served('two'));
  request.release('Thought.');
  await running;
  await session.prompt('hello again');
  assert.deepEqual(session.takeRenewal?.(), { from: before, changed: ['instructions'] });
  // Taking the renewal clears it, so its cause is told a single time.
  assert.equal(session.takeRenewal?.(), undefined);
  assert.notEqual(session.sessionId, before);
  // The new conversation starts empty: the model sees this prompt and none of the earlier turns.
  assert.equal(server.requests.at(-1)?.turns.length, 1);
  const resume = session.resume();
  assert(resume);
  session.dispose();
  await session.closed();

  // The stamp now matches the instructions last served, so the seat resumes under the same token
  // and has no renewal to tell.
  const now = { ...spec, stamp: { ...stamp, instructionsSha: 'sha of two' }, resume };
  const same = await seat(now);
  assert.deepEqual([same.session.resume(), same.session.takeRenewal?.()], [resume, undefined]);
  // Here the contract differs when the seat is opened, so the renewal is there before any prompt.
  // The hash of the instructions is the same, so they are not among the causes.
  const changed = await seat({ ...now, stamp: { ...now.stamp, version: '1.2', tools: { a: '2' } } });
  assert.deepEqual(changed.session.takeRenewal?.(), {
    from: session.sessionId,
    changed: ['version', 'tools'],
  });

  // With the client's transcripts gone there is nothing to resume, so the seat gets a new id and
  // says so in the log instead of failing.
  rmSync(join(client.configDir, 'projects'), { recursive: true });
  const swept = await seat(now);
  assert.notEqual(swept.session.sessionId, session.sessionId);
  assert.deepEqual(log, [`the client has no transcript for session ${session.sessionId}; starting fresh`]);
});
