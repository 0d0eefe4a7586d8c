/*
 * Drives a whole test core through `core.dispatch`, the way callers reach it, and checks what
 * comes back and what Activity shows. The first tests cover refusals and the shape of answers, the
 * next ones how changes are worded and when quick ones share a line. The last ones play this
 * computer's own window or a slow download, to show which changes wait for each other. Tests that
 * look at Activity must subscribe before their first change, since only later events are
 * collected.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { testCore, testFolder, testHost } from '../../../test/standins/testCore.ts';
import { CORE_INVOKE_CHANNELS, type CoreInvokeChannel, declarationOf } from '../../shared/ipc.ts';
import type { BrowserViewer, CoreActor } from '../actor.ts';
import type { Core } from '../index.ts';
import { SETTLE_MS } from './actionTrail.ts';
import { AWAITED_CHANNELS } from './awaitedChannels.ts';

const VIEW: CoreActor = { kind: 'captain', view: 'device-1' };
const STEERWRIGHT: CoreActor = { kind: 'steerwright', wake: 'captain', evidence: 'asked' };

/** The lines that Activity shows: a run's line stands once, as it was last worded. */
function activityOf(core: Core): ReadonlyMap<string, string> {
  // Setting a key again keeps its first place in a Map, so a reworded line stays where it first
  // stood.
  const lines = new Map<string, string>();
  core.events.subscribe((channel, payload) => {
    if (channel === 'amx:event' && payload.type === 'personalized' && payload.run) {
      lines.set(payload.run.id, payload.text);
    }
  });
  return lines;
}

