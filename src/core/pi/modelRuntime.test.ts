/*
 * Checks which models and sign-ins a runtime offers, how the live catalog joins the built-in one,
 * and how credentials are kept on disk. Each account gets its own pair of files in one temporary
 * folder, removed after the last test. Where a live catalog is needed, a local server plays its
 * part; otherwise the address leads nowhere. The catalog is fetched in the background, so a test
 * that looks at its effect must first wait for the fetches to settle.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { CredentialFile } from './credentialFile.ts';
import {
  catalogRefreshesSettled,
  createModelRuntime,
  type ModelRuntimeOptions,
  refuseUnreadablePictures,
} from './modelRuntime.ts';

const folder = mkdtempSync(join(tmpdir(), 'model-runtime-'));
after(() => rmSync(folder, { recursive: true, force: true }));

/** No test reaches the real catalog. */
const NOWHERE = 'http://127.0.0.1:9';

/**
 * The number goes into the file names, so no account reads or overwrites the store of another.
 */
let stores = 0;
function accountWith(credentials: object, models: object = {}): ModelRuntimeOptions {
  stores += 1;
  const authPath = join(folder, `auth-${stores}.json`);
  const modelsPath = join(folder, `models-${stores}.json`);
  writeFileSync(authPath, JSON.stringify(credentials));
  writeFileSync(modelsPath, JSON.stringify(models));
  return { authPath, modelsPath, catalogBaseUrl: NOWHERE };
}

const xai = { xai: { type: 'api_key', key: 'xai-key' } };

async function catalogService(answer: RequestListener) {
  const server = createServer(answer);
  // Port 0 lets the system pick a free one, which is read back once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  const stop = () => {
    // `close` alone would wait for connections that are still held open.
    server.closeAllConnections();
    server.close();
  };
  return { catalogBaseUrl: `http://127.0.0.1:${port}`, stop };
}

test('a runtime serves what its own store signs in to, whatever the environment holds', async (t) => {
  const found = {
    OPENROUTER_API_KEY: 'env',
    OPENAI_API_KEY: 'env',
    AWS_BEARER_TOKEN_BEDROCK: 'env',
    SAVED: 'env',
  };
  // These variables belong to the whole process, so they are removed again when the test ends.
  Object.assign(process.env, found);
  t.after(() => {
    for (const name of Object.keys(found)) delete process.env[name];
  });
  // Three kinds of entry: a real key, an entry without a key, and a key that looks like the name
  // of a variable set above.
  const runtime = await createModelRuntime(
    accountWith({ ...xai, openrouter: {}, groq: { type: 'api_key', key: '$SAVED' } }),
  );
  const served = new Set(runtime.getAvailableSnapshot().map(({ provider }) => provider));
  assert.deepEqual([...served].sort(), ['groq', 'xai']);
  assert.equal((await runtime.getAuth('groq'))?.auth.apiKey, '$SAVED', 'a key is no name of a variable');
  assert.equal(await runtime.getAuth('openrouter'), undefined);
  assert.equal(await runtime.getAuth('amazon-bedrock'), undefined);
  // Bedrock's models are still listed, but asking for one by id gives nothing, because this
  // account brings no client for it.
  const [stock] = runtime.getModels('amazon-bedrock');
  assert.ok(stock);
  assert.equal(runtime.getModel('amazon-bedrock', stock.id), undefined);
});

test('the live catalog is laid over the built-in one, and nothing waits for it', async () => {
  const live = [
    {
      id: 'grok-live',
      name: 'Grok Live',
      api: 'openai-responses',
      baseUrl: NOWHERE,
      reasoning: false,
      input: ['text'],
      cost: {},
      contextWindow: 1,
      maxTokens: 1,
    },
  ];
  const later = new Date(Date.now() + 86_400_000).toUTCString();
  const answers: Record<string, { readonly answer: RequestListener; readonly taken: boolean }> = {
    good: {
      answer: (_, response) => void response.setHeader('last-modified', later).end(JSON.stringify(live)),
      taken: true,
    },
    failing: { answer: (_, response) => void response.writeHead(500).end('nope'), taken: false },
    garbled: { answer: (_, response) => void response.end('not json at all'), taken: false },
  };
  // Each answer gets a fresh server and runtime, so a catalog taken in by one case cannot show up
  // in the next.
  for (const [name, { answer, taken }] of Object.entries(answers)) {
    const { catalogBaseUrl, stop } = await catalogService(answer);
    let refreshed = 0;
    const onCatalogRefreshed = () => {
      refreshed += 1;
    };
    const runtime = await createModelRuntime({ ...accountWith(xai), catalogBaseUrl, onCatalogRefreshed });
    const builtIn = runtime.getAvailableSnapshot().length;
    // Creation has already resolved with models to offer while the live catalog has not yet been
    // taken in.
    assert(builtIn > 0 && refreshed === 0, name);
    // The server may stop only after this, or the fetch would be cut off and even the good case
    // would fail.
    await catalogRefreshesSettled();
    stop();
    // A failed fetch is swallowed, so the callback that stays silent is the only sign of it.
    assert.equal(refreshed, taken ? 1 : 0, name);
    assert.equal(runtime.getModel('xai', 'grok-live') !== undefined, taken, name);
    // Whatever the answer was, no built-in model may be lost.
    assert(runtime.getAvailableSnapshot().length >= builtIn, name);
  }
});

