/*
 * Tests the way a client's cost exports travel from an HTTP request to a session's charges. Export
 * bodies are built by hand, byte by byte, then posted to a running receiver or forwarded to two
 * local collectors, one over HTTP and one over gRPC. The last two tests run whole turns in a
 * simulated client world and look at the usage that the turn_end events carry. What is opened here
 * is closed through the test context's hooks, so a failed assertion does not leave a port
 * listening.
 */
import assert from 'node:assert/strict';
import { createServer, type IncomingHttpHeaders } from 'node:http';
import { createServer as createHttp2Server, type ServerHttp2Stream } from 'node:http2';
import type { AddressInfo, Server } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { startClaudeWorld } from '../../../../test/standins/claude/claudeWorld.ts';
import type { ClaudeCallCost } from './callCost.ts';
import { ClaudeReportForward, companyCollector } from './companyCollector.ts';
import { CLAUDE_COST_REPORT_BODY_MAX, ClaudeCostReports } from './costReports.ts';

/**
 * Both collectors push into one list, so an entry's index follows the order in which the reports
 * were sent.
 */
interface Received {
  readonly path: string;
  readonly headers: IncomingHttpHeaders;
  readonly body: Buffer;
}

/**
 * Port 0 lets the system choose a free port, which is known only once the server listens; the
 * address must not be read before that.
 */