test('a request is refused whole before anything runs', async (t) => {
  const core = await testCore(t);
  // An undefined actor falls back to the captain. The actor is checked before the arguments are
  // parsed, so the rows with a wrong asker fail on that and the 250,000 row fails on its value.
  const refusals: readonly [CoreInvokeChannel, readonly unknown[], CoreActor | undefined, RegExp][] = [
    [
      'amx:app:healthcheck',
      [],
      { kind: 'device', deviceId: 'd' },
      /not a request a computer that runs work asks/,
    ],
    ['amx:own-window:here', [], undefined, /^Only this computer's own window/],
    ['amx:own-window:here', [], VIEW, /answered only on the computer where your steerwright lives$/],
    ['amx:settings:keys:get', [], VIEW, /answered only on the computer where your steerwright lives$/],
    [
      'amx:settings:summary-point:set',
      [250_000],
      undefined,
      /^Rejected amx:settings:summary-point:set: malformed/,
    ],
    [
      'amx:settings:notifications:set',
      [false],
      { kind: 'steerwright', wake: 'other' },
      /needs the captain's asking/,
    ],
    ['amx:cards:typeface', ['a'], undefined, /^This part of Ambrovex isn't here yet\.$/],
  ];
  for (const [channel, args, actor, message] of refusals) {
    await assert.rejects(core.dispatch(channel, args, actor), { message }, channel);
  }
  // The refused changes left both settings at their defaults, and the same healthcheck that a
  // device may not ask is answered for a view.
  assert.equal((await core.dispatch('amx:settings:summary-point:get', [])).point, 'automatic');
  assert.equal(await core.dispatch('amx:settings:notifications:get', []), true);
  assert.equal((await core.dispatch('amx:app:healthcheck', [], VIEW)).ok, true);
});

test('every read that takes nothing answers what the contract declares', async (t) => {
  const core = await testCore(t);
  const awaited: ReadonlySet<string> = new Set(AWAITED_CHANNELS);
  // A channel counts as taking nothing when its request schema accepts an empty argument list.
  // Awaited channels are left out because they have no handler and would throw.
  const reads = CORE_INVOKE_CHANNELS.filter((channel) => {
    const { effect, request } = declarationOf(channel);
    return effect === 'read' && !awaited.has(channel) && request.safeParse([]).success;
  });
  // Without this, a filter that matches nothing would let the loop pass with no check made.
  assert(reads.length > 0);
  for (const channel of reads) {
    const parsed = declarationOf(channel).response.safeParse(await core.dispatch(channel, []));
    assert(parsed.success, `${channel}: ${parsed.error?.message}`);
  }
});

test('whoever changes a setting leaves the same line, and none when nothing changed', async (t) => {
  const core = await testCore(t);
  const activity = activityOf(core);
  await core.dispatch('amx:settings:crew-grouping:set', [{ grouping: 'project' }], STEERWRIGHT);
  // Sets the value that the steerwright has just set, so it must add no line.
  await core.dispatch('amx:settings:crew-grouping:set', [{ grouping: 'project' }]);
  await core.dispatch('amx:settings:crew-grouping:set', [{ grouping: 'computer' }], VIEW);
  const look = await core.dispatch('amx:settings:appearance:get', []);
  await core.dispatch('amx:settings:appearance:set', [{ ...look, theme: 'light' }]);
  assert.deepEqual(
    [...activity.values()],
    [
      'Crew animation grouped by project',
      'Crew animation grouped by computer',
      'switched to the light theme',
    ],
  );
});

test("the captain's quick steps on one setting share a line", async (t) => {
  // Only Date is faked, so promises and timers go on as usual while the test moves the clock by
  // hand.
  t.mock.timers.enable({ apis: ['Date'], now: 1_000 });
  const core = await testCore(t);
  const activity = activityOf(core);
  const setWash = async (washStrength: number, panel?: string) => {
    const look = await core.dispatch('amx:settings:appearance:get', []);
    const actor = { kind: 'captain', ...(panel !== undefined && { panel }) } as const;
    await core.dispatch('amx:settings:appearance:set', [{ ...look, washStrength }], actor);
  };
  await setWash(10);
  // Exactly SETTLE_MS after the first step still counts as quick, so 10 and 20 end as one line at
  // 20%.
  t.mock.timers.setTime(1_000 + SETTLE_MS);
  await setWash(20);
  assert.deepEqual([...activity.values()], ['window wash 20%']);
  // One millisecond more than SETTLE_MS after the last step, so 30 starts a new line.
  t.mock.timers.setTime(1_001 + 2 * SETTLE_MS);
  await setWash(30);
  // No time has passed, but this step comes from a panel and the one before did not, so it gets
  // its own line.
  await setWash(40, 'looks');
  // Another event in between ends the sharing: 50 starts a new line, which 60 then rewords, while
  // 40% stays as it was.
  core.services.broadcastEvent({ type: 'steerwright_note', text: 'Something else happened.' });
  await setWash(50, 'looks');
  await setWash(60, 'looks');
  assert.deepEqual(
    [...activity.values()],
    ['window wash 20%', 'window wash 30%', 'window wash 40%', 'window wash 60%'],
  );
});

test('quick steps on different things keep a line each', async (t) => {
  const core = await testCore(t);
  const activity = activityOf(core);
  // The second layout differs from the first only in `activity`, so it is worded as that panel's
  // folding and does not replace the line for `now`.
  for (const collapsedPanels of [{ now: true }, { now: true, activity: true }]) {
    await core.dispatch('amx:settings:layout:set', [{ collapsedPanels }]);
  }
  // Both steps change the same setting, so 'model' is reworded and only the 200,000 line is left.
  await core.dispatch('amx:settings:summary-point:set', ['model']);
  await core.dispatch('amx:settings:summary-point:set', [200_000]);
  assert.deepEqual(
    [...activity.values()],
    ['Tasks folded', 'Activity folded', 'long conversations summarized past 200,000 tokens'],
  );
});

/** This computer's window, which answers what starts at login only when it is told to. */
async function openWindow(core: Core) {
  const gone: (() => void)[] = [];
  const window: BrowserViewer = { show: () => {}, onGone: (listener) => void gone.push(listener) };
  /** Those that change something. Whoever only reads hears the last answer at once. */
  const asks: string[] = [];
  let last = false;
  // Passing another `from` answers as a window that was not asked.
  const answer = (id: string, enabled: boolean, from = window) => {
    last = enabled;
    return core.dispatch('amx:own-window:answer', [id, { kind: 'start-at-login', enabled }], undefined, from);
  };
  core.events.subscribe((channel, payload) => {
    if (channel !== 'amx:own-window:ask') return;
    // An ask without `set` only reads. One that sets something is kept by its id until the test
    // answers it.
    if (payload.ask.set === undefined) void answer(payload.id, last);
    else asks.push(payload.id);
  });
  // The listener above is in place before the window reports itself, so no ask can be missed. The
  // viewer is required, as the dispatcher refuses this channel without one.
  await core.dispatch('amx:own-window:here', [], undefined, window);
  return { asks, answer, close: () => gone[0]?.() };
}

test('only the window that was asked answers for this computer, and changes wait their turn', async (t) => {
  const core = await testCore(t);
  const presence = { startAtLogin: true, showInDock: true };
  await assert.rejects(core.dispatch('amx:presence:set', [presence]), /own window on this computer/);

  const window = await openWindow(core);
  const order: string[] = [];
  const setting = core
    .dispatch('amx:presence:set', [presence])
    .then((now) => void order.push(`login ${now.startAtLogin}`));
  const next = core
    .dispatch('amx:settings:notifications:set', [false])
    .then(() => void order.push('notifications'));
  // Lets the queued change get as far as asking the window, so that its id is there to read.
  await new Promise(setImmediate);
  const [id = ''] = window.asks;
  // This viewer is a different object from the one that was asked, so its answer settles nothing
  // and the notifications change goes on waiting.
  await window.answer(id, false, { show: () => {}, onGone: () => {} });
  assert.deepEqual(order, []);
  await window.answer(id, true);
  await Promise.all([setting, next]);
  assert.deepEqual(order, ['login true', 'notifications']);

  const lost = core.dispatch('amx:presence:set', [{ ...presence, startAtLogin: false }]);
  await new Promise(setImmediate);
  // The window goes away with the ask unanswered, which must reject the change instead of leaving
  // it to hold the queue, and the value stays true.
  window.close();
  await assert.rejects(lost, /own window on this computer/);
  assert.equal((await core.dispatch('amx:presence:get', [])).startAtLogin, true);
});

test('a program with its own window says that it can not start at login yet', async (t) => {
  const host = testHost(testFolder(t));
  const core = await testCore(t, { ...host, app: { ...host.app, ownWindow: true } });
  const presence = { startAtLogin: true, showInDock: true };
  await assert.rejects(core.dispatch('amx:presence:set', [presence]), /^Error: This part of Ambrovex isn't/);
});

test('no change waits for the download of the speech model', async (t: TestContext) => {
  const download = Promise.withResolvers<void>();
  const voice = { ensureModel: () => download.promise };
  const core = await testCore(t, testHost(testFolder(t), { voice }));
  const downloading = core.dispatch('amx:voice:ensure-model', []);
  // The download is resolved only after this line, so if it held up other changes this await would
  // never end.
  assert.equal(await core.dispatch('amx:settings:notifications:set', [false]), false);
  download.resolve();
  assert.deepEqual(await downloading, { ok: true });
});
