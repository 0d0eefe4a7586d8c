/*
 * Serves the streaming model call of Bedrock over HTTPS on a loopback port. Each request is read
 * whole and recorded, then gets either a refusal as a JSON error or one fixed Claude message as a
 * binary event stream. Starting it also changes the certificates that the whole process trusts,
 * until the test's cleanup puts them back.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { EventStreamCodec } from '@smithy/core/event-streams';
import { fromUtf8, toUtf8 } from '@smithy/core/serde';
import { makeAuthority } from './authority.ts';

export interface BedrockRequest {
  readonly model: string;
  readonly authorization: string | undefined;
  readonly httpVersion: string;
  readonly headers: IncomingMessage['headers'];
  readonly body: Readonly<Record<string, unknown>>;
}

interface Refusal {
  readonly status: number;
  readonly name: string;
  readonly message?: string;
}

const codec = new EventStreamCodec(toUtf8, fromUtf8);

/** Bedrock's runtime on loopback, over TLS from an authority that this process trusts. */
export class StandInBedrock {
  /**
   * Refused requests are listed too, since recording comes before the decision.
   */
  readonly asked: BedrockRequest[] = [];
  /** The models that the account may use, by how their names end. */
  serves: readonly string[] = ['claude-opus-5-5', 'claude-haiku-5-5'];
  /**
   * While set, it answers every request, even for a model that is served.
   */
  refusal: Refusal | undefined;
  port = 0;

  static async start(
    t: { after(end: () => unknown): void },
    { isTrusted = true } = {},
  ): Promise<StandInBedrock> {
    const bedrock = new StandInBedrock();
    const authority = makeAuthority();
    const server = createServer(authority.serverFor('DNS:localhost', 'DNS:bedrock.corp', 'IP:127.0.0.1'));
    server.on('request', (request, response) => void bedrock.#serve(request, response));
    // Port 0 lets the system choose a free one, which is known only once the server listens.
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    bedrock.port = (server.address() as AddressInfo).port;
    const before = getCACertificates('default');
    // Setting the defaults replaces the whole list, so the earlier certificates are passed along.
    // Without this step, a client that checks certificates against the defaults turns the server
    // down.
    if (isTrusted) setDefaultCACertificates([...before, authority.pem]);
    t.after(() => {
      setDefaultCACertificates(before);
      // Closing alone would wait for connections that are still in use.
      server.closeAllConnections();
      server.close();
    });
    return bedrock;
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk);
    const { headers, httpVersion, url = '' } = request;
    // The model is URL-encoded in the path. Any other path gives an empty name, which no served
    // model matches, so it ends in the 400 below.
    const model = decodeURIComponent(/\/model\/([^/]+)\/invoke-with-response-stream$/.exec(url)?.[1] ?? '');
    const body = JSON.parse(Buffer.concat(chunks).toString('utf8'));
    this.asked.push({ model, authorization: headers.authorization, httpVersion, headers, body });
    // The whole name must match: "us.anthropic.claude-opus-5-5" is served by default, but
    // "claude-opus-5-5" without the prefix is not.
    const isServed = this.serves.some((id) => model === `us.anthropic.${id}`);
    const refusal =
      this.refusal ??
      (isServed ? undefined : { status: 400, name: 'ValidationException', message: 'no such model' });
    if (refusal) {
      // AWS clients take the kind of error from the x-amzn-errortype header, and the body carries
      // only the message.
      response.writeHead(refusal.status, {
        'content-type': 'application/json',
        'x-amzn-errortype': refusal.name,
      });
      response.end(JSON.stringify({ message: refusal.message ?? 'refused' }));
      return;
    }
    response.writeHead(200, { 'content-type': 'application/vnd.amazon.eventstream' });
    for (const event of ANSWER) response.write(frameOf(event));
    response.end();
  }
}

/**
 * One message in the order in which Claude streams it, with each entry sent as a frame of its own.
 * The closing counts, 12 tokens in and 4 out, agree with the usage told earlier in the stream.
 */
const ANSWER = [
  {
    type: 'message_start',
    message: {
      id: 'msg_1',
      type: 'message',
      role: 'assistant',
      model: 'claude',
      content: [],
      stop_reason: null,
      stop_sequence: null,
      usage: { input_tokens: 12, output_tokens: 1 },
    },
  },
  { type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } },
  { type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text: 'Aye, captain.' } },
  { type: 'content_block_stop', index: 0 },
  {
    type: 'message_delta',
    delta: { stop_reason: 'end_turn', stop_sequence: null },
    usage: { output_tokens: 4 },
  },
  { type: 'message_stop', 'amazon-bedrock-invocationMetrics': { inputTokenCount: 12, outputTokenCount: 4 } },
] as const;

/**
 * The event is wrapped twice: its JSON goes as base64 into the `bytes` field of a second JSON
 * object, which becomes the body of the binary frame. The headers mark it as an ordinary chunk
 * rather than an exception.
 */
function frameOf(event: object): Uint8Array {
  const text = (value: string) => ({ type: 'string' as const, value });
  return codec.encode({
    headers: {
      ':event-type': text('chunk'),
      ':content-type': text('application/json'),
      ':message-type': text('event'),
    },
    body: fromUtf8(JSON.stringify({ bytes: Buffer.from(JSON.stringify(event)).toString('base64') })),
  });
}