test('a model without an effort to name does not reason', async () => {
  const none = { minimal: null, low: null, medium: null, high: null };
  // "claims" has every effort set to null and no token left, so it is served as not reasoning.
  // "named" keeps one token. "always" only loses "off"; its low, medium and high are left out of
  // the map, which means the provider's own tokens. "plain" has no map at all.
  const models = [
    { id: 'claims', reasoning: true, thinkingLevelMap: none },
    { id: 'named', reasoning: true, thinkingLevelMap: { ...none, high: 'max' } },
    { id: 'always', reasoning: true, thinkingLevelMap: { off: null } },
    { id: 'plain', reasoning: true },
  ];
  const own = { baseUrl: NOWHERE, apiKey: 'k', api: 'openai-completions', models };
  const runtime = await createModelRuntime(accountWith({}, { providers: { own } }));
  const reasoning = models.map(({ id }) => runtime.getModel('own', id)?.reasoning);
  assert.deepEqual(reasoning, [false, true, true, true]);
});

test('only a model known to read no pictures refuses them', () => {
  const picture = [{ mimeType: 'image/png', data: '' }];
  const textOnly = { name: 'Text Only 1', input: ['text' as const] };
  assert.throws(() => refuseUnreadablePictures(textOnly, picture), /Text Only 1 cannot read pictures/);
  // The calls from here on pass by not throwing. A model that does not state its input, or no
  // model at all, is given the benefit of the doubt.
  refuseUnreadablePictures(textOnly, []);
  refuseUnreadablePictures(textOnly, undefined);
  refuseUnreadablePictures({ name: 'By name' }, picture);
  refuseUnreadablePictures(undefined, picture);
  refuseUnreadablePictures({ name: 'Reader', input: ['text', 'image'] }, picture);
});

test('credentials are written owner-only, one change after the other, and never over what is unreadable', async () => {
  const { authPath } = accountWith(xai);
  // Two objects on one path, so the order of changes must hold across them and not just within
  // one.
  const [one, other] = [new CredentialFile(authPath), new CredentialFile(authPath)];
  const token = (access: string) => ({ type: 'oauth' as const, access, refresh: 'r', expires: 1 });
  // Not awaited yet: this change is still under way, for at least 20 ms, when the second one is
  // asked for.
  const slow = one.modify('kimi-coding', async () => {
    await new Promise((resolve) => setTimeout(resolve, 20));
    return token('first');
  });
  // The second token is returned only if there is a current one. The store began without this
  // provider, so getting it proves that the change waited for the first to be written.
  const seen = await other.modify('kimi-coding', async (current) => current && { ...token('second') });
  await slow;
  assert.deepEqual(seen, token('second'));
  await one.delete('xai');
  assert.deepEqual(await one.list(), [{ providerId: 'kimi-coding', type: 'oauth' }]);
  // The mask drops the bits for the kind of file and leaves the permissions.
  assert.equal(statSync(authPath).mode & 0o777, 0o600);
  // Cut off in the middle of a value, so it cannot be parsed, yet it still holds part of a secret.
  writeFileSync(authPath, '{"xai": "sec');
  // The error has to say that the file was left alone, without quoting any of its content.
  await assert.rejects(
    one.read('xai'),
    (error) => !String(error).includes('sec') && /left as it is/.test(String(error)),
  );
  // Writing now would replace entries that could not be read, so the change is refused and the
  // file keeps its exact text.
  await assert.rejects(one.modify('xai', async () => token('third')));
  assert.equal(readFileSync(authPath, 'utf8'), '{"xai": "sec');
});
