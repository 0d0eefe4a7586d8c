import assert from 'node:assert/strict';
import { createServer, type IncomingMessage, type RequestListener } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { makeAuthority } from '../../../../test/standins/authority.ts';
import type { CustomApiFailureCategory } from '../../../shared/customApiFailure.ts';
import type { CustomApiMode } from '../../../shared/records/customApi.ts';
import { approvedCustomApiCertificates, reviewCustomApiCertificates } from './certificates.ts';
import { CustomApiError } from './customApiError.ts';
import { classifyCustomApiAddresses } from './destination.ts';
import { assertLiteralBearerKey } from './literalKey.ts';
import {
  CHECK_BODY_LIMIT_BYTES,
  CUSTOM_API_LIMITS,
  type CustomApiAround,
  type CustomApiTransportOptions,
  createCustomApiTransport,
} from './transport.ts';

/**
 * The body is kept as text because the request's stream can be read only once, and `startServer`
 * has already read it.
 */
type Heard = Pick<IncomingMessage, 'method' | 'url' | 'headers'> & { readonly body: string };

/**
 * Listens on a free port that the system picks and notes a request only after its body has arrived
 * in full, so `heard` is complete by the time `answer` runs. The requests stay in order of
 * arrival.
 */
async function startServer(t: TestContext, answer: RequestListener, tls?: { cert: string; key: string }) {
  const heard: Heard[] = [];
  const listener: RequestListener = async (request, response) => {
    const { method, url, headers } = request;
    heard.push({ method, url, headers, body: await text(request) });
    answer(request, response);
  };
  const server = tls ? createSecureServer(tls, listener) : createServer(listener);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  t.after(() => server.close());
  // Some answers are left open on purpose, and `close` alone would wait for them.
  t.after(() => server.closeAllConnections());
  return { heard, port: (server.address() as AddressInfo).port };
}

const json: RequestListener = (_, response) => {
  response.setHeader('content-type', 'application/json').end('{"data":[]}');
};
/**
 * Sends eight bytes and never ends the answer, so a reader gets one chunk and then silence.
 */
const event: RequestListener = (_, response) => {
  response.setHeader('content-type', 'text/event-stream');
  response.write(': here\n\n');
};

const KEY = { kind: 'bearer', key: 'sk-harbour' } as const;
const NO_KEY = { kind: 'local-no-key' } as const;

/**
 * By default a local connection with a bearer key. `rest` is spread last, so a `baseUrl` in it
 * replaces the one built from `port`; callers that bring their own pass 0.
 */
function transportTo(
  port: number,
  rest: Partial<CustomApiTransportOptions> = {},
  around: CustomApiAround = {},
) {
  return createCustomApiTransport(
    { baseUrl: `http://localhost:${port}/v1`, mode: 'local', credential: KEY, ...rest },
    around,
  );
}

/**
 * Besides the category, it requires that the error has no `cause`. Otherwise the words of a server
 * or the reason of an abort could travel on with it.
 */
function fails(work: Promise<unknown>, category: CustomApiFailureCategory): Promise<void> {
  return assert.rejects(work, (error) => {
    assert(error instanceof CustomApiError);
    assert.equal(error.category, category);
    assert.equal(error.cause, undefined);
    return true;
  });
}

/**
 * The body is a generator that does nothing until it is read, so a failure within an answer shows
 * only when somebody drains it.
 */
async function all(body: AsyncIterable<Uint8Array>): Promise<void> {
  for await (const _ of body);
}

test('a name is asked for once, and its addresses are tried in their order', async (t) => {
  const server = await startServer(t, json);
  const asked: string[] = [];
  const resolve = async (host: string) => {
    asked.push(host);
    return ['::1', '127.0.0.1'];
  };
  const transport = transportTo(server.port, {}, { resolve });
  assert.deepEqual(await (await transport.request('models')).json(), { data: [] });
  const [{ method, url, headers } = assert.fail('nothing arrived'), ...others] = server.heard;
  assert.deepEqual([method, url, headers.host], ['GET', '/v1/models', `localhost:${server.port}`]);
  assert.deepEqual([headers.authorization, others, asked], ['Bearer sk-harbour', [], ['localhost']]);
});

