/*
 * Runs routing end to end against a started test core whose folder holds five accounts of one
 * provider, four models and one quota snapshot. A helper builds that folder first and starts the
 * core on it afterwards; the tests then call the core's services and read some results back from
 * its database file. They follow a task from its work shape to a model, from the model to an
 * account, and on to the recorded reasons. Several tests change accounts or settings midway, so
 * their steps depend on the order in which they stand.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { type TestContext, test } from 'node:test';
import { saveAccounts } from '../../../test/standins/savedAccounts.ts';
import { testCore, testFolder, testHost } from '../../../test/standins/testCore.ts';
import type { Slot } from '../../shared/records/modelSlotsView.ts';
import type { WorkShape } from '../../shared/records/workShape.ts';
import { pathSegment } from '../common/pathSegment.ts';
import { DATABASE_FILE, openDatabase } from '../storage/database.ts';
import { QuotaSnapshotStore } from '../storage/quotaSnapshotStore.ts';
import { modelReasonOf } from './modelReason.ts';
import { NO_PLACED_WORK } from './placedWorkScores.ts';

const PROVIDER = 'openai-codex';
/**
 * Only the keys enter the home, as catalog ids. No level is handed to the core, so a model's level
 * is the core's own answer, such as high for gpt-6.1-sol after a reset.
 */
const LEVELS: Readonly<Record<string, Slot>> = {
  'gpt-6.1-sol': 'high',
  'gpt-6.1-terra': 'medium',
  'gpt-6-luna': 'low',
  'gpt-6-astra': 'premium',
};
/** By account, what is left of its week. */
const LEFT = { Captain: 95, Work: 60, Home: 64, Spent: 0, Out: 90 } as const;

/**
 * Generic, so that one function can reorder account ids, model ids and quota entries alike.
 */
type Order = <Item>(list: readonly Item[]) => readonly Item[];

/** A home with the accounts above, listed as the test says, and nobody to ask. */
async function homeWith(t: TestContext, ordered: Order = (list) => list) {
  const folder = testFolder(t);
  const ids = ordered(Object.keys(LEFT));
  saveAccounts(
    folder,
    ids.map((id) => ({ id, providerId: PROVIDER, key: id, refresh: 'r' })),
  );
  const models = ordered(Object.keys(LEVELS)).map((id) => ({
    provider: PROVIDER,
    id,
    name: id,
    readsPictures: id !== 'gpt-6-luna',
  }));
  // Each account lists the same four models, so the choice between accounts rests on allowance,
  // sign-in and settings. writeFileSync makes no folders, which is why the accounts have to be
  // saved before this loop.
  for (const id of ids) {
    const catalog = JSON.stringify({ at: Date.now(), models });
    writeFileSync(join(folder, 'accounts', PROVIDER, pathSegment(id), 'catalog.json'), catalog);
  }
  const db = openDatabase(folder);
  const now = Date.now();
  // The snapshot calls the provider codex, while accounts and catalogs use openai-codex. The
  // crew's pins further down use the short name as well.
  new QuotaSnapshotStore(db).record({
    generatedAt: new Date(now).toISOString(),
    fetchedAt: now,
    providers: ordered(Object.entries(LEFT)).map(([accountId, percentRemaining]) => ({
      provider: 'codex',
      label: 'Codex',
      accountId,
      status: 'ok',
      stale: false,
      measuredAt: now,
      windows: [{ id: 'weekly', label: 'week', percentRemaining }],
    })),
  });
  // The setup's own connection is closed before the core starts on the same folder.
  db.close();
  const core = await testCore(t, testHost(folder));
  const { accounts, settings, modelSlots } = core.services;
  // Captain (95 left) and Out (90) have the most allowance, so a pick by headroom alone would land
  // on them. Reserving one and signing out the other leaves Home and Work as the usual answers.
  settings.setSteerwrightAccount('Captain');
  accounts.noteCutOff('Out', { class: 'signed_out' });
  modelSlots.reconcile();
  /** The reasons of each task's account, in the order of the decisions. */
  const accountReasons = () => {
    // Opens the file anew on each call, so rows written since the last call are seen, and
    // read-only, so looking can't alter what is tested.
    const record = new DatabaseSync(join(folder, DATABASE_FILE), { readOnly: true });
    const rows = record.prepare('SELECT reasons_json FROM account_decisions ORDER BY id').all();
    record.close();
    return rows.map(({ reasons_json }) => String(reasons_json));
  };
  return { ...core.services, accountReasons, folder };
}

