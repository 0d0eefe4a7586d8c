/*
 * Checks the transport with real requests to small servers on the loopback address, so that
 * limits, redirects and aborts meet actual connections. Each test starts its own server through
 * `listen`, which also clears it away. Where a connection must be dropped, the test waits for the
 * server to see it close. The last test needs no network: it builds a gRPC-Web answer byte by byte
 * and decodes it.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import {
  bytesAt,
  floatAt,
  ProtoDecodeError,
  readGrpcWebResponse,
  scanProtobuf,
  timestampAt,
  varintAt,
} from './grpcWeb.ts';
import { BODY_LIMIT_BYTES, createQuotaHttp } from './quotaHttp.ts';

const http = createQuotaHttp(fetch);

async function listen(
  t: TestContext,
  answer: (request: IncomingMessage, response: ServerResponse) => unknown,
): Promise<string> {
  const server = createServer((request, response) => void answer(request, response));
  // Port 0 lets the system choose a free one, which is read back for the returned address.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => {
    // Some tests leave answers unfinished, and `close` alone would wait for their connections.
    server.closeAllConnections();
    server.close();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test('an answer comes whole, as JSON or as bytes', async (t) => {
  // A POST gets its own body back, anything else its authorization header as JSON, so one server
  // shows that both went out unchanged.
  const url = await listen(t, async (request, response) => {
    const { method, headers } = request;
    response.writeHead(200, { 'Retry-After': '12', 'Grpc-Status': '0' });
    response.end(method === 'POST' ? await buffer(request) : JSON.stringify({ said: headers.authorization }));
  });
  const answer = await http(url, { headers: { authorization: 'Bearer k' } });
  assert.deepEqual([answer.status, answer.json, answer.retryAfter], [200, { said: 'Bearer k' }, '12']);
  assert.equal('bytes' in answer, false);
  const body = new Uint8Array([0, 0, 0, 0, 0]);
  const raw = await http(url, { method: 'POST', body, responseType: 'bytes' });
  assert.deepEqual([[...(raw.bytes ?? [])], raw.headers['grpc-status']], [[...body], '0']);
  assert.equal('json' in raw, false);
});

test('a body past its limit is never read to its end, and one at the limit is', async (t) => {
  const cutOff = Promise.withResolvers<void>();
  const url = await listen(t, (request, response) => {
    // The path gives the size of the answer in bytes; 0 stands for one that never ends.
    const size = Number(request.url?.slice(1));
    // The two quotes count towards the size, so the parsed string is two characters shorter than
    // the body.
    if (size > 0) return response.end(`"${'x'.repeat(size - 2)}"`);
    // Two of these pass the limit by two bytes: 524,289 twice is 1,048,578. The stream declares no
    // length, so only counting the chunks as they come can stop it.
    const chunk = Buffer.alloc(BODY_LIMIT_BYTES / 2 + 1);
    response.on('close', () => cutOff.resolve());
    const more = () => {
      // Writes on only when the last chunk has been handled, and stops once the client has hung
      // up.
      if (!response.destroyed) response.write(chunk, () => setImmediate(more));
    };
    more();
  });
  const whole = await http(`${url}/${BODY_LIMIT_BYTES}`);
  assert.equal(String(whole.json).length, BODY_LIMIT_BYTES - 2);
  const wide = await http(`${url}/${4 * BODY_LIMIT_BYTES}`, { limitBytes: 8 * BODY_LIMIT_BYTES });
  assert.equal(String(wide.json).length, 4 * BODY_LIMIT_BYTES - 2);
  // One byte too many is refused by its declared length, before any of the body is read.
  await assert.rejects(http(`${url}/${BODY_LIMIT_BYTES + 1}`), { failure: 'oversized' });
  await assert.rejects(http(`${url}/0`), { failure: 'oversized' });
  // Settles only if the client really dropped the endless answer; otherwise the test would hang
  // here.
  await cutOff.promise;
});

test('a failure says what kind it is, and a request that is given up frees its connection', async (t) => {
  let reached = 0;
  const other = await listen(t, (_, response) => {
    reached += 1;
    response.end('{}');
  });
  const closed = Promise.withResolvers<void>();
  const url = await listen(t, (request, response) => {
    if (request.url === '/moved') return response.writeHead(307, { location: other }).end();
    response.on('close', () => closed.resolve());
    // Sends the start of a body and no end, so the abort below strikes while the body is being
    // read.
    response.write('{"never":');
  });
  await assert.rejects(http(`${url}/moved`, { headers: { authorization: 'Bearer k' } }), {
    failure: 'network',
  });
  // The redirect is an error in itself, so the second server must not see a single request.
  assert.equal(reached, 0, 'no credential goes where a vendor points');
  await assert.rejects(http('http://127.0.0.1:9'), { failure: 'network' });
  await assert.rejects(http(''), { failure: 'network' });
  // The transport's own time limit has not passed here. The failure is a timeout only because of
  // the code in the error's cause.
  const late = createQuotaHttp(async () => {
    throw new TypeError('fetch failed', { cause: { code: 'UND_ERR_CONNECT_TIMEOUT' } });
  });
  await assert.rejects(late(url), { failure: 'timeout' });

  const stop = new AbortController();
  const asked = http(url, { signal: stop.signal });
  // The short delay gives the request time to reach the server, so that there is a connection to
  // free.
  setTimeout(() => stop.abort(), 20);
  await assert.rejects(asked, { failure: 'aborted' });
  await closed.promise;
});

test('gRPC-Web frames and protobuf fields are read, and broken ones refused', () => {
  // Each field starts with its number times eight plus its wire type: 0x08 is field 1 as a varint.
  // A varint holds seven bits a byte, lowest first, so 0x96 0x01 is 22 + 1 × 128 = 150.
  const message = Buffer.from([
    ...[0x08, 0x96, 0x01], // 1: 150
    ...[0x15, 0x00, 0x00, 0x20, 0x41], // 2: 10 as a float
    ...[0x1a, 0x02, 0x68, 0x69], // 3: "hi"
    ...[0x22, 0x05, 0x08, 0x0a, 0x10, 0xc0, 0x3e], // 4: 10 s and 8,000 ns
  ]);
  const trailer = Buffer.from('Grpc-Status: 0\r\n');
  // A frame is one flag byte, four bytes of length with the highest first, then the content. Flag
  // 128 marks the trailers. Both lengths here fit into the last byte.
  const body = Buffer.concat([
    Buffer.from([0, 0, 0, 0, message.length]),
    message,
    Buffer.from([128, 0, 0, 0, trailer.length]),
    trailer,
  ]);
  const { messages, trailers } = readGrpcWebResponse(body);
  assert.deepEqual(trailers, { 'grpc-status': '0' });
  const fields = scanProtobuf(messages[0] ?? new Uint8Array());
  // The time comes out in milliseconds: 10 s make 10,000, and the 8,000 ns are too little to show.
  assert.deepEqual(
    [
      varintAt(fields, 1),
      floatAt(fields, 2),
      Buffer.from(bytesAt(fields, 3) ?? []).toString(),
      timestampAt(fields, 4),
    ],
    [150, 10, 'hi', 10_000],
  );
  // A field that is absent and one of another wire type both read as undefined; neither throws.
  assert.deepEqual([varintAt(fields, 9), floatAt(fields, 1)], [undefined, undefined]);
  // Without its last byte a frame, or a field, is shorter than the length it declares.
  assert.throws(() => readGrpcWebResponse(body.subarray(0, -1)), ProtoDecodeError);
  assert.throws(() => scanProtobuf(message.subarray(0, -1)), ProtoDecodeError);
});
