/*
 * Runs `ForgeClient` over real HTTP against a small server on the loopback address. Each test
 * gives `client` a handler that plays the host, then compares the failure a caller sees with what
 * reached the server. `beforeSend` in a failure tells whether the request was stopped before it
 * left.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type TestContext, test } from 'node:test';
import { ForgeClient, type ForgeClientOptions } from './forgeClient.ts';

async function client(t: TestContext, answer: RequestListener, options: Partial<ForgeClientOptions> = {}) {
  // Port 0 lets the system choose a free one, which can be read only once the server listens.
  const server = createServer(answer).listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => {
    // `close` alone would wait for requests still open, such as those of a handler that never
    // answers.
    server.closeAllConnections();
    server.close();
  });
  const { port } = server.address() as AddressInfo;
  const rejected: string[] = [];
  const made = new ForgeClient({
    place: 'GitHub',
    host: 'github.com',
    apiBase: `http://127.0.0.1:${port}/api/v3`,
    token: async () => 'key',
    onSignInRejected: () => rejected.push('401'),
    ...options,
  });
  return { made, rejected };
}

test('each status is the failure that a caller can act on, and a refused sign-in is told once', async (t) => {
  const { made, rejected } = await client(t, (request, response) => {
    response.writeHead(Number(request.url?.split('/').at(-1))).end('{}');
  });
  const cases = {
    401: 'sign-in',
    403: 'permission',
    404: 'not-found',
    422: 'refused',
    429: 'transient',
    502: 'transient',
  };
  for (const [status, failure] of Object.entries(cases)) {
    await assert.rejects(made.json({ path: `/status/${status}` }), { failure, beforeSend: false });
  }
  // Without `userPath` a 401 counts against the sign-in at once, with no second request to ask.
  assert.deepEqual(rejected, ['401']);
});

test('the sign-in goes to the API alone: no redirect is followed and no other address asked', async (t) => {
  const seen: unknown[] = [];
  const { made } = await client(t, (request, response) => {
    seen.push([request.url, request.headers.authorization]);
    response.writeHead(302, { location: 'http://127.0.0.1:9/elsewhere' }).end();
  });
  await assert.rejects(made.json({ path: '/user' }), { failure: 'refused' });
  // The URL parser resolves the dots in the last two, reading %2E as a dot: `/repos/../user`
  // becomes `/user`, which no longer matches the path asked for, so nothing is sent.
  for (const path of ['http://127.0.0.1:9/user', '/repos/../user', '/repos/acme/%2E%2e/forks?x=1']) {
    await assert.rejects(made.json({ path }), { beforeSend: true }, path);
  }
  assert.deepEqual(seen, [['/api/v3/user', 'Bearer key']]);
});

test('nothing leaves without a sign-in, or when the last check says no', async (t) => {
  let asked = 0;
  const { made } = await client(t, (_request, response) => {
    asked += 1;
    response.end('{}');
  });
  const signedOut = await client(t, () => assert.fail('asked'), { token: async () => undefined });
  await assert.rejects(signedOut.made.json({ path: '/user' }), {
    failure: 'sign-in',
    beforeSend: true,
    message: 'Not signed in to GitHub (github.com)',
  });
  const beforeSend = () => {
    throw new Error('taken back');
  };
  // The error is thrown while the request is still being prepared, so it arrives as it is, not
  // wrapped in a `ForgeError`.
  await assert.rejects(made.json({ method: 'PUT', path: '/merge', beforeSend }), { message: 'taken back' });
  assert.equal(asked, 0);
});

test('a host that says too much, nothing or nonsense is a failure, never an answer', async (t) => {
  const { made } = await client(t, (request, response) => {
    response.end(request.url?.endsWith('long') ? 'x'.repeat(100) : '<html>');
  });
  const silent = await client(t, () => {}, { timeLimitMs: 200 });
  await assert.rejects(made.json({ path: '/long', maxBytes: 10 }), { failure: 'refused' });
  // `<html>` arrives whole with status 200 and fails only when it is parsed as JSON.
  await assert.rejects(made.json({ path: '/words' }), { failure: 'transient' });
  await assert.rejects(silent.made.json({ path: '/user' }), {
    failure: 'transient',
    message: /no answer in time/,
  });
});
