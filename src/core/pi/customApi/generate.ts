import type {
  Api,
  AssistantMessage,
  AssistantMessageEventStream,
  Message,
  Model,
  ProviderStreams,
  SimpleStreamOptions,
  Tool,
  TranscriptContext,
} from '@earendil-works/pi-ai';
import type { CustomApiModel, CustomApiProtocol } from '../../../shared/records/customApi.ts';
import { runtimeLibrary } from '../runtimeLibrary.ts';
import { CustomApiError } from './customApiError.ts';
import { customModel } from './customModel.ts';
import { type AnswerReading, customApiDialects, type StreamedEvent } from './dialects.ts';
import { framesOf, LAST_FRAME } from './frames.ts';
import type { CustomApiTransport } from './transport.ts';

/** What a turn may send beside a frame for each token that it was asked for. */
const FRAMES_BESIDE_TOKENS = 4_096;

/** The runtime asks for a key before it builds a request; the transport alone knows the real one. */
const NO_CREDENTIAL = 'kept-by-the-connection';

export interface CustomApiRoad {
  readonly transport: CustomApiTransport;
  readonly protocol: CustomApiProtocol;
  /** The prices were stated; without them nobody knows what an answer cost. */
  readonly isPriced?: boolean;
  /** Leaves the bound of the answer to the server, for a model whose own nobody stated. */
  readonly isUnbounded?: boolean;
}

export interface CustomApiRequest {
  readonly protocol: CustomApiProtocol;
  readonly model: Pick<CustomApiModel, 'id' | 'context' | 'output' | 'input'>;
  readonly context: {
    readonly instructions: string;
    readonly messages: readonly Exclude<Message, { role: 'system' }>[];
    readonly tools?: readonly Tool[];
  };
  /** The most that this one answer may take; the model's own bound unless given. */
  readonly maxOutput?: number;
  readonly signal?: AbortSignal;
}

/** One whole answer. Rejects with a `CustomApiError` alone. */
export async function generateCustomApi(
  transport: CustomApiTransport,
  { protocol, model, context, maxOutput, signal }: CustomApiRequest,
): Promise<AssistantMessage> {
  const { instructions, messages, tools = [] } = context;
  const { normalizeContext } = await import('@earendil-works/pi-ai/utils/transcript');
  const send = await customApiSender({ transport, protocol });
  let failure: CustomApiError | undefined;
  const answer = await send(
    customModel('', { baseUrl: '', protocol }, model),
    normalizeContext({ systemPrompt: instructions, messages: [...messages], tools: [...tools] }),
    { ...(maxOutput && { maxTokens: maxOutput }), ...(signal && { signal }) },
    (error) => {
      failure = error;
    },
  ).result();
  if (failure) throw failure;
  return answer;
}

type Sender = (
  model: Model<Api>,
  context: TranscriptContext,
  options?: SimpleStreamOptions,
  onFailure?: (error: CustomApiError) => void,
) => AssistantMessageEventStream;

/**
 * Sends requests over a connection of the captain's own. The runtime library words each request and puts the answer
 * together; what lies between the two is ours: the transport, and the reading that lets only whole answers pass.
 */
export async function customApiSender(road: CustomApiRoad): Promise<Sender> {
  const [{ ai }, api] = await Promise.all([runtimeLibrary(), clients[road.protocol]()]);
  return (model, context, options = {}, onFailure = () => {}) => {
    const told = ai.createAssistantMessageEventStream();
    void new Exchange(road, api, told, onFailure).run(model, context, options);
    return told;
  };
}

const clients: Readonly<Record<CustomApiProtocol, () => Promise<ProviderStreams>>> = {
  'openai-completions': () => import('@earendil-works/pi-ai/api/openai-completions'),
  'openai-responses': () => import('@earendil-works/pi-ai/api/openai-responses'),
  'anthropic-messages': () => import('@earendil-works/pi-ai/api/anthropic-messages'),
};

class Exchange {
  readonly #road: CustomApiRoad;
  readonly #api: ProviderStreams;
  readonly #told: AssistantMessageEventStream;
  readonly #onFailure: (error: CustomApiError) => void;
  readonly #reading: AnswerReading;
  #failure: CustomApiError | undefined;

  constructor(
    road: CustomApiRoad,
    api: ProviderStreams,
    told: AssistantMessageEventStream,
    onFailure: (error: CustomApiError) => void,
  ) {
    this.#road = road;
    this.#api = api;
    this.#told = told;
    this.#onFailure = onFailure;
    this.#reading = customApiDialects[road.protocol].read();
  }

