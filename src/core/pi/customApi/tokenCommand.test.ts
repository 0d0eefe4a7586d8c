/*
 * Tests how a transport gets its bearer token from a command: one run is shared, an old or refused
 * token is replaced, and bad output stays private. `gateway` starts a server that records
 * authorization headers and a transport whose command counts its own runs in a file. Tests steer
 * the server's status and the clock through `state`, then compare the headers with the runs.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { CustomApiTokenError } from './customApiError.ts';
import { createCustomApiTransport } from './transport.ts';

/** A gateway, and a command that hands out "token-1", "token-2" and so on. */
async function gateway(t: TestContext, command?: string) {
  const folder = mkdtempSync(join(tmpdir(), 'tokens-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const runs = join(folder, 'runs');
  const heard: (string | undefined)[] = [];
  const state = { status: 200, now: 0 };
  const server = createServer((request, response) => {
    heard.push(request.headers.authorization);
    response.writeHead(state.status, { 'content-type': 'application/json' }).end('"secret words"');
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  t.after(() => server.close());
  // Each run adds a line and prints the line count, so the second prints "token-2". `tr` removes
  // the padding that some versions of `wc` add.
  const counting = `echo x >> ${runs}; echo token-$(wc -l < ${runs} | tr -d ' ')`;
  const transport = createCustomApiTransport(
    {
      baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
      mode: 'local',
      credential: { kind: 'command', settings: { command: command ?? counting, refreshSeconds: 300 } },
    },
    { now: () => state.now },
  );
  // A run writes "x" and a line break, so a length of 4 means two runs; no file means none.
  const count = () => (existsSync(runs) ? readFileSync(runs, 'utf8').length / 2 : 0);
  return { heard, state, transport, count };
}

test('one run serves all who ask, until its token is old', async (t) => {
  const { heard, state, transport, count } = await gateway(t);
  await Promise.all([transport.request('models'), transport.request('models')]);
  // Just past the 300 seconds of `refreshSeconds`, in milliseconds, without waiting.
  state.now = 301_000;
  await transport.request('models');
  assert.deepEqual([heard, count()], [['Bearer token-1', 'Bearer token-1', 'Bearer token-2'], 2]);
});

test('a refused token is renewed once, and never used again', async (t) => {
  const { heard, state, transport, count } = await gateway(t);
  state.status = 401;
  await assert.rejects(transport.request('models'), CustomApiTokenError);
  // The second 401 ends it: two tokens tried, two runs, no third attempt.
  assert.deepEqual([heard, count()], [['Bearer token-1', 'Bearer token-2'], 2]);
  state.status = 403;
  await assert.rejects(transport.request('models'), { category: 'access-refused' });
  // "token-3" shows that the refused "token-2" was dropped, and the single new request that a 403
  // brings no renewal.
  assert.deepEqual([heard.at(-1), heard.length, count()], ['Bearer token-3', 3, 3]);
});

test('what is no token is neither sent nor told', async (t) => {
  // A failing exit, no output, two lines, and 9,000 characters where a key may have 8,192.
  const outputs = ['echo private; exit 1', 'true', 'echo one; echo two', "printf 'a%.0s' $(seq 9000)"];
  for (const command of outputs) {
    const { heard, transport } = await gateway(t, command);
    await assert.rejects(transport.request('models'), (error) => {
      assert(error instanceof CustomApiTokenError);
      // The stack includes the message, so this covers both.
      assert(!`${error.stack}`.includes('private'));
      return true;
    });
    assert.deepEqual(heard, []);
  }
});
