import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { coreBehindPage } from '../../../../../test/standins/coreBehindPage.mjs';
import { type HomeAnswers, standInHome } from '../../../../../test/standins/standInHome.ts';
import { createApi } from '../../../../preload/createApi.ts';
import type { Card } from '../../../../shared/cards/card.ts';
import { EMPTY_FIRST_RUN, type FirstRunView } from '../../../../shared/records/firstRun.ts';
import type { TaskBoard } from '../../../../shared/records/taskBoard.ts';
import type { CardReading } from '../cards/cardAnswers.ts';
import { createShellStore } from '../shellStore.ts';
import { shownEntry } from '../stack/stack.ts';
import { followHome } from './followHome.ts';
import { onResync } from './resyncReads.ts';

const OPEN: FirstRunView = { ...EMPTY_FIRST_RUN, gateOpen: true };

/** The window's own storage, over a map that a test can look into. */
function storageOver(kept: Map<string, string>) {
  return {
    // A getter, since the map changes while the store holds this object.
    get length() {
      return kept.size;
    },
    key: (place: number) => [...kept.keys()][place] ?? null,
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => void kept.set(key, value),
    removeItem: (key: string) => void kept.delete(key),
  };
}

/**
 * Two calls with the same map play a restart: the second store finds what the first one wrote.
 */
function shellOf(answers: HomeAnswers, kept = new Map<string, string>()) {
  const home = standInHome(answers);
  const played: string[] = [];
  const store = createShellStore({
    api: home.api,
    keySystem: 'ctrl',
    storage: storageOver(kept),
    now: () => 7_000,
    playEmote: ({ emote }) => played.push(emote),
  });
  return { home, store, shell: () => store.getState(), played };
}

/** Answers in the order that the test gives them, whenever it does. */
function answersOnCue<Answer>() {
  // Requests stand here in the order they were asked, so a test can answer a later one first or
  // leave one open.
  const asked: PromiseWithResolvers<Answer>[] = [];
  const answer = () => {
    const cue = Promise.withResolvers<Answer>();
    asked.push(cue);
    return cue.promise;
  };
  return { answer, asked };
}

/** Lets everything that is ready to happen happen. */
const settled = () => new Promise((resolve) => setImmediate(resolve));

test('the main message opens only after what the home pushed before it said so', async () => {
  const fence = answersOnCue<{ ok: true }>();
  const firstRun = answersOnCue<FirstRunView>();
  const { shell, store } = shellOf({ 'amx:app:first-run': firstRun.answer, 'amx:app:fence': fence.answer });
  const seen: unknown[] = [];
  store.subscribe((state) => seen.push([state.firstRun?.gateOpen, state.firstRunSettled]));

  const first = shell().loadFirstRun();
  // The gate is open in this answer, so the main message stays held and no fence is asked for yet.
  firstRun.asked[0]?.resolve(OPEN);
  await first;
  const older = shell().loadFirstRun();
  const newer = shell().loadFirstRun();
  // The three reads stand at 0, 1 and 2, and the newest is answered first. It would let the main
  // message open, so loadFirstRun waits for the fence before it sets anything.
  firstRun.asked[2]?.resolve({ ...EMPTY_FIRST_RUN, welcomedAt: 2 });
  await settled();
  assert.deepEqual(seen, [[true, true]], 'the answer waits for the fence');
  fence.asked[0]?.resolve({ ok: true });
  await newer;
  // A newer read has been answered, so this one is dropped. Otherwise the main message would be
  // held again and seen would get a third entry.
  firstRun.asked[1]?.resolve(OPEN);
  await older;
  assert.deepEqual(seen, [
    [true, true],
    [false, true],
  ]);
  assert.equal(shell().firstRun?.welcomedAt, 2);
});

