/*
 * Drives custom connections through a real vault, a temporary folder and a local model server,
 * from the draft through its check and saving to use, edit and removal. Many tests count the
 * server's requests, because the count shows whether something was checked again or sent where it
 * shouldn't go. Each test builds its own world, so neither folders nor servers are shared between
 * them.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { ModelServer } from '../../../../test/standins/modelServer.ts';
import type {
  CustomApiDraft,
  CustomFileConnection,
  CustomFileDefinition,
} from '../../../shared/records/customApi.ts';
import { AccountVault } from '../accountVault.ts';
import { PiAccountBackend } from '../piAccountBackend.ts';
import { CustomApiBackend } from './customApiBackend.ts';
import { CustomConnections } from './customConnections.ts';

const OK = 'STEERWRIGHT_CUSTOM_API_OK';
const KEY = 'sk-harbour';

/** A model that passes every check, and answers "Aye." to all else. */
function obeying(server: ModelServer): void {
  // The order of the cases matters. The number question is answered first, and a request without
  // the echo tool gets plain talk. With the tool, the first turn yields a call, and once the last
  // turn is the tool's result, the closing text follows.
  server.otherwise = ({ turns, tools }) => {
    const last = turns.at(-1);
    if (last?.text.startsWith('Which number')) return '47';
    if (!tools.includes('steerwright_echo')) return 'Aye.';
    return last?.role === 'tool' ? OK : { calls: [{ name: 'steerwright_echo', args: { text: OK } }] };
  };
}

async function world(t: TestContext) {
  const accountsDir = mkdtempSync(join(tmpdir(), 'connections-'));
  t.after(() => rmSync(accountsDir, { recursive: true, force: true }));
  const server = await ModelServer.start();
  t.after(() => server.close());
  obeying(server);
  // Builds a new backend and vault over the same folder. A second call acts as a restart: what it
  // knows can come only from the files.
  const open = () => {
    const custom = new CustomApiBackend();
    // Serves as the Claude backend too, since these tests sign in to neither.
    const pi = new PiAccountBackend({ modelsPath: join(accountsDir, 'models.json') });
    const accounts = new AccountVault({ accountsDir, pi, claude: pi, custom });
    t.after(() => accounts.close());
    return { accounts, connections: new CustomConnections({ backend: custom, accounts }) };
  };
  const draft: CustomApiDraft = {
    label: 'Harbour',
    baseUrl: `${server.url}/v1`,
    protocol: 'openai-completions',
    credential: { kind: 'bearer', key: KEY },
    headers: [],
    models: [
      { id: 'm1', context: 64_000, output: 4_000 },
      { id: 'm2', context: 0, output: 0 },
    ],
  };
  // Spreads a first opened pair next to `open`, so a test can use it at once and still open
  // another later.
  return { accountsDir, server, open, draft, ...open() };
}

/**
 * Goes the way a person does: prepare, check, save. A paused connection skips the check and is
 * saved unproven.
 */
async function saved(connections: CustomConnections, draft: CustomApiDraft, paused = false): Promise<string> {
  const { draftId, failure } = await connections.prepare(draft);
  assert(draftId, `not prepared: ${failure}`);
  if (!paused) await connections.check(draftId);
  return connections.save(draftId, paused);
}

