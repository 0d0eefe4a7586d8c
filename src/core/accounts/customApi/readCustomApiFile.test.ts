/*
 * Feeds `readCustomApiFile` JSON text and compares the connections and warnings it answers. One
 * test covers lenient syntax and what is left out of a definition, the other the compaction limits
 * of a model's window.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readCustomApiFile } from './readCustomApiFile.ts';

test('a file with comments and last commas reads, and its strings stay as they are', () => {
  // The `//` inside the address and the `,]` inside the model id would be damaged if comments and
  // last commas were removed without regard to strings.
  const { connections } = readCustomApiFile(`{
    // my gateways
    "providers": {
      "harbour": {
        "baseUrl": "http://models.corp//v1", /* twice on purpose */
        "api": "openai-completions",
        "apiKey": "sk-from-file",
        "headers": { "X-Team": "crew", "Authorization": "Bearer sk", "X-Run": "!cat key" },
        "models": [{ "id": "a,]model" }, ],
      },
      "broken": { "baseUrl": 3, "api": "openai-completions" },
    },
  }`);
  const [harbour, broken] = connections;
  assert.deepEqual(harbour?.definition, {
    label: 'harbour',
    baseUrl: 'http://models.corp//v1',
    protocol: 'openai-completions',
    headers: [{ name: 'X-Team', value: 'crew' }],
    models: [{ id: 'a,]model', context: 0, output: 0 }],
  });
  assert.deepEqual(
    harbour?.warnings.map(({ key }) => key),
    ['apiKey', 'Authorization', 'X-Run'],
  );
  // The warnings name the keys they are about, but the values must not show up anywhere in the
  // result.
  assert.doesNotMatch(JSON.stringify(connections), /sk-from-file|Bearer sk/);
  // An entry that can't be read keeps its name and has no definition; only text that doesn't parse
  // throws.
  assert.deepEqual([broken?.name, broken?.definition], ['broken', undefined]);
  assert.throws(() => readCustomApiFile('{"providers": '));
});

test('a window that history and summary would fill is warned of', () => {
  const models = [
    { id: 'wide', contextWindow: 200_000 },
    { id: 'narrow', contextWindow: 32_000 },
  ];
  // Together 36,384 tokens: more than the 32,000 of 'narrow', well within the 200,000 of 'wide',
  // so just one warning is due.
  const compaction = { keepRecentTokens: 20_000, reserveTokens: 16_384 };
  const entry = { baseUrl: 'https://a.b', api: 'anthropic-messages', models, ambrovex: { compaction } };
  const [read] = readCustomApiFile(JSON.stringify({ providers: { a: entry } })).connections;
  assert.deepEqual(read?.warnings, [{ kind: 'compaction', key: 'compaction', model: 'narrow' }]);
  assert.deepEqual(read?.definition?.models[0]?.compaction, compaction);
});
