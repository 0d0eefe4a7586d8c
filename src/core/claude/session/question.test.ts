/*
 * Runs one-question sessions in a test world and checks them from outside: the client's launch,
 * the requests that reach the server, the events told to listeners and the lease on the store.
 * Each test builds its own world, opens a question and then lets it be answered, given up or fail.
 * The lease is looked at after each of these endings, since a session that kept it would block
 * exclusive work on the store.
 */
import assert from 'node:assert/strict';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { startClaudeWorld } from '../../../../test/standins/claude/claudeWorld.ts';
import { hasActiveSession, tryExclusiveStoreTask } from '../storeLease.ts';

test('a question goes out with the least effort, its cap and the way to the models that the settings name', async (t) => {
  const { question, server, client } = await startClaudeWorld(t);
  const env = { ANTHROPIC_BASE_URL: server.url, ANTHROPIC_CUSTOM_HEADERS: 'X-Team: heron', AWS_REGION: 'x' };
  writeFileSync(join(client.configDir, 'settings.json'), JSON.stringify({ env, apiKeyHelper: '/bin/token' }));
  const { session, events } = await question({ bounds: { request: { maxOutputTokens: 8_192 } } });
  // The lease is held from the opening on, before a prompt is sent.
  assert.equal(hasActiveSession(client.configDir), true);
  server.answer({ text: ' right\n', usage: { input: 900, output: 3 } });
  await session.prompt('which kind?');
  const [launch] = client.conversations;
  assert.equal(launch?.env.ANTHROPIC_CUSTOM_HEADERS, 'X-Team: heron');
  // Not everything in the settings' env reaches the client: the header does, this variable does
  // not.
  assert.equal(launch.env.AWS_REGION, undefined);
  assert(
    !launch.args.join(' ').includes('heron'),
    'headers can hold a credential, and arguments are no secret',
  );
  assert.equal(
    JSON.parse(launch.args[launch.args.indexOf('--settings') + 1] ?? '').apiKeyHelper,
    '/bin/token',
  );
  const [request] = server.requests;
  assert(request);
  const { body } = request;
  // The cap travels from the spec through CLAUDE_CODE_MAX_OUTPUT_TOKENS into max_tokens.
  assert.deepEqual(
    [body.max_tokens, body.output_config, body.thinking],
    [8_192, { effort: 'low' }, undefined],
  );
  assert.deepEqual(events.at(-1), { type: 'turn_closed', text: 'right' });
  const end = events.find((event) => event.type === 'turn_end');
  assert.deepEqual([end?.usage?.input, end?.usage?.output], [900, 3]);

  // prompt resolves at the answer, but the lease is released only when the client has exited,
  // hence the polling.
  while (hasActiveSession(client.configDir)) await wait(10);
  assert.equal(existsSync(join(client.configDir, 'projects')), false);
  await assert.rejects(session.prompt('and now?'), /has ended/);
});

test('words that name a file reach the model as they are, and its content does not', async (t) => {
  const { question, server, cwd } = await startClaudeWorld(t);
  const secret = join(cwd, 'secret.txt');
  writeFileSync(secret, 'the tide table');
  const { session } = await question();
  await session.prompt(`which kind is this? "see @${secret}"`);
  // A single turn with the text unchanged shows that the client did not expand the @ path into the
  // file's content.
  assert.deepEqual(server.requests[0]?.turns, [
    { role: 'user', text: `which kind is this? "see @${secret}"` },
  ]);
});

test('a question that is given up while its settings are read starts nothing, and frees the store at once', async (t) => {
  const settings = Promise.withResolvers<object>();
  // The settings stay pending until the test resolves them, which holds the first prompt at
  // admitWork, before a client is started.
  const { question, client } = await startClaudeWorld(t, {}, { resolveWorkSettings: () => settings.promise });
  const { session } = await question();
  const prompt = session.prompt('which kind?');
  await session.abort();
  await prompt;
  // An exclusive task runs only while no session holds the store, so this proves the release
  // although the settings are still unread.
  assert.equal((await tryExclusiveStoreTask(client.configDir, async () => {})).ran, true);
  settings.resolve({});
  const { session: next } = await question();
  await next.prompt('which kind?');
  assert.equal(client.launches.length, 1, 'the next question alone');
});

test('a question given up while it is asked stops its client, and one whose client dies says so', async (t) => {
  const { question, server, client } = await startClaudeWorld(t);
  const asked = await question();
  const request = server.hold();
  const prompt = asked.session.prompt('which kind?');
  // Waits until the request has reached the server, so the abort meets a running client and not
  // one still being started.
  await request.asked;
  await asked.session.abort();
  await prompt;
  // An abort without a reason tells no closing event.
  assert.equal(asked.events.filter(({ type }) => type === 'turn_closed').length, 0);
  await asked.session.closed();
  assert.equal(hasActiveSession(client.configDir), false);

  client.order({ failsToStart: 'No space left.' });
  const failing = await question();
  // The pattern asks for the exit code, which the general message about a client that stopped
  // early would not match.
  await assert.rejects(failing.session.prompt('which kind?'), /code 1/);
  await failing.session.closed();
  assert.equal(hasActiveSession(client.configDir), false);
});