const VERIFIED = { basis: 'SCR-1', basis_verified: true } as const;
/**
 * Twelve shapes with the model each must get: six alike, then six that differ. The last names
 * gpt-9, which no account lists, and so falls back to gpt-6.1-terra.
 */
const ASKED: readonly (readonly [shape: WorkShape, model: string])[] = [
  ...Array.from({ length: 6 }, () => [{ kind: 'implement', ...VERIFIED }, 'gpt-6.1-terra'] as const),
  [{ kind: 'research' }, 'gpt-6.1-sol'],
  [{ kind: 'retrieval' }, 'gpt-6-luna'],
  [{ premium_ask: true }, 'gpt-6-astra'],
  [{ override_model_id: 'gpt-6.1-sol', kind: 'retrieval' }, 'gpt-6.1-sol'],
  [{ override_model_id: `${PROVIDER}/gpt-6-luna` }, 'gpt-6-luna'],
  [{ override_model_id: 'gpt-9' }, 'gpt-6.1-terra'],
];

test('twelve tasks in a row get a model and an account, each with its reason, however both are listed', async (t) => {
  // Both listings must give identical results, which shows that no choice leans on the order of
  // accounts, models or readings.
  const listings: readonly Order[] = [(list) => list, (list) => list.toReversed()];
  for (const order of listings) {
    const home = await homeWith(t, order);
    const { taskRouter, taskAccounts, routeOrder, decisions, settings } = home;
    const accountsUsed: (string | undefined)[] = [];
    for (const [place, [shape, model]] of ASKED.entries()) {
      const taskId = `task-${place}`;
      // The awaited prepare is an argument, so it finishes before decide starts, and both happen
      // inside one run of routeOrder.
      const { choice } = await routeOrder.run(async () =>
        taskRouter.decide(taskId, '', shape, await taskRouter.prepare()),
      );
      assert.deepEqual(choice, { provider: PROVIDER, id: model }, JSON.stringify(shape));
      accountsUsed.push(await taskAccounts.selectForSpawn(taskId, PROVIDER, model));
      const chosen = decisions.chosenModel(taskId);
      assert.match(chosen?.reasons.at(-1) ?? '', /^picked /);
      // A model counts as named only when the captain's wish was met. For gpt-9 the shape has an
      // override, but the task got gpt-6.1-terra, so named must not be true.
      assert.equal(
        chosen?.named === true,
        shape.override_model_id !== undefined && model !== 'gpt-6.1-terra',
      );
    }
    // Home has 64 left and Work 60. Four points is within the five that selectAccount treats as
    // equal, so the least recently used one serves. Before the first pick neither was used, and
    // the name puts Home first.
    const turns = ['Home', 'Work', 'Home', 'Work', 'Home', 'Work'];
    assert.deepEqual(accountsUsed, [...turns, ...turns], 'as much left, so in turn');
    // Each decision also says why the other accounts were passed over, not just which one won.
    for (const reasons of home.accountReasons()) {
      assert.match(reasons, /skipped Captain: reserved for the steerwright/);
      assert.match(reasons, /skipped Spent: exhausted/);
      assert.match(reasons, /skipped Out: signed out/);
      assert.match(reasons, /picked (?:Home|Work): /);
    }
    assert.equal(home.accountReasons().length, ASKED.length);
    assert.deepEqual([...settings.getAllowancePrices()], [], 'routing alone learns no price');
    // Places count from zero, so task-9 is the tenth entry, the one that names gpt-6.1-sol
    // although its kind is retrieval.
    assert.deepEqual(taskRouter.servedChoice('task-9'), {
      provider: PROVIDER,
      id: 'gpt-6.1-sol',
      named: true,
    });
    assert.equal(taskRouter.servedChoice('never routed'), undefined);
  }
});