test('a first read that fails opens the main message, and a word that was taught stays taught', async () => {
  // With firstRun null and firstRunSettled true, mainInputHeld gives false: a home that can't
  // answer must not lock the captain out.
  const { shell, home } = shellOf({});
  await shell().loadFirstRun();
  assert.deepEqual([shell().firstRun, shell().firstRunSettled], [null, true]);
  const told = shellOf({ 'amx:app:first-run': () => EMPTY_FIRST_RUN, 'amx:app:fence': () => ({ ok: true }) });
  await told.shell().loadFirstRun();
  // The time is written before the first await, so it shows at once. The request itself has no
  // answer here and fails, which must not take the time back.
  const noted = told.shell().noteCrewWord('working');
  assert.equal(told.shell().firstRun?.workingWordAt, 7_000);
  await noted;
  assert.equal(told.shell().firstRun?.workingWordAt, 7_000);
  // A read that fails goes to the catch before it reaches the fence, so nothing else was asked.
  assert.deepEqual(home.asked, [['amx:app:first-run']]);
});

test('the last turn follows the events, and no older answer takes their place', async () => {
  const lastTurn = answersOnCue<{ you: string; reply: null; previous: null }>();
  const { shell, home, store, played } = shellOf({ 'amx:conversation:last-turn': lastTurn.answer });
  const end = followHome(store, home.api);
  // No turn is held yet, so there is nothing that this reply could answer.
  home.push('amx:event', { type: 'steerwright_reply', text: 'Too early' });
  assert.equal(shell().lastTurn, null);
  await settled();
  home.push('amx:events', [
    { type: 'user_turn', text: 'One', askId: 'first', sentAt: 1_000 },
    { type: 'user_turn', text: 'Two', askId: 'second', sentAt: 2_000 },
  ]);
  // This read was asked before the two messages came, and each of them overtakes it.
  lastTurn.asked[0]?.resolve({ you: 'Older', reply: null, previous: null });
  await settled();
  // It has no previous of its own: sentTurn strips that when a round moves down, so rounds don't
  // pile up inside each other.
  const first = { you: 'One', reply: null, askId: 'first', sentAt: 1_000 };
  const second = { you: 'Two', reply: null, askId: 'second', sentAt: 2_000 };
  assert.deepEqual(shell().lastTurn, { ...second, previous: first });
  assert.equal(shell().lastTurnSeq, 2);

  const before = shell().lastTurn;
  home.push('amx:event', { type: 'steerwright_reply', text: 'To none', askId: 'other' });
  home.push('amx:event', { type: 'steerwright_emote', emote: 'salute', text: 'On it' });
  // The very same object, not just an equal one: a reply to an unknown message hands back the turn
  // it was given, and an emote goes to playEmote without touching the state.
  assert.equal(shell().lastTurn, before);
  assert.deepEqual(played, ['salute']);
  home.push('amx:event', { type: 'steerwright_reply', text: 'To one', askId: 'first' });
  home.push('amx:event', { type: 'steerwright_reply', text: 'Broken', askId: 'second', problem: true });
  assert.deepEqual(shell().lastTurn, {
    ...second,
    reply: { text: 'Broken', problem: true },
    previous: { ...first, reply: { text: 'To one' } },
  });
  end();
  home.push('amx:event', { type: 'user_turn', text: 'Unheard' });
  assert.equal(shell().lastTurnSeq, 2);
});

test("the strip's page is kept only while no message was sent across its read", async () => {
  const pages = answersOnCue<{ rounds: []; more: false }>();
  const { shell } = shellOf({ 'amx:conversation:thread': pages.answer });
  const page = { rounds: [], more: false } as const;
  const read = async (during = () => {}, fails = false) => {
    const done = shell().loadStripPage();
    await settled();
    during();
    const cue = pages.asked.at(-1);
    if (fails) cue?.reject(new Error('The connection dropped.'));
    else cue?.resolve({ ...page, rounds: [] });
    await done;
    return shell().stripPage;
  };
  assert.deepEqual(await read(), { rounds: [], seq: 0 });
  assert.deepEqual(await read(() => shell().applyEvent({ type: 'user_turn', text: 'Hi' })), {
    rounds: [],
    seq: 0,
  });
  // The message above raised lastTurnSeq to 1, and this read begins and ends at 1. So its failure
  // counts, and clears the page.
  assert.equal(await read(undefined, true), null);
});