async function listen(t: TestContext, server: Server): Promise<string> {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  t.after(() => server.close());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/** A field of the protocol's binary form: its number, its kind, and its bytes with their length before them. */
function field(number: number, value: string | Buffer): Buffer {
  const bytes = Buffer.from(value);
  // Two length bytes of seven bits each reach no further than 0x3fff.
  assert(bytes.length < 0x4000);
  // A length from 128 up takes two bytes, the low seven bits first: 300 becomes 0xac, 0x02.
  const length = bytes.length < 0x80 ? [bytes.length] : [(bytes.length & 0x7f) | 0x80, bytes.length >> 7];
  // The low three bits of the tag hold the kind, 2 for bytes with a length, so field 6 has the tag
  // 50. The tag is one byte here, which suits field numbers up to 15.
  return Buffer.concat([Buffer.from([(number << 3) | 2, ...length]), bytes]);
}

function costRecord(sessionId: string, requestId: string): Buffer {
  // One byte for the tag and eight for the number; kind 1 has a fixed size and carries no length.
  const double = Buffer.alloc(9);
  double.writeUInt8((4 << 3) | 1);
  double.writeDoubleLE(0.25, 1);
  // Text, integer and double each appear once or more, so every branch of the value reader is
  // used. The integer is 300: 0x2c plus 2 << 7.
  const values: readonly (readonly [string, Buffer])[] = [
    ['session.id', field(1, sessionId)],
    ['event.name', field(1, 'api_request')],
    ['request_id', field(1, requestId)],
    ['model', field(1, 'claude-opus-5-5')],
    ['input_tokens', Buffer.from([3 << 3, 0xac, 0x02])],
    ['cost_usd', double],
  ];
  const attributes = values.map(([key, value]) => field(6, Buffer.concat([field(1, key), field(2, value)])));
  // Wrapped from the inside out: the record, its scope, its resource. The reader follows the same
  // numbers back as 1, 2, 2.
  return field(1, field(2, field(2, Buffer.concat(attributes))));
}

test('a report in the binary form reaches the session it names, and nobody else can report', async (t) => {
  const reports = new ClaudeCostReports();
  const costs: ClaudeCallCost[] = [];
  const { env, end } = await reports.subscribe({
    sessionId: 's1',
    onCost: (cost) => costs.push(cost),
    log: () => {},
  });
  t.after(end);
  const address = env.OTEL_EXPORTER_OTLP_LOGS_ENDPOINT ?? '';
  assert(address.startsWith('http://127.0.0.1:'));
  const post = async (url: string, body: Buffer) => {
    const headers = { 'content-type': 'application/x-protobuf' };
    return (await fetch(url, { method: 'POST', headers, body: new Uint8Array(body) })).status;
  };
  assert.equal(await post(address, costRecord('s1', 'r1')), 200);
  // A record of another session is well formed and gets a 200; it is passed over without a charge,
  // as the final list shows.
  assert.equal(await post(address, costRecord('another', 'r2')), 200);
  // The pattern covers the port and the key behind it, so only the key changes and the rest of the
  // path stays valid.
  assert.equal(
    await post(
      address.replace(/:\d+\/[^/]+/, (start) => `${start}x`),
      costRecord('s1', 'r3'),
    ),
    404,
  );
  assert.equal(await post(address, Buffer.alloc(CLAUDE_COST_REPORT_BODY_MAX + 1)), 413);
  // 0xff announces a further byte that never comes, so the parser throws and the receiver answers
  // 400.
  assert.equal(await post(address, Buffer.from([0xff])), 400);
  assert.deepEqual(costs, [{ requestId: 'r1', model: 'claude-opus-5-5', cost: 0.25, input: 300 }]);
});

test("a company's collector gets every report as the client would have sent it", async (t) => {
  const received: Received[] = [];
  const http = await listen(
    t,
    createServer(async (request, response) => {
      received.push({ path: request.url ?? '', headers: request.headers, body: await buffer(request) });
      response.end();
    }),
  );
  const grpc = await listen(
    t,
    createHttp2Server().on('stream', async (stream: ServerHttp2Stream, headers) => {
      received.push({ path: String(headers[':path']), headers, body: await buffer(stream) });
      // A gRPC status travels in trailers; without this option the stream would end before they
      // could be sent.
      stream.respond({ ':status': 200, 'content-type': 'application/grpc' }, { waitForTrailers: true });
      stream.on('wantTrailers', () => stream.sendTrailers({ 'grpc-status': '0' }));
      stream.end();
    }),
  );
  const env = {
    CLAUDE_CODE_ENABLE_TELEMETRY: '1',
    OTEL_LOGS_EXPORTER: 'otlp',
    OTEL_METRICS_EXPORTER: 'otlp',
    OTEL_EXPORTER_OTLP_PROTOCOL: 'http/protobuf',
    OTEL_EXPORTER_OTLP_ENDPOINT: http,
    OTEL_EXPORTER_OTLP_METRICS_PROTOCOL: 'grpc',
    OTEL_EXPORTER_OTLP_METRICS_ENDPOINT: grpc,
    OTEL_EXPORTER_OTLP_HEADERS: 'Authorization=Bearer%20company',
  };
  // The headers come from two sources, the percent-encoded variable and the JSON that the helper
  // command prints, and both must arrive at both collectors.
  const collector = companyCollector({ env, otelHeadersHelper: `echo '{"x-team":"heron"}'` }, {});
  assert(typeof collector === 'object');
  const forward = new ClaudeReportForward(collector);
  const body = costRecord('s1', 'r1');
  await forward.send('logs', body);
  await forward.send('metrics', body);
  assert.deepEqual(
    received.map(({ path, headers }) => [path, headers.authorization, headers['x-team']]),
    [
      ['/v1/logs', 'Bearer company', 'heron'],
      ['/opentelemetry.proto.collector.metrics.v1.MetricsService/Export', 'Bearer company', 'heron'],
    ],
  );
  assert.deepEqual(received[0]?.body, body);
  // gRPC puts five bytes before a message, a compression flag and a four-byte length; the report
  // itself follows unchanged.
  assert.deepEqual(received[1]?.body.subarray(5), body);

  assert.equal(companyCollector({ env: { ...env, OTEL_METRICS_EXPORTER: 'prometheus' } }, {}), 'client-only');
  assert.equal(companyCollector({}, {}), undefined);
});

test('a session charges its requests as they are reported, and each of them once', async (t) => {
  const { crewmate, server } = await startClaudeWorld(t, {}, { costReportingAllowed: () => true });
  const { session, events } = await crewmate();
  server.answer(
    { calls: [{ name: 'Bash', args: { command: 'true' } }], usage: { input: 100, output: 10 } },
    { text: 'Done.', usage: { input: 200, output: 20 } },
  );
  await session.prompt('work');
  const ends = events.flatMap((event) => (event.type === 'turn_end' ? [event.usage?.input] : []));
  // The two requests are charged 100 and 200 as they are reported. The last turn_end has no usage,
  // since adding the turn's totals there would charge them again.
  assert.deepEqual(ends, [100, 200, undefined]);
  assert.deepEqual(events.at(-1), { type: 'turn_closed', text: 'Done.' });
});

test('a receiver that cannot run leaves the turn as it is without one', async (t) => {
  const costReports = new ClaudeCostReports();
  // Replaced on the instance, so the failure is certain and does not depend on the ports of the
  // machine.
  costReports.subscribe = async () => {
    throw new Error('No port.');
  };
  const { crewmate, server, log } = await startClaudeWorld(
    t,
    {},
    { costReports, costReportingAllowed: () => true },
  );
  const { session, events } = await crewmate();
  server.answer({ text: 'Done.', usage: { input: 200, output: 20 } });
  await session.prompt('work');
  const ends = events.flatMap((event) => (event.type === 'turn_end' ? [event.usage?.input] : []));
  // Without reports the charge comes with the end of the turn, and the failure costs one line in
  // the log.
  assert.deepEqual(ends, [200]);
  assert.deepEqual(log, ['costs are not reported: Error: No port.']);
});
