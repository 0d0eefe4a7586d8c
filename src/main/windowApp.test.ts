/*
 * Tests the app without a browser, on a web view that records what it is told. A test plays the
 * page with `webView.request` and the person with `window.tell`, and reads from `window.pushes`
 * what the page would have received. `openingApp` hands out the app while it is still opening, for
 * tests about that stretch of time; `openedApp` builds on it, lets the page's script load and
 * waits until the app has started. Outside addresses land in a list, and the core keeps its data
 * in a folder of the test.
 */
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { RecordingWebView, type RecordingWindow } from '../../test/standins/recordingWebView.ts';
import { testFolder, testHost } from '../../test/standins/testCore.ts';
import type { ZwEvent } from '../shared/records/event.ts';
import { savedKeymapReadSchema } from '../shared/records/keymap.ts';
import { openApp } from './openApp.ts';
import { VoiceModelService } from './voice/voiceModelService.ts';
import { lastTheme } from './windowTheme.ts';

const FILE = { path: 'model', bytes: 1, sha256: '' };
const NO_MODEL = { repo: '', revision: '', encoder: FILE, decoder: FILE, tokens: FILE };

/** The app on its way, before a web view in which the test plays the page and the person. */
function openingApp(t: TestContext, webView = new RecordingWebView()) {
  const folder = testFolder(t);
  // The recording web view draws nothing, so bare files do in place of built pages.
  const pages = join(folder, 'pages');
  mkdirSync(join(pages, 'window'), { recursive: true });
  writeFileSync(join(pages, 'preload.js'), '');
  writeFileSync(join(pages, 'lib.json'), '{}');
  writeFileSync(join(pages, 'window/index.html'), '<!doctype html>');
  // The app waits until its page has begun.
  writeFileSync(join(pages, 'window/main.js'), '');
  const outside: string[] = [];
  // `stop` marks this very object, so a test can see after `close` that the app has stopped its
  // recognizer.
  const recognizer = {
    ...{ isStopped: false, prepare: async () => {}, transcribe: async () => '' },
    stop() {
      recognizer.isStopped = true;
    },
  };
  // Left unawaited and handed out as a promise, because the caller has to load the page or close
  // the window while the app is opening.
  const opening = openApp({
    webView,
    packaged: true,
    pages,
    host: async () => testHost(join(folder, 'data')),
    openPage: async (address) => {
      // An address containing `refused` plays a computer that can't open the page; the test of
      // refusals expects this sentence to reach the page.
      if (address.includes('refused')) throw new Error('The page could not be opened on this computer.');
      outside.push(address);
    },
    voice: async () => ({ model: new VoiceModelService(folder, NO_MODEL), recognizer }),
  });
  return { opening, webView, outside, folder, recognizer };
}

/** The app with its own core. */
async function openedApp(t: TestContext) {
  const { opening, ...around } = openingApp(t);
  const { webView } = around;
  // It is loaded once its page has begun.
  await webView.load('app-page://window/main.js');
  const app = await opening;
  t.after(() => app.close());
  await app.started;
  const [window] = webView.windows;
  assert(window);
  return { app, window, ...around };
}

const delta = (text: string): ZwEvent => ({ type: 'assistant_delta', taskId: 'task-1', text });
/**
 * Each push on this channel carries a list of events, so the result holds one inner list for each
 * push.
 */
const eventsOf = (window: RecordingWindow) =>
  window.pushes.filter(({ channel }) => channel === 'amx:events').map(({ payload }) => payload);

test('the events of one pass reach every window together and in order, before the answers after them', async (t) => {
  const { app, webView, window } = await openedApp(t);
  // Opened on the web view directly and not by the app, yet the events have to reach it as well.
  const second = await webView.openWindow({ address: 'app-page://window/index.html', title: 'x' });
  const events = Array.from({ length: 10 }, (_, place) => delta(String(place)));
  // All ten are emitted without a turn between them, so they should travel as one push:
  // `[events]`, not ten lists of one.
  for (const event of events) app.shell.core?.events.emit('amx:event', event);
  await webView.request(window, 'amx:app:fence');
  assert.deepEqual([eventsOf(window), eventsOf(second)], [[events], [events]]);

  const last = delta('last');
  app.shell.core?.events.emit('amx:event', last);
  // The request follows the event at once. What is waiting must go out before the answer, and must
  // not be sent a second time by whatever was planned for it.
  const fenced = webView.request(window, 'amx:app:fence');
  await fenced;
  assert.deepEqual(eventsOf(window), [events, [last]], 'each event once');
  app.shell.core?.events.emit('amx:app:open-page', { url: 'https://code.example/' });
  assert(!window.pushes.some(({ channel }) => channel === 'amx:app:open-page'), "the program's own");

  await webView.request(window, 'amx:cards:list');
  const cards = app.shell.core?.services.cards;
  cards?.addRecordedSteerwrightNote({ title: 'High tide', body: '<p>Until noon.</p>' });
  cards?.flushBroadcast();
  // The notice may take some turns to appear. The limit of 50 turns makes a missing one fail at
  // the comparison below and not hang the test.
  for (let turn = 0; turn < 50 && webView.notices.size === 0; turn += 1) await nextTurn();
  const told = [...webView.notices].map(({ notice }) => notice.body);
  // The card's title makes the first line and its body the second, with the `<p>` tags gone.
  assert.deepEqual(told, ['High tide\nUntil noon.'], 'whoever looks elsewhere hears of a card');
});

