/*
 * Runs the Ollama connection against small HTTP servers on this computer, each with replies
 * scripted by its test. The first test takes a whole session from prompt to closed turn and checks
 * both the events told and the request sent. The others call only the preparation step, for the
 * choice of context length and for a missing model or a redirect.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { NO_SHELL } from '../../../../test/standins/noShell.ts';
import type { SessionEvent } from '../../session/contract.ts';
import { createPiSessionFactory } from '../sessionFactory.ts';
import { connectOllama } from './connection.ts';
import { ollamaContext, prepareOllama } from './endpoint.ts';

/**
 * What the fake server saw of one request; the key is the whole authorization header.
 */
interface Asked {
  readonly path: string;
  readonly key: string | undefined;
  readonly body: { readonly options?: object; readonly truncate?: boolean };
}

/**
 * Port 0 lets the system pick a free one, so tests don't collide. The base address ends in "/v1/"
 * with a slash, so each call also covers how callOllama cuts that down to the root before it adds
 * "/api/".
 */
async function ollamaServer(t: TestContext, answer: (asked: Asked, response: ServerResponse) => void) {
  const serve = async (request: IncomingMessage, response: ServerResponse) => {
    const body = JSON.parse((await text(request)) || '{}');
    answer({ path: request.url ?? '', key: request.headers.authorization, body }, response);
  };
  const server = createServer((request, response) => void serve(request, response));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  t.after(() => server.close());
  // close() only stops new connections; this ends those still open, which could otherwise hold up
  // the test run.
  t.after(() => server.closeAllConnections());
  const { port } = server.address() as AddressInfo;
  return { baseUrl: `http://127.0.0.1:${port}/v1/`, model: 'small:3b', apiKey: 'k' };
}

test('an answer is put together from lines that arrive in any pieces', async (t) => {
  const said = (message: object, rest: object = {}) => `${JSON.stringify({ message, ...rest })}\n`;
  // The lines leave out different fields on purpose: the third has no thinking, and the last has
  // no words but the end and the counts.
  const lines = [
    said({ thinking: 'Hm', content: '' }),
    said({ thinking: '', content: 'Hel' }),
    said({ content: 'lo é' }),
    said({ content: '' }, { done: true, done_reason: 'stop', prompt_eval_count: 7, eval_count: 3 }),
  ].join('');
  const chats: Asked[] = [];
  const profile = await ollamaServer(t, async (asked, response) => {
    if (asked.path === '/api/show') return response.end('{"model_info":{"llama.context_length":16384}}');
    chats.push(asked);
    const bytes = Buffer.from(lines);
    // indexOf gives a byte offset, and "é" takes two bytes in UTF-8, so one further is the middle
    // of the character. The pause below lets the halves arrive as separate chunks.
    const middle = bytes.indexOf('é') + 1;
    response.write(bytes.subarray(0, middle));
    await new Promise((resolve) => setTimeout(resolve, 20));
    response.end(bytes.subarray(middle));
  });
  const folder = mkdtempSync(join(tmpdir(), 'ollama-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const stores = { authPath: join(folder, 'auth.json'), modelsPath: join(folder, 'models.json') };
  const { model, runtime, prepare } = await connectOllama(profile, stores);
  // Until this has run, the model has the usual context of 32768, and the sizes checked at the end
  // would not hold.
  await prepare();
  const session = await createPiSessionFactory({ agentDir: folder }).open({
    role: 'crewmate',
    owner: 't1',
    binding: { backend: 'pi', runtime },
    model,
    instructions: { base: 'Answer.' },
    cwd: folder,
    sessionsDir: join(folder, 'sessions'),
    tools: [],
    commands: NO_SHELL,
  });
  t.after(() => session.dispose());
  const events: SessionEvent[] = [];
  session.subscribe((event) => events.push(event));
  await session.prompt('hello');
  // Thinking and answer pieces both carry a text; the closing event does too, but repeats the
  // whole answer.
  const deltas = events.flatMap((event) =>
    'text' in event && event.type !== 'turn_closed' ? [event.text] : [],
  );
  // The line that was cut in two still gives one piece, and the empty last line gives none.
  assert.deepEqual(deltas, ['Hm', 'Hel', 'lo é']);
  assert.deepEqual(events.at(-1), { type: 'turn_closed', text: 'Hello é' });
  // The default is evaluated only when the list is empty, so the test then fails with clear words.
  const [{ key, body } = assert.fail('nothing was asked')] = chats;
  assert.deepEqual([key, body.truncate], ['Bearer k', false]);
  // The server named 16384, which is below the usual limit and so taken as it is; a quarter of it,
  // 4096, is left for the answer.
  assert.deepEqual(body.options, { num_ctx: 16_384, num_predict: 4_096 });
});

test("the model's own context holds, and a longest one is taken only as far as is usual", async (t) => {
  const info = { model_info: { 'llama.context_length': 131_072 } };
  // No facts give the usual 32768, and a longest context of 131072 is cut to that. The model's own
  // num_ctx of 65536 wins although it is larger; it stands on the second line after several
  // spaces, which the pattern has to allow.
  const cases = [
    [{}, 32_768],
    [info, 32_768],
    [{ ...info, parameters: 'stop "x"\nnum_ctx    65536\n' }, 65_536],
  ] as const;
  for (const [shown, context] of cases) {
    const profile = await ollamaServer(t, (_, response) => void response.end(JSON.stringify(shown)));
    assert.equal(ollamaContext(await prepareOllama(profile)), context);
  }
});

test('a server without the model says so, and a redirect gets no key', async (t) => {
  const missing = await ollamaServer(t, (_, response) => void response.writeHead(404).end('{}'));
  await assert.rejects(prepareOllama(missing), /at 127\.0\.0\.1:\d+ has no model named small:3b/);
  const seen: Asked[] = [];
  const elsewhere = await ollamaServer(t, (asked, response) => {
    seen.push(asked);
    response.end('{}');
  });
  // Status 307 asks for the same method and body at the new address, so a client that followed it
  // would reach the second server.
  const moved = await ollamaServer(t, (_, response) => {
    response.writeHead(307, { location: new URL('/api/show', elsewhere.baseUrl).href }).end();
  });
  await assert.rejects(prepareOllama(moved));
  // The rejection alone would not show where the request went; the empty list shows that the
  // second server was never asked.
  assert.deepEqual(seen, []);
});
