import { z } from 'zod';
import { stayingFetch } from '../stayingFetch.ts';

/** An Ollama server, on this computer or one that the person names, and one of its models. */
export interface OllamaProfile {
  /** The server's OpenAI-compatible address, which ends in "/v1". */
  readonly baseUrl: string;
  readonly model: string;
  readonly apiKey?: string;
}

export interface OllamaFacts {
  /** The longest context that the model was made for. */
  readonly contextLength?: number;
  /** The context that the model's own settings ask for. */
  readonly ownContext?: number;
  readonly capabilities: readonly string[];
}

/** How long a call that only asks for facts may take. */
export const PROBE_TIMEOUT_MS = 5_000;
/** The server keeps room for all of the context in memory, so a model's longest one is not taken by itself. */
const USUAL_CONTEXT = 32_768;

export interface OllamaCall {
  readonly body?: unknown;
  readonly signal?: AbortSignal;
  readonly method?: string;
}

/**
 * A call of the server's own API. Each has its own connection: a server that closes an idle one just as the next request
 * goes out would lose that request.
 */
export function callOllama(
  { baseUrl, apiKey }: OllamaProfile,
  path: string,
  { body, method = body === undefined ? 'GET' : 'POST', signal }: OllamaCall = {},
): Promise<Response> {
  const root = baseUrl.replace(/\/+$/, '').replace(/\/v1$/, '');
  return stayingFetch(`${root}/api/${path}`, {
    method,
    signal: signal ?? AbortSignal.timeout(PROBE_TIMEOUT_MS),
    headers: {
      'content-type': 'application/json',
      connection: 'close',
      ...(apiKey === undefined ? {} : { authorization: `Bearer ${apiKey}` }),
    },
    ...(body === undefined ? {} : { body: JSON.stringify(body) }),
  });
}

const shownModelSchema = z.object({
  model_info: z.record(z.string(), z.unknown()).default({}),
  parameters: z.string().default(''),
  capabilities: z.array(z.string()).default(['completion', 'tools']),
});

/** Readies the endpoint before a session uses it: its model is there, and what it can do is known. */
export async function prepareOllama(profile: OllamaProfile): Promise<OllamaFacts> {
  const response = await callOllama(profile, 'show', { body: { model: profile.model } });
  if (!response.ok) {
    const { host } = new URL(profile.baseUrl);
    throw new Error(
      response.status === 404
        ? `The Ollama server at ${host} has no model named ${profile.model}.`
        : `The Ollama server at ${host} answered ${response.status} when asked for ${profile.model}.`,
    );
  }
  const { model_info: info, parameters, capabilities } = shownModelSchema.parse(await response.json());
  const contextLength = Object.entries(info).find(([name]) => name.endsWith('.context_length'))?.[1];
  const ownContext = /^num_ctx\s+(\d+)/m.exec(parameters)?.[1];
  return {
    capabilities,
    ...(typeof contextLength === 'number' ? { contextLength } : {}),
    ...(ownContext === undefined ? {} : { ownContext: Number(ownContext) }),
  };
}

/** The context length that a session works with, and that the server loads the model with. */
export function ollamaContext({ ownContext, contextLength = USUAL_CONTEXT }: OllamaFacts): number {
  return ownContext ?? Math.min(contextLength, USUAL_CONTEXT);
}