test('a window that missed something reads everything it holds again, whatever fails', async () => {
  // Two answers are taken out of this object further down, and those reads fail from then on.
  const answers: HomeAnswers = {
    'amx:devices:this-mac': () => ({ role: 'home', left: null, caughtUp: 3 }),
    'amx:cards:list': () => [],
    'amx:cards:thread': (cardId) => ({ cardId, messages: [] }),
    'amx:conversation:state': () => ({ busy: true }),
  };
  const { shell, home, store } = shellOf(answers);
  let panelReads = 0;
  // The reads behind onResync are kept by the module, not by one store, so endRead must take this
  // one out again or it would run in later tests too.
  const endRead = onResync(() => {
    panelReads += 1;
    throw new Error('A panel that fails.');
  });
  const end = followHome(store, home.api);
  await settled();
  assert.deepEqual([shell().cardsSnapshotLoaded, shell().steerwrightBusy, panelReads], [true, true, 1]);
  await shell().loadThread('a');
  await shell().loadThread('a');
  assert.equal(home.asked.filter(([channel]) => channel === 'amx:cards:thread').length, 1);

  const before = home.asked.length;
  // The window already stands at caughtUp 3, and 3 is not more than 3, so nothing is read. The
  // push with 4 starts one resync.
  home.push('amx:devices:this-mac', { role: 'home', left: null, caughtUp: 3 });
  await settled();
  assert.equal(home.asked.length, before);
  delete answers['amx:cards:list'];
  delete answers['amx:conversation:state'];
  home.push('amx:devices:this-mac', { role: 'home', left: null, caughtUp: 4 });
  await settled();
  assert.deepEqual([shell().cardsSnapshotLoaded, shell().steerwrightBusy, panelReads], [false, false, 2]);
  // The order is that of the calls in resync. The thread is asked for because "a" is held; this
  // computer's place is not, since the push brought it.
  assert.deepEqual(
    home.asked.slice(before).map(([channel]) => channel),
    [
      'amx:cards:list',
      'amx:cards:thread',
      'amx:conversation:state',
      'amx:app:first-run',
      'amx:conversation:last-turn',
      'amx:tasks:board',
      'amx:settings:layout:get',
      'amx:release-notes',
    ],
  );
  end();
  endRead();
});

test('a stack that a push has overtaken, and a state that an event has, are dropped', async () => {
  const lists = answersOnCue<[]>();
  const states = answersOnCue<{ busy: boolean }>();
  const { shell } = shellOf({ 'amx:cards:list': lists.answer, 'amx:conversation:state': states.answer });
  const done = shell().resync();
  await settled();
  shell().applyEvent({ type: 'steerwright_state', busy: true, folding: true });
  states.asked[0]?.resolve({ busy: false });
  const card = { author: 'steerwright', priority: 1, meta: '', body: '', actions: [], createdAt: 1 } as const;
  shell().applyCards([{ ...card, actions: [], id: 'pushed', title: 'Pushed', status: 'ready' }]);
  lists.asked[0]?.resolve([]);
  await done;
  assert.equal(shell().cards.length, 1);
  assert.deepEqual([shell().steerwrightBusy, shell().steerwrightFolding], [true, true]);
  // The overtaken list is dropped, yet the read counts as done: the stack that the push brought is
  // at least as new.
  assert.equal(shell().cardsSnapshotLoaded, true);
});

test('a shortened conversation is counted, also when it was over before anybody looked', () => {
  const { shell } = shellOf({});
  // Only a step from resting to folding counts: the four events bring the count to 1, 1, 1 and 2.
  for (const folding of [true, true, false, true]) {
    shell().applyEvent({ type: 'steerwright_state', busy: true, folding });
  }
  shell().applyEvent({ type: 'steerwright_state', busy: false });
  assert.deepEqual([shell().steerwrightFolding, shell().steerwrightFoldings], [false, 2]);
});

test('the answers picked in a card outlive a restart, and go with the card', () => {
  const kept = new Map([
    ['another key', 'stays'],
    ['ambrovex.cardAnswers.torn', '{'],
  ]);
  const reading: CardReading = { answered: 1, of: 2, changed: 1, picked: 1, answers: [] };
  shellOf({}, kept).shell().setCardAnswers('a', reading);
  const { shell } = shellOf({}, kept);
  assert.deepEqual(shell().cardAnswers, { a: reading });
  shell().applyCards([]);
  assert.deepEqual(shell().cardAnswers, {});
  // Only the entry of the card that went is removed. The foreign key and the entry that can't be
  // read stay where they were.
  assert.deepEqual([...kept.keys()], ['another key', 'ambrovex.cardAnswers.torn']);
});

