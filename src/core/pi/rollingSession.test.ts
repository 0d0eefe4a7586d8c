import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { appendFileSync, copyFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, type TestContext, test } from 'node:test';
import { promisify } from 'node:util';
import { z } from 'zod';
import type { ModelRefusal, ModelRequest } from '../../../test/standins/modelServer.ts';
import { NO_SHELL } from '../../../test/standins/noShell.ts';
import { type PiWorldOptions, startPiWorld } from '../../../test/standins/piWorld.ts';
import { plainProblemFact } from '../../shared/words/plainProblem.ts';
import type { CommandRunner, RunRequest } from '../jobs/jobManager.ts';
import type { CrewmateSpec, SessionEvent } from '../session/contract.ts';
import { type BoundTool, boundTool } from '../tools/boundTool.ts';
import { PiRollingSession } from './rollingSession.ts';

/**
 * One root for the whole run, with a folder in it for each case, so a single removal at the end
 * clears them all.
 */
const root = mkdtempSync(join(tmpdir(), 'pi-session-'));
after(() => rmSync(root, { recursive: true, force: true }));

/**
 * Opens a session with defaults that `options.spec` may override, and collects its events from
 * before the first prompt. `factory` and `spec` are returned too, so that a test can open a second
 * session on the same world.
 */
async function crewmate(
  t: TestContext,
  options: PiWorldOptions & { readonly spec?: Partial<CrewmateSpec> } = {},
) {
  const folder = mkdtempSync(join(root, 'case-'));
  const { factory, binding, model, server } = await startPiWorld(t, folder, options);
  const spec: CrewmateSpec = {
    role: 'crewmate',
    owner: 't1',
    binding,
    model,
    instructions: { base: 'You are crew.' },
    cwd: folder,
    sessionsDir: join(folder, 'sessions'),
    tools: [],
    commands: NO_SHELL,
    ...options.spec,
  };
  const session = await factory.open(spec);
  assert(session instanceof PiRollingSession);
  t.after(() => session.dispose());
  const events: SessionEvent[] = [];
  session.subscribe((event) => events.push(event));
  // Filters anew at each call, so it also sees failures told after the helper returned.
  const failures = () => events.filter((event) => event.type === 'turn_failed');
  return { session, server, events, failures, factory, spec, folder };
}

/** A picture of one point. */
const DOT =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

function tool(name: string, run: () => Promise<string>): BoundTool {
  return boundTool({ name, label: name, description: name, parameters: z.object({}), run });
}

/**
 * A refusal whose words mark it as an overflow, which the session tells as `contextOverflow` and
 * not as a plain error.
 */
const tooLong: ModelRefusal = {
  status: 400,
  body: { error: { message: "This model's maximum context length is 20000 tokens" } },
};
/**
 * Requests for a summary carry no tools, so this leaves the ones that belong to the conversation
 * itself.
 */
const withTools = (requests: readonly ModelRequest[]) => requests.filter(({ tools }) => tools.length > 0);

// The tool returns about 390,000 characters against a window of 40,000 tokens. The check before
// the second request finds that this does not fit and shortens the conversation first, which takes
// a request without tools.
test('a result too large for the window never goes out whole, and the turn goes on from a summary', async (t) => {
  const { session, server, events, failures } = await crewmate(t, {
    model: { contextWindow: 40_000, maxTokens: 4_000 },
    spec: { tools: [tool('read_log', async () => `start ${'large result '.repeat(30_000)}`)] },
  });
  server.otherwise = ({ tools }) => (tools.length > 0 ? 'Read what fits.' : 'They asked for the log.');
  server.answer({ calls: [{ name: 'read_log' }] });
  await session.prompt('read the log');
  assert.deepEqual(failures(), []);
  assert.deepEqual(events.at(-1), { type: 'turn_closed', text: 'Read what fits.' });
  // Holds for the summary's request as well: the large result must not slip out whole on that path
  // either.
  assert(server.requests.every(({ body }) => JSON.stringify(body).length < 100_000));
  const last =
    server.requests
      .at(-1)
      ?.turns.map(({ text }) => text)
      .join('\n') ?? '';
  // The summary comes first and the person's prompt still stands behind it.
  assert.match(last, /They asked for the log\.(.|\n)*read the log/);
  assert(events.some((event) => event.type === 'context_compacted'));
});