test('a provider is weighed by the account that would serve, not by the one kept for the steerwright', async (t) => {
  const { taskRouter, taskAccounts, settings, accounts, folder } = await homeWith(t);
  // Returns the account that serves beside the account and percentage that the model was weighed
  // with. The two accounts must agree, or a model would be ranked on allowance that its task can't
  // use.
  const rankedBy = async (taskId: string) => {
    taskRouter.decide(taskId, '', { kind: 'research' }, await taskRouter.prepare());
    const served = await taskAccounts.selectForSpawn(taskId, PROVIDER, 'gpt-6.1-sol');
    const record = new DatabaseSync(join(folder, DATABASE_FILE), { readOnly: true });
    const row = record.prepare('SELECT facts_json FROM routing_decisions WHERE task_id = ?').get(taskId);
    record.close();
    const { candidates } = JSON.parse(String(row?.facts_json));
    const { accountId, percentRemaining } = candidates.find(({ id }: { id: string }) => id === 'gpt-6.1-sol');
    return [served, accountId, percentRemaining];
  };
  // Captain's 95 must not be the figure here, since that account is reserved and Home serves.
  assert.deepEqual(await rankedBy('kept'), ['Home', 'Home', 64]);
  accounts.setPin('Work');
  assert.deepEqual(await rankedBy('pinned'), ['Work', 'Work', 60]);
  accounts.setPin('Home');
  // Home is now both pinned and reserved. The pin wins because selectAccount returns a usable
  // pinned account before it looks at the reserved one.
  settings.setSteerwrightAccount('Home');
  assert.deepEqual(await rankedBy('pinned and kept'), ['Home', 'Home', 64], 'the captain put it first');
});

test('a preview records nothing, and says whether a named model is there', async (t) => {
  const { taskRouter, decisions, settings, modelSlots } = await homeWith(t);
  // A preview takes no task id, and the placed work is given as none instead of coming from
  // prepare.
  const preview = (shape: WorkShape, options = {}) =>
    taskRouter.preview('', shape, { placed: NO_PLACED_WORK, ...options });
  const named = (model: string) => preview({ override_model_id: model }).named;
  assert.deepEqual(named('gpt-6-luna'), { model: 'gpt-6-luna', served: true });
  assert.deepEqual(named('nobody-offers'), { model: 'nobody-offers', served: false });
  assert.deepEqual(named('github-copilot/gpt-6-luna')?.served, false, 'of no other provider');
  assert.equal(preview({}).named, undefined);

  const research = preview({ kind: 'research' });
  const sol = { provider: PROVIDER, id: 'gpt-6.1-sol' };
  const terra = { provider: PROVIDER, id: 'gpt-6.1-terra' };
  assert.deepEqual([research.result.choice, research.requiresReasoningWait], [sol, false]);
  // Limited to gpt-6.1-terra, research asked for high is served at medium. The rank must then be
  // the larger number, as lower means a better fit.
  const lesser = preview({ kind: 'research' }, { only: [terra] });
  assert.deepEqual([lesser.result.choice, lesser.result.servedBucket], [terra, 'medium']);
  assert(lesser.preferenceRank > research.preferenceRank);
  assert.equal(preview({ premium_ask: true }, { only: [terra] }).requiresReasoningWait, true);
  // withoutProvider is a ban: with the sole provider gone there is no choice, and the rank is
  // infinite. avoidProvider below is only a preference, so the same provider still serves.
  const nothing = preview({}, { withoutProvider: PROVIDER });
  assert.deepEqual([nothing.result.choice, nothing.preferenceRank], [undefined, Number.POSITIVE_INFINITY]);
  assert.deepEqual(preview({}, { avoidProvider: PROVIDER }).result.choice, sol, 'rather than none');
  const seeing = preview({ kind: 'retrieval' }, { images: true });
  assert.deepEqual(seeing.result.choice, terra, 'the one for simple tasks reads no pictures');
  assert.equal(decisions.chosenModel('task'), undefined);

  assert.equal(taskRouter.holdsAtALevel(sol), true);
  assert.equal(taskRouter.holdsAtALevel(sol, [terra]), false);
  // gpt-6.1-sol was alone in high, so this empties the level, and an emptied level stays empty.
  // With no assignments whatsoever, as set next, the recommended levels apply again.
  modelSlots.setSlotMembership(`${PROVIDER}/gpt-6.1-sol`, 'high', false);
  assert.equal(taskRouter.holdsAtALevel(sol), false, 'an emptied level takes no default');
  settings.setModelSlots({ version: 1, assignments: {}, seen: [] });
  assert.equal(taskRouter.holdsAtALevel(sol), true, 'the recommended levels stand in for all of them');
});