test('a look that one window changes is heard by all, and size keys each start from the size before', async (t) => {
  const { webView, window, folder } = await openedApp(t);
  const look = await webView.request(window, 'amx:settings:appearance:get');
  // The whole look is sent back with one field changed, so the other settings keep their values.
  await webView.request(window, 'amx:settings:appearance:set', Object.assign({}, look, { theme: 'light' }));
  // Lists the look from each push of preferences, oldest first; the way through JSON leaves plain
  // data, as a page would get it.
  const themes = () =>
    window.pushes.flatMap(({ channel, payload }) =>
      channel === 'amx:shell:preferences' ? [JSON.parse(JSON.stringify(payload)).appearance] : [],
    );
  assert.equal(themes().at(-1).theme, 'light');
  assert.equal(lastTheme(join(folder, 'data')), 'light', 'the next window begins so');
  const plus = { key: '+', code: 'Equal', meta: false, ctrl: true, alt: false, shift: true };
  assert(window.keys !== 'all' && window.keys.some(({ key, ctrl }) => key === '+' && ctrl));
  // Both presses come without a wait between them, so the second may arrive before the first is
  // saved. The 125 awaited below is the size after both have counted.
  for (let press = 0; press < 2; press += 1) {
    window.tell('key', {
      press: { ...plus, repeat: false, composing: false },
      taken: true,
      typed: false,
      frame: null,
    });
  }
  while (themes().at(-1).size !== 125) await new Promise(setImmediate);
  // Changing the size must not bring back the theme from before.
  assert.equal(themes().at(-1).theme, 'light');
});

test("the keys of panels' commands are taken once their window offers them, and as the captain changes them", async (t) => {
  const { webView, window } = await openedApp(t);
  const id = 'panel:now:board';
  // Does what a web view would: the key is told only if the window has taken it. The result counts
  // this command's pushes since the window opened, not those of this one press.
  const press = (key: string) => {
    const chord = { key, code: '', meta: false, ctrl: true, alt: false, shift: false };
    const taken = window.keys !== 'all' && window.keys.some((each) => each.key === key && each.ctrl === true);
    if (taken) {
      const pressed = { ...chord, repeat: false, composing: false };
      window.tell('key', { press: pressed, taken, typed: false, frame: null });
    }
    return window.pushes.filter(
      ({ channel, payload }) =>
        channel === 'amx:keyboard:command' && JSON.stringify(payload) === JSON.stringify({ command: id }),
    ).length;
  };
  assert.equal(press('b'), 0);
  // The panel suggests its key with ⌘, and here it is taken as Ctrl with `b`.
  await webView.request(window, 'amx:keyboard:panels', [{ id, suggestedKey: '⌘B' }]);
  assert.equal(press('b'), 1);
  const { saved } = savedKeymapReadSchema.parse(await webView.request(window, 'amx:settings:keys:get'));
  // Replaces the whole list of keys for this command and leaves the others as they were, so `b` is
  // given up when `j` comes in.
  const keys = { ...saved.keys, [id]: [{ key: 'j', ctrl: true }] };
  await webView.request(window, 'amx:settings:keys:set', { ...saved, keys });
  // The counts run on: `b` is no longer taken and stays at the 1 from before, while `j` adds the
  // second command.
  assert.deepEqual([press('b'), press('j')], [1, 2]);
});

test('a refusal reaches the page as a sentence, and never as the words of a program', async (t) => {
  const { webView, window } = await openedApp(t);
  const log = t.mock.method(console, 'error', () => {});
  const again = /^Ambrovex could not do that\. Please try again\.$/;
  // Wrong arguments, an unknown channel and a surplus argument all give the general sentence. Only
  // the last row, whose error already has words for a person, keeps its own.
  const refused: readonly (readonly [string, readonly unknown[], RegExp])[] = [
    ['amx:cards:show', [{}], again],
    ['amx:nobody:knows', [], again],
    ['amx:own-window:here', ['surplus'], again],
    ['amx:app:open-external', ['https://refused.example/'], /^The page could not be opened/],
  ];
  for (const [channel, args, words] of refused) {
    await assert.rejects(
      webView.request(window, channel, ...args),
      (error) => {
        assert(error instanceof Error);
        assert.match(error.message, words, channel);
        // `assert.rejects` accepts the error only when this function returns true.
        return true;
      },
      channel,
    );
  }
  assert(log.mock.callCount() > 0, 'what the person is spared stands in the log');
});

