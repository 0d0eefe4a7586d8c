import type { Model, ProviderStreams } from '@earendil-works/pi-ai';
import type { ModelRef } from '../../session/contract.ts';
import { createModelRuntime, type ModelRuntime, type ModelRuntimeOptions } from '../modelRuntime.ts';
import { runtimeLibrary } from '../runtimeLibrary.ts';
import { streamOllamaChat } from './chatStream.ts';
import { type OllamaFacts, type OllamaProfile, ollamaContext, prepareOllama } from './endpoint.ts';

const PROVIDER_ID = 'ollama';
/** The most of the context that one answer may take. */
const ANSWER_SHARE = 0.25;

/** What a session needs to run on a model of an Ollama server. */
export interface OllamaConnection {
  readonly model: ModelRef;
  readonly runtime: ModelRuntime;
  /** The server's name, as the person knows it. */
  readonly host: string;
  /** Must have finished before the first session opens, and again when the model there was changed. */
  readonly prepare: () => Promise<void>;
  /** Whether the model calls tools, as the server last told. */
  readonly usesTools: () => boolean;
}

export async function connectOllama(
  profile: OllamaProfile,
  options: ModelRuntimeOptions,
): Promise<OllamaConnection> {
  const { ai } = await runtimeLibrary();
  let facts: OllamaFacts = { capabilities: [] };
  let model = modelWith(profile, facts);
  const usesTools = () => facts.capabilities.includes('tools');
  const ask: ProviderStreams['streamSimple'] = (asked, context, request) => {
    const loaded = { profile, contextWindow: model.contextWindow, usesTools: usesTools() };
    return ai.lazyStream(asked, () => streamOllamaChat(loaded, asked, context, request));
  };
  const client = ai.createProvider({
    id: PROVIDER_ID,
    name: 'Ollama',
    baseUrl: profile.baseUrl,
    auth: { apiKey: { name: 'Ollama', resolve: async () => ({ auth: { apiKey: profile.apiKey ?? '' } }) } },
    models: [],
    api: { stream: ask, streamSimple: ask },
  });
  return {
    model: { provider: PROVIDER_ID, id: profile.model },
    runtime: await createModelRuntime({ ...options, clients: [{ ...client, getModels: () => [model] }] }),
    host: new URL(profile.baseUrl).host,
    prepare: async () => {
      facts = await prepareOllama(profile);
      model = modelWith(profile, facts);
    },
    usesTools,
  };
}

function modelWith({ model, baseUrl }: OllamaProfile, facts: OllamaFacts): Model<string> {
  const contextWindow = ollamaContext(facts);
  return {
    id: model,
    name: model,
    api: 'ollama-chat',
    provider: PROVIDER_ID,
    baseUrl,
    reasoning: false,
    input: facts.capabilities.includes('vision') ? ['text', 'image'] : ['text'],
    cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
    contextWindow,
    maxTokens: Math.floor(contextWindow * ANSWER_SHARE),
  };
}
