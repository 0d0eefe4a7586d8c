import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { test } from 'node:test';
import { StandInClaude } from '../../../test/standins/claude/standIn.ts';
import { testFolder } from '../../../test/standins/testCore.ts';
import { EMPTY_MODEL_SLOTS, type ModelSlotsRecord } from '../../shared/records/modelSlots.ts';
import { KeptLists } from '../accounts/keptLists.ts';
import { acquireSessionLease } from '../claude/storeLease.ts';
import { claudeList, SHIPPED_CLAUDE_MODELS } from './claudeList.ts';
import { codexList } from './codexList.ts';
import { ModelNews } from './modelNews.ts';
import { type ListedAccount, ModelSlots } from './modelSlots.ts';
import { type CatalogReader, ServedModels } from './servedModels.ts';

/**
 * The order is premium, high, medium, low, and the newcomer test takes the first entry off by
 * position.
 */
const STARTERS = ['gpt-6-astra', 'gpt-6.1-sol', 'gpt-6.1-terra', 'gpt-6-luna'];

/** Levels over accounts that the test changes. */
function slotsOver(saved: ModelSlotsRecord = EMPTY_MODEL_SLOTS) {
  // Keyed by provider, so serving a provider again replaces its whole list, which is how a test
  // makes a model disappear.
  const accounts = new Map<string, ListedAccount>();
  const settings = {
    getModelSlots: () => saved,
    setModelSlots: (record: ModelSlotsRecord) => {
      // Reassigning the parameter is the whole store: the next read gets the new record, and the
      // shared empty default stays as it was.
      saved = record;
    },
  };
  const listed = () => [...accounts.values()];
  // No clock is passed and the accounts made by serve have no addedAt, so none counts as still
  // settling. Whether a model is news then hangs on whether its provider was already among the
  // seen keys.
  const slots = new ModelSlots({ settings, accounts: listed });
  const serve = (provider: string, ids: readonly string[], others: readonly string[] = []) => {
    const own = ids.map((id) => ({ provider, id }));
    // Splitting keeps just the first two parts, so an id that has a slash of its own must come in
    // through ids instead.
    const local = others.map((key) => ({ provider: key.split('/')[0] ?? '', id: key.split('/')[1] ?? '' }));
    accounts.set(provider, { accountId: provider, providerId: provider, models: [...own, ...local] });
  };
  // Reads the saved placement alone; the recommended levels that levels() lets stand in don't show
  // here.
  const of = (key: string) =>
    slots.slotsOf({ provider: key.split('/')[0] ?? '', id: key.split('/')[1] ?? '' });
  return { slots, serve, of, listed, accounts };
}

test('the first models of a provider take their starting levels without a word', () => {
  const { slots, serve, of } = slotsOver();
  serve('openai-codex', [...STARTERS, 'gpt-6-sol']);
  serve('xai', ['grok-4.7', 'grok-4.6', 'grok-build-0.1']);
  serve(
    'anthropic-claude',
    SHIPPED_CLAUDE_MODELS.map(({ id }) => id),
  );
  // Nothing was seen before, so no provider is known yet: the models are placed but yield no
  // arrivals.
  assert.deepEqual(slots.reconcile(), []);
  const placed = {
    'openai-codex/gpt-6-astra': ['premium'],
    'openai-codex/gpt-6.1-sol': ['high'],
    'openai-codex/gpt-6.1-terra': ['medium'],
    'openai-codex/gpt-6-luna': ['low'],
    'openai-codex/gpt-6-sol': [],
    'xai/grok-4.7': ['medium'],
    'xai/grok-4.6': [],
    'anthropic-claude/claude-haiku-5-5': ['low'],
    'anthropic-claude/claude-sonnet-5-5': ['medium'],
    'anthropic-claude/claude-opus-5-5': ['high'],
    'anthropic-claude/claude-fable-5-2': ['premium'],
  };
  for (const [key, levels] of Object.entries(placed)) assert.deepEqual(of(key), levels, key);
});

