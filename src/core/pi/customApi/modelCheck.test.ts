import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type TestContext, test } from 'node:test';
import { type ModelAnswer, ModelServer } from '../../../../test/standins/modelServer.ts';
import {
  type CustomConnectionCandidate,
  checkCustomApiModel,
  customModelProofMatches,
} from './modelCheck.ts';
import { listCustomApiModels } from './modelList.ts';
import { createCustomApiTransport } from './transport.ts';

/**
 * Written out again instead of imported, as is the tool's name below: a change of either in the
 * check must be made here too, or the queued answers count as incompatible.
 */
const OK = 'STEERWRIGHT_CUSTOM_API_OK';
const calls = { calls: [{ name: 'steerwright_echo', args: { text: OK } }] };

async function checked(t: TestContext, rest: Partial<CustomConnectionCandidate> = {}) {
  const server = await ModelServer.start();
  t.after(() => server.close());
  const candidate: CustomConnectionCandidate = {
    baseUrl: `${server.url}/v1`,
    protocol: 'openai-completions',
    mode: 'local',
    credential: { kind: 'bearer', key: 'sk-harbour' },
    headers: [],
    model: { id: 'm1', context: 32_000, output: 4_000 },
    ...rest,
  };
  return { server, candidate };
}

test('a model proves that it calls tools and answers, and whether it reads pictures, in every dialect', async (t) => {
  for (const protocol of ['openai-completions', 'openai-responses', 'anthropic-messages'] as const) {
    const { server, candidate } = await checked(t, { protocol });
    // One answer for each request, in order: the tool call, the echoed text alone, the digits in
    // the picture.
    server.answer(calls, OK, '47');
    const proof = await checkCustomApiModel(candidate);
    assert(proof.readsPictures && customModelProofMatches(candidate, proof), protocol);
    // The second request must end with the tool's result, and an empty `more` shows that no fourth
    // was sent.
    const [, second, third, ...more] = server.requests;
    assert.deepEqual([second?.turns.at(-1), more], [{ role: 'tool', text: OK }, []], protocol);
    const picture = JSON.stringify(third?.body);
    assert.match(picture, /image\/png/);
    // Long base64 runs are cut out first, since picture data may hold "47" by chance; what is left
    // must not give the number away.
    assert.doesNotMatch(picture.replace(/[\w+/]{100,}/g, ''), /47/);
  }
});

test('what a picture comes to never undoes the proof, and what changes the check does', async (t) => {
  const { server, candidate } = await checked(t);
  // A wrong number and a refused picture both leave a valid proof that only says `readsPictures:
  // false`.
  for (const last of ['74', { status: 400, body: {} }] satisfies readonly ModelAnswer[]) {
    server.answer(calls, OK, last);
    const proof = await checkCustomApiModel(candidate);
    assert.deepEqual([proof.readsPictures, customModelProofMatches(candidate, proof)], [false, true]);
    const { model } = candidate;
    const priced = { ...candidate, model: { ...model, name: 'Mine', cost: { input: 3, output: 15 } } };
    assert(customModelProofMatches(priced, proof));
    const changes: readonly Partial<CustomConnectionCandidate>[] = [
      { model: { ...model, context: 16_000 } },
      { baseUrl: 'http://localhost:1/v1' },
      { credential: { kind: 'local-no-key' } },
    ];
    for (const change of changes) assert(!customModelProofMatches({ ...candidate, ...change }, proof));
    // The fingerprint still fits here, so this fails on the profile's name alone.
    assert(!customModelProofMatches(candidate, { ...proof, profile: 'pi-capabilities-v3' }));
  }
});

test('a check fails at the first thing that is not as it was told, and asks no other way', async (t) => {
  const cases: readonly (readonly [string, readonly ModelAnswer[]])[] = [
    ['refused', [{ status: 400, body: { error: 'unknown field stream_options' } }]],
    ['incompatible', ['I would rather talk.']],
    ['incompatible', [calls, 'Here you are!']],
  ];
  // The count of queued answers is also the count of requests expected: 1, 1 and 2.
  for (const [category, answers] of cases) {
    const { server, candidate } = await checked(t);
    server.answer(...answers);
    await assert.rejects(checkCustomApiModel(candidate), { category });
    assert.equal(server.requests.length, answers.length);
  }
});

test('a cancelled check sends nothing more and proves nothing', async (t) => {
  // With 0 the first request is held, with 2 the picture request, whose other failures the check
  // swallows.
  for (const before of [0, 2]) {
    const { server, candidate } = await checked(t);
    server.answer(...[calls, OK].slice(0, before));
    const held = server.hold();
    const stop = new AbortController();
    const check = assert.rejects(checkCustomApiModel(candidate, stop.signal), { category: 'cancelled' });
    await held.asked;
    stop.abort();
    await check;
    // The late answer comes after the check has ended and must not lead to another request.
    held.release('47');
    assert.equal(server.requests.length, before + 1);
  }
});

test("a server's list tells the limits that it states, and never the key", async (t) => {
  // In "b", `max_tokens` is the output limit because an input limit stands beside it; in "c" none
  // does, so 500 wins over 700. The 0 in "d" is no limit, and the empty id drops out.
  let data: readonly object[] = [
    { id: 'a', context_length: 8_000, top_provider: { max_completion_tokens: 900 } },
    { id: 'b', max_input_tokens: 7_000, max_tokens: 700 },
    { id: 'c', max_tokens: 700, limit: { context: 5_000, output: 500 } },
    { id: 'd', context_length: 0, metadata: { max_model_len: 4_000 } },
    { id: 'e', type: 'embeddings' },
    { id: '' },
  ];
  const server = createServer((_, response) => {
    response.setHeader('content-type', 'application/json').end(JSON.stringify({ data }));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  t.after(() => server.close());
  const transport = createCustomApiTransport({
    baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    mode: 'local',
    credential: { kind: 'bearer', key: 'sk-harbour' },
  });
  assert.deepEqual(await listCustomApiModels(transport), [
    { id: 'a', context: 8_000, output: 900 },
    { id: 'b', context: 7_000, output: 700 },
    { id: 'c', context: 5_000, output: 500 },
    { id: 'd', context: 4_000 },
    { id: 'e', notChat: true },
  ]);
  // The server reads `data` anew for each request, so its next answer lists the key as a model.
  data = [{ id: 'sk-harbour' }];
  await assert.rejects(listCustomApiModels(transport), { category: 'incompatible' });
});
