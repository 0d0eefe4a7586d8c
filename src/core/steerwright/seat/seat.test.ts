import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SeatSessions, settled } from '../../../../test/standins/seatSession.ts';
import { testFolder } from '../../../../test/standins/testCore.ts';
import type { SummaryPoint } from '../../../shared/records/summaryPoint.ts';
import { digestOf } from '../../common/digest.ts';
import type { CompactionRule, ModelRef, SessionBinding } from '../../session/contract.ts';
import { openInMemoryDatabase } from '../../storage/database.ts';
import { SettingsStore } from '../../storage/settings/settingsStore.ts';
import type { TypedWake } from '../../wakes/wake.ts';
import { steerwrightPromptSha } from '../prompt.ts';
import { defaultModel, type ModelChoice } from './defaultModel.ts';
import { type LocalOrchestrator, localOrchestratorOf } from './localSeat.ts';
import { type SeatDecision, SteerwrightSeat } from './seat.ts';

const GROK: ModelRef = { provider: 'xai', id: 'grok' };
const CLAUDE: ModelRef = { provider: 'anthropic-claude', id: 'opus' };
/**
 * One object for every pi binding, because the seat compares runtimes by identity. A new object
 * per call would make each attach look like a move and open another session.
 */
const RUNTIME = { of: 'accounts' };

/** A seat whose accounts the test names: each provider's sessions run on the account beside it. */
function seatOn(accounts: Record<string, string>, { withClaude = true } = {}) {
  const settings = new SettingsStore(openInMemoryDatabase());
  const sessions = { pi: new SeatSessions('pi'), claude: new SeatSessions('claude') };
  const told: TypedWake[] = [];
  const decisions: SeatDecision[] = [];
  // The seat reads this through closures at each call, so a test that changes a field here changes
  // what the next attach sees.
  const state: { busy: boolean; runbooks: string; models: ModelChoice['models'] } = {
    busy: false,
    runbooks: '# Common workflows',
    models: [{ ...GROK, name: 'Grok', readsPictures: true }],
  };
  const seat = new SteerwrightSeat({
    factories: withClaude ? sessions : { pi: sessions.pi },
    flagship: {
      resolveBinding: async (provider): Promise<SessionBinding> => {
        const accountId = accounts[provider];
        // A provider without an account still gets a binding, on pi and without an account id.
        // Even the Claude model therefore opens a pi session in a seat built with no accounts.
        if (accountId === undefined) return { backend: 'pi', runtime: RUNTIME };
        return provider === CLAUDE.provider
          ? { backend: 'claude', accountId }
          : { backend: 'pi', runtime: RUNTIME, accountId };
      },
      // The account map is read at call time: putting another name beside a provider registers
      // that account and drops the former one at once.
      isEligible: (accountId) => Object.values(accounts).includes(accountId),
      ineligibilityReason: () => undefined,
      servesSteerwright: () => true,
      // A saved model of this one provider counts as no pick, so the seat falls back to the model
      // that the app would choose.
      keepsModel: (provider) => provider !== 'gone',
    },
    accounts: {
      get: (id) =>
        Object.entries(accounts).flatMap(([providerId, accountId]) =>
          accountId === id
            ? { id, providerId, label: id, enabled: true, kind: 'api_key' as const, createdAt: 0 }
            : [],
        )[0],
    },
    settings,
    models: () => ({
      models: state.models,
      levelsOf: () => [],
      percentRemaining: () => undefined,
    }),
    sessionsDir: '/sessions',
    tools: [],
    build: 'Build 1',
    // The seat compares only the digest to decide whether to serve the runbooks again, so it has
    // to follow the text.
    guidance: () => ({ text: state.runbooks, sha: digestOf(state.runbooks) }),
    isBusy: () => state.busy,
    hear: () => {},
    tellMoved: (wake) => void told.push(wake),
    recordDecision: (decision) => void decisions.push(decision),
  });
  return { seat, settings, sessions, told, decisions, state, accounts };
}

const served = (said: string) =>
  ({ at: 1, trigger: 'captain', asked: ['a\nquestion'], tools: [], said, failed: false }) as const;