test('the store runs on a real core', async (t: TestContext) => {
  const core = await coreBehindPage(t);
  const api = createApi(core.host);
  const store = createShellStore({ api, keySystem: 'ctrl', storage: storageOver(new Map()) });
  // followHome starts here at once; what runs after the test is the function it returned, which
  // ends the following.
  t.after(followHome(store, api));
  await store.getState().resync();
  assert.equal(store.getState().firstRunSettled, true);
  core.tell({ type: 'user_turn', text: 'Hello' });
  assert.equal(store.getState().lastTurn?.you, 'Hello');
});

test('a click on a notice shows its card, also one that was put aside or has left the stack', async () => {
  const card = (id: string, more: Partial<Card> = {}): Card => ({
    ...{ id, title: id, author: 'steerwright', priority: 30, meta: '', body: '', actions: [] },
    ...{ status: 'ready', createdAt: 1, ...more },
  });
  let clicked: string | null = 'b';
  const cards = [card('a'), card('b'), card('c', { minimized: true })];
  const { home, store, shell } = shellOf({
    'amx:cards:list': () => [...cards],
    'amx:cards:take-notified': () => {
      // The click is handed out once and then forgotten, so a second look finds null and moves
      // nothing.
      const cardId = clicked;
      clicked = null;
      return { cardId };
    },
    'amx:cards:minimize': () => {
      // The home pushes the stack with "c" back in it before it answers, so the card is there once
      // bringBackCard is done.
      home.push('amx:cards', [card('a'), card('b'), card('c')]);
      return { ok: true };
    },
  });
  const end = followHome(store, home.api);
  const showsAfterClick = async (cardId: string) => {
    clicked = cardId;
    // The push carries no id; showNotifiedCard fetches it with takeNotified.
    home.push('amx:cards:notified', {});
    await settled();
    return shownEntry(shell())?.id;
  };
  await settled();
  assert.equal(shownEntry(shell())?.id, 'b');
  assert.equal(await showsAfterClick('c'), 'c');
  assert.equal(await showsAfterClick('a'), 'a');
  await showsAfterClick('gone');
  const shown = shownEntry(shell());
  // "gone" is in no stack, so focusCard returns false and the card opens as a past one. If any
  // step of this chain fails, the result is not "gone" either.
  assert.equal(shown && 'held' in shown && shown.held === 'past-card' && shown.pastCardId, 'gone');
  end();
});

test("the window's board is the home's, also where a push was missed or came while it was read", async () => {
  const rows: TaskBoard = { seq: 4, at: 0, projects: [], tasks: [], links: [] };
  const read = answersOnCue<TaskBoard>();
  const { home, shell, store } = shellOf({ 'amx:tasks:board': read.answer });
  const stop = followHome(store, home.api);
  await settled();
  const delta = { at: 0, tasks: [], gone: [], links: [] };
  // A delta has nothing to join while no board is held, so it starts a second read, the one
  // answered below with seq 5.
  home.push('amx:tasks:board', { ...delta, from: 4, seq: 6 });
  assert.equal(shell().board, null);
  read.asked.at(-1)?.resolve({ ...rows, seq: 5 });
  await settled();
  assert.equal(shell().board?.seq, 5);
  // The held 5 lies between 4 and 6, so this push joins and brings the board to 6. The next one
  // ends at 4, which the board is already past, and changes nothing.
  home.push('amx:tasks:board', { ...delta, from: 4, seq: 6 });
  home.push('amx:tasks:board', { ...delta, from: 2, seq: 4 });
  assert.equal(shell().board?.seq, 6);
  const asked = read.asked.length;
  // From 6 to 8 something was missed. The push is not joined; the board stays at 6 until the new
  // read answers with 9.
  home.push('amx:tasks:board', { ...delta, from: 8, seq: 9 });
  assert.deepEqual([read.asked.length, shell().board?.seq], [asked + 1, 6]);
  read.asked.at(-1)?.resolve({ ...rows, seq: 9 });
  await settled();
  assert.equal(shell().board?.seq, 9);
  stop();
});
