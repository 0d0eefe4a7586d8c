/*
 * Checks which sentence, if any, `commandRefusal` gives for a command in a given state of the
 * window. Most checks build a plain state with `home`, lay a few fields over it, and lay a few
 * facts over `CLEAR`, so that each names only what differs from a usual home screen. The words are
 * compared in full, which also fixes which reason wins where several hold. The last test drives a
 * real store instead, since what it shows is opened by the store's own actions.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { standInHome } from '../../../../test/standins/standInHome.ts';
import type { Card } from '../../../shared/cards/card.ts';
import type { AnyCommandId } from '../../../shared/keyboard/commands.ts';
import { EMPTY_FIRST_RUN } from '../../../shared/records/firstRun.ts';
import type { ThisMac } from '../../../shared/records/thisMac.ts';
import { createShellStore, type ShellState } from '../state/shellStore.ts';
import { commandRefusal } from './commandRefusal.ts';
import { CLEAR, type WindowFacts } from './windowFacts.ts';

/**
 * Storage that holds nothing and drops what is written, so no store here starts with what another
 * one left.
 */
const storage = { length: 0, key: () => null, getItem: () => null, setItem() {}, removeItem() {} };
const { api } = standInHome({});
const ACTION = { id: 'land', label: 'Land it', default: true } as const;
const DECLINE = { id: 'decline', label: 'Decline', declines: true } as const;

/**
 * A ready card with one choice and one way to decline, titled by its id. `fields` is spread last
 * and so wins over all of these: `actions: []` gives a card without buttons.
 */
function card(id: string, fields: Partial<Card> = {}): Card {
  const rest = { author: 'crewmate', priority: 30, meta: '', body: '', createdAt: 1, seen: true } as const;
  return { id, title: id, actions: [ACTION, DECLINE], status: 'ready', ...rest, ...fields };
}

/**
 * A computer that is only a view of another one. Its name, Studio, comes back in the refusals that
 * send the person there.
 */
const view = (fields: Partial<Extract<ThisMac, { role: 'view' }>> = {}): ThisMac => ({
  role: 'view',
  name: 'Studio',
  address: '',
  joinedAt: 0,
  contact: 'in-reach',
  readOnly: null,
  heardAt: null,
  ...fields,
});

/**
 * One note is enough for `whats-new.show` to run. The case with `releaseNotes: null` takes it away
 * again.
 */
const NOTE = { version: '1.0.0', name: 'stable 1.0.0', cardId: 'note', listed: true, shownAt: 0 };

/** A home screen with these cards, the first of them shown. */
function home(cards: readonly Card[], fields: Partial<ShellState> = {}): ShellState {
  // The store only serves to make a full state with the cards applied. What is returned is a copy
  // with fields laid over it, so the store doesn't know of them.
  const store = createShellStore({ api, keySystem: 'ctrl', storage });
  store.getState().applyCards(cards);
  return {
    ...store.getState(),
    firstRun: EMPTY_FIRST_RUN,
    firstRunSettled: true,
    releaseNotes: { version: '1.0.0', name: 'stable 1.0.0', notes: [NOTE] },
    ...fields,
  };
}

/**
 * Two cards, so that paging has somewhere to go. Neither counts as new until a case names it in
 * `unreadCardIds`.
 */
const TWO = [card('a'), card('b')];

test('on a usual home screen the usual commands run', () => {
  // These take different ways through the function: some have a reason in its table that finds
  // nothing to object to, `commands.search` and `settings.keyboard` have no entry there, and the
  // panel's id is answered by `panelCommand` of the facts.
  const usual: readonly AnyCommandId[] = [
    'commands.search',
    'focus.main-message',
    'focus.card-reply',
    'focus.card-body',
    'focus.card-actions',
    'regions.next',
    'regions.previous',
    'cards.next',
    'cards.minimize',
    'cards.maximize',
    'settings.open',
    'settings.keyboard',
    'whats-new.show',
    'size.larger',
    'panel:now:board',
  ];
  for (const id of usual) assert.equal(commandRefusal(id, home(TWO), CLEAR), undefined, id);
});

