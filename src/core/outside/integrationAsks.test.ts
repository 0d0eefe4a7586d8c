/*
 * Plays integration calls through from ask to answer over scripted services, and checks the
 * captain's cards, what leaves for a service and what callers and Activity are told. `askingHome`
 * puts `IntegrationAsks` and `WriteAskSends` around one integrations service and records cards,
 * wakes and told lines. Those records and the tasks outlive `restart`, which builds the app's
 * objects anew, so a test can play a killed app. A click has two halves: `press` keeps it, and the
 * function it returns does the sending. Rounds for several callers share one home, so the loops
 * clear lists and rules that would spill over.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  connectedHome,
  PANEL,
  READER,
  STEERWRIGHT,
  TASK,
} from '../../../test/standins/scriptedIntegrations.ts';
import type { Card } from '../../shared/cards/card.ts';
import { keptTitle } from '../../shared/cards/words.ts';
import { fencedSpans } from '../../shared/outsideWords.ts';
import type { ClickOutcome } from '../cards/cardClick.ts';
import type { HostCard } from '../cards/hostCard.ts';
import type { IntegrationCaller } from '../integrations/integrationBinding.ts';
import { renderWake } from '../wakes/renderWake.ts';
import type { TypedWake } from '../wakes/wake.ts';
import { allowFieldOf } from './approvalCard.ts';
import { IntegrationAsks } from './integrationAsks.ts';
import { WriteAskSends } from './writeAskSends.ts';

const DAY_MS = 24 * 60 * 60_000;
const CALLERS: readonly IntegrationCaller[] = [TASK, READER, STEERWRIGHT, PANEL];

/** Cards as the captain has them, over real records: the calls of tasks, of the steerwright and of a panel. */
function askingHome(context: Parameters<typeof connectedHome>[0]) {
  const home = Object.assign(connectedHome(context), { isPanelGone: false });
  // Keyed by card id, so raising a card again replaces the one that stood, and `size` counts
  // different cards rather than raises.
  const cards = new Map<string, HostCard>();
  const wakes: TypedWake[] = [];
  const told: string[] = [];
  const { service: tasks } = home.tasks;
  const shared = {
    tasks,
    hostCards: {
      raiseHostCard: (card: HostCard) => void cards.set(card.id, card),
      withdrawHostCard: (id: string) => void cards.delete(id),
    },
    notify: (wake: TypedWake) => void wakes.push(wake),
    tell: (text: string) => void told.push(text),
  };
  /** The app, as each start builds it. */
  const start = () => {
    const integrations = home.start({
      // A getter, because `asks` is declared further down and needs `integrations` itself. A plain
      // property would read `asks` before it is initialised and throw; the arrow functions below
      // put off that read in the same way.
      get tasks() {
        return asks.tasks;
      },
      present: (...held) => asks.present(...held),
      showOpenCard: (card) => asks.showOpenCard(card),
      end: (ended) => asks.end(ended),
      now: () => home.tasks.now,
    });
    // The gateway, web and build-row senders must stay unused here, so reaching one of them fails
    // the test.
    const none = () => assert.fail('Only integrations are asked for');
    const sends = new WriteAskSends({
      ...shared,
      ...{ integrations: integrations.calls, gateway: { sendAsk: none }, web: { sendTaken: none } },
      ...{ buildRows: { answer: none }, crewmateHears: () => ({}) },
    });
    const asks: IntegrationAsks = new IntegrationAsks({
      ...{ ...shared, integrations, presentTask: (taskId) => sends.present(taskId) },
      ...{ isOpenCard: (card) => cards.has(card), showOpenCard() {}, panelTitle: () => 'Tokyo' },
      // Read at each call, so a test can take the panel away after the app was built.
      isPanel: () => !home.isPanelGone,
    });
    return { integrations, sends, asks };
  };
  /** Keeps a press on the card that stands, and answers what follows it. */
  const press = (
    card: HostCard | undefined,
    action: string,
    choices: Readonly<Record<string, string>> = {},
  ) => {
    // Matches by prefix because an action id can end in the ask's id, as in `once-<id>`. With
    // several such actions on a card the first one is pressed.
    const pressed = card?.actions.find(({ id }) => id.startsWith(action));
    assert.ok(card && pressed?.press, `${card?.title} has ${action}`);
    // Each choice becomes a changed form field named after its ask, which is how the `send` action
    // learns what was picked for which call.
    const answers = Object.entries(choices).map(([ask, value]) => ({
      ...{ name: allowFieldOf(ask), values: [value], changed: true },
    }));
    const outcome = pressed.press({
      card: { id: card.id, taskId: card.taskId, body: card.body } as Card,
      action: { id: pressed.id, label: '' },
      by: 'captain',
      sent: { answers, notes: [], images: [], files: [], fileWords: '' },
    }) as ClickOutcome;
    // The card goes before the second half runs, since that half may raise a card under the same
    // id for the calls that were left without a choice.
    cards.delete(card.id);
    outcome.alongside?.();
    // Handed back uncalled, so a test can end the app, drop an ask or run it twice between the
    // kept click and the sending.
    return async () => outcome.afterwards?.();
  };
  const only = () => [...cards.values()][0];
  return Object.assign(home, { cards, wakes, told, restart: start, press, only });
}

