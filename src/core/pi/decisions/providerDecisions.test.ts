import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Provider } from '@earendil-works/pi-ai';
import { opencodeGoProvider } from '@earendil-works/pi-ai/providers/opencode-go';
import { saveAccounts } from '../../../../test/standins/savedAccounts.ts';
import { testFolder } from '../../../../test/standins/testCore.ts';
import { createModelRuntime } from '../modelRuntime.ts';
import { withOpenCodeGoDecisions } from './openCodeGoDecisions.ts';
import { classifyWithProvider, decisionModelsOf } from './providerDecisions.ts';

const GO = 'opencode-go';

test("OpenCode Go's client gains the decision models that its catalog lacks", () => {
  const whole = opencodeGoProvider();
  // A client that can classify already is handed back as the same object, not as a copy.
  assert.equal(withOpenCodeGoDecisions(whole), whole);
  // Without `classify` the client counts as one that lacks decision models. Its catalog below
  // still lists one of them, to show that the listed one is kept and the missing ones follow it.
  const { classify: _, ...bare } = whole;
  const listed = whole.getAllModels?.().find(({ id }) => id === 'jev-1.16');
  assert.ok(listed);
  const client: Provider = { ...bare, getAllModels: () => [...whole.getModels(), listed] };
  const wrapped = withOpenCodeGoDecisions(client);
  const names = wrapped.getAllModels?.().flatMap((one) => (one.type === 'classifier' ? one.name : []));
  assert.deepEqual(names, ['Jev 1.16', 'GPT-6 Luna Decision', 'Gemini Decision 1']);
  assert.ok(wrapped.classify);
  assert.deepEqual(wrapped.getModels(), whole.getModels());
});

test('a question goes to a decision model alone, once, and its endpoint is told from the rest', async (t) => {
  const asked: string[] = [];
  const server = createServer((request, response) => {
    asked.push(`${request.method} ${request.url} ${request.headers.authorization}`);
    // The request was noted just before, so the length is 1 for the first one, and every later one
    // gets a 503.
    response.writeHead(asked.length === 1 ? 200 : 503, { 'content-type': 'application/json' });
    const answer = { kind: { type: 'choice', choice: 'bug', probabilities: { bug: 1 }, confidence: 1 } };
    response.end(JSON.stringify({ answers: answer }));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  t.after(() => server.close());
  const folder = testFolder(t);
  saveAccounts(folder, [{ id: 'go', providerId: GO, key: 'go-key' }]);
  const runtime = await createModelRuntime({
    authPath: join(folder, 'accounts', GO, 'go', 'auth.json'),
    modelsPath: join(folder, 'models.json'),
    catalogBaseUrl: 'http://127.0.0.1:9',
  });
  // The slashes at the end are deliberate: the path that arrives must still be `/v1/systemone`.
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1//`;
  // Stands in for the runtime: it changes only where the models live, so that the questions go to
  // the server above. `classify` is bound because it is called as a method of this object instead.
  const here = {
    getModelsOfType: ((type: 'classifier', providerId?: string) =>
      runtime.getModelsOfType(type, providerId).map((model) => ({ ...model, baseUrl }))) as never,
    classify: runtime.classify.bind(runtime),
  };
  const question = { type: 'choice', text: 'Which kind?', choices: ['bug', 'feature'] };
  const context = { state: { title: 'It crashes' }, questions: { kind: question } } as never;
  const ask = (id: string, provider = GO) =>
    classifyWithProvider(here, provider, id, context, new AbortController().signal, 5_000);
  // Without a decision model in the catalog, the `undefined` results below would prove nothing.
  assert.ok(decisionModelsOf(runtime, GO).length > 0);
  const chat = runtime.getModels(GO)[0]?.id ?? '';
  // A chat model and a decision model under the wrong provider both give `undefined`, and the
  // empty list shows that neither question was sent.
  assert.deepEqual([await ask(chat), await ask('jev-1.16', 'xai'), asked], [undefined, undefined, []]);
  const answered = await ask('jev-1.16');
  assert.deepEqual([answered?.endpointStatus, answered?.stopReason], [200, 'stop'], answered?.errorMessage);
  // A failing endpoint rejects nothing: its status comes back in the result, beside the stop
  // reason `error`.
  const failed = await ask('jev-1.16');
  assert.deepEqual([failed?.endpointStatus, failed?.stopReason], [503, 'error']);
  // Two questions, two requests: the 503 was not tried again, and each carried the key of the
  // saved account.
  assert.deepEqual(asked, Array(2).fill('POST /v1/systemone Bearer go-key'));
});