test('a conversation that cannot be shortened fails the turn, and nothing too long was sent', async (t) => {
  const shown: string[] = [];
  const emitted = tool('emit_card', async () => `Card ${shown.push('4')}`);
  const { session, server, failures } = await crewmate(t, {
    model: { contextWindow: 40_000, maxTokens: 4_000 },
    spec: { tools: [emitted, tool('read_log', async () => 'large result '.repeat(30_000))] },
  });
  // Here the request for a summary is itself refused, so the shortening throws and the turn ends
  // before its second request.
  server.otherwise = ({ tools }) => (tools.length > 0 ? 'Aye.' : tooLong);
  server.answer({ calls: [{ name: 'emit_card' }, { name: 'read_log' }] });
  await session.prompt('read the log');
  const [failure, ...others] = failures();
  assert.match(failure?.type === 'turn_failed' ? failure.error : '', /could not shorten/);
  assert(failure?.type === 'turn_failed' && failure.contextOverflow);
  // One failure, one card and one request with tools: the failed turn neither ran its tools again
  // nor sent the conversation as it was.
  assert.deepEqual([others, shown, withTools(server.requests).length], [[], ['4'], 1]);
});

test('words that fit go out as they are, and the latest ones stay whole when the rest must go', async (t) => {
  const { session, server, failures } = await crewmate(t, {
    model: { contextWindow: 40_000, maxTokens: 4_000 },
  });
  // No usage comes back, so what fits has to be judged without a provider's count.
  server.otherwise = ({ tools }) => ({
    text: tools.length > 0 ? 'Aye.' : 'Earlier: pasted words.',
    usage: null,
  });
  assert(session.fits('short') && !session.fits('x'.repeat(200_000)));
  await session.prompt('a'.repeat(80_000));
  const paste = 'b'.repeat(80_000);
  await session.prompt(paste);
  assert.deepEqual(failures(), []);
  const last = server.requests.at(-1)?.turns.map(({ text }) => text) ?? [];
  // Each paste of 80,000 characters fits the window, but not both together. The newer one goes out
  // word for word, and nothing of the older one is left.
  assert(last.includes(paste) && !last.some((text) => text.includes('aaaa')));
  // This prompt is too long by itself, so dropping what came before it cannot help.
  await session.prompt('c'.repeat(200_000));
  const [tooMuch, ...others] = failures();
  assert(tooMuch?.type === 'turn_failed' && others.length === 0);
  assert.deepEqual(plainProblemFact(tooMuch.error), { m: 'problemTooLong' });
});

test("a connection of the person's own decides itself what fits", async (t) => {
  const provider = 'zw-custom-0123456789abcdef';
  const { session, server, events, failures } = await crewmate(t, {
    provider,
    model: { contextWindow: 20_000, maxTokens: 4_000 },
  });
  // For such a provider the session's own check lets everything pass, so these 90,000 characters
  // go out although the model is listed with 20,000 tokens.
  await session.prompt('x'.repeat(90_000));
  assert.deepEqual(events.at(-1), { type: 'turn_closed', text: 'Aye.' });
  server.otherwise = () => tooLong;
  await session.prompt('y'.repeat(90_000));
  const [failure, ...others] = failures();
  assert(failure?.type === 'turn_failed' && failure.contextOverflow && others.length === 0);
  // The failure carries the server's own words. The sentence about the app's failed shortening is
  // kept for providers whose window the app checks.
  assert(!failure.error.includes('could not shorten'));
});

test('an overflow that a shortening turns around leaves only the shortening in the events', async (t) => {
  const { session, server, events, failures } = await crewmate(t);
  await session.prompt('hello');
  await session.prompt('x'.repeat(100_000));
  server.answer(tooLong);
  // Empties the array in place, because the subscription keeps pushing into this very one.
  events.length = 0;
  await session.prompt('go on');
  // The overflow was held back as the answer's failure and dropped when the next request began to
  // answer, so no listener heard of it.
  assert.deepEqual(failures(), []);
  const types = events.map((event) => (event.type === 'tool_end' ? event.callId : event.type));
  assert(types.includes('t1:compaction'));
  assert.deepEqual(
    events.find((event) => event.type === 'context_compacted'),
    { type: 'context_compacted', turn: 'goes-on' },
  );
  assert.deepEqual(events.at(-1), { type: 'turn_closed', text: 'Aye.' });
});

