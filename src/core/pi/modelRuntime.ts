import type {
  Api,
  ApiKeyAuth,
  AuthContext,
  Model,
  ModelsStore,
  ModelsStoreEntry,
  Provider,
} from '@earendil-works/pi-ai';
import type { ModelRuntime } from '@earendil-works/pi-coding-agent';
import { BEDROCK_PROVIDER_ID, OPENCODE_GO_PROVIDER_ID } from '../../shared/providers.ts';
import { REASONING_LEVELS } from '../../shared/records/crewChoices.ts';
import { overlay } from '../common/overlay.ts';
import type { ModelRef, PromptPicture, ThinkingLevel } from '../session/contract.ts';
import { CredentialFile } from './credentialFile.ts';
import { runtimeLibrary } from './runtimeLibrary.ts';

export type { ModelRuntime, ToolDefinition } from '@earendil-works/pi-coding-agent';

/** The bound of one live fetch of the model catalog. */
export const MODEL_REFRESH_TIMEOUT_MS = 20_000;

export interface ModelRuntimeOptions {
  /** The account's credential store. */
  readonly authPath: string;
  /** The app's file of further providers and of what it overrides in the known ones. */
  readonly modelsPath: string;
  /** Where the live catalog comes from; the runtime library's own service unless given. */
  readonly catalogBaseUrl?: string;
  /** Called once a live catalog has been taken in. */
  readonly onCatalogRefreshed?: () => void;
  /** Clients that this account brings itself, each in the place of the one with its id. */
  readonly clients?: readonly Provider[];
}

const catalogRefreshes = new Set<Promise<void>>();

/**
 * The models, clients and sign-ins of one account, or of none. It answers from the built-in catalog at once;
 * the live one is fetched behind it and laid over it.
 */
export async function createModelRuntime(options: ModelRuntimeOptions): Promise<ModelRuntime> {
  const { agent } = await runtimeLibrary();
  const catalogs = new LiveCatalogs();
  const runtime = await agent.ModelRuntime.create({
    credentials: new CredentialFile(options.authPath),
    modelsPath: options.modelsPath,
    modelsStore: catalogs,
    refreshOnCreate: false,
    ...(options.catalogBaseUrl === undefined ? {} : { catalogBaseUrl: options.catalogBaseUrl }),
  });
  const { withOpenCodeGoDecisions } = await import('./decisions/openCodeGoDecisions.ts');
  const own = ownKeyClients(runtime).map((client) =>
    client.id === OPENCODE_GO_PROVIDER_ID ? withOpenCodeGoDecisions(client) : client,
  );
  registerClients(runtime, [...own, ...(options.clients ?? [])]);
  await runtime.refresh({ allowNetwork: false });
  const refresh = refreshCatalog(runtime, catalogs, options.onCatalogRefreshed);
  catalogRefreshes.add(refresh);
  void refresh.then(() => catalogRefreshes.delete(refresh));
  const hasBedrock = options.clients?.some(({ id }) => id === BEDROCK_PROVIDER_ID) === true;
  return withHonestReasoning(runtime, (providerId) => hasBedrock || providerId !== BEDROCK_PROVIDER_ID);
}

/** Resolves once every live fetch started so far has settled, however it ended. */
export async function catalogRefreshesSettled(): Promise<void> {
  await Promise.all(catalogRefreshes);
}

async function refreshCatalog(
  runtime: ModelRuntime,
  catalogs: LiveCatalogs,
  onRefreshed: (() => void) | undefined,
): Promise<void> {
  await runtime
    .refresh({ allowNetwork: true, signal: AbortSignal.timeout(MODEL_REFRESH_TIMEOUT_MS) })
    .catch(() => {
      // The built-in catalog stays in force.
    });
  if (catalogs.taken) onRefreshed?.();
}

/** Keeps the live catalogs of one runtime, and whether one has been taken in. */
class LiveCatalogs implements ModelsStore {
  readonly #entries = new Map<string, ModelsStoreEntry>();
  taken = false;

  async read(providerId: string): Promise<ModelsStoreEntry | undefined> {
    return this.#entries.get(providerId);
  }

