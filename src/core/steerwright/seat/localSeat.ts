import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { parseUrl } from '../../../shared/common/parseUrl.ts';
import {
  steerwrightLocalAddress,
  steerwrightLocalSilent,
  steerwrightLocalUnsaved,
} from '../../../shared/i18n/messages.ts';
import {
  DEFAULT_LOCAL_ORCHESTRATOR_SETTING,
  type LocalOrchestratorSetting,
  localOrchestratorSettingSchema,
} from '../../../shared/records/steerwrightSeat.ts';
import { madeOnce } from '../../common/madeOnce.ts';
import { writeOwnerOnlyFile } from '../../common/ownerOnlyFile.ts';
import { withStream } from '../../pi/modelCalls.ts';
import { createModelRuntime } from '../../pi/modelRuntime.ts';
import { connectOllama } from '../../pi/ollama/connection.ts';
import { callOllama, type OllamaProfile, prepareOllama } from '../../pi/ollama/endpoint.ts';
import { stayingFetch } from '../../pi/stayingFetch.ts';
import type { ModelRef } from '../../session/contract.ts';
import type { Setting } from '../../storage/settings/setting.ts';

/** The local seat of a run from source, as Settings keeps it. */
export const LOCAL_ORCHESTRATOR: Setting<LocalOrchestratorSetting> = {
  key: 'localOrchestrator',
  schema: localOrchestratorSettingSchema,
  fallback: DEFAULT_LOCAL_ORCHESTRATOR_SETTING,
};

/** What a session on a local endpoint is opened with. */
export interface LocalEndpoint {
  readonly model: ModelRef;
  /** As the session's binding takes it. */
  readonly runtime: unknown;
  /** The model calls no tools, so its words are all that it can answer with. */
  readonly onlyTalks?: boolean;
}

/** A local seat that was chosen. It lives in memory: nothing of it becomes the steerwright's saved model. */
export interface LocalOrchestrator {
  /** The endpoint's host and the model there, as the feed names them. */
  readonly host: string;
  readonly modelName: string;
  readonly source: 'setting';
  /** Readies the endpoint for a session; rejects with a sentence when it doesn't answer. */
  readonly prepare: () => Promise<LocalEndpoint>;
}

/** The provider's name in the seat's own models file. */
const PROVIDER_ID = 'local';
/** Local servers ask for no key, but a model without one counts as signed out. */
const NO_KEY = 'none';
/** What a server is taken to keep in view. One that keeps less refuses the rest, and the conversation is renewed. */
const USUAL_CONTEXT = 32_768;
const LONGEST_ANSWER = 8_192;

/**
 * The seat that the setting names; nothing while it is switched off or half filled in. Its models file lies in `folder`,
 * apart from that of the person's accounts.
 */
export function localOrchestratorOf(
  setting: LocalOrchestratorSetting,
  folder: string,
): LocalOrchestrator | undefined {
  const named = serverOf(setting);
  if (!named) return undefined;
  const { profile, host } = named;
  const stores = { authPath: join(folder, 'auth.json'), modelsPath: join(folder, 'models.json') };
  keepModelsFile(stores.modelsPath, modelsFile(profile));
  const runtime = madeOnce(async () => {
    const client = await createModelRuntime(stores);
    return withStream(client, (model, context, options) =>
      client.streamSimple(model, context, { ...options, fetch: stayingFetch }),
    );
  });
  return {
    host,
    modelName: profile.model,
    source: 'setting',
    prepare: async () => {
      if (await speaksOllama(profile, () => steerwrightLocalSilent({ host }))) {
        const connection = await connectOllama(profile, stores);
        await connection.prepare();
        return { ...connection, onlyTalks: !connection.usesTools() };
      }
      return { model: { provider: PROVIDER_ID, id: profile.model }, runtime: await runtime() };
    },
  };
}

/** Refuses an endpoint that can't be one. A field that is still empty is no fault: the seat waits for it. */
export function refuseNoAddress({ endpoint }: LocalOrchestratorSetting): void {
  if (endpoint.trim() === '' || /^https?:$/.test(parseUrl(endpoint.trim())?.protocol ?? '')) return;
  throw new Error(steerwrightLocalAddress());
}

/** Refuses a setting that is whole while its server is silent, or tells that it has no such model. */
export async function refuseNoAnswer(setting: LocalOrchestratorSetting): Promise<void> {
  const named = serverOf(setting);
  if (!named) return;
  const { profile, host } = named;
  if (await speaksOllama(profile, () => steerwrightLocalUnsaved({ host }))) await prepareOllama(profile);
}

interface LocalServer {
  readonly profile: OllamaProfile;
  /** As the feed and a failure name it. */
  readonly host: string;
}

function serverOf({ enabled, endpoint, model }: LocalOrchestratorSetting): LocalServer | undefined {
  const url = parseUrl(endpoint.trim());
  const id = model.trim();
  if (!enabled || url === undefined || id === '') return undefined;
  return {
    profile: { baseUrl: url.href.replace(/\/+$/, ''), model: id },
    host: url.port === '' ? url.hostname : `${url.hostname}:${url.port}`,
  };
}

/** Writes the file where it says something else. At most starts it doesn't, and none of them has to wait for the disk. */
function keepModelsFile(path: string, content: string): void {
  if (!existsSync(path) || readFileSync(path, 'utf8') !== content) writeOwnerOnlyFile(path, content);
}

function modelsFile({ baseUrl, model: id }: OllamaProfile): string {
  const model = {
    id,
    name: id,
    reasoning: false,
    // What a model can't read its server refuses by itself.
    input: ['text', 'image'],
    contextWindow: USUAL_CONTEXT,
    maxTokens: LONGEST_ANSWER,
    compat: { supportsStore: false, maxTokensField: 'max_tokens' },
  };
  const client = { baseUrl, api: 'openai-completions', apiKey: NO_KEY, models: [model] };
  return `${JSON.stringify({ providers: { [PROVIDER_ID]: client } }, null, 2)}\n`;
}

/** A model that is answering somebody may keep its server from anything else for a while. */
const VERSION_TIMEOUT_MS = 15_000;
const versionSchema = z.object({ version: z.string() });

/**
 * Whether the server has Ollama's own calls, by which it tells and keeps the whole length of a conversation. Where nobody
 * answers it rejects with these words.
 */
async function speaksOllama(profile: OllamaProfile, silence: () => string): Promise<boolean> {
  let answer: Response;
  try {
    answer = await callOllama(profile, 'version', { signal: AbortSignal.timeout(VERSION_TIMEOUT_MS) });
  } catch (error) {
    throw isSilence(error) ? new Error(silence(), { cause: error }) : error;
  }
  const body: unknown = await answer.json().catch(() => undefined);
  return answer.ok && versionSchema.safeParse(body).success;
}

/** Nobody answered, unlike a server that answers with something else. */
function isSilence(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  return error.name === 'TimeoutError' || (error.cause instanceof Error && 'code' in error.cause);
}