test('a checked connection serves its models, also after a restart, and its key stays in its folder', async (t) => {
  const { accountsDir, server, connections, accounts, draft, open } = await world(t);
  const id = await saved(connections, draft);
  const offered = () =>
    accounts.availableModels().map(({ id: model, readsPictures }) => [model, readsPictures]);
  assert.deepEqual(offered(), [
    ['m1', true],
    ['m2', true],
  ]);
  // The key may stand in the connection's own file, but neither in what the views are given nor in
  // the registry that all accounts share.
  assert.doesNotMatch(JSON.stringify([connections.views(), await accounts.views()]), /sk-harbour/);
  assert.doesNotMatch(readFileSync(join(accountsDir, 'registry.json'), 'utf8'), /sk-harbour/);
  const folder = accounts.folderOf(id) ?? '';
  // The mask drops the file type bits; what remains must be reading and writing for the owner
  // alone.
  assert.equal(statSync(join(folder, 'connection.json')).mode & 0o777, 0o600);
  const asked = server.requests.length;

  // The models are offered again without a new check, because their proofs were saved with the
  // connection.
  const later = open();
  assert.equal(later.accounts.availableModels().length, 2);
  const runtime = await later.accounts.runtimeFor(id);
  const provider = later.accounts.get(id)?.providerId ?? '';
  const model = runtime.getModel(provider, 'm1') ?? assert.fail('no model');
  // Pictures are among the inputs because the saved proof says that the model reads them, not
  // because the draft does.
  assert.deepEqual([model.contextWindow, model.maxTokens, model.input], [64_000, 4_000, ['text', 'image']]);
  const question = { messages: [{ role: 'user' as const, content: 'Ahoy', timestamp: 1 }] };
  const answer = await runtime.completeSimple(model, question);
  assert.deepEqual(answer.content, [{ type: 'text', text: 'Aye.' }]);
  assert.deepEqual(
    [server.requests.length, server.requests.at(-1)?.headers.authorization],
    [asked + 1, `Bearer ${KEY}`],
  );

  // Removal closes the client under a runtime that is still held. The next question ends with an
  // error as its stop reason instead of a rejection, and the request count stays where it was.
  await later.accounts.remove(id);
  const closed = await runtime.completeSimple(model, question);
  assert.deepEqual([closed.stopReason, server.requests.length], ['error', asked + 1]);
  assert.deepEqual(readdirSync(accountsDir), ['registry.json']);
});

test('a failed check keeps a connection from being saved ready, and a paused one waits for its own', async (t) => {
  const { server, connections, accounts, draft } = await world(t);
  const { draftId = '' } = await connections.prepare(draft);
  // Refuses the first request alone. The pass ends at the first model that fails, so m2 is never
  // asked and has no failure of its own.
  server.answer({ status: 401, body: { error: KEY } });
  const { models } = await connections.check(draftId);
  assert.deepEqual(models, [
    { id: 'm1', checked: false, failure: 'key-rejected' },
    { id: 'm2', checked: false, failure: undefined },
  ]);
  await assert.rejects(connections.save(draftId, false), /not passed their check/);
  const id = await connections.save(draftId, true);
  // The single request is the refused check: saving as paused sends nothing.
  assert.deepEqual([accounts.get(id)?.enabled, server.requests.length], [false, 1]);
  accounts.setEnabled(id, true);
  // Being switched on isn't enough. Without its proofs the connection offers no models and gives
  // out no runtime.
  assert.deepEqual([accounts.availableModels(), connections.unchecked(id)], [[], ['m1', 'm2']]);
  await assert.rejects(accounts.runtimeFor(id), /not passed their check/);
  // Proving m2 alone still offers nothing, as a connection serves all of its models or none.
  const one = await connections.recheck(id, ['m2']);
  assert.deepEqual(
    [one.models.map(({ checked }) => checked), accounts.availableModels()],
    [[false, true], []],
  );
  // Without named models all are wanted, but m2 is already proven and is skipped, so m1 is the one
  // still to check.
  await connections.recheck(id);
  assert.equal(accounts.availableModels().length, 2);
});

test('a newer check calls the running one off, whose late proof is not kept', async (t) => {
  const { server, connections, draft } = await world(t);
  const id = await saved(connections, { ...draft, models: draft.models.slice(0, 1) }, true);
  const held = server.hold();
  // The expected rejection is attached before anything else is awaited, so that it can't surface
  // as an unhandled one.
  const first = assert.rejects(connections.recheck(id), { category: 'cancelled' });
  // Waits until the server has the request, so that the second check surely meets a running one.
  await held.asked;
  const second = await connections.recheck(id);
  // The held answer comes only after the newer check has finished, which is the moment when a late
  // proof could do harm.
  held.release('late');
  await first;
  assert(second.models[0]?.checked);
});