test('a newcomer is told once, and an older generation never', () => {
  const { slots, serve, of } = slotsOver();
  const [astra, ...first] = STARTERS;
  serve('openai-codex', first);
  // This pass makes the provider known. Without it the next one would count as a first meeting and
  // stay silent.
  slots.reconcile();
  serve('openai-codex', [...first, 'gpt-7-sol', 'gpt-5.7-luna', astra ?? '']);
  // The newcomer without a starting level has no slots key at all, since an empty list is left out
  // of an arrival. The older luna is seen and saved too, but isn't told because a newer one of its
  // family is served.
  assert.deepEqual(slots.reconcile(), [
    { providerId: 'openai-codex', id: 'gpt-7-sol' },
    { providerId: 'openai-codex', id: 'gpt-6-astra', slots: ['premium'] },
  ]);
  assert.deepEqual(slots.reconcile(), []);
  assert.deepEqual(of('openai-codex/gpt-7-sol'), []);
  const { models, byName } = slots.view();
  assert.deepEqual(
    byName.map(({ id }) => id),
    ['gpt-5.7-luna'],
  );
  // The mark lives in the ModelSlots instance, not in the saved record, and outlasts a further
  // reconcile. Setting a level of the model or resetting clears it.
  assert.deepEqual(
    models.filter(({ isNew }) => isNew).map(({ id }) => id),
    ['gpt-7-sol', 'gpt-6-astra'],
  );
  assert(
    models.some(({ id }) => id === 'gpt-6.1-sol'),
    'what stands at a level has a row',
  );
});

test("a model of the person's own file belongs to its own provider", () => {
  const { slots, serve } = slotsOver();
  serve('xai', ['grok-4.7'], ['local-lab/llama-9']);
  assert.deepEqual(slots.reconcile(), []);
  // News is judged by the model's own provider, not by the account that lists it. Here local-lab
  // was seen in the first pass, so llama-10 is told, while home-gpu appears for the first time and
  // stays silent.
  serve('xai', ['grok-4.7'], ['local-lab/llama-9', 'local-lab/llama-10', 'home-gpu/qwen-5']);
  assert.deepEqual(slots.reconcile(), [{ providerId: 'local-lab', id: 'llama-10' }]);
});

test('what the person chose is never placed anew, also when a level is left empty', () => {
  const { slots, serve, of } = slotsOver();
  serve('openai-codex', STARTERS);
  slots.reconcile();
  const sol = 'openai-codex/gpt-6.1-sol';
  slots.setSlotMembership(sol, 'high', false);
  slots.setSlotMembership(sol, 'low', true);
  slots.setSlotMembership('openai-codex/gpt-6-luna', 'low', false);
  // Reconciling places only keys it hasn't seen, and saved assignments win over new placements, so
  // the emptied low level isn't filled again.
  assert.deepEqual(slots.reconcile(), []);
  assert.deepEqual([of(sol), of('openai-codex/gpt-6-luna')], [['low'], []]);
  const model = { provider: 'openai-codex', id: 'gpt-6.1-sol' };
  assert.deepEqual(slots.levels()(model), ['low']);
  for (const id of STARTERS) {
    for (const slot of ['low', 'medium', 'high', 'premium'] as const) {
      slots.setSlotMembership(`openai-codex/${id}`, slot, false);
    }
  }
  // With every assignment empty, levels() falls back to the recommended levels, while slotsOf
  // still answers what is saved.
  assert.deepEqual([slots.levels()(model), slots.slotsOf(model)], [['high'], []], 'the defaults stand in');

  const upgraded = slotsOver({
    version: 1,
    assignments: {
      'anthropic-claude/claude-haiku-4-5': ['low'],
      'anthropic-claude/claude-sonnet-5-5': ['low', 'medium'],
    },
    seen: ['anthropic-claude/claude-haiku-4-5', 'anthropic-claude/claude-sonnet-5-5'],
  });
  upgraded.serve('anthropic-claude', ['claude-haiku-4-5', 'claude-sonnet-5-5', 'claude-haiku-5-5']);
  upgraded.slots.reconcile();
  // The old haiku is still listed, so nothing is handed over: the new one takes its own starting
  // level, and both stand at low.
  assert.deepEqual(upgraded.of('anthropic-claude/claude-haiku-5-5'), ['low']);
  assert.deepEqual(upgraded.of('anthropic-claude/claude-haiku-4-5'), ['low']);
});