  async write(providerId: string, entry: ModelsStoreEntry): Promise<void> {
    this.#entries.set(providerId, entry);
    if (entry.models.length > 0) this.taken = true;
  }

  async delete(providerId: string): Promise<void> {
    this.#entries.delete(providerId);
  }
}

/**
 * Every client that signs in with a key, taking it from the account's own store alone. Amazon Bedrock would
 * also find sign-ins of the computer: without a client of the account's own its models are listed and serve nobody.
 */
function ownKeyClients(runtime: ModelRuntime): readonly Provider[] {
  return runtime.getProviders().flatMap((provider) => {
    const { apiKey } = provider.auth;
    if (apiKey === undefined) return [];
    const client = { ...provider, auth: { ...provider.auth, apiKey: storedKeyOnly(apiKey) } };
    return provider.id === BEDROCK_PROVIDER_ID ? { ...client, auth: { apiKey: noKey(apiKey) } } : client;
  });
}

const nothingAround: AuthContext = { env: async () => undefined, fileExists: async () => false };

function storedKeyOnly({ check: _, ...auth }: ApiKeyAuth): ApiKeyAuth {
  return {
    ...auth,
    resolve: async (input) =>
      input.credential?.key ? auth.resolve({ ...input, ctx: nothingAround }) : undefined,
  };
}

function noKey({ name }: ApiKeyAuth): ApiKeyAuth {
  return { name, resolve: async () => undefined };
}

/** Registering a client makes the runtime list and check them all again; here that follows the last of them, once. */
function registerClients(runtime: ModelRuntime, clients: readonly Provider[]): void {
  const unchecked = async () => ({ aborted: false, errors: new Map() });
  const put: ReadonlyMap<string | symbol, () => unknown> = new Map([
    ['refresh', unchecked],
    ['updateModelSnapshot', () => {}],
  ]);
  const quiet = new Proxy(runtime, {
    get: (target, name, receiver) => put.get(name) ?? Reflect.get(target, name, receiver),
  });
  for (const client of clients) quiet.registerNativeProvider(client);
}

/** A provider may refuse any request that names an effort, so a model without one is served as not reasoning. */
function withHonestReasoning(runtime: ModelRuntime, isServed: (providerId: string) => boolean): ModelRuntime {
  return overlay(runtime, {
    getModel: (providerId, modelId) => {
      const model = isServed(providerId) ? runtime.getModel(providerId, modelId) : undefined;
      return model?.reasoning && !takesAnEffort(model) ? { ...model, reasoning: false } : model;
    },
  });
}

/** A level that the map leaves out has the provider's own token; null takes it away. */
function takesAnEffort({ thinkingLevelMap: map }: Model<Api>): boolean {
  if (map === undefined) return true;
  const ordinary = [map.low, map.medium, map.high].some((token) => token !== null);
  return ordinary || Object.values(map).some((token) => typeof token === 'string');
}

/** How hard each model can think, by the first of the runtimes that knows it; nothing for one that none knows. */
export async function createReasoningLookup(
  runtimes: readonly Pick<ModelRuntime, 'getModel'>[],
): Promise<(model: ModelRef) => readonly ThinkingLevel[] | undefined> {
  if (runtimes.length === 0) return () => undefined;
  const { ai } = await runtimeLibrary();
  return ({ provider, id }) => {
    for (const runtime of runtimes) {
      const model = runtime.getModel(provider, id);
      const offered: ReadonlySet<string> = new Set(model && ai.getSupportedThinkingLevels(model));
      if (model) return REASONING_LEVELS.filter((level) => offered.has(level));
    }
    return undefined;
  };
}

/** Pictures are never dropped without a word: a model known to read none refuses the prompt that carries one. */
export function refuseUnreadablePictures(
  model: (Pick<Model<Api>, 'name'> & Partial<Pick<Model<Api>, 'input'>>) | undefined,
  pictures: readonly PromptPicture[] | undefined,
): void {
  if (!pictures?.length || !model?.input || model.input.includes('image')) return;
  throw new Error(
    `${model.name} cannot read pictures. Send the words alone, or choose a model that reads them.`,
  );
}