test('a check ends with its connection, of which nothing is written anew', async (t) => {
  const { accountsDir, server, connections, accounts, draft } = await world(t);
  const id = await saved(connections, draft, true);
  const held = server.hold();
  const check = assert.rejects(connections.recheck(id), { category: 'closed' });
  await held.asked;
  // Removed while its check still waits for the server. The check must end by itself, before the
  // held answer is released.
  await accounts.remove(id);
  await check;
  held.release('late');
  // One request and a lone registry: the check went no further, and the removed folder was not
  // made again by a late write.
  assert.deepEqual([server.requests.length, readdirSync(accountsDir)], [1, ['registry.json']]);
});

test('a saved key goes along to the server that it was approved for, and to no other', async (t) => {
  const { connections, accounts, draft, server } = await world(t);
  const replaces = await saved(connections, draft);
  // Carries no key of its own; the key is to come from the account that it replaces.
  const edited: CustomApiDraft = { ...draft, label: 'Quay', credential: { kind: 'saved' }, replaces };
  // The same edit with another address is refused for want of a key, and no draft comes of it that
  // could be checked or saved.
  const other = await connections.prepare({ ...edited, baseUrl: 'http://127.0.0.1:1/v1' });
  assert.deepEqual([other.failure, other.draftId], ['key-needed', undefined]);
  const asked = server.requests.length;
  assert.equal(await saved(connections, edited), replaces);
  // A new label leaves the proofs valid, so the check inside `saved` sends nothing, and the
  // account keeps its id.
  assert.deepEqual([accounts.get(replaces)?.label, server.requests.length], ['Quay', asked]);
  assert.equal(accounts.availableModels().length, 2);
});

test('what an address leads to is told before anything is sent there', async (t) => {
  const { server, draft, accounts } = await world(t);
  // The lookup of names is replaced, so each case decides what its host resolves to and no network
  // is needed.
  const leading = (...addresses: readonly string[]) =>
    new CustomConnections({ backend: new CustomApiBackend(), accounts, resolve: async () => addresses });
  const plain = { ...draft, baseUrl: 'http://models.corp/v1' };
  const secure = { ...draft, baseUrl: 'https://models.corp/v1' };
  // Each row holds a draft, the addresses its host resolves to, and the outcome. A need is
  // something the person can still approve, and the row after it shows the same draft approved. A
  // failure can't be approved away: a single loopback address beside a public one refuses the
  // whole host, and an empty lookup counts as unreachable.
  const cases = [
    [plain, ['10.0.0.1'], { mode: 'private', needs: ['http'] }],
    [{ ...plain, httpApproved: true }, ['10.0.0.1'], { mode: 'private', needs: [] }],
    [secure, ['198.18.0.4'], { mode: 'public', needs: ['exception'] }],
    [{ ...secure, exception: true }, ['198.18.0.4'], { mode: 'public', needs: [] }],
    [secure, ['169.254.169.254'], { failure: 'destination', needs: [] }],
    [secure, ['1.1.1.1', '127.0.0.1'], { failure: 'destination', needs: [] }],
    [secure, [], { failure: 'unreachable', needs: [] }],
  ] as const;
  for (const [asked, addresses, expected] of cases) {
    const { mode, needs, failure, draftId } = await leading(...addresses).prepare(asked);
    // The mode is compared only where nothing failed.
    assert.deepEqual({ ...(failure ? { failure } : { mode }), needs }, expected);
    // A draft comes into being only once nothing has failed and no approval is open.
    assert.equal(draftId !== undefined, !failure && needs.length === 0);
  }
  assert.equal(server.requests.length, 0);
});