test('each way to sign in reaches the server as it was saved, and never beside another', async (t) => {
  const server = await startServer(t, json);
  // Sends one POST with a fresh transport and returns the two headers that can carry a credential,
  // as the server saw them. `undefined` in one place shows that the other header went alone.
  const sent = async (rest: Partial<CustomApiTransportOptions>) => {
    await transportTo(server.port, rest).request('responses', { model: 'm' });
    const { method, body, headers } = server.heard.at(-1) ?? assert.fail('nothing arrived');
    assert.deepEqual([method, body], ['POST', '{"model":"m"}']);
    return [headers.authorization, headers['x-api-key']];
  };
  const basic = { name: 'Authorization', value: 'Basic aGFyYm91cg==', secret: true };
  // Text that a shell would expand. It has to arrive unchanged, since a saved key is sent
  // literally.
  const strange = '$(cat ~/.ssh/id) !!';
  assert.deepEqual(await sent({ credential: NO_KEY }), [undefined, undefined]);
  // An `Authorization` header of the captain's own is allowed only because the connection has no
  // key; beside the bearer key the same header is refused below.
  assert.deepEqual(await sent({ credential: NO_KEY, headers: [basic] }), [basic.value, undefined]);
  assert.deepEqual(await sent({ credential: { kind: 'bearer', key: strange } }), [
    `Bearer ${strange}`,
    undefined,
  ]);
  assert.deepEqual(await sent({ anthropic: true }), [undefined, 'sk-harbour']);
  // These fail while the transport is being created, before any request: a second credential, a
  // header that belongs to the connection, a line break that would smuggle in another header, and
  // a scheme that isn't web.
  const refused: readonly Partial<CustomApiTransportOptions>[] = [
    { headers: [basic] },
    { headers: [{ name: 'Host', value: 'elsewhere' }] },
    { headers: [{ name: 'X-Team', value: 'a\r\nx-other: b' }] },
    { baseUrl: 'file:///etc/passwd' },
  ];
  for (const rest of refused) assert.throws(() => transportTo(server.port, rest), CustomApiError);
  for (const key of ['', ' a', 'a ', 'a\nb', 'a\tb', 'a\0', 'ключ', 'a'.repeat(8_193)]) {
    assert.throws(() => assertLiteralBearerKey(key), CustomApiError);
  }
  // The longest key that passes; the list above ends with one character more.
  assertLiteralBearerKey('a'.repeat(8_192));
});

test('a name that leads elsewhere, now or at the next request, gets nothing', async (t) => {
  const server = await startServer(t, json);
  const cases: readonly (readonly [CustomApiMode, boolean, readonly string[]])[] = [
    ['public', false, ['127.0.0.1']],
    ['private', false, ['127.0.0.1', '10.0.0.1']],
    ['public', true, ['198.18.0.42', '127.0.0.1']],
    ['public', true, ['169.254.169.254']],
    ['public', true, ['::ffff:127.0.0.1']],
    ['public', true, ['64:ff9b::a9fe:a9fe']],
    ['local', false, []],
  ];
  for (const [mode, exception, addresses] of cases) {
    const transport = transportTo(server.port, { mode, exception }, { resolve: async () => addresses });
    await fails(transport.request('models'), 'destination');
  }
  // The host is an address already, and Node calls no lookup for those, so the check has to hold
  // without one.
  await fails(
    transportTo(0, { baseUrl: `http://127.0.0.1:${server.port}`, mode: 'public' }).request('m'),
    'destination',
  );
  // One answer for each request: the first fits the local mode, the second doesn't.
  const answers = [['127.0.0.1'], ['10.0.0.1']];
  const moving = transportTo(server.port, {}, { resolve: async () => answers.shift() ?? [] });
  // An answer that was read to its end could leave its line open, to where the name led before.
  await (await moving.request('models')).json();
  await fails(moving.request('models'), 'destination');
  // Counts for the whole test: only the first request of `moving` arrived, and none from the cases
  // before it.
  assert.equal(server.heard.length, 1);
  assert.equal(classifyCustomApiAddresses(['100.64.0.9', 'fd00::5']), 'private');
  // A public and a private address together have no common class.
  assert.equal(classifyCustomApiAddresses(['1.1.1.1', '10.0.0.1']), undefined);
});

test('a redirect is not followed, so that the key stays where it was sent', async (t) => {
  const elsewhere = await startServer(t, json);
  // A 307 asks the client to repeat the same request at the new place, which would take the key
  // along.
  const server = await startServer(t, (_, response) => {
    response.writeHead(307, { location: `http://localhost:${elsewhere.port}/v1/models` }).end();
  });
  await fails(transportTo(server.port).request('models'), 'redirected');
  assert.deepEqual([server.heard.length, elsewhere.heard.length], [1, 0]);
});

test('a refusal is told by its kind and never in the words of the server', async (t) => {
  // Status, content type, body and the expected category. The two answers with 400 differ only in
  // their text, and a 200 with a web page counts as malformed, not as success.
  const answers: readonly (readonly [number, string, string, CustomApiFailureCategory])[] = [
    [401, 'application/json', 'your key sk-harbour', 'key-rejected'],
    [403, 'application/json', '{}', 'access-refused'],
    [400, 'application/json', '{"error":"maximum context length is 4096 tokens"}', 'context-limit'],
    [400, 'application/json', '{"error":"unknown field stream_options"}', 'refused'],
    [500, 'text/html', '<h1>Oh</h1>', 'server-fault'],
    [200, 'text/html', '<h1>Sign in</h1>', 'malformed'],
  ];
  for (const [status, type, body, category] of answers) {
    const server = await startServer(t, (_, response) => {
      response.writeHead(status, { 'content-type': type }).end(body);
    });
    await fails(transportTo(server.port).request('models'), category);
    // Even a 401 brings no second request here, since only the token of a command can be renewed.
    assert.equal(server.heard.length, 1);
  }
});

