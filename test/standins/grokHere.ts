import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { ModelServer } from './modelServer.ts';
import { testFolder } from './testCore.ts';

/** A data folder whose Grok lives on this computer. No test asks where models are really listed. */
export async function grokHere(
  t: Pick<TestContext, 'after'>,
): Promise<{ readonly server: ModelServer; readonly folder: string }> {
  process.env.AMBROVEX_MODEL_CATALOG_URL = 'http://127.0.0.1:9';
  const server = await ModelServer.start();
  t.after(() => server.close());
  const folder = testFolder(t);
  mkdirSync(join(folder, 'auth'));
  const grok = { baseUrl: `${server.url}/v1` };
  writeFileSync(join(folder, 'auth', 'models.json'), JSON.stringify({ providers: { xai: grok } }));
  return { server, folder };
}