test('a sign-in that is gone is told as the reason for less than was asked', async (t) => {
  const { taskRouter, accounts } = await homeWith(t);
  // With each account signed out no model can serve, and the route has to name the provider and
  // the cause instead of just coming back empty.
  for (const { id } of accounts.list()) accounts.noteCutOff(id, { class: 'signed_out' });
  const route = taskRouter.decide('task', '', { kind: 'research' }, await taskRouter.prepare());
  assert.deepEqual([route.choice, route.withheld], [undefined, { provider: PROVIDER, reason: 'signed_out' }]);
  assert.equal(taskRouter.servedChoice('task'), undefined);
});

test('a resumed task keeps its account unless that ended, or is spent beside one that is not', async (t) => {
  const { taskAccounts, accounts, decisions, accountReasons } = await homeWith(t);
  const resumed = (accountId: string) => taskAccounts.reselectForResume('task', accountId);
  // Captain is reserved, yet a task already on it stays there. Keeping an account writes no
  // decision, as the next line checks.
  assert.deepEqual(await resumed('Captain'), { accountId: 'Captain', changed: false });
  assert.deepEqual(accountReasons(), []);
  // Out goes to Home, and Spent then goes to Work because Home has just been used. The turns carry
  // over from one call to the next.
  assert.deepEqual(await resumed('Out'), { accountId: 'Home', changed: true });
  assert.deepEqual(await resumed('Spent'), { accountId: 'Work', changed: true });
  // An unknown account tells nothing of its provider, so no replacement is found. Once a recorded
  // decision ties the task to the provider, the same call finds Home.
  assert.deepEqual(await resumed('gone'), { changed: true });
  decisions.recordAccount({ taskId: 'task', provider: PROVIDER, accountId: 'gone', reasons: [] });
  assert.deepEqual(await resumed('gone'), { accountId: 'Home', changed: true });
  const before = taskAccounts.servingState();
  const model = { provider: PROVIDER, id: 'gpt-6-luna' };
  assert.deepEqual(
    ['Home', 'Spent', 'Out', 'gone'].map((id) => taskAccounts.servesNow(id, model)),
    [true, false, false, false],
  );
  // Compared by identity: asking servesNow must leave the same object in place, while switching
  // accounts off must yield another.
  assert.equal(taskAccounts.servingState(), before);
  // This leaves Spent and Out. Spent is now kept, as no other account can take over, whereas Home
  // is switched off and has to be left even without a successor.
  for (const id of ['Captain', 'Work', 'Home']) accounts.setEnabled(id, false);
  assert.notEqual(taskAccounts.servingState(), before);
  assert.deepEqual(await resumed('Spent'), { accountId: 'Spent', changed: false }, 'it is waited for');
  assert.deepEqual(await resumed('Home'), { changed: true });
  const { record } = await taskAccounts.pickForSpawn('other', 'xai');
  record();
  assert.equal(accountReasons().length, 5);
});