test('outside addresses open by the rule of whoever asks, and a page never leaves its window', async (t) => {
  const { webView, window, outside } = await openedApp(t);
  const log = t.mock.method(console, 'error', () => {});
  for (const address of [
    'https://docs.example/a',
    'http://localhost:3000/',
    'http://docs.example/',
    'file:///etc',
  ]) {
    // The page is told `ok` for all four, also for those that are not opened; the refusal stands
    // only in the log.
    assert.deepEqual(await webView.request(window, 'amx:app:open-external', address), { ok: true });
  }
  // `splice(0)` also empties the list, so the second half of the test starts from nothing. Plain
  // `http:` got through for `localhost` alone.
  assert.deepEqual(outside.splice(0), ['https://docs.example/a', 'http://localhost:3000/']);
  assert.match(String(log.mock.calls[0]?.arguments[0]), /http:\/\/docs\.example\/: not opened, it is not/);

  for (const address of [
    'https://github.com/a/b',
    'http://github.com/a',
    'https://github.com.evil.example/',
    'https://github.com:444/',
    'https://docs.example/',
    'javascript:alert(1)',
    'no address',
  ]) {
    window.tell('open', { address });
  }
  assert.deepEqual(outside, ['https://github.com/a/b']);
});

test('what becomes of a window before there is an app behind it is not missed', async (t) => {
  const closed = openingApp(t);
  const focused = openingApp(t);
  // Gives both apps a turn to open their window, while neither has finished opening.
  await nextTurn();
  closed.webView.windows[0]?.end();
  focused.webView.windows[0]?.focus();
  const app = await closed.opening;
  // The window ended before anyone could ask, so the wish to quit must have been kept for the
  // finished app.
  assert.equal(await app.quitAsked, null);
  await app.close();

  // This page never takes its script: the app comes all the same.
  const late = await focused.opening;
  await late.started;
  // The focus came before the core was there, and the core still has to learn that someone is at
  // the window.
  assert.equal(late.shell.core?.services.someoneHere.any, true);
  await late.close();

  const unopened = new RecordingWebView();
  // When the window can't be opened, the caller gets that same error, and the app must first
  // dispose of the web view it was given.
  unopened.openWindow = () => Promise.reject(new Error('no screen'));
  await assert.rejects(openingApp(t, unopened).opening, /no screen/);
  assert.equal(unopened.disposed, true);
});

test('the app ends with its last window, and the page can ask for it', async (t) => {
  const { app, webView, window, recognizer } = await openedApp(t);
  assert.deepEqual(await webView.request(window, 'amx:app:quit'), { ok: true });
  // Asking to quit only resolves this promise; the app ends when its owner calls `close`.
  assert.equal(await app.quitAsked, null);
  // The clean-up of `openedApp` calls `close` once more after the test, so it has to bear a second
  // call.
  await app.close();
  assert.deepEqual([webView.disposed, recognizer.isStopped], [true, true]);
  // A request that comes too late is refused with a sentence and isn't left waiting.
  await assert.rejects(webView.request(window, 'amx:app:healthcheck'), /Ambrovex has stopped/);
});

test("the cards' own window is lent the words of the message, and gives back what it did not send", async (t) => {
  const { webView, window } = await openedApp(t);
  const open = (text: string) => webView.request(window, 'amx:overlay:open', { cardId: 'a', text });
  assert.deepEqual(await open('Merge it'), { lent: true });
  // Windows are listed oldest first, so the one just opened is at index 1.
  const cards = webView.windows[1];
  assert(cards);
  assert.deepEqual(await webView.request(cards, 'amx:overlay:start'), {
    cardId: 'a',
    lent: { text: 'Merge it' },
  });
  assert.deepEqual(await open('Wait'), { lent: false }, 'it has words of its own');
  // The page reports its words as they change; the last ones reported come back on closing, not
  // the `Merge it` that was lent.
  await webView.request(cards, 'amx:overlay:keep', 'Merge it now');
  await cards.close();
  const returned = () => window.pushes.filter(({ channel }) => channel === 'amx:overlay:returned');
  assert.deepEqual(
    returned().map(({ payload }) => payload),
    [{ text: 'Merge it now' }],
  );

  assert.deepEqual(await open(''), { lent: true });
  await webView.windows[1]?.close();
  // Still the one return from before: this second closing added none.
  assert.equal(returned().length, 1, 'no words come back from an empty message');

  await open('');
  // Closing the first window has to take the cards' window along, which leaves none open.
  await window.close();
  assert.equal(webView.windows.length, 0, 'it goes with the window that it belongs to');
});
