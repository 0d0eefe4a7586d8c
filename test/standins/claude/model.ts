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
  if (!response.ok || response.body === null) throw new ApiError(response.status, await response.text());
  const content: { block: ContentBlock; text: string }[] = [];
  const usage = { input: 0, output: 0 };
  const ended = Promise.withResolvers<void>();
  const stream = Readable.fromWeb(response.body);
  stream.on('error', ended.reject).on('close', ended.resolve);
  readLines(stream, (line) => {
    if (!line.startsWith('data: ')) return;
    const event: StreamedEvent = JSON.parse(line.slice('data: '.length));
    if (event.type === 'message_start') usage.input = event.message?.usage.input_tokens ?? 0;
    if (event.type === 'message_delta') usage.output = event.usage?.output_tokens ?? 0;
    if (event.content_block) content.push({ block: event.content_block, text: '' });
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
