/*
 * Translates a connection's model into the runtime's shape and fills in the limits, prices and
 * thinking levels that were left unstated.
 */
import type { Api, Model } from '@earendil-works/pi-ai';
import type { CustomApiModel, CustomApiProtocol } from '../../../shared/records/customApi.ts';

/** Taken for a model whose limits nobody stated. */
const USUAL_CONTEXT = 131_072;
/**
 * Only an upper limit for the default: a context of 8,192 gives 4,096 output tokens, half the
 * window, while the usual context gives the full 16,384.
 */
const USUAL_OUTPUT = 16_384;

const COMPAT: Readonly<Record<CustomApiProtocol, NonNullable<Model<Api>['compat']>>> = {
  // Servers are only ever sent what every server knows.
  'openai-completions': { supportsStore: false, supportsFinishReason: false },
  'openai-responses': { supportsDeveloperRole: false },
  'anthropic-messages': { supportsEagerToolInputStreaming: false, supportsMessageThreads: false },
};

/**
 * Offered by every model that reasons; xhigh and max are added for 'low-max' alone, and null marks
 * a level as not offered.
 */
const EFFORTS = { low: 'low', medium: 'medium', high: 'high' } as const;

/** A connection's model as the runtime knows models. */
export function customModel(
  providerId: string,
  { baseUrl, protocol }: { readonly baseUrl: string; readonly protocol: CustomApiProtocol },
  { id, name = id, cost, context, output, input = ['text'], reasoning }: CustomApiModel,
): Model<Api> {
  // A context of 0 means unstated here, just like a missing one.
  const contextWindow = context || USUAL_CONTEXT;
  // Cache prices fall back to the input price: input 3 and output 15 give 3 for cache reads and
  // writes.
  const { input: read = 0, output: written = 0, cacheRead = read, cacheWrite = read } = cost ?? {};
  return {
    id,
    name,
    api: protocol,
    provider: providerId,
    baseUrl,
    reasoning: reasoning !== undefined,
    ...(reasoning && {
      thinkingLevelMap: {
        ...EFFORTS,
        off: null,
        minimal: null,
        xhigh: reasoning === 'low-max' ? 'xhigh' : null,
        max: reasoning === 'low-max' ? 'max' : null,
      },
    }),
    input: [...input],
    cost: { input: read, output: written, cacheRead, cacheWrite },
    contextWindow,
    maxTokens: output || Math.min(USUAL_OUTPUT, Math.floor(contextWindow / 2)),
    compat: COMPAT[protocol],
  };
}
