import type { Api, Model, ProviderResponse } from '@earendil-works/pi-ai';
import type { ModelRuntime } from '@earendil-works/pi-coding-agent';
import { isCustomApiProvider } from '../../shared/providers.ts';
import type { CutOff } from '../../shared/records/event.ts';
import { overlay } from '../common/overlay.ts';
import { boundAnswer } from './boundedAnswer.ts';
import type { CountTokens } from './conversationSize.ts';
import { spentAllowance } from './spentAllowance.ts';

type StreamSimple = ModelRuntime['streamSimple'];

/** The runtime with every request sent through `stream`; all else is the runtime's own. */
export function withStream(runtime: ModelRuntime, stream: StreamSimple): ModelRuntime {
  return overlay(runtime, {
    streamSimple: stream,
    completeSimple: (model, context, options) => stream(model, context, options).result(),
  });
}

/** Up to this window the runtime's own margin would leave an answer next to nothing. */
const SMALL_WINDOW = 32_768;
/** The share of a small window that stays free, since its use is estimated. */
const MARGIN_SHARE = 1 / 16;

/** One session's road to its models: each request is sent once, and a provider's refusal is kept. */
export class ModelCalls {
  readonly runtime: ModelRuntime;
  readonly #now: () => number;
  #refusal: ProviderResponse | undefined;

  constructor(runtime: ModelRuntime, count: CountTokens, now: () => number) {
    this.#now = now;
    this.runtime = withStream(runtime, (model, context, options) => {
      this.#refusal = undefined;
      const used = model.contextWindow <= SMALL_WINDOW ? count(context.messages) : 0;
      const end = new AbortController();
      const stream = runtime.streamSimple(answerRoom(model, used), context, {
        ...options,
        signal: options?.signal ? AbortSignal.any([options.signal, end.signal]) : end.signal,
        maxRetries: 0,
        onResponse: async (response, answering) => {
          if (response.status >= 400) this.#refusal = response;
          await options?.onResponse?.(response, answering);
        },
      });
      boundAnswer(stream, () => end.abort());
      return stream;
    });
  }

  /** The typed cut-off behind the last failed request, where the provider named one. */
  cutOff(words: string): CutOff | undefined {
    return spentAllowance(this.#refusal, words, this.#now());
  }
}

/**
 * A small window without its size, which the runtime would shorten the answer by once more. A server of the person's own
 * decides itself what fits.
 */
function answerRoom(model: Model<Api>, used: number): Model<Api> {
  const { contextWindow: window, maxTokens, provider } = model;
  if (window <= 0 || window > SMALL_WINDOW || isCustomApiProvider(provider)) return model;
  const room = Math.floor(window * (1 - MARGIN_SHARE)) - used;
  return { ...model, contextWindow: 0, maxTokens: Math.max(1, Math.min(maxTokens, room)) };
}
