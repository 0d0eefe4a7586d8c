/*
 * Sends one request to the model and puts its streamed answer back together. Each event goes to
 * the caller as it arrives, while text and tool input are gathered block by block; the whole
 * answer is returned once the stream has closed. An HTTP error becomes an `ApiError` with its
 * status, which the conversation turns into a named failure. The price is worked out from the
 * token counts alone, and both the conversation's totals and the cost report use it.
 */
import { Readable } from 'node:stream';
import { readLines } from '../../../src/core/common/lineReader.ts';

export interface ContentBlock {
  readonly type: string;
  readonly text?: string;
  readonly id?: string;
  readonly name?: string;
  readonly input?: Readonly<Record<string, unknown>>;
}

export interface ModelAnswer {
  readonly requestId: string;
  readonly content: readonly ContentBlock[];
  readonly usage: { readonly input: number; readonly output: number };
}

/** The provider answered with an error. */
export class ApiError extends Error {
  readonly status: number;

  constructor(status: number, words: string) {
    super(`API Error: ${status} ${words}`);
    this.status = status;
  }
}

interface StreamedEvent {
  readonly type: string;
  readonly message?: { readonly usage: { readonly input_tokens: number } };
  readonly content_block?: ContentBlock;
  readonly delta?: { readonly type?: string; readonly text?: string; readonly partial_json?: string };
  readonly usage?: { readonly output_tokens: number };
}

/** Asks the model at `ANTHROPIC_BASE_URL`, and hands on each event of its answer as it comes. */
export async function askModel(
  body: object,
  signal: AbortSignal,
  onEvent: (event: StreamedEvent) => void,
): Promise<ModelAnswer> {
  const response = await fetch(`${process.env.ANTHROPIC_BASE_URL}/v1/messages`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ ...body, stream: true }),
    signal,
  });
  // Thrown before any event is handed on, with the response's body as the words.
  if (!response.ok || response.body === null) throw new ApiError(response.status, await response.text());
  const content: { block: ContentBlock; text: string }[] = [];
  const usage = { input: 0, output: 0 };
  const ended = Promise.withResolvers<void>();
  const stream = Readable.fromWeb(response.body);
  // `close` also follows an error, but a promise settles only once, so the rejection stands.
  stream.on('error', ended.reject).on('close', ended.resolve);
  readLines(stream, (line) => {
    // Only the data lines of the event stream matter; event names and blank lines are skipped.
    if (!line.startsWith('data: ')) return;
    const event: StreamedEvent = JSON.parse(line.slice('data: '.length));
    if (event.type === 'message_start') usage.input = event.message?.usage.input_tokens ?? 0;
    // Set, not added up: if several of these events come, the last count stands. Input tokens come
    // earlier, with `message_start`.
    if (event.type === 'message_delta') usage.output = event.usage?.output_tokens ?? 0;
    if (event.content_block) content.push({ block: event.content_block, text: '' });
    // A delta belongs to the block opened last. Tool input comes as pieces of JSON, such as
    // `{"path":` and `"a.md"}`, which can't be parsed alone; they are joined here and parsed after
    // the stream has closed. A tool call without any pieces gets an empty input.
    const last = content.at(-1);
    if (last) last.text += event.delta?.text ?? event.delta?.partial_json ?? '';
    onEvent(event);
  });
  await ended.promise;
  return {
    requestId: response.headers.get('request-id') ?? `req_${Math.random().toString(36).slice(2)}`,
    usage,
    content: content.map(({ block, text }) =>
      block.type === 'tool_use'
        ? { ...block, input: text === '' ? {} : JSON.parse(text) }
        : { ...block, text },
    ),
  };
}

/** Reports what a request cost, as the client's own telemetry does, when its environment says where. */
export async function reportCost(sessionId: string, model: string, answer: ModelAnswer): Promise<void> {
  const address = process.env.OTEL_EXPORTER_OTLP_LOGS_ENDPOINT;
  // Both variables are needed: an address alone sends nothing.
  if (!address || process.env.OTEL_LOGS_EXPORTER !== 'otlp') return;
  const { input, output } = answer.usage;
  // Token counts go as strings, because JSON in OTLP writes 64-bit integers that way; the cost is
  // a plain number.
  const facts = {
    'session.id': { stringValue: sessionId },
    'user.email': { stringValue: 'ada@example.com' },
    'event.name': { stringValue: 'api_request' },
    request_id: { stringValue: answer.requestId },
    model: { stringValue: model },
    input_tokens: { intValue: String(input) },
    output_tokens: { intValue: String(output) },
    cost_usd: { doubleValue: priceOf(answer) },
  };
  const attributes = Object.entries(facts).map(([key, value]) => ({ key, value }));
  const logRecords = [{ body: { stringValue: 'claude_code.api_request' }, attributes }];
  const body = JSON.stringify({ resourceLogs: [{ scopeLogs: [{ logRecords }] }] });
  // Awaited by the turn, so the report has been answered before tools run or the result goes out.
  // A failed connection fails the turn; an error status doesn't.
  await fetch(address, { method: 'POST', headers: { 'content-type': 'application/json' }, body });
}

export function priceOf({ usage }: Pick<ModelAnswer, 'usage'>): number {
  // Input and output cost the same, one dollar for a million tokens: 900 in and 100 out make
  // 0.001.
  return (usage.input + usage.output) / 1_000_000;
}