test('the person hears what a provider adds and what it no longer serves', () => {
  const { slots, serve, listed, accounts } = slotsOver();
  const told: string[] = [];
  const news = new ModelNews({ slots, accounts: listed, tell: (note) => told.push(note) });
  serve('anthropic-claude', ['claude-opus-4-8', 'claude-opus-5-5', 'claude-mythos-5']);
  news.follow();
  // Gives the older opus a level by hand, so that two models with different levels leave at once.
  // Their one heir gathers low from this one and high from the other, in a single note.
  slots.setSlotMembership('anthropic-claude/claude-opus-4-8', 'low', true);
  serve('anthropic-claude', ['claude-opus-5-6']);
  news.follow();
  news.follow();
  assert.deepEqual(told, [
    'Claude added claude-opus-5-6 to low and high.',
    'Claude no longer serves claude-opus-4-8 - it was in low.',
    'Claude no longer serves claude-opus-5-5 - it was in high.',
    'Claude no longer serves claude-mythos-5.',
  ]);
  // Without the account there is no list to compare with, so the missing models must not be
  // reported as dropped by the provider.
  accounts.clear();
  news.follow();
  assert.equal(told.length, 4, 'an account that is gone says nothing of its provider');
});

test('the next generation takes over the levels of models that are gone, once, and never by itself beside them', () => {
  const claude = (...ids: string[]) => ids.map((id) => `claude-${id}`);
  const { slots, serve, of } = slotsOver();
  const at = (...ids: string[]) => ids.map((id) => of(`anthropic-claude/claude-${id}`));
  // A new account whose client knows the recommended models no longer.
  serve('anthropic-claude', claude('haiku-5-5', 'sonnet-5-6', 'opus-5-6'));
  assert.deepEqual(slots.reconcile(), []);
  // The recommended sonnet and opus aren't listed, so their later generations inherit medium and
  // high. The provider is new, so even this succession goes untold.
  assert.deepEqual(at('haiku-5-5', 'sonnet-5-6', 'opus-5-6'), [['low'], ['medium'], ['high']]);
  serve('anthropic-claude', claude('haiku-5-5', 'sonnet-5-6', 'opus-5-6', 'opus-6'));
  // Opus 5.6 is still listed and keeps high, so the newcomer is told without a level.
  assert.deepEqual(slots.reconcile(), [{ providerId: 'anthropic-claude', id: 'claude-opus-6' }]);
  serve('anthropic-claude', claude('haiku-5-5', 'sonnet-5-6', 'opus-6'));
  // The same model is told a second time, because it now takes over high from the one that left.
  assert.deepEqual(slots.reconcile(), [
    { providerId: 'anthropic-claude', id: 'claude-opus-6', slots: ['high'] },
  ]);
  slots.setSlotMembership('anthropic-claude/claude-opus-6', 'high', false);
  // The departed opus 5.6 was noted as followed when it handed its level over, so it can't hand it
  // over again.
  assert.deepEqual([slots.reconcile(), at('opus-6')], [[], [[]]], 'what the person turned off stays off');
  // Resetting also clears the followed keys. That lets the unlisted recommended models pass medium
  // and high on once more, although their heirs were seen long ago.
  slots.reset();
  assert.deepEqual(at('haiku-5-5', 'sonnet-5-6', 'opus-6'), [['low'], ['medium'], ['high']]);
  for (const [id, slot] of [
    ['haiku-5-5', 'low'],
    ['sonnet-5-6', 'medium'],
    ['opus-6', 'high'],
  ] as const) {
    slots.setSlotMembership(`anthropic-claude/claude-${id}`, slot, false);
  }
  // All placements are empty again, so the recommended levels stand in, and the unlisted opus 5.5
  // lends its high to the newest of its family.
  assert.deepEqual(slots.levels()({ provider: 'anthropic-claude', id: 'claude-opus-6' }), ['high']);

  // The levels that were left empty before there were successors.
  const emptied = slotsOver({
    version: 1,
    assignments: {
      'anthropic-claude/claude-haiku-5-5': ['low', 'high'],
      'anthropic-claude/claude-sonnet-5-6': [],
      'anthropic-claude/claude-opus-5-6': [],
    },
    seen: claude('haiku-5-5', 'sonnet-5-6', 'opus-5-6').map((id) => `anthropic-claude/${id}`),
  });
  emptied.serve('anthropic-claude', claude('haiku-5-5', 'sonnet-5-6', 'opus-5-6'));
  // Both heirs were seen before, so they may fill only levels that no listed model holds. Haiku
  // holds low and high: sonnet gets the free medium, and opus gets nothing.
  assert.deepEqual(emptied.slots.reconcile(), [
    { providerId: 'anthropic-claude', id: 'claude-sonnet-5-6', slots: ['medium'] },
  ]);
  assert.deepEqual(emptied.slots.reconcile(), []);
});