test('a refusal is sent once and told with the time at which the allowance returns', async (t) => {
  const now = Date.UTC(2030, 0, 1);
  const { session, server, failures } = await crewmate(t, { now: () => now });
  server.answer({
    status: 429,
    body: { error: { message: 'slow down' } },
    headers: { 'retry-after': '7200' },
  });
  await session.prompt('hello');
  const [failure] = failures();
  assert(failure?.type === 'turn_failed');
  // The header counts seconds and `resetsAt` milliseconds: 7200 seconds after the fixed clock is
  // `now + 7_200_000`.
  assert.deepEqual(failure.cutOff, { class: 'no_headroom', resetsAt: now + 7_200_000 });
  server.answer({ status: 503, body: 'busy' });
  await session.prompt('hello');
  // Two prompts made two requests, so neither the 429 nor the 503 was tried again behind the
  // person's back.
  assert.equal(server.requests.length, 2);
});

test('a turn is stopped where one more request would pass its cap', async (t) => {
  const bounds = { request: { maxModelTurns: 2 } };
  const call = { calls: [{ name: 'look' }] };
  const { session, server, events, failures } = await crewmate(t, {
    spec: { bounds, tools: [tool('look', async () => 'seen')] },
  });
  // The second request reaches the cap of 2, but its answer calls no tool. Nothing more needs
  // sending, and the turn closes as usual.
  server.answer(call, 'Aye.');
  await session.prompt('look once');
  assert.deepEqual([failures(), events.at(-1)], [[], { type: 'turn_closed', text: 'Aye.' }]);
  // Now the second answer calls a tool again, whose result would need a third request. The turn
  // fails there, and the third queued answer stays unused.
  server.answer(call, call, 'never sent');
  await session.prompt('look for ever');
  assert.deepEqual(failures(), [
    { type: 'turn_failed', taskId: 't1', error: 'Turn stopped after 2 model requests' },
  ]);
  // Two requests for each prompt: the count starts again with each turn.
  assert.equal(server.requests.length, 4);
});

test('words that a provider refused are gone from the conversation, and the steer that went with them comes back', async (t) => {
  const { session, server } = await crewmate(t);
  server.answer({ status: 400, body: { error: { message: 'no such thing' } } });
  const refused = session.prompt('build it');
  // `prompt` sets up its turn before it first waits, so a steer called right behind it already
  // finds a turn to join.
  await session.steer('with tests');
  await refused;
  // Steers are given back when the turn settles, which is why the prompt is awaited first.
  assert.deepEqual(session.takeUndeliveredSteers(), ['with tests']);
  await session.prompt('build it');
  const asked = server.requests.map(({ turns }) => turns.map(({ text }) => text));
  // The first request held both texts. The second holds the prompt once, so the refused words did
  // not stay in the conversation.
  assert.deepEqual(asked, [['build it', 'with tests'], ['build it']]);
});

test('a prompt whose app was killed before any answer leaves the conversation as well', async (t) => {
  const { session, server, factory, spec, folder } = await crewmate(t);
  await session.prompt('the word is heron');
  const request = server.hold();
  const killed = session.prompt('which word?');
  await request.asked;
  const resumeToken = join(folder, 'left.jsonl');
  // Copied while the request is held, the record ends in a prompt without an answer, as a killed
  // app would leave it. After the release the answer would be in it too.
  copyFileSync(session.recordPath() ?? '', resumeToken);
  request.release('heron');
  await killed;
  const next = await factory.open({ ...spec, resumeToken });
  await next.prompt('which word?');
  // The question stands there once: the copy that got no answer was left out on reopening.
  assert.deepEqual(
    server.requests.at(-1)?.turns.map(({ text }) => text),
    ['the word is heron', 'Aye.', 'which word?'],
  );
  next.dispose();
});

