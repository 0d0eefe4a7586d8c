/*
 * Runs `checkedFetch` against a served origin to show which requests leave, how each failure is
 * named and when a connection ends. A made-up resolver decides where a host's name leads, so the
 * address check can be tried without real name lookups. What the server heard is compared too,
 * since a refused request must never arrive there.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { servedFetch } from '../../../test/standins/servedFetch.ts';
import { CheckedFetchError, checkedFetch, type Reach } from './checkedFetch.ts';

test('a request goes only where it may, and nothing leads it on', async (context) => {
  const heard: string[] = [];
  const { origin } = await servedFetch(context, async (request) => {
    const { pathname } = new URL(request.url);
    heard.push(`${request.method} ${pathname} ${await request.text()}`);
    if (pathname === '/moved') return Response.redirect(`${origin}/elsewhere`, 307);
    if (pathname === '/cut') return new Response(ReadableStream.from(cutOff()));
    return Response.json({ ok: true }, { headers: { 'x-said': 'yes' } });
  });
  const { port } = new URL(origin);
  const failureOf = async (address: string, reach: Reach, at: readonly string[]) => {
    try {
      const fetch = checkedFetch({ reach, resolve: async () => at });
      const answer = await fetch(address, { method: 'POST', body: 'a' });
      // The body has to be read as well: `/cut` answers with a good status first and fails only
      // while its body is streamed.
      await answer.text();
      return answer.status;
    } catch (error) {
      return error instanceof CheckedFetchError ? error.failure : error;
    }
  };
  const named = `http://service.test:${port}`;
  for (const [address, reach, at, expected] of [
    [named, 'local', ['127.0.0.1'], 200],
    [origin, 'local', [], 200],
    [named, 'private', ['127.0.0.1'], 'address'],
    [named, 'public', ['127.0.0.1'], 'address'],
    [origin, 'public', [], 'address'],
    ['https://service.test', 'public', ['10.0.0.1'], 'address'],
    ['https://service.test', 'local', ['169.254.169.254'], 'address'],
    ['https://service.test', 'public', ['1.1.1.1', '127.0.0.1'], 'address'],
    // In the open over the internet.
    ['http://service.test', 'local', ['1.1.1.1'], 'address'],
    ['http://a:b@service.test', 'local', ['127.0.0.1'], 'address'],
    ['file:///etc/passwd', 'local', [], 'address'],
    ['http://127.0.0.1:1', 'local', [], 'unreachable'],
    [`${origin}/moved`, 'local', [], 'redirected'],
    [`${origin}/cut`, 'local', [], 'dropped'],
  ] as const) {
    assert.equal(await failureOf(address, reach, at), expected, `${address} ${reach} ${at}`);
  }
  // Just the two allowed calls, the redirect and the cut answer arrived, each once: no refused
  // request was sent, and `/elsewhere` was not followed.
  assert.deepEqual(heard, ['POST / a', 'POST / a', 'POST /moved a', 'POST /cut a']);
  const key = 'secret\nkey';
  const refused = checkedFetch({ reach: 'local' })(origin, { headers: { authorization: key } });
  // The line break makes the header invalid, and the platform's error may quote its value, so
  // neither the stack nor the cause may carry it on.
  await assert.rejects(refused, (error: Error) => !`${error.stack}${error.cause}`.includes('secret'));
});

test('a request ends with its signal, before and within its answer', async (context) => {
  const { origin } = await servedFetch(context, ({ url }) =>
    url.endsWith('/never') ? new Promise(() => {}) : new Response(ReadableStream.from(endless())),
  );
  for (const path of ['/never', '/endless']) {
    const end = new AbortController();
    const fetch = checkedFetch({ reach: 'local', signal: end.signal });
    const answer = fetch(`${origin}${path}`).then((response) => response.text());
    setImmediate(() => end.abort(new Error('enough')));
    // The caller gets the signal's own reason, not a `CheckedFetchError` that wraps it.
    await assert.rejects(answer, { message: 'enough' });
  }
});

test('an answer that nobody reads lets its line go once it is cancelled', async (context) => {
  const left = Promise.withResolvers<void>();
  const { origin } = await servedFetch(context, ({ signal }) => {
    signal.addEventListener('abort', () => left.resolve());
    return new Response(ReadableStream.from(endless()));
  });
  const answer = await checkedFetch({ reach: 'local' })(origin);
  await answer.body?.cancel();
  // Resolves only when the server sees its request aborted; a line left open would keep the test
  // waiting here.
  await left.promise;
});

async function* cutOff() {
  yield Buffer.from('half of ');
  throw new Error('cut');
}

async function* endless() {
  yield Buffer.from('more');
  // Never settles, so the body neither ends nor fails by itself.
  await new Promise(() => {});
}