test("a choice holds from the next turn on, and each runtime goes on with the seat's own conversation", async () => {
  const { seat, settings, sessions, told, state } = seatOn({ [CLAUDE.provider]: 'anna' });
  const first = await seat.attach();
  assert.deepEqual(settings.getSteerwrightModel(), GROK, 'the model that the app picked is kept');
  state.busy = true;
  // Only the setting is written here. The open session stays on Grok until the next attach
  // compares the two.
  await seat.applyModelSetting(CLAUDE);
  assert.deepEqual([seat.modelRef(), sessions.pi.newest.disposed], [GROK, false]);
  seat.turnServed(served('An answer.'));
  state.busy = false;

  await seat.attach();
  // The repeated attach returns before the seat looks at where the last turn was served. That is
  // why one wake is told and not two, though no turn has run on Claude yet.
  assert.equal(await seat.attach(), sessions.claude.newest, 'nothing changed, so nothing is opened');
  assert.deepEqual([first, seat.boundAccount(), told.length], [sessions.pi.newest, 'anna', 1]);
  assert.equal(sessions.pi.newest.disposed, true);
  assert.deepEqual(told[0]?.facts, {
    kind: 'seat-moved',
    onCaptainsWord: true,
    provider: 'Claude',
    model: 'opus',
    turns: [{ asked: ['a question'], tools: [], said: 'An answer.', failed: false }],
  });

  seat.turnServed(served('Another.'));
  await seat.applyModelSetting(GROK);
  await seat.attach();
  assert.equal(seat.sessionFile(), 'pi-1');
  // No turn was served after the return to Grok, so the last digest entry still names claude-1.
  // Going back there resumes the same conversation, and no third wake is told.
  await seat.applyModelSetting(CLAUDE);
  await seat.attach();
  assert.equal(seat.sessionFile(), 'claude-1');
  assert.equal(told.length, 2, 'the last move ended where the last turn was served');
});

test("a model is kept only once its account's own list names it", async () => {
  const { seat, settings, sessions, state } = seatOn({ [CLAUDE.provider]: 'anna' });
  const claude = { ...CLAUDE, name: 'Opus', readsPictures: true };
  state.models = [{ ...claude, isAssumed: true }];
  assert.deepEqual(seat.preflightModel(), CLAUDE);
  // The assumed model is good enough to open a session on, but it is not saved, which leaves the
  // next attach free to pick another.
  await seat.attach();
  assert.equal(settings.getSteerwrightModel(), null);
  state.models = [{ ...claude, id: 'opus-next' }];
  await seat.attach();
  const next = { ...CLAUDE, id: 'opus-next' };
  assert.deepEqual([settings.getSteerwrightModel(), sessions.claude.newest.modelRef()], [next, next]);
});

test('what the runbooks say reaches the next turn, and a conversation that can not take it is followed by another', async () => {
  const { seat, settings, sessions, told, state } = seatOn({ [CLAUDE.provider]: 'anna' });
  await seat.attach();
  const { instructions, stamp } = sessions.pi.newest.spec;
  assert.equal(instructions.served?.text, '# Common workflows');
  // An update changes the build alone, and leaves the conversation's contract as it was.
  assert.match(instructions.base, /\n\nBuild 1$/);
  assert.equal(stamp?.promptSha, steerwrightPromptSha([], 'pi'));
  seat.turnServed(served('An answer.'));
  state.runbooks = '# Programs';
  await seat.attach();
  // The second attach finds the digest already served, so the new text reaches the session once.
  await seat.attach();
  assert.deepEqual([sessions.pi.opened.length, sessions.pi.newest.guidance], [1, ['# Programs']]);
  assert.deepEqual([told, seat.sessionFile()], [[], 'pi-1']);

  await seat.applyModelSetting(CLAUDE);
  await seat.attach();
  seat.turnServed(served('Another.'));
  state.runbooks = '';
  // The session stays the same, but its resume handle changes from claude-1 to claude-1-anew. The
  // seat saves the new handle and, as the last turn was served on claude-1, tells of a move.
  await seat.attach();
  assert.deepEqual(
    [sessions.claude.opened.length, settings.getSteerwrightClaudeSession()],
    [1, 'claude-1-anew'],
  );
  assert.equal(told.length, 2, 'the new conversation hears what the last one was about');
});

test('another account goes on with the conversation, and one that can not serve changes nothing', async () => {
  const { seat, sessions, told, decisions, accounts } = seatOn({ xai: 'anna' });
  await seat.attach();
  seat.turnServed(served('An answer.'));
  assert.throws(() => seat.applyAccountSetting('nobody'), /no longer registered/);
  accounts.xai = 'ben';
  // The decision is only held here, and recorded once a session is really open on ben.
  seat.applyAccountSetting('ben');
  await seat.attach();
  assert.deepEqual([sessions.pi.opened.length, seat.sessionFile(), told], [2, 'pi-1', []]);
  assert.deepEqual(decisions, [{ accountId: 'ben', reasons: ['seat pinned', 'the setting names ben'] }]);

  // Two holds on ben count to two, while the one on anna does nothing because the seat isn't on
  // her account. Releasing the first twice takes off one, so the seat is still held; the second
  // release frees it.
  const releases = [seat.holdSeatFor('ben'), seat.holdSeatFor('ben'), seat.holdSeatFor('anna')];
  const held = releases.map((release) => {
    release();
    release();
    return seat.isHeld();
  });
  assert.deepEqual([held, sessions.pi.newest.detached], [[true, false, false], 2]);
});

