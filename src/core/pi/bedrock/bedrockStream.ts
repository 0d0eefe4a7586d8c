import {
  type BedrockRuntimeClient,
  InvokeModelWithResponseStreamCommand,
  type ResponseStream,
} from '@aws-sdk/client-bedrock-runtime';
import type {
  Api,
  AssistantMessageEventStream,
  Model,
  ProviderStreams,
  SimpleStreamOptions,
  TranscriptContext,
} from '@earendil-works/pi-ai';
import type { RuntimeLibrary } from '../runtimeLibrary.ts';
import { bedrockDiagnostic, bedrockFailureWords } from './bedrockFailure.ts';

const BEDROCK_VERSION = 'bedrock-2023-05-31';
/** Bedrock refuses a request that names one which it doesn't know. */
const KNOWN_BETAS: ReadonlySet<string> = new Set(['interleaved-thinking-2025-05-14']);
/**
 * Their thoughts are signed for the instructions and tools of that moment, and refuse the whole request once these have
 * changed, unless it asks for them to be dropped. Older models know no such wish.
 */
const BINDS_THOUGHTS = /claude-(?:opus-4-[78]|(?:opus|sonnet|haiku|fable)-5)/;
const THOUGHT_BINDING_BETA = 'thinking-binding-controls-2026-08-01';
/** The runtime asks for a key before it words a request; the client alone signs. */
const NO_CREDENTIAL = 'kept-by-the-account';

export interface BedrockRoad {
  readonly client: () => BedrockRuntimeClient;
  readonly hasKey: boolean;
  readonly region: string | undefined;
  /** Hears how each request came out; of a failure, its error. */
  readonly settled?: (failure?: unknown) => void;
}

/**
 * Asks a Claude model on Bedrock. It takes and gives what Anthropic's Messages do, so that the runtime library words the
 * request and puts the answer together; what lies between the two is the account's own client.
 */
export function streamFromBedrock(
  { ai }: Pick<RuntimeLibrary, 'ai'>,
  { client, hasKey, region, settled }: BedrockRoad,
  ...[model, context, { headers: _, signal, ...options } = {}]: readonly [
    Model<Api>,
    TranscriptContext,
    SimpleStreamOptions?,
  ]
): AssistantMessageEventStream {
  const told = ai.createAssistantMessageEventStream();
  void (async () => {
    const { streamSimple }: ProviderStreams = await import('@earendil-works/pi-ai/api/anthropic-messages');
    let failure: unknown;
    const noting = async <Result>(work: () => Promise<Result>): Promise<Result> => {
      try {
        return await work();
      } catch (error) {
        failure ??= error;
        throw error;
      }
    };
    const answer = streamSimple(model, context, {
      ...options,
      ...(signal && { signal }),
      apiKey: NO_CREDENTIAL,
      maxRetries: 0,
      fetch: async (_address, init) => {
        const events = await noting(async () => {
          const request = new InvokeModelWithResponseStreamCommand({
            modelId: model.id,
            contentType: 'application/json',
            accept: 'application/json',
            body: bodyFor(String(init?.body), new Headers(init?.headers), { id: model.id, region }),
          });
          const { body } = await client().send(request, signal ? { abortSignal: signal } : {});
          return body ?? [];
        });
        return new Response(eventStream(events, noting), {
          headers: { 'content-type': 'text/event-stream' },
        });
      },
    });
    for await (const event of answer) {
      if (event.type === 'done') settled?.();
      if (event.type === 'error' && failure !== undefined && !signal?.aborted) {
        settled?.(failure);
        event.error.errorMessage = bedrockFailureWords(failure, hasKey);
        event.error.diagnostics = [...(event.error.diagnostics ?? []), bedrockDiagnostic(failure)];
      }
      told.push(event);
    }
    told.end();
  })();
  return told;
}

/** The address names the model, and the operation says that the answer is streamed. */
function bodyFor(
  text: string,
  headers: Headers,
  { id, region = '' }: { readonly id: string; readonly region: string | undefined },
): string {
  const { model: _, stream: __, thinking, ...request } = JSON.parse(text);
  const betas = (headers.get('anthropic-beta') ?? '').split(/,\s*/).filter((beta) => KNOWN_BETAS.has(beta));
  // The government's regions refuse what is newer than they are.
  const isGovernment = region.startsWith('us-gov-');
  const dropsStale = !isGovernment && thinking?.type === 'adaptive' && BINDS_THOUGHTS.test(id);
  if (dropsStale) betas.push(THOUGHT_BINDING_BETA);
  const { display, ...plainThinking } = Object(thinking);
  return JSON.stringify({
    ...request,
    ...(thinking && {
      thinking: {
        ...plainThinking,
        ...(display && !isGovernment && { display }),
        ...(dropsStale && { block_binding: { prefix_mismatch_behavior: 'drop_block' } }),
      },
    }),
    anthropic_version: BEDROCK_VERSION,
    ...(betas.length > 0 && { anthropic_beta: betas }),
  });
}

function eventStream(
  events: AsyncIterable<ResponseStream> | readonly ResponseStream[],
  noting: <Result>(work: () => Promise<Result>) => Promise<Result>,
): ReadableStream<Uint8Array> {
  const frames = framesOf(events);
  return new ReadableStream({
    async pull(reader) {
      const { done, value } = await noting(() => frames.next());
      if (done) reader.close();
      else reader.enqueue(value);
    },
    async cancel() {
      await frames.return(undefined);
    },
  });
}

async function* framesOf(
  events: AsyncIterable<ResponseStream> | readonly ResponseStream[],
): AsyncGenerator<Uint8Array> {
  const decoder = new TextDecoder();
  const encoder = new TextEncoder();
  for await (const { chunk } of events) {
    if (chunk?.bytes === undefined) continue;
    const data = decoder.decode(chunk.bytes);
    yield encoder.encode(`event: ${JSON.parse(data).type}\ndata: ${data}\n\n`);
  }
}
