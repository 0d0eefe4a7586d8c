/*
 * Starts a loopback model server, tells a runtime how to reach it, and returns both in the shape
 * that the session contract suite works on. The dialect decides the path. For `ollama` the
 * connection itself supplies the runtime and the model, while the others have a provider written
 * to `models.json` in the test's folder before a runtime is made from that path. Both ways share
 * the session factory and the server, which closes when the test ends.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createModelRuntime } from '../../src/core/pi/modelRuntime.ts';
import { connectOllama } from '../../src/core/pi/ollama/connection.ts';
import { createPiSessionFactory } from '../../src/core/pi/sessionFactory.ts';
import type { ContractWorld } from '../suites/sessionContract.ts';
import type { ModelDialect } from './modelDialects.ts';
import { ModelServer } from './modelServer.ts';

/** How the runtime is told to ask in each dialect. */
const apis = {
  completions: { api: 'openai-completions', path: '/v1' },
  responses: { api: 'openai-responses', path: '/v1' },
  messages: { api: 'anthropic-messages', path: '' },
} as const;

export interface PiWorldOptions {
  /**
   * Left out, this is `completions`. With `ollama`, `model` and `provider` have no effect, since
   * that branch returns before either is used.
   */
  readonly dialect?: ModelDialect;
  /** What the model's definition says besides its name. */
  readonly model?: object;
  /**
   * Serves both as the key in `models.json` and as the provider of the returned model, so the two
   * agree.
   */
  readonly provider?: string;
  /**
   * The clock goes to the session factory alone; the server and the runtime don't get it.
   */
  readonly now?: () => number;
}

/** The in-process runtime in a folder of its own, on a model of the loopback server. */
export async function startPiWorld(
  t: { readonly after: (end: () => unknown) => void },
  folder: string,
  { dialect = 'completions', model = {}, provider = 'standin', now = Date.now }: PiWorldOptions = {},
): Promise<ContractWorld> {
  const server = await ModelServer.start();
  t.after(() => server.close());
  const stores = { authPath: join(folder, 'auth.json'), modelsPath: join(folder, 'models.json') };
  const rest = {
    factory: createPiSessionFactory({ agentDir: join(folder, 'agent'), now }),
    server,
    foreignToken: '5f0c2f0e-0000-4000-8000-000000000000',
  };
  // This has to come before the lookup in `apis`, which has no entry for `ollama`.
  if (dialect === 'ollama') {
    const ollama = await connectOllama({ baseUrl: `${server.url}/v1`, model: 'small:3b' }, stores);
    await ollama.prepare();
    return { ...rest, binding: { backend: 'pi', runtime: ollama.runtime }, model: ollama.model };
  }
  const { api, path } = apis[dialect];
  // The test's fields are spread last and win: `{ maxTokens: 100 }` replaces 8_000 and leaves the
  // context window at 200_000. The returned model is named `m1` whatever is passed, so leave `id`
  // alone.
  const one = {
    id: 'm1',
    name: 'Model One',
    reasoning: true,
    contextWindow: 200_000,
    maxTokens: 8_000,
    ...model,
  };
  const client = { baseUrl: `${server.url}${path}`, apiKey: 'k', api, models: [one] };
  writeFileSync(stores.modelsPath, JSON.stringify({ providers: { [provider]: client } }));
  const runtime = await createModelRuntime(stores);
  return { ...rest, binding: { backend: 'pi', runtime }, model: { provider, id: 'm1' } };
}