test('a turn cut while a tool runs keeps what the tool did, and tells no request that was never sent', async (t) => {
  const started = Promise.withResolvers<void>();
  const answer = Promise.withResolvers<string>();
  const ship = tool('ship', () => {
    started.resolve();
    return answer.promise;
  });
  const { session, server, events } = await crewmate(t, { spec: { tools: [ship] } });
  server.answer({ calls: [{ name: 'ship' }], usage: { input: 30, output: 4 } });
  const cut = session.prompt('ship it');
  await started.promise;
  // Not awaited yet: `abort` waits for the turn to settle, and the turn waits for the tool, which
  // ignores the abort. Awaiting it before `answer` resolves would hang.
  const aborted = session.abort('Turn timed out after 20 minutes');
  answer.resolve('shipped');
  await Promise.all([aborted, cut]);
  const told = events.map((event) => event.type);
  // There is one `request_started`, as no request followed the tool. The end of the turn was held
  // back so that the failure is told before it.
  assert.deepEqual(told, [
    'request_started',
    'tool_start',
    'tool_end',
    'turn_failed',
    'turn_end',
    'turn_closed',
  ]);
  await session.prompt('ship it');
  assert(server.requests.at(-1)?.turns.some(({ text }) => text === 'shipped'));
});

test('an answer that is complete stands when the shortening behind it is cut', async (t) => {
  // The answer below reports 40,000 tokens of input, above this limit of 30,000, which sets off a
  // shortening right behind it.
  const { session, server, events, failures } = await crewmate(t, {
    spec: { compaction: () => ({ maxContextTokens: 30_000 }) },
  });
  await session.prompt('a'.repeat(60_000));
  // Cut once without a reason and once with one. A reason would normally fail the turn, but not
  // while the words of a complete answer are waiting to be told.
  for (const reason of [undefined, 'Request timed out after 300 seconds']) {
    server.answer({ text: 'Here it is.', usage: { input: 40_000, output: 5 } });
    const summary = server.hold();
    const prompt = session.prompt('b'.repeat(60_000));
    assert.deepEqual((await summary.asked).tools, []);
    await session.abort(reason);
    await prompt;
    assert.deepEqual([events.at(-1), failures()], [{ type: 'turn_closed', text: 'Here it is.' }, []]);
    // The cut shortening left the conversation as long as before, so the next prompt starts with a
    // summary, and this answer is the one it gets.
    server.answer('A summary.');
  }
});

test('a steer that waits for a shortening comes back when the turn ends there', async (t) => {
  const log = tool('read_log', async () => {
    // Steering from inside the tool makes sure that the words arrive while the turn runs and
    // before its next request.
    await session.steer('only the errors');
    return 'large result '.repeat(30_000);
  });
  const { session, server } = await crewmate(t, {
    model: { contextWindow: 40_000, maxTokens: 4_000 },
    spec: { tools: [log] },
  });
  server.answer({ calls: [{ name: 'read_log' }] });
  const summary = server.hold();
  const prompt = session.prompt('read the log');
  assert.deepEqual((await summary.asked).tools, []);
  await session.abort();
  await prompt;
  // A steer counts as sent only once the shortening is over and the request may go. The cut came
  // before that, so its owner gets it back.
  assert.deepEqual(session.takeUndeliveredSteers(), ['only the errors']);
  server.otherwise = () => 'Aye.';
  await session.prompt('go on');
  const last = server.requests.at(-1)?.turns.map(({ text }) => text) ?? [];
  assert(last.includes('go on') && !last.includes('only the errors'));
});

test('a session tells the level that its model takes', async (t) => {
  // `null` marks a level that the model does not take. Both medium and xhigh end up at high here,
  // one raised and the other lowered.
  const thinkingLevelMap = { low: 'low', medium: null, high: 'high', xhigh: null };
  const { server, factory, spec } = await crewmate(t, { model: { thinkingLevelMap } });
  for (const [level, taken] of [
    ['low', 'low'],
    ['medium', 'high'],
    ['xhigh', 'high'],
  ] as const) {
    const session = await factory.open({ ...spec, thinking: { level } });
    t.after(() => session.dispose());
    await session.prompt('think');
    // What the session tells must equal the effort that really went out, not the level that was
    // asked for.
    assert.deepEqual([session.reasoning?.(), server.requests.at(-1)?.effort], [{ level: taken }, taken]);
  }
});