test('a task says why it runs on its model, or nothing', async (t) => {
  const { taskRouter, decisions } = await homeWith(t);
  const reasonOf = async (shape: WorkShape, model?: string) => {
    // The shape itself serves as the id, so each different shape gets a decision of its own.
    const taskId = JSON.stringify(shape);
    const { choice } = taskRouter.decide(taskId, '', shape, await taskRouter.prepare());
    const task = { id: taskId, model: model ?? `${PROVIDER}/${choice?.id}`, shape };
    return modelReasonOf(task, { decisions, keyOf: (basis) => basis });
  };
  const medium = { asked: 'medium', served: 'medium' };
  assert.deepEqual(await reasonOf({ kind: 'fix', ...VERIFIED }), { rule: 'R6', ...medium, basis: 'SCR-1' });
  const high = { asked: 'high', served: 'high' };
  assert.deepEqual(await reasonOf({ kind: 'research' }), { rule: 'R2', ...high, kind: 'research' });
  // A named model doesn't bring its own level along: gpt-6-luna serves low work elsewhere, but the
  // reason still says medium.
  assert.deepEqual(await reasonOf({ override_model_id: 'gpt-6-luna' }), {
    rule: 'R0',
    ...medium,
    named: true,
  });
  assert.deepEqual(await reasonOf({ override_model_id: 'gpt-9' }), { rule: 'R0', ...medium });
  const part = { program_part: { call: 1, hash: 'h', intelligence: 'low' } } as const;
  assert.equal(await reasonOf(part), undefined, 'a script chose');
  // The task runs on another model than the one decided for it, so the recorded reason doesn't
  // apply and none is told.
  assert.equal(await reasonOf({ kind: 'fix' }, 'anthropic-claude/claude-sonnet-5-5'), undefined);
  const never = { id: 'never', model: `${PROVIDER}/gpt-6-luna`, shape: null };
  assert.equal(modelReasonOf(never, { decisions, keyOf: () => undefined }), undefined);
});

test("what the captain chose for the crew's models is shown and served, and a refusal changes nothing", async (t) => {
  const { crewModels, modelSlots, reasoningChoice, speedChoice } = await homeWith(t);
  const sol = { provider: PROVIDER, id: 'gpt-6.1-sol' };
  const key = `${PROVIDER}/${sol.id}`;
  const shown = async () => (await crewModels.view()).models.find(({ id }) => id === sol.id);
  assert.deepEqual([reasoningChoice(sol, 'low'), reasoningChoice(sol, 'high')], ['low', 'high']);
  await crewModels.hurry(key, 'high', 'fast');
  assert.equal(speedChoice(sol, 'high'), 'fast');
  assert.deepEqual((await shown())?.speed?.chosen, [{ slot: 'high', value: 'fast' }]);
  // Choosing standard removes the choice, so the answer is undefined and not the word standard.
  await crewModels.hurry(key, 'high', 'standard');
  assert.equal(speedChoice(sol, 'high'), undefined);
  // The refusal of hurry is thrown at once, while think below gives a rejected promise, hence the
  // two kinds of assertion.
  assert.throws(() => crewModels.hurry('xai/grok-4.7', 'high', 'fast'), /no such speed/);
  await assert.rejects(crewModels.think('xai/nobody', 'high', 'low'), /can’t think at that level/);

  // The same pin given twice is kept once.
  crewModels.pin({
    pins: [
      { provider: 'codex', id: sol.id },
      { provider: 'codex', id: sol.id },
    ],
    saved: [],
  });
  assert.deepEqual([crewModels.pins().pins.length, (await shown())?.pinned], [1, true]);
  const custom = `zw-custom-${'0'.repeat(16)}/own`;
  assert.throws(
    () => crewModels.place(custom, 'high', true),
    /^Error: Check and enable this custom model before/,
  );
  assert.throws(() => crewModels.place('xai/nobody', 'high', true), /None of your accounts serves/);
  await crewModels.place(key, 'high', false);
  await crewModels.place(key, 'low', true);
  assert.deepEqual(modelSlots.slotsOf(sol), ['low']);
  // A reset puts the levels back, so gpt-6.1-sol returns from low to high, but it leaves the pin
  // alone.
  await crewModels.reset();
  assert.deepEqual([modelSlots.slotsOf(sol), (await shown())?.pinned], [['high'], true]);
});