test('what holds the whole window stops every command, the first reason first', () => {
  // From the second row on, each row sets two holds at once and expects the stronger. Together
  // they fix the order: waiting for a dictation key, then recording a key, then command search,
  // then an open dialog.
  const holds: readonly (readonly [Partial<ShellState>, Partial<WindowFacts>, string])[] = [
    [{}, { dialogOpen: true }, 'Close the open dialog first'],
    [{ commandSearchOpen: true }, { dialogOpen: true }, 'Command search is open'],
    [{ recordingKeys: true, commandSearchOpen: true }, {}, 'Settings is recording a key'],
    [{ pickingDictationKey: true, recordingKeys: true }, {}, 'Settings is waiting for a dictation key'],
  ];
  for (const [state, facts, words] of holds) {
    const refusal = (id: AnyCommandId) => commandRefusal(id, home(TWO, state), { ...CLEAR, ...facts });
    // One command with a reason of its own, one without, and one of a panel: a hold has to stop
    // all three kinds with the same words.
    for (const id of ['focus.main-message', 'settings.keyboard', 'panel:now:board'] as const) {
      assert.equal(refusal(id), words, id);
    }
    // An open command search lets its own command through, so that the same key can still reach
    // it. The other holds stop that one as well.
    const searchRuns = words === 'Command search is open';
    assert.equal(refusal('commands.search'), searchRuns ? undefined : words);
    // The size commands are let through before any hold is looked at.
    assert.equal(refusal('size.reset'), undefined);
  }
});

