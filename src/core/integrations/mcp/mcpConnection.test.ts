import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { test } from 'node:test';
import { freePort } from '../../../../test/standins/freePort.ts';
import { outsideMcp } from '../../../../test/standins/outsideMcp.ts';
import { until } from '../../../../test/standins/until.ts';
import { checkedFetch } from '../../common/checkedFetch.ts';
import { IntegrationOutcomeUnknown } from '../integrationBinding.ts';
import { connectMcpAddress } from './mcpConnection.ts';
import { withShortLists } from './mcpListLimit.ts';

const fetch = checkedFetch({ reach: 'local' });

test('a server of the newer revision answers, asks the captain first, and tells what changed', async (context) => {
  const outside = await outsideMcp(context);
  const changed = Promise.withResolvers<string>();
  const connection = await connectMcpAddress(
    { url: outside.url, fetch },
    { resourceChanged: (uri) => changed.resolve(uri) },
  );
  assert.equal(connection.isModern, true);
  assert.deepEqual(
    (await connection.tools()).map(({ name }) => name),
    ['read', 'write', 'delete'],
  );
  const read = { tool: 'read', input: { text: 'a' }, reads: true };
  assert.deepEqual(await connection.call(read), { text: 'The note a.', isError: false });

  const remove = { tool: 'delete', input: { text: 'a' }, reads: false };
  const asked = await connection.call(remove);
  const confirmed = 'confirming' in asked ? asked.confirming : undefined;
  assert.equal(confirmed?.question, 'Delete a?');
  // Only the read is recorded so far: the delete came back as a question before the tool did its
  // work.
  assert.equal(outside.calls.length, 1);
  // A yes to one call answers no other.
  const other = await connection.call({ ...remove, input: { text: 'b' }, confirmed });
  assert.equal('confirming' in other && other.confirming.question, 'Delete b?');
  assert.deepEqual(await connection.call({ ...remove, confirmed }), { text: 'Deleted.', isError: false });

  const { ended } = await connection.listen(['notes://today']);
  outside.changed('notes://today');
  // The change must arrive before the lines are cut, since `ended` settles with the very stream
  // that carries it.
  assert.equal(await changed.promise, 'notes://today');
  outside.cutLines();
  await ended;
  await connection.close();
});

test('a list that never ends is read no further than anybody could use, and a long answer whole', async () => {
  let sent = 0;
  const endless = withShortLists(async () => {
    const body = new ReadableStream({
      pull: (stream) => {
        sent += 1;
        if (sent <= 20) stream.enqueue(new Uint8Array(1024 * 1024));
        else stream.close();
      },
    });
    return new Response(body);
  });
  const asks = (method: string) => ({ method: 'POST', body: JSON.stringify({ method }) });
  const list = await endless('https://a.test/', asks('tools/list'));
  // The fetch itself resolves; the refusal comes while the body is read, before the tenth chunk of
  // 1 MiB is pulled.
  await assert.rejects(list.bytes(), { name: 'McpError', kind: 'refused' });
  assert.ok(sent < 10);
  // Both bodies share this counter. Left as it was, the second would close early and fall short of
  // its 20 chunks.
  sent = 0;
  const answer = await endless('https://a.test/', asks('tools/call'));
  assert.equal((await answer.bytes()).length, 20 * 1024 * 1024);
});

test('a change whose answer is lost is unknown, and is sent once', async (context) => {
  const outside = await outsideMcp(context);
  const connection = await connectMcpAddress({ url: outside.url, fetch });
  // The line breaks while the server handles the call, so it may have run. That makes a write
  // unknown, while a read is merely unreachable.
  outside.during = async () => outside.cutLines();
  const call = (tool: string) => connection.call({ tool, input: { text: 'a' }, reads: tool === 'read' });
  await assert.rejects(call('write'), IntegrationOutcomeUnknown);
  await assert.rejects(call('read'), { name: 'McpError', kind: 'unreachable' });
  const gone = new AbortController();
  outside.during = async () => gone.abort();
  const left = connection.call({ tool: 'write', input: { text: 'b' }, reads: false, signal: gone.signal });
  await assert.rejects(left, IntegrationOutcomeUnknown);
  // One entry for each call made, so neither a cut line nor an abort led to a second sending.
  assert.deepEqual(
    outside.calls.map(({ tool }) => tool),
    ['write', 'read', 'write'],
  );
  await connection.close();
});

test('a server of the first days answers on its one stream, and what waits as that breaks is unknown', async (context) => {
  const port = await freePort();
  const program = 'node_modules/@modelcontextprotocol/server-everything/dist/index.js';
  const server = spawn(process.execPath, [program, 'sse'], { env: { PORT: `${port}` }, stdio: 'pipe' });
  context.after(() => server.kill('SIGKILL'));
  // It says so once it listens.
  await once(server.stderr, 'data');
  const closed = Promise.withResolvers<void>();
  const connection = await until(() =>
    connectMcpAddress({ url: `http://127.0.0.1:${port}/sse`, fetch }, { closed: closed.resolve }).catch(
      () => undefined,
    ),
  );
  const echo = { tool: 'echo', input: { message: 'a' }, reads: true };
  assert.deepEqual(await connection.call(echo), { text: 'Echo: a', isError: false });
  const slow = { tool: 'trigger-long-running-operation', input: { duration: 3600, steps: 1 } };
  // The rejection is awaited only after the kill, but its handler is attached now, so it can't go
  // unhandled in between.
  const waiting = assert.rejects(connection.call({ ...slow, reads: false }), IntegrationOutcomeUnknown);
  await connection.call(echo);
  // The broken stream makes the connection close its transport, which fails the waiting call and
  // calls `closed`.
  server.kill('SIGKILL');
  await Promise.all([waiting, closed.promise]);
});