test("the person's own models serve every level as long as no account has one that stands at any", () => {
  const { slots, serve, accounts } = slotsOver();
  const own = { provider: 'zw-custom-0123456789abcdef', id: 'm1' };
  const local = { provider: 'local-lab', id: 'llama-9' };
  const all = ['low', 'medium', 'high', 'premium'];
  serve(own.provider, [own.id], ['local-lab/llama-9']);
  serve('openrouter', ['meta/llama-9']);
  slots.reconcile();
  // Neither provider is one the app knows by name, which makes both models the person's own. No
  // listed model has a level, so they serve all four.
  assert.deepEqual([own, local].map(slots.levels()), [all, all]);
  assert.deepEqual(slots.levels()({ provider: 'openrouter', id: 'meta/llama-9' }), []);
  serve('xai', ['grok-4.7']);
  slots.reconcile();
  assert.deepEqual([own, local].map(slots.levels()), [[], []]);
  const grok = accounts.get('xai');
  assert.ok(grok);
  // An account that is turned off no longer counts as serving, although grok's medium is still
  // saved.
  accounts.set('xai', { ...grok, isOff: true });
  assert.deepEqual(slots.levels()(own), all);
  accounts.set('xai', grok);
  slots.setSlotMembership(`${own.provider}/m1`, 'low', true);
  // Once an own model is placed, it counts as serving, and its saved levels replace the blanket
  // offer of all four.
  assert.deepEqual(slots.levels()(own), ['low']);
});

test('a list is kept until the next one that succeeds, and read again after a day', async (t) => {
  const dir = testFolder(t);
  const model = (id: string) => ({ provider: 'xai', id, name: id, readsPictures: true });
  let answer: CatalogReader = async () => [model('a')];
  let now = 1;
  let reads = 0;
  const lines: string[] = [];
  const open = () =>
    new ServedModels({
      readers: {
        xai: (accountId) => {
          reads += 1;
          return answer(accountId);
        },
      },
      accounts: () => [
        { id: 'g', providerId: 'xai' },
        { id: 'o', providerId: 'openrouter' },
      ],
      lists: new KeptLists('served.json', (accountId) => (accountId === 'g' ? dir : undefined)),
      log: (line) => lines.push(line),
      onSettled: () => {},
      now: () => now,
    });
  const served = open();
  assert.equal(served.of('g'), undefined);
  // The two calls for the same account share one read, and the openrouter account has no reader,
  // so the count ends at one.
  await Promise.all([served.refresh('g'), served.refresh('g'), served.refresh('o')]);
  answer = async () => {
    throw new Error('Busy.');
  };
  await served.refreshOld();
  assert.equal(reads, 1);
  // Lands exactly on the limit: asked at 1, plus 86,400,000, is not later than 86,400,001, so the
  // list is old.
  now += 24 * 3_600_000;
  await served.refreshOld();
  // The failed read also noted its time, so a busy provider isn't asked again until another day
  // has passed.
  await served.refreshOld();
  assert.deepEqual([reads, lines], [2, ['xai model list unavailable: Busy.']]);
  // A new instance over the same folder finds the last good list, which the failed read left
  // alone.
  assert.deepEqual(open().of('g'), [model('a')]);
});