test('a command that can not run says why', () => {
  // The default buttons are taken away, so only `answerDoneReady` can let `focus.card-actions` run
  // on this card.
  const note = card('n', { actions: [] });
  const hostCard = card('h', { author: 'host' });
  const recording = { recording: true };
  const settings = { view: 'settings' } as const;
  const closed = { thisMac: view({ contact: 'closed' }) };
  const older = { thisMac: view({ needsUpdateThere: true }) };
  const message = { id: 1, cardId: 'a', who: 'captain', text: 'Why?', at: 1 } as const;
  const revision = { targets: [{ label: 'Plan', region: 'body' }], removed: 0 } as const;
  // The targets are copied because `as const` made their list read-only, also in its type.
  const withThread = {
    threads: { a: [{ ...message, revision: { ...revision, targets: [...revision.targets] } }] },
  };
  // The first of two pages: there is a next one but no previous one. With page 1 of the same two,
  // counted from 0, the next one is refused.
  const computers = { page: 0, pages: 2, byProject: false };

  // Each row is a command, the cards, fields laid over the state, facts laid over `CLEAR`, and the
  // expected words, undefined where the command runs. Neighbouring rows often differ in one thing
  // only, to show what tips the answer: index `a` as unread doesn't help `cards.next-new`, since
  // `a` is the shown card, while `b` does. Settings stops `cards.next` but not `focus.card-reply`.
  const cases: readonly (readonly [
    AnyCommandId,
    readonly Card[],
    Partial<ShellState>,
    Partial<WindowFacts>,
    string | undefined,
  ])[] = [
    ['focus.main-message', TWO, { firstRunSettled: false }, {}, 'Ambrovex is still starting'],
    [
      'focus.main-message',
      TWO,
      { firstRun: { ...EMPTY_FIRST_RUN, gateOpen: true } },
      {},
      'Connect a subscription first',
    ],
    ['focus.main-message', TWO, recording, {}, 'A recording is running'],
    ['focus.card-reply', [], {}, {}, 'No card is shown'],
    ['focus.card-reply', [hostCard], {}, {}, 'This card takes no reply'],
    ['focus.card-reply', [hostCard], {}, { browserReply: true }, undefined],
    ['focus.card-reply', [card('w', { replies: false })], {}, {}, 'This card takes no reply'],
    ['focus.card-reply', TWO, settings, {}, undefined],
    ['focus.card-body', [], {}, {}, 'No card is shown'],
    ['focus.card-actions', [note], {}, {}, 'This card has no buttons'],
    ['focus.card-actions', [note], {}, { answerDoneReady: true }, undefined],
    ['focus.card-actions', [note], recording, { answerDoneReady: true }, 'A recording is running'],
    ['cards.next', [note], {}, {}, 'This is the only card'],
    ['cards.next', TWO, settings, {}, 'Settings is open'],
    ['cards.next-new', TWO, {}, {}, 'No other card is new'],
    ['cards.next-new', TWO, { unreadCardIds: ['a'] }, {}, 'No other card is new'],
    ['cards.next-new', TWO, { unreadCardIds: ['b'] }, {}, undefined],
    ['cards.thread', TWO, {}, {}, 'This card has no thread yet'],
    ['cards.thread', TWO, withThread, {}, undefined],
    ['cards.thread-new', TWO, withThread, {}, 'No card thread is read above its latest message'],
    ['cards.next-revision', TWO, { threads: { a: [message] } }, {}, 'This card has no change links'],
    ['cards.next-revision', TWO, withThread, {}, undefined],
    ['cards.point-at', [hostCard], {}, {}, 'This card takes no reply'],
    ['cards.point-at', [], settings, { viewerPointAt: true }, undefined],
    ['cards.point-at', TWO, {}, { dialogOpen: true, viewerPointAt: true }, undefined],
    ['pictures.save', TWO, {}, { dialogOpen: true, viewerOpen: true }, undefined],
    ['pictures.save', TWO, {}, {}, 'Open a picture in a card first'],
    ['choices.recommended', TWO, {}, {}, undefined],
    ['choices.second', TWO, {}, {}, 'This card has no such choice'],
    ['questions.next', TWO, {}, {}, 'This card asks no questions'],
    ['tabs.next', TWO, {}, {}, 'This card has no tabs'],
    ['cards.show-info', TWO, {}, { tabs: { offered: ['info'], shown: 'info' } }, 'That tab is already shown'],
    [
      'cards.show-browser',
      TWO,
      {},
      { tabs: { offered: ['info'], shown: 'info' } },
      'This card has no such tab',
    ],
    ['tasks.close-done', TWO, {}, {}, 'This card is not about a task'],
    ['regions.next', [], recording, {}, 'A recording is running'],
    ['settings.open', [], settings, {}, 'Settings is already open'],
    ['whats-new.show', [], { releaseNotes: null }, {}, 'No release notes yet'],
    ['computers.next', TWO, {}, { computers }, 'A card covers the computers'],
    ['computers.previous', [], {}, { computers }, 'These are the first computers'],
    ['computers.next', [], {}, { computers }, undefined],
    [
      'computers.next',
      [],
      {},
      { computers: { page: 1, pages: 2, byProject: true } },
      'These are the last projects',
    ],
    ['settings.secrets', [], { thisMac: view() }, {}, 'Secrets is on Studio'],
    ['settings.usage', [], older, {}, undefined],
    ['usage.unit', [], older, {}, 'Update Ambrovex on Studio to do this from here.'],
    ['updates.home', [], {}, {}, 'No update is available'],
    ['updates.home', [], { thisMac: view({ homeUpdates: true }) }, {}, undefined],
    ['updates.show', [], {}, {}, 'No update is available'],
    ['browser.control', [], closed, {}, 'Changes are off until Studio is back'],
    ['browser.control', [], { thisMac: view() }, {}, undefined],
    [
      'panel:now:board',
      [],
      recording,
      { panelCommand: (_, isRecording) => (isRecording ? 'Not while you speak' : undefined) },
      'Not while you speak',
    ],
  ];
  // The message names the command and the expected words, as many rows share the same command.
  for (const [id, cards, state, facts, words] of cases) {
    assert.equal(commandRefusal(id, home(cards, state), { ...CLEAR, ...facts }), words, `${id}: ${words}`);
  }
});

test("a task's browser can be pointed at where it shows a page, and a task's record has no buttons", () => {
  const store = createShellStore({ api, keySystem: 'ctrl', storage });
  store.getState().openBrowserView('t');
  // Reads the store anew at each call, so the checks after `openRecord` see the record and no
  // longer the browser.
  const refusal = (id: AnyCommandId, facts: Partial<WindowFacts> = {}) =>
    commandRefusal(id, store.getState(), { ...CLEAR, ...facts });
  // No reply is asked for here, unlike on a card: with the browser shown, only `browserPointAt`
  // counts.
  assert.equal(refusal('cards.point-at'), 'No page is shown to point at');
  assert.equal(refusal('cards.point-at', { browserPointAt: true }), undefined);
  assert.equal(refusal('tasks.close-done'), 'Its record does not offer to close it');
  assert.equal(refusal('tasks.close-done', { closeDoneReady: true }), undefined);
  store.getState().openRecord('t');
  // A record is shown, yet it isn't a card of the home. It has no card actions to focus and takes
  // no reply, so both are refused, though not with the words for an empty screen.
  assert.equal(refusal('focus.card-actions'), 'This card has no buttons');
  assert.equal(refusal('cards.point-at'), 'This card takes no reply');
});