test('the connection file changes names and limits by itself, and where requests go only with an approval', async (t) => {
  const { server, connections, accounts, draft } = await world(t);
  const definition: CustomFileDefinition = {
    label: 'Harbour',
    baseUrl: draft.baseUrl,
    protocol: draft.protocol,
    headers: [],
    models: [{ id: 'm1', context: 64_000, output: 4_000 }],
  };
  const file = (change: Partial<CustomFileDefinition> = {}): readonly CustomFileConnection[] => [
    { name: 'harbour', warnings: [], definition: { ...definition, ...change } },
  ];
  // Waits for all the work that applying a file sets off, so that the assertions see its end.
  const apply = (read: readonly CustomFileConnection[] | null) => Promise.all(connections.applyFile(read));
  await apply(file());
  // Names the file's entry and carries the definition that was approved, against which later
  // readings of the file are held.
  const approved = { ...draft, models: definition.models, file: 'harbour', definition };
  const id = await saved(connections, approved);
  const paused = await saved(connections, approved, true);
  await apply(file());
  const asked = server.requests.length;
  const view = () => connections.views().find(({ accountId }) => accountId === id);

  const [m1 = assert.fail()] = definition.models;
  // A name and a price change nothing about how the model is asked, so they are taken over without
  // a new check.
  const priced = { ...m1, name: 'Swift', cost: { input: 3, output: 15 } };
  await apply(file({ label: 'Quay', models: [priced] }));
  assert.deepEqual([view()?.models[0]?.name, accounts.get(id)?.label], ['Swift', 'Quay']);
  assert.deepEqual([accounts.availableModels().length, server.requests.length], [1, asked]);

  // What the file no longer says goes from the connection too, instead of staying from the reading
  // before.
  await apply(file({ label: 'Quay' }));
  assert.deepEqual([view()?.models[0]?.name, view()?.models[0]?.cost], [undefined, undefined]);
  // A new limit has the connection checked again by itself, with the key it already holds. The
  // paused one from the same entry stays unchecked.
  await apply(file({ models: [{ ...priced, context: 32_768 }] }));
  assert.deepEqual([view()?.models[0]?.context, view()?.models[0]?.checked], [32_768, true]);
  assert(server.requests.length > asked);
  assert(server.requests.every(({ headers }) => headers.authorization === `Bearer ${KEY}`));
  assert.deepEqual(connections.unchecked(paused), ['m1']);

  const elsewhere = await ModelServer.start();
  t.after(() => elsewhere.close());
  // Prepared and checked while the file still has the old address, but saved after the file has
  // moved on.
  const { draftId = '' } = await connections.prepare(approved);
  await connections.check(draftId);
  // Counted after the last check that is meant to reach the server; the final assertion expects no
  // request beyond it.
  const before = server.requests.length;
  await apply(file({ baseUrl: `${elsewhere.url}/v1` }));
  const late = await connections.save(draftId, false);
  const lateView = connections.views().find(({ accountId }) => accountId === late);
  assert.equal(lateView?.file?.state, 'changed', 'the approval was for the address that stood there before');
  await accounts.remove(late);
  assert.deepEqual([view()?.file?.state, accounts.availableModels()], ['changed', []]);
  // The same limits that were proven above, so that this edit needs no new check.
  const models = [{ ...priced, context: 32_768 }];
  await saved(connections, { ...draft, models, credential: { kind: 'saved' }, replaces: id });
  await apply(file({ baseUrl: `${elsewhere.url}/v1` }));
  assert.equal(view()?.file?.state, 'changed', 'an edit approves no new address');
  await apply([]);
  assert.equal(view()?.file?.state, 'missing');
  // An entry that is there but has no definition counts as missing, just like one that is gone.
  await apply([{ name: 'harbour', warnings: [] }]);
  assert.equal(view()?.file?.state, 'missing');
  // Null means that no file is followed, unlike an empty list. The connection then stands on its
  // own again and serves its model.
  await apply(null);
  assert.deepEqual([view()?.file?.state, accounts.availableModels().length], ['current', 1]);
  // The new address was never approved, so nothing, and above all not the key, may have reached
  // the server there.
  assert.deepEqual([elsewhere.requests.length, server.requests.length], [0, before]);
});