test('a Codex model works faster where that was chosen', async (t) => {
  // The tier needs both the provider and the chosen speed; the last case shows that the speed
  // alone sets nothing.
  for (const [provider, speed, tier] of [
    ['openai-codex', 'fast', 'priority'],
    ['openai-codex', 'standard', undefined],
    ['standin', 'fast', undefined],
  ] as const) {
    const { session, server } = await crewmate(t, { dialect: 'responses', provider, spec: { speed } });
    await session.prompt('hurry');
    assert.equal(server.requests.at(-1)?.body.service_tier, tier);
  }
});

test('an answer that runs past its cap fails the turn', async (t) => {
  const { session, server, failures } = await crewmate(t, {
    spec: { bounds: { request: { maxOutputTokens: 64 } } },
  });
  server.answer({ text: 'and on and on', usage: { input: 10, output: 64 }, cut: true });
  await session.prompt('hello');
  assert.deepEqual(failures(), [
    {
      type: 'turn_failed',
      taskId: 't1',
      error: 'Answer kept running past the 64-token limit',
      outputCapped: true,
    },
  ]);
  assert.equal(server.requests[0]?.body.max_completion_tokens, 64);

  // This cap lies above what the model itself can write, so it is not the limit that was reached.
  // The answer is cut as well, but its words stand.
  const short = await crewmate(t, { spec: { bounds: { request: { maxOutputTokens: 9_000 } } } });
  short.server.answer({ text: 'as long as it gets', cut: true });
  await short.session.prompt('hello');
  assert.deepEqual(short.events.at(-1), { type: 'turn_closed', text: 'as long as it gets' });
});

test('pictures for a model that reads none, and a missing sign-in, send nothing', async (t) => {
  const picture = { mimeType: 'image/png', data: 'iVBORw0KGgo=' };
  const { session, server, events } = await crewmate(t, { model: { input: ['text'] } });
  // Refused before a turn is set up, so there is a rejection and not a single event.
  await assert.rejects(session.prompt('look', [picture]), /Model One cannot read pictures/);
  await assert.rejects(session.steer('look', [picture]), /Model One cannot read pictures/);
  // Opening has to succeed without a sign-in; the lack of one is told as a failed turn at the
  // first prompt. The `catch` turns an error into a value, so that the assertion can show its
  // words.
  const signedOut = await crewmate(t, { spec: { model: { provider: 'xai', id: 'grok-4.5' } } }).catch(
    (error) => error,
  );
  assert(!(signedOut instanceof Error), String(signedOut));
  await signedOut.session.prompt('hello');
  assert.deepEqual(signedOut.events, [
    { type: 'turn_failed', taskId: 't1', error: 'No API key found for xai.' },
    { type: 'turn_end', taskId: 't1' },
    { type: 'turn_closed' },
  ]);
  assert.deepEqual([server.requests, events], [[], []]);
});

test('a conversation whose size an Ollama server leaves out is estimated', async (t) => {
  const { session, server } = await crewmate(t, { dialect: 'ollama' });
  // An input of 0 cannot be true for 60,000 characters. Taken at its word, it would make the
  // conversation look almost empty, and the next 60,000 would seem to fit.
  server.answer({ text: 'Aye.', usage: { input: 0, output: 2 } });
  await session.prompt('a'.repeat(60_000));
  assert(!session.fits('b'.repeat(60_000)));
});

test('an Ollama model that reads no pictures is sent none, and no answer that broke off', async (t) => {
  const { session, server, folder } = await crewmate(t, { dialect: 'ollama' });
  writeFileSync(join(folder, 'dot.png'), Buffer.from(DOT, 'base64'));
  // The first prompt uses up the call and the answer to it, and the second meets the answer that
  // breaks off. The third then shows what was kept of both.
  server.answer({ calls: [{ name: 'read', args: { path: 'dot.png' } }] }, 'A dot.', {
    text: 'half an answer that never came to its end',
    breaksOff: true,
  });
  await session.prompt('look at the picture');
  await session.prompt('and now?');
  await session.prompt('go on');
  const sent = JSON.stringify(server.requests.at(-1)?.body);
  assert(sent.includes('dot.png') && !sent.includes(DOT) && !sent.includes('half an answer'));
});