test('a check reads one mebibyte and not a byte more', async (t) => {
  const sizes = [CHECK_BODY_LIMIT_BYTES, CHECK_BODY_LIMIT_BYTES + 1];
  const server = await startServer(t, (_, response) => {
    // The two quotes count as well, so the body has exactly the wanted size: 1,048,574 letters
    // make 1,048,576 bytes.
    response.setHeader('content-type', 'application/json').end(`"${'a'.repeat((sizes.shift() ?? 0) - 2)}"`);
  });
  const transport = transportTo(server.port);
  assert.equal(String(await (await transport.request('models')).json()).length, CHECK_BODY_LIMIT_BYTES - 2);
  // The request itself succeeds, because the size is counted while the body is read.
  await fails((await transport.request('models')).json(), 'oversized');
});

test('a request ends when its caller wants that, when the connection closes, or when nothing comes', async (t) => {
  const silent = await startServer(t, () => {});
  const talking = await startServer(t, event);
  const limits = { ...CUSTOM_API_LIMITS, turnIdleMs: 60 };
  const turn = { generation: 'turn' } as const;
  // Nothing arrives here, so `request` itself rejects. With the talking server the head arrives in
  // time, and the silence is met while reading the body.
  await fails(transportTo(silent.port, turn, { limits }).request('chat'), 'stalled');
  const begun = await transportTo(talking.port, turn, { limits }).request('chat');
  await fails(all(begun.body), 'stalled');
  // One byte less than the eight that the server sends.
  const brief = { limits: { ...CUSTOM_API_LIMITS, turnBytes: 7 } };
  await fails(all((await transportTo(talking.port, turn, brief).request('chat')).body), 'oversized');
  // The resolver never settles, so its own limit of 30 ms ends the request long before the limit
  // of a check.
  const nobody = { limits: { ...limits, resolveMs: 30 }, resolve: () => new Promise<never>(() => {}) };
  await fails(transportTo(silent.port, {}, nobody).request('models'), 'timeout');

  // With the usual limits, so that silence can't end these two requests before the abort and the
  // close do.
  const transport = transportTo(talking.port, turn);
  const caller = new AbortController();
  const read = all((await transport.request('chat', {}, caller.signal)).body);
  const other = all((await transport.request('chat')).body);
  // Ends only the request that was given this signal; `other` goes on until the transport closes.
  // The reason given here must not reach the error, which `fails` checks through `cause`.
  caller.abort(new Error('secret reason'));
  await fails(read, 'cancelled');
  transport.close();
  await fails(other, 'closed');
  // A closed transport stays closed.
  await fails(transport.request('chat'), 'closed');
});

test("an organisation's own authority is trusted where it was approved, beside the known ones", async (t) => {
  const authority = makeAuthority();
  const { cert, key } = authority.serverFor('DNS:localhost', 'DNS:models.corp');
  const server = await startServer(t, json, { cert, key });
  const [view] = reviewCustomApiCertificates(authority.pem);
  assert.match(view?.subject ?? '', /^CN=Harbour CA/);
  // Thirty-two bytes in hexadecimal with colons between them: 31 pairs with a colon and a last one
  // without.
  assert.match(view?.fingerprint ?? '', /^(?:[0-9A-F]{2}:){31}[0-9A-F]{2}$/);
  const fingerprints = [view?.fingerprint ?? ''];
  const certificates = approvedCustomApiCertificates(authority.pem, fingerprints, 'private');
  const secure = { baseUrl: `https://localhost:${server.port}` };
  // The same server without the approved authority, which shows that the next request succeeds
  // because of `certificates`.
  await fails(transportTo(0, secure).request('models'), 'certificate');
  await (await transportTo(0, { ...secure, certificates }).request('models')).json();
  // The names serve as messages when an assertion fails. `unreadable` loses the first twenty
  // characters of the encoded data, and `too long` is the valid text padded with spaces, so only
  // its length is at fault.
  const refusedTexts = {
    'a key beside it': `${authority.pem}\n${authority.key}`,
    'a server': cert,
    twice: `${authority.pem}${authority.pem}`,
    unreadable: authority.pem.replace(/\n.{20}/, '\n'),
    'no certificate': 'hello',
    'too long': authority.pem.padEnd(65_537),
  };
  for (const [name, pem] of Object.entries(refusedTexts)) {
    assert.throws(() => reviewCustomApiCertificates(pem), CustomApiError, name);
  }
  // A fingerprint that doesn't match is refused, and so is the right one in a mode other than
  // `private`.
  for (const [prints, mode] of [
    [['AA'], 'private'],
    [fingerprints, 'public'],
    [fingerprints, 'local'],
  ] as const) {
    assert.throws(() => approvedCustomApiCertificates(authority.pem, prints, mode), CustomApiError);
  }
});