test("Claude's list is what the client gives, and never less for an old client", async (t) => {
  const models = [
    { value: 'claude-opus-5-5', displayName: 'Opus 5.5' },
    { value: 'claude-opus-4-7', displayName: 'Opus 4.7' },
  ];
  const client = new StandInClaude(undefined, { version: '2.1.311', models });
  const before = { ...process.env };
  Object.assign(process.env, client.env);
  t.after(() => {
    process.env = before;
    client.remove();
  });
  const read = async () => (await claudeList(client.configDir)(''))?.map(({ id }) => id);
  assert.deepEqual(await read(), ['claude-opus-5-5', 'claude-opus-4-7']);
  const release = await acquireSessionLease(client.configDir, { owner: 't' });
  assert.equal(await read(), undefined, 'nobody is kept waiting for a list');
  // The later reads use the same config folder, and would get nothing while the lease is held.
  release();

  const older = new StandInClaude(undefined, { version: '2.1.290', models });
  t.after(() => older.remove());
  process.env.AMBROVEX_CLAUDE_CLI = older.executable;
  // The shipped models come first, then what the client adds; opus 5.5 is in both and appears
  // once.
  assert.deepEqual(await read(), [...SHIPPED_CLAUDE_MODELS.map(({ id }) => id), 'claude-opus-4-7']);
  older.order({ models: [{ value: 'opus', displayName: 'Opus' }] });
  await assert.rejects(read(), /no list of its own/);
  process.env.AMBROVEX_CLAUDE_CLI = join(client.folder, 'nowhere');
  await assert.rejects(read(), /not installed/);
});

test("Codex's list is asked for with the account's own sign-in", async (t) => {
  const asked: unknown[] = [];
  const server = createServer((request, response) => {
    asked.push(request.headers.authorization);
    response.end(JSON.stringify({ models: [{ slug: 'gpt-6-luna', display_name: 'Luna' }] }));
  });
  // Port 0 lets the system pick a free one, which can be read only once the server is listening.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  t.after(() => server.close());
  const { port } = server.address() as AddressInfo;
  const env = { AMBROVEX_CODEX_MODELS_URL: `http://127.0.0.1:${port}/models` };
  const read = codexList(async (id) => (id === 'a' ? { apiKey: 'token', usingOAuth: true } : undefined), env);
  assert.deepEqual(
    (await read('a'))?.map(({ id, name }) => [id, name]),
    [['gpt-6-luna', 'Luna']],
  );
  assert.deepEqual(asked, ['Bearer token']);
  await assert.rejects(read('b'), /signed out/);
});

test("a model of the person's own server stands under the server's name", () => {
  const { slots, accounts } = slotsOver();
  const provider = 'zw-custom-7854e38643bd496a';
  const models = [{ provider, id: 'big-coder' }];
  accounts.set(provider, { accountId: 'a', providerId: provider, label: 'Harbour', models });
  const { models: rows, byName } = slots.view();
  // The app has no name for this provider, so the account's label is used. Both groups are joined
  // because the name matters here, not which group the row falls in.
  assert.deepEqual(
    [...rows, ...byName].map(({ providerLabel }) => providerLabel),
    ['Harbour'],
  );
});