test('a reopened conversation is rid of thoughts that failed, and goes on behind a torn line', async (t) => {
  const { session, server, factory, spec } = await crewmate(t);
  await session.prompt('the word is heron');
  session.dispose();
  // The test rewrites the record next, so the session must have let go of it first.
  await session.closed();
  const path = session.recordPath() ?? '';
  const lines = readFileSync(path, 'utf8')
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line));
  const answer = lines.findLast((line) => line.message?.role === 'assistant');
  answer.message.stopReason = 'error';
  answer.message.content = [
    { type: 'thinking', thinking: 'half a thought', thinkingSignature: 's' },
    { type: 'text', text: '' },
  ];
  writeFileSync(path, lines.map((line) => JSON.stringify(line)).join('\n'));
  // A last line that stops midway, with no line break behind it, as when a write is interrupted.
  appendFileSync(path, '\n{"type":"message","id":"torn');
  // Opened twice on purpose: the second time reads what the first wrote behind the torn line. Had
  // that been glued to the fragment, `which word?` would be missing below.
  for (const word of ['which word?', 'and now?']) {
    const reopened = await factory.open({ ...spec, resumeToken: path });
    await reopened.prompt(word);
    reopened.dispose();
    await reopened.closed();
  }
  const said = JSON.stringify(server.requests.at(-1)?.body);
  assert(said.includes('heron') && said.includes('which word?') && !said.includes('half a thought'));
});

test('a session whose work cannot be stopped is not let go of', async (t) => {
  const { session } = await crewmate(t);
  const stuck = new Error('the request does not end');
  t.mock.method(Object.getPrototypeOf(session), 'abort');
  const { agent } = await (await import('./runtimeLibrary.ts')).runtimeLibrary();
  // With no turn running, letting go starts with the runtime's `abort`, which now rejects.
  const abort = t.mock.method(agent.AgentSession.prototype, 'abort', async () => Promise.reject(stuck));
  const released = t.mock.method(agent.AgentSession.prototype, 'dispose');
  session.dispose();
  await assert.rejects(session.closed(), stuck);
  // The runtime's session was not disposed, because that step comes after an `abort` that
  // succeeded. `closed` passes the same error on to whoever asks.
  assert.deepEqual([abort.mock.callCount(), released.mock.callCount()], [1, 0]);
});

test("a crewmate's commands run in the host's shell, under its task's settings", async (t) => {
  const asked: RunRequest[] = [];
  const commands: CommandRunner = {
    run: async (request) => {
      asked.push(request);
      return { kind: 'done', exitCode: 0, output: 'main' };
    },
  };
  const shell = { env: { AMX_TASK: 't1' }, path: ['/amx/bin'] };
  const { session, server, folder } = await crewmate(t, { spec: { commands, shell } });
  server.answer({ calls: [{ name: 'bash', args: { command: 'git branch' } }] }, 'On main.');
  await session.prompt('which branch?');
  // The default fails the test when no command was run at all. The signal is set aside because the
  // expected request does not list it.
  const [{ signal: _, ...request } = assert.fail(), ...others] = asked;
  const given = { ownerId: 't1', cwd: folder, shell, command: 'git branch', background: false };
  assert.deepEqual([request, others], [given, []]);
  assert(server.requests.at(-1)?.turns.some(({ text }) => text === 'main'));
  const names = server.requests[0]?.tools ?? [];
  // The spec adds no tools of its own, so these four are what a crewmate has from the start.
  assert.deepEqual(names.toSorted(), ['bash', 'edit', 'read', 'write']);
});

test('nothing loads the runtime before the first session opens', async () => {
  // Runs in a process of its own, since this one has loaded the runtime already. The hook throws
  // as soon as one of the listed modules pulls in a runtime package; the process then exits with
  // an error, and `execFile` rejects.
  const script = `
    import { registerHooks } from 'node:module';
    registerHooks({ resolve(name, context, next) {
      if (name.startsWith('@earendil-works/')) throw new Error('loaded ' + name);
      return next(name, context);
    } });
    for (const module of ['pi/sessionFactory', 'pi/tools', 'tools/codeHostTools', 'jobs/backgroundJobReceipt']) {
      await import(new URL('../' + module + '.ts', ${JSON.stringify(import.meta.url)}));
    }`;
  await promisify(execFile)(process.execPath, ['--input-type=module', '--eval', script]);
});