  async run(
    model: Model<Api>,
    context: TranscriptContext,
    { headers: _, onPayload: __, onResponse, signal, ...options }: SimpleStreamOptions,
  ): Promise<void> {
    let payload: StreamedEvent = {};
    // The server decides what fits; by its window the library would shorten the answer on an estimate.
    const answer = this.#api.streamSimple({ ...model, contextWindow: 0 }, context, {
      ...options,
      ...(signal && { signal }),
      apiKey: NO_CREDENTIAL,
      maxRetries: 0,
      onPayload: (made) => {
        payload = this.#worded(Object(made));
      },
      fetch: async () => {
        const frames = this.#send(payload, model, signal, (head) => onResponse?.(head, model));
        return new Response(streamOf(await frames), {
          headers: { 'content-type': 'text/event-stream' },
        });
      },
    });
    for await (const event of answer) {
      // A call can hold a whole file, and nobody follows how it is written.
      if (event.type === 'toolcall_delta') continue;
      if (event.type === 'done') this.#settle(event.message);
      if (event.type === 'error') this.#fail(event.error, signal?.aborted === true);
      this.#told.push(event);
    }
    this.#told.end();
  }

  /** The request as the dialect's own servers word it. */
  #worded(payload: StreamedEvent): StreamedEvent {
    const { max_tokens, max_completion_tokens, max_output_tokens, ...rest } = payload;
    const isUnbounded = this.#road.isUnbounded && this.#road.protocol !== 'anthropic-messages';
    const worded = isUnbounded ? rest : payload;
    if (this.#road.protocol !== 'openai-responses' || !Array.isArray(worded.input)) return worded;
    const [first, ...input] = worded.input;
    return first?.role === 'system' ? { ...worded, instructions: textOf(first.content), input } : worded;
  }

  async #send(
    payload: StreamedEvent,
    model: Model<Api>,
    signal: AbortSignal | undefined,
    onHead: Parameters<CustomApiTransport['request']>[3],
  ): Promise<AsyncGenerator<Uint8Array>> {
    const { transport, protocol } = this.#road;
    const { max_tokens, max_completion_tokens, max_output_tokens } = payload;
    // Where no bound was sent, the model may write until its window is full.
    const most = this.#road.isUnbounded ? model.contextWindow : model.maxTokens;
    const asked = Number(max_tokens ?? max_completion_tokens ?? max_output_tokens ?? most);
    try {
      const { body } = await transport.request(customApiDialects[protocol].path, payload, signal, onHead);
      return this.#whole(body, FRAMES_BESIDE_TOKENS + asked);
    } catch (error) {
      throw this.#note(error);
    }
  }

  /** The frames of a whole answer, and an error for any other. */
  async *#whole(body: AsyncIterable<Uint8Array>, limit: number): AsyncGenerator<Uint8Array> {
    const reading = this.#reading;
    const encoder = new TextEncoder();
    let count = 0;
    try {
      for await (const data of framesOf(body)) {
        if (data === LAST_FRAME) return;
        count += 1;
        if (count > limit) throw new CustomApiError('oversized');
        const event = eventIn(data);
        for (const passed of reading.take(event)) {
          const text = passed === event ? data : JSON.stringify(passed);
          const name = typeof passed.type === 'string' ? `event: ${passed.type}\n` : '';
          yield encoder.encode(`${name}data: ${text}\n\n`);
        }
        if (reading.isOver) return;
      }
      if (!reading.isFinished) throw new CustomApiError('malformed');
    } catch (error) {
      const { category } = this.#note(error);
      // The answer was there already; what the server still kept the line open for was not part of it.
      const isLate = category === 'stalled' || category === 'timeout';
      if (isLate && reading.isFinished) this.#failure = undefined;
      else throw error;
    }
  }

  #note(error: unknown): CustomApiError {
    this.#failure ??= error instanceof CustomApiError ? error : new CustomApiError('malformed');
    return this.#failure;
  }

  /**
   * What nobody counted or priced costs no number, never nothing. The runtime estimates the size of a conversation whose
   * counts are zero; by a zero it would also take an answer that was cut for one to ask for again.
   */
  #settle({ usage, stopReason }: AssistantMessage): void {
    if (!this.#reading.isCounted || !this.#road.isPriced) usage.cost.total = NaN;
    if (!this.#reading.isCounted && stopReason === 'length') usage.output = NaN;
  }

  #fail(answer: AssistantMessage, isAborted: boolean): void {
    const failure = isAborted ? new CustomApiError('cancelled') : this.#note(undefined);
    this.#settle(answer);
    answer.errorMessage = failure.message;
    // The conversation keeps none of what was said before it proved too long.
    if (failure.category === 'context-limit') answer.content = [];
    this.#onFailure(failure);
  }
}

function streamOf(chunks: AsyncGenerator<Uint8Array>): ReadableStream<Uint8Array> {
  return new ReadableStream({
    async pull(reader) {
      const { done, value } = await chunks.next();
      if (done) reader.close();
      else reader.enqueue(value);
    },
    async cancel() {
      await chunks.return(undefined);
    },
  });
}

function eventIn(data: string): StreamedEvent {
  try {
    const event: unknown = JSON.parse(data);
    if (typeof event === 'object' && event !== null && !Array.isArray(event)) return { ...event };
  } catch {
    // Told below.
  }
  throw new CustomApiError('malformed');
}

function textOf(content: unknown): string {
  if (typeof content === 'string') return content;
  return Array.isArray(content) ? content.map((part) => String(part?.text ?? '')).join('') : '';
}