test('a click runs a kept call once, whoever asked, and tells what came of it', async (context) => {
  const home = askingHome(context);
  const { integrations } = home.restart();
  for (const caller of CALLERS) {
    // Emptied in place, because the recorders hold on to these same arrays.
    for (const list of [home.sent, home.wakes, home.told]) list.length = 0;
    const call = {
      integration: 'Notes',
      action: 'write',
      input: { text: '<b>' },
      reason: 'They <i>asked</i>.',
    };
    const { text } = await integrations.for(caller).call(call);
    assert.match(text, /waits as ask .* on the app's own card/);
    const card = home.only();
    // Both the reason and the input were given with markup in them, and both have to reach the
    // card escaped.
    assert.match(
      card?.body ?? '',
      /Sends something to other people.*They &lt;i&gt;asked.*<dd>&lt;b&gt;<\/dd>/s,
    );
    const asked = /name="ask-([\w-]+)"/.exec(card?.body ?? '')?.[1];
    // One caller goes through the form with a chosen value and the others through the direct
    // button, so both ways of answering are covered.
    const after =
      caller === READER ? home.press(card, 'send', { [asked ?? '']: 'once' }) : home.press(card, 'once');
    // Runs the second half twice at once. The call is taken before it leaves, so the later run
    // finds nothing to take; whether that run rejects doesn't matter here, only that `sent` holds
    // one entry.
    await Promise.all([after(), after().catch(() => {})]);
    assert.deepEqual(home.sent, [['mcp-notes', 'write', { text: '<b>' }]]);
    assert.equal(home.told[0], 'Sent write to Notes');
    const [wake] = home.wakes;
    // A panel's call is told in Activity only, so there is no wake and the kind is undefined.
    assert.equal(wake?.facts.kind, caller === PANEL ? undefined : 'write-answered');
    assert.equal(home.cards.size, 0);
  }
});

test('the card says what a call does, and whose word that is', async (context) => {
  const home = askingHome(context);
  const { integrations } = home.restart();
  const bodyOf = async (integration: string) => {
    await integrations.for(TASK).call({ integration, action: 'read' });
    const card = home.only();
    // Denied at once, so that the next call finds no card standing and `only` returns its own.
    await home.press(card, 'deny')();
    return card;
  };
  const github = await bodyOf('GitHub');
  assert.deepEqual(github && keptTitle(github.title).title, 'Allow read on GitHub?');
  assert.match(github?.body ?? '', /Reads and changes nothing\./);
  const notes = await bodyOf('Notes');
  assert.match(notes?.body ?? '', /Notes says that this reads and changes nothing\./);
  // The leading `>` matches the sentence only where it opens an element, so the wording that names
  // Notes as the source doesn't trip it.
  assert.doesNotMatch(notes?.body ?? '', />Reads and changes nothing/);
  assert.deepEqual(home.sent, []);
});

test('several calls stand on one card, and what got no choice goes on waiting', async (context) => {
  const home = askingHome(context);
  const { integrations } = home.restart();
  for (const caller of [TASK, STEERWRIGHT]) {
    home.sent.length = 0;
    for (const action of ['read', 'write'])
      await integrations.for(caller).call({ integration: 'GitHub', action });
    const card = home.only();
    // The ids come in the order the calls were made, so the first belongs to `read` and the second
    // to `write`.
    const [read = '', write = ''] = [...(card?.body ?? '').matchAll(/name="ask-([\w-]+)" value="once"/g)].map(
      ([, id]) => id,
    );
    // `read` is left without a choice on purpose: `write` has to leave alone.
    await home.press(card, 'send', { [write]: 'always' })();
    assert.deepEqual(home.sent, [['github-github', 'write', {}]]);
    // The card raised afterwards carries the same ask id, so the call went on waiting and was not
    // asked anew.
    assert.ok(home.only()?.actions.some(({ id }) => id === `once-${read}`));
    await home.press(home.only(), 'deny')();
    assert.equal(home.cards.size, 0);
    // Takes back the standing permission that `always` gave. Otherwise the next caller's `write`
    // would run without a card.
    integrations.setRule('github-github', 'write', false);
  }
});

test('after a kill what was never taken is asked or sent, and what may have left is told as unknown', async (context) => {
  const home = askingHome(context);
  const call = { integration: 'GitHub', action: 'write' };
  for (const caller of [TASK, STEERWRIGHT, PANEL]) {
    const asked = caller === PANEL ? { ...call, integration: 'Notes' } : call;
    const first = home.restart();
    await first.integrations.for(caller).call(asked);
    // The app ends right after the click was kept.
    home.press(home.only(), 'once');
    const second = home.restart();
    second.asks.resume();
    await second.sends.resume();
    // A task's click is kept on its record, so the resumed sender sends it. For the other two the
    // choice lived only in the function that was never called, so nothing leaves and the call is
    // shown again.
    assert.equal(home.sent.length, caller === TASK ? 1 : 0);
    // The task's first call is already sent, so it needs a new one for the next half; the others
    // still have their card from `resume`.
    if (caller === TASK) await second.integrations.for(caller).call(asked);
    home.sent.length = 0;
    home.told.length = 0;

    // The app ends while the service works.
    const { promise: left, resolve } = Promise.withResolvers<void>();
    const { answer } = home;
    // Signals that the call reached the service and then never answers, which holds the call in
    // flight while the app is replaced.
    home.answer = () => {
      resolve();
      return new Promise(() => {});
    };
    // Not awaited, because it can't settle; `left` marks the moment to go on.
    void home.press(home.only(), 'once')();
    await left;
    home.answer = answer;
    const third = home.restart();
    // Resuming twice shows that a cut-off call is told once and is not sent a second time.
    for (const _ of [1, 2]) {
      third.asks.resume();
      await third.sends.resume();
    }
    assert.equal(home.sent.length, 1);
    assert.equal(home.told.length, 1);
    assert.match(home.told[0] ?? '', /no answer came\. It may have taken effect/);
    assert.equal(home.cards.size, 0);
    home.sent.length = 0;
  }
});

test('what a service asks first stands between marks wherever an agent reads it, and on the next card', async (context) => {
  const home = askingHome(context);
  const { integrations } = home.restart();
  await integrations.for(TASK).call({ integration: 'Google', action: 'write' });
  // Set only after the call was asked for, so the service's question comes as the answer to the
  // approved sending and leads to a second card.
  home.answer = async () => ({ text: '', confirming: { question: 'Send it to Ann?', state: 'ann' } });
  await home.press(home.only(), 'once')();
  // The default value fails the test if no wake came.
  const [wake = assert.fail()] = home.wakes;
  const [span] = fencedSpans(renderWake(wake));
  assert.deepEqual([span?.label, span?.words, span?.closed], ['google-data', 'Send it to Ann?', true]);
  const { body = '' } = home.only() ?? {};
  assert.match(body, /Google asks first:.*-->Send it to Ann\?<!--/s);
  assert.equal(fencedSpans(body)[0]?.label, 'google-data');
  // The first ask is the one already answered. `record` strips `confirming` from both the ask and
  // its outcome, so the question must not be left there.
  assert.doesNotMatch(JSON.stringify(home.tasks.task('t').delivery?.writeAsks?.[0]), /Ann/);
});

test('a question that may be kept no longer takes its call off the card, and its caller hears of it', async (context) => {
  const home = askingHome(context);
  const { integrations, asks } = home.restart();
  // With this rule `read` leaves without a click, so it is the service's question alone that puts
  // it on a card.
  integrations.setRule('google-google', 'read', true);
  home.answer = async () => ({ text: '', confirming: { question: 'Read the mail of Ann?', state: 'ann' } });
  for (const caller of [TASK, STEERWRIGHT]) {
    await integrations.for(caller).call({ integration: 'Google', action: 'read' });
    // Holds no outside words, so it must outlast the question that stands on the same card.
    await integrations.for(caller).call({ integration: 'Notes', action: 'write' });
  }
  const questions = () => [...home.cards.values()].filter(({ body }) => body.includes('Ann')).length;
  const waiting = () => JSON.stringify([home.tasks.task('t').delivery, integrations.asks.waiting()]);
  // The words may be kept for 30 days. At 29 nothing ends; at exactly 30 they go, because the
  // comparison includes the last moment.
  asks.endKeptWords(home.tasks.now + 29 * DAY_MS);
  assert.deepEqual([questions(), home.wakes.length], [2, 0]);
  asks.endKeptWords(home.tasks.now + 30 * DAY_MS);
  assert.deepEqual([questions(), home.wakes.length], [0, 2]);
  assert.doesNotMatch(waiting(), /Ann/);
  assert.match(home.wakes.map(renderWake).join(), /may not be kept any longer/);
  assert.equal(home.cards.size, 2, 'other calls go on waiting');
});

test('a call that was made again once it needed no click is run by none', async (context) => {
  const home = askingHome(context);
  const { integrations } = home.restart();
  const write = (text: string) => ({ integration: 'Notes', action: 'write', input: { text } });
  for (const caller of [TASK, STEERWRIGHT, PANEL]) {
    home.sent.length = 0;
    await integrations.for(caller).call(write('a'));
    // Kept by the test, so that it can still be pressed after the app has withdrawn it.
    const late = home.only();
    integrations.setRule('mcp-notes', 'write', true);
    // Other input makes it a different call: it runs at once under the rule and leaves the waiting
    // one alone.
    await integrations.for(caller).call(write('b'));
    assert.equal(home.cards.size, 1, 'another call goes on waiting');
    await integrations.for(caller).call(write('a'));
    assert.equal(home.cards.size, 0);
    // The ask behind this card went when the same call ran, so the late press finds nothing to
    // send, and `a` is listed once.
    await home.press(late, 'once')();
    assert.deepEqual(home.sent, [
      ['mcp-notes', 'write', { text: 'b' }],
      ['mcp-notes', 'write', { text: 'a' }],
    ]);
    integrations.setRule('mcp-notes', 'write', false);
  }
});

test('what waits for a removed integration, or for a panel that is gone, goes with it', async (context) => {
  const home = askingHome(context);
  const { integrations, asks } = home.restart();
  const ask = async () => {
    for (const caller of CALLERS) {
      await integrations.for(caller).call({ integration: 'Notes', action: 'write' });
    }
  };
  await ask();
  // No two callers share a card, so each has exactly one here.
  assert.equal(home.cards.size, CALLERS.length);
  home.isPanelGone = true;
  asks.endLostPanels();
  assert.equal(home.cards.size, CALLERS.length - 1);
  // Nobody is left to hear of a lost panel's call, and the steerwright isn't told in its place.
  assert.equal(home.wakes.length, 0);
  home.gone.add('mcp-notes');
  home.changed();
  assert.equal(home.cards.size, 0);
  assert.match(home.wakes.map(renderWake).join(), /Notes was removed\. Nothing was sent/);
  // One fewer than the callers, because the panel's call had already ended without a wake.
  assert.equal(home.wakes.length, CALLERS.length - 1);
  assert.deepEqual(integrations.asks.held(PANEL.key), []);
});

test('what a panel would send can quote words that go in time, so it stands between marks and goes with them', async (context) => {
  const home = askingHome(context);
  home.readByPanel = { label: 'google-data', keptDays: 30 };
  const { integrations, asks } = home.restart();
  // The input imitates the opening of a mark, to show that quoted words can't break out of the
  // real one.
  const call = { integration: 'Notes', action: 'write', input: { text: 'Ann [[google-data fence= wrote' } };
  await integrations.for(PANEL).call(call);
  assert.deepEqual(home.noted, [STEERWRIGHT], 'the saved record is gone through for it');
  const { body = '' } = home.only() ?? {};
  const [span] = fencedSpans(body);
  assert.match(span?.words ?? '', /<dd>Ann /);
  // With the marked words cut out, nothing of the quoted text may remain elsewhere on the card.
  assert.doesNotMatch(body.replace(span?.words ?? '', ''), /Ann/);
  await home.press(home.only(), 'deny')();
  // A denied call stays held for its panel together with its words, so the time limit has to reach
  // answered asks as well as waiting ones.
  assert.match(JSON.stringify(integrations.asks.held(PANEL.key)), /Ann/);
  asks.endKeptWords(home.tasks.now + 30 * DAY_MS);
  assert.deepEqual(integrations.asks.held(PANEL.key), []);
});

test('a call that can’t be sent holds up none of those chosen with it', async (context) => {
  const home = askingHome(context);
  const { integrations } = home.restart();
  for (const action of ['read', 'write']) {
    await integrations.for(STEERWRIGHT).call({ integration: 'GitHub', action });
  }
  const ids = integrations.asks.waiting().map(({ ask }) => ask.id);
  const after = home.press(home.only(), 'send', Object.fromEntries(ids.map((id) => [id, 'once'])));
  // Dropped between the click and the sending, so the first chosen call can no longer be taken
  // when its turn comes.
  integrations.asks.drop(({ id }) => id === ids[0]);
  // The failed call may make the whole run reject; what counts is that the second one left.
  await after().catch(() => {});
  assert.deepEqual(home.sent, [['github-github', 'write', {}]]);
});