test('a local seat is taken at once while idle, the newest choice counts, and the saved model stays', async () => {
  const { seat, settings, sessions, state } = seatOn({});
  settings.setSteerwrightModel(CLAUDE);
  const local = (name: string, ready: Promise<unknown>): LocalOrchestrator => ({
    host: '127.0.0.1:1',
    modelName: name,
    source: 'setting',
    prepare: async () => {
      await ready;
      return { model: { provider: 'local', id: name }, runtime: name };
    },
  });
  await seat.attach();
  await seat.setLocalOrchestrator(local('slow', Promise.resolve()));
  assert.equal(sessions.pi.newest.disposed, true);
  state.busy = true;
  const slow = Promise.withResolvers<void>();
  await seat.setLocalOrchestrator(local('dead', slow.promise));
  // Not awaited, so that the seat is already waiting for the dead endpoint when the newer choice
  // arrives. The late failure is then dropped, since it belongs to a choice that no longer counts.
  const attached = seat.attach();
  await seat.setLocalOrchestrator(local('newest', Promise.resolve()));
  slow.reject(new Error('It does not answer.'));
  await attached;
  assert.deepEqual([seat.modelRef()?.id, settings.getSteerwrightModel()], ['newest', CLAUDE]);
  await seat.setLocalOrchestrator(undefined);
  assert.equal(seat.modelRef()?.id, 'newest', 'the running turn ends where it began');
  await seat.attach();
  assert.deepEqual(seat.modelRef(), CLAUDE);
});

test('a seat without a client says so, and one that is opened too late is closed', async () => {
  const bare = seatOn({ [CLAUDE.provider]: 'anna' }, { withClaude: false });
  bare.settings.setSteerwrightModel(CLAUDE);
  await assert.rejects(bare.seat.attach(), { message: 'Claude cannot run your steerwright.' });
  bare.settings.setSteerwrightModel({ provider: 'gone', id: 'old' });
  await bare.seat.attach();
  assert.deepEqual(bare.settings.getSteerwrightModel(), GROK, 'a model without a provider is replaced');

  const { seat, sessions } = seatOn({});
  const open = Promise.withResolvers<void>();
  sessions.pi.opening = () => open.promise;
  const attached = seat.attach();
  // Lets the attach get as far as opening its session, so that dispose comes while the session is
  // still on its way.
  await settled();
  await seat.dispose();
  open.resolve();
  await assert.rejects(attached, { message: 'The steerwright has stopped.' });
  assert.equal(sessions.pi.newest.disposed, true);
});

test('the conversation is shortened as Settings says at that moment', async () => {
  const { seat, settings, sessions } = seatOn({});
  await seat.attach();
  const rules: readonly (readonly [SummaryPoint, CompactionRule])[] = [
    ['automatic', { maxContextTokens: 300_000, belowPriceStep: true }],
    ['model', {}],
    [128_000, { maxContextTokens: 128_000 }],
  ];
  // One open session answers all three rules, because its compaction is a function that reads the
  // setting at each call.
  for (const [point, rule] of rules) {
    settings.setSummaryPoint(point);
    assert.deepEqual(sessions.pi.newest.spec.compaction?.(), rule);
  }
});

test('the app picks a model of the best level that has allowance left, and there one that sees', () => {
  const choice = (models: readonly string[], spent: readonly string[] = []): ModelChoice => ({
    models: models.map((id) => ({ provider: 'p', id, name: id, readsPictures: id.endsWith('sees') })),
    levelsOf: ({ id }) =>
      (['high', 'medium', 'premium', 'low'] as const).filter((level) => id.startsWith(level)),
    percentRemaining: ({ id }) => (spent.includes(id) ? 0 : undefined),
  });
  // Level goes before sight: "high" beats "premium sees", and sight decides only between two of
  // the same level. A spent model gives way to a lower level, but when all are spent the best
  // level wins again.
  const cases: readonly (readonly [ModelChoice, string | undefined])[] = [
    [choice(['premium sees', 'medium', 'high']), 'high'],
    [choice(['high', 'high sees']), 'high sees'],
    [choice(['high', 'medium sees'], ['high']), 'medium sees'],
    [choice(['low', 'premium']), 'premium'],
    [choice(['unplaced', 'low']), 'low'],
    [choice(['high', 'low'], ['high', 'low']), 'high'],
    [choice([]), undefined],
  ];
  for (const [models, picked] of cases) assert.equal(defaultModel(models)?.id, picked);
});

test('a local seat needs an address and a model', (t) => {
  const folder = testFolder(t);
  const on = { enabled: true, endpoint: ' http://localhost:11434/v1/ ', model: ' qwen ' };
  const { host, modelName } = localOrchestratorOf(on, folder) ?? {};
  assert.deepEqual([host, modelName], ['localhost:11434', 'qwen']);
  // Each case spoils one field of a setting that otherwise works; an address without a scheme is
  // refused too.
  for (const missing of [{ enabled: false }, { endpoint: '' }, { endpoint: 'localhost' }, { model: ' ' }]) {
    assert.equal(localOrchestratorOf({ ...on, ...missing }, folder), undefined);
  }
});
