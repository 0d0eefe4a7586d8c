/*
 * Runs the web view against an installed browser, and against small programs that behave like a
 * broken one. A little site is held in memory: the page sends words over its link to the program,
 * its frames post theirs to the page, and both end up in one list, so that a test waits for a word
 * and not for a length of time. The tests of the group share one window, one profile and that
 * list, so their order matters: a test that waits for a word heard before has to empty the list
 * first. The tests after the group make views of their own.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, describe, test } from 'node:test';
import { setTimeout as delay, setImmediate as turn } from 'node:timers/promises';
import { transformSync } from 'esbuild';
import { Person } from '../../../../test/standins/person.ts';
import type { AddressAnswer, AddressRequest, PageRequest, WebWindow, WindowEvents } from '../webview.ts';
import { messageBoxPage, pressedButton } from './messageBox.ts';
import { ChromiumWebView } from './webView.ts';

/**
 * The address in the program's own form. In the browser the same page has an https address on an
 * .invalid host, which is what the checks of `location.href` see.
 */
const PAGE = 'app-page://window/';
/**
 * Runs as the window's page script, where `ambrovexHost` can be seen; the page's other scripts
 * find that name undefined, so the link is put under `host` for the tests. A message that a frame
 * posts to the page and a key that the page hears both become 'heard' requests: pressing b in the
 * page sends 'page b'.
 */
const PAGE_SCRIPT = `
  globalThis.host = ambrovexHost;
  const tell = (what) => host.request('heard', [what]);
  addEventListener('message', ({ data }) => tell(data));
  addEventListener('keydown', ({ key }) => tell('page ' + key));`;
/** Tells what a frame finds, and which keys it hears. */
const PROBE = `
  const name = document.body.id;
  const found = [typeof host, typeof ambrovexHost, typeof ambrovexSend, typeof ambrovexLink, typeof ambrovexWatch];
  parent.postMessage(name + ' ' + [...new Set(found)], '*');
  addEventListener('keydown', ({ key }) => parent.postMessage(name + ' ' + key, '*'));`;
/**
 * Kept as one string because the policy carries its hash: the text in the document must be the
 * same to the last character.
 */
const IMPORT_MAP = '{"imports":{"library":"app-frame://lib/library.mjs"}}';

/**
 * A source expression for a content security policy. It covers the exact text between the script
 * tags, so one more space there would keep the script from running.
 */
const hashOf = (text: string) => `'sha256-${createHash('sha256').update(text).digest('base64')}'`;
/**
 * The policy stands in a double-quoted attribute, so it may hold no double quotes itself.
 */
const policyOf = (policy: string) => `<meta http-equiv="Content-Security-Policy" content="${policy}">`;
/**
 * The page has no inline copy of the probe. Its hash stands here for the frames that the page
 * fills with markup.
 */
const PAGE_POLICY = `default-src 'none'; script-src 'self' ${hashOf(PROBE)}; frame-src 'self' app-frame:`;
/**
 * An import map counts as an inline script too, so it needs a hash beside that of the probe.
 */
const FRAME_POLICY = `default-src 'none'; script-src ${hashOf(PROBE)} ${hashOf(IMPORT_MAP)} app-frame://card-1 app-frame://lib`;

const documents: Readonly<Record<string, string>> = {
  [PAGE]: `${policyOf(PAGE_POLICY)}<title>Window</title><input id="words"><input id="pick" type="file">
    <a id="away" href="https://example.com/away">away</a><a id="blank" target="_blank" href="https://example.com/new">new</a>
    <script type="module" src="window.mjs"></script>`,
  'app-frame://card-1/': `${policyOf(FRAME_POLICY)}<body id="served"><script>${PROBE}</script>
    <script type="importmap">${IMPORT_MAP}</script><script type="module" src="main.mjs"></script>`,
};
/**
 * The module of the page builds three frames. An empty `sandbox` is falsy there, so 'plain' gets
 * no sandbox attribute at all, while the other two are sandboxed with scripts allowed.
 */
const scripts: Readonly<Record<string, string>> = {
  [`${PAGE}window.mjs`]: `import { showInFrame } from './frames.ts';
    const show = (name, sandbox, shown) => {
      const frame = document.createElement('iframe');
      Object.assign(frame, { name, id: name });
      if (sandbox) frame.sandbox = sandbox;
      showInFrame(frame, shown);
      document.body.append(frame);
    };
    const markup = (id) => '<body id=' + id + '><script>' + ${JSON.stringify(PROBE)} + '</' + 'script>';
    show('served', 'allow-scripts', { address: 'app-frame://card-1/' });
    show('inline', 'allow-scripts', { markup: markup('inline') });
    show('plain', '', { markup: markup('plain') });`,
  'app-frame://card-1/main.mjs': `import { word } from 'library'; parent.postMessage(word, '*');`,
  'app-frame://lib/library.mjs': `export const word = 'the library runs';`,
};

/** A browser that says in one breath that its window is there, and that it was closed. */
const CLOSED_AT_ONCE = `#!${process.execPath}
const targetInfo = { targetId: 't', type: 'page', url: process.argv.at(-1).replace('--app=', '') };
const messages = [
  { method: 'Target.attachedToTarget', params: { sessionId: 's', waitingForDebugger: true, targetInfo } },
  { method: 'Target.detachedFromTarget', params: { sessionId: 's' } },
];
require('node:fs').writeSync(4, messages.map((message) => JSON.stringify(message) + '\\0').join(''));
`;

/**
 * Looks for the exact address among the documents, then among the scripts, and last for a source
 * file of the page folder: the page's import of './frames.ts' thus runs the program's real code.
 * Any other address gets null.
 */
function serve({ address }: AddressRequest): AddressAnswer | null {
  if (documents[address]) return { headers: { 'Content-Type': 'text/html' }, body: documents[address] };
  const headers = { 'Content-Type': 'text/javascript' };
  if (scripts[address]) return { headers, body: scripts[address] };
  // `\w+` lets no slash through, so just a plain name directly under the window's address is
  // looked up on disk.
  const source = /^app-page:\/\/window\/(\w+\.ts)$/.exec(address)?.[1];
  if (!source) return null;
  const path = join(import.meta.dirname, '../page', source);
  // esbuild strips the types of this one file and bundles nothing, so an import in it would come
  // back as a request of its own.
  return { headers, body: transformSync(readFileSync(path, 'utf8'), { loader: 'ts' }).code };
}

/** What the pages told, with a way to wait for it. */
class Heard extends EventTarget {
  /**
   * Grows until a test sets its length to 0. Without that, `until` returns at once for a word that
   * was heard earlier.
   */
  readonly words: unknown[] = [];

  /**
   * A field and not a method, so that it can be handed over as a handler and keep its `this`. Any
   * channel but 'echo' and 'refuse' counts as a word told.
   */
  readonly answer = ({ channel, args }: PageRequest): unknown => {
    // Null and undefined come back as their names, which shows the page which of the two had
    // arrived.
    if (channel === 'echo') return args.map((argument) => argument ?? String(argument));
    if (channel === 'refuse') throw new TypeError('That card is gone.');
    this.words.push(args[0]);
    // Comes after the push, since whoever is woken by it looks through the list again.
    this.dispatchEvent(new Event('word'));
    return undefined;
  };

  async until(...words: readonly unknown[]): Promise<void> {
    // The words may come in any order, and several between two looks. `once` begins to listen in
    // the same turn as the look, so no word slips in between. There is no time limit here: a word
    // that does not come leaves the test waiting.
    while (!words.every((word) => this.words.includes(word))) await once(this, 'word');
  }
}

/**
 * Resolves with the first such event after this call and then stops listening. Call it before the
 * step that causes the event, or the event may be over already.
 */
function next<Name extends keyof WindowEvents>(window: WebWindow, event: Name): Promise<WindowEvents[Name]> {
  return new Promise((resolve) => {
    const end = window.on(event, (detail) => {
      end();
      resolve(detail);
    });
  });
}

/** A browser with one window, for the tests of one group. */
function openedWindow() {
  const folder = mkdtempSync(join(tmpdir(), 'ambrovex-window-'));
  const profile = join(folder, 'browser');
  const heard = new Heard();
  // As on a bare server.
  const env = { ...process.env, LC_ALL: 'C' };
  const view = new ChromiumWebView({ profile, env, headless: true, log: () => {} });
  view.answerRequests(heard.answer);
  view.serveAddresses(serve);
  const open = () => view.openWindow({ address: PAGE, title: 'Ambrovex', pageScript: PAGE_SCRIPT });
  const close = async () => {
    // The browser writes to its profile as long as it runs, so it has to end before the folder is
    // removed.
    await view.dispose();
    rmSync(folder, { recursive: true, maxRetries: 5 });
  };
  const killBrowser = () => {
    // The browser's lock is a symbolic link whose target is the host name, a hyphen and the
    // process id. A host name can have hyphens too, so the last part counts: 'my-host-4242' gives
    // 4242.
    process.kill(Number(readlinkSync(join(profile, 'SingletonLock')).split('-').at(-1)), 'SIGKILL');
  };
  return { folder, heard, view, open, close, killBrowser };
}

describe('a window in an installed browser', () => {
  const { folder, heard, view, open, close } = openedWindow();
  let window: WebWindow;
  let person: Person;

  before(async () => {
    window = await open();
    person = new Person(window);
    // The probe drops repeated types, so five names that are all undefined make the single word
    // 'undefined'. If a frame found an object under `host`, it would tell 'served
    // object,undefined' and this wait would not end.
    await heard.until('served undefined', 'inline undefined', 'plain undefined', 'the library runs');
  });
  after(close);

  test('an intercepted page paints, and runs only the scripts that its policy names', async () => {
    // `buffered` also delivers a paint that took place before the observer was made.
    await person.read(`new Promise((resolve) =>
      new PerformanceObserver(resolve).observe({ type: 'paint', buffered: true }))`);
    // An inline script without a hash in the policy may not run, so its global stays undefined.
    // The other two names show that the page's own world does not hold the link's inner parts.
    const ran = await person.read(`(() => {
      const script = document.createElement('script');
      script.textContent = 'globalThis.injected = true';
      document.body.append(script);
      return [typeof injected, typeof ambrovexHost, typeof ambrovexSend];
    })()`);
    assert.deepEqual(ran, ['undefined', 'undefined', 'undefined']);
  });

  test('a request is answered with its value or its own error', async () => {
    // JSON turns an undefined item of an array into null. The answer 'undefined' therefore shows
    // that the link told its place, 1, apart from the values. The line separator and the quote
    // must survive being put into an expression.
    const answer = await person.read(
      `host.request('echo', [1, undefined, { text: '\\u2028"é', __proto__: null }])`,
    );
    assert.deepEqual(answer, [1, 'undefined', { text: '\u2028"é' }]);
    // An error crosses as its name and message, and the page rejects with an error made of these.
    const refusal = await person.read(
      `host.request('refuse', []).catch(({ name, message }) => name + ': ' + message)`,
    );
    assert.equal(refusal, 'TypeError: That card is gone.');
  });

  test('no frame finds a way to the program', () => {
    // `before` has waited for these words already. The check relies on running ahead of the tests
    // that empty the list.
    for (const frame of ['served', 'inline', 'plain']) assert(heard.words.includes(`${frame} undefined`));
  });

  test('a taken key never reaches a document, in the page or in a frame; the rest is told and left', async () => {
    const told: string[] = [];
    const end = window.on('key', ({ frame, press, taken, typed }) =>
      told.push(`${frame} ${press.key} ${taken}${typed ? ' typed' : ''}`),
    );
    await window.takeKeys([{ key: 'k', ctrl: true }]);
    const moveTo = async (selector: string, frame: string | null) => {
      await person.click(selector);
      // The focus is reported by the documents and arrives some time after the click, so it is
      // polled for.
      while (window.focusedFrame !== frame) await delay(5);
    };
    // Null is the page itself, which is clicked at '#words' and tells its keys as 'page'; a frame
    // is clicked at its own id and tells them under its name.
    for (const frame of [null, 'served', 'plain']) {
      await moveTo(`#${frame ?? 'words'}`, frame);
      await person.press('Control+k');
      await person.press('b');
      await heard.until(`${frame ?? 'page'} b`);
      // b was pressed after k, so once b has been heard, k would have been heard too. Its absence
      // means that it was taken.
      assert(!heard.words.includes(`${frame ?? 'page'} k`));
    }
    await window.takeKeys('all');
    await moveTo('#words', null);
    await person.press('c');
    await window.takeKeys([]);
    await person.press('d');
    await heard.until('page d');
    assert(!heard.words.includes('page c'));
    // b is left from the first round of the loop and d from just now; c was taken before it could
    // be typed.
    assert.equal(await person.read(`document.querySelector('#words').value`), 'bd');
    // Taken keys are told to the program as well. 'typed' appears for presses in the text field
    // and not for those in the frames.
    assert.deepEqual(told, [
      ...[
        'null k true typed',
        'null b false typed',
        'served k true',
        'served b false',
        'plain k true',
        'plain b false',
      ],
      ...['null c true typed', 'null d false typed'],
    ]);
    end();

    const released: string[] = [];
    const endReleases = window.on('release', ({ frame, code }) => released.push(`${frame} ${code}`));
    await person.press('ControlRight');
    await person.press('e');
    await moveTo('#served', 'served');
    await person.press('ControlRight');
    while (released.length < 2) await delay(5);
    // e was pressed and released between the two, yet its release is not among those told.
    assert.deepEqual(released, ['null ControlRight', 'served ControlRight']);
    endReleases();
  });

  test('thousands of events arrive once each, in order, and before an answer that was given after them', async () => {
    // The 0 at the end gives the expression a plain value, whatever `listen` returns.
    await person.read(`globalThis.numbers = []; host.listen('number', (number) => numbers.push(number)); 0`);
    for (let number = 0; number < 5_000; number += 1) {
      window.push('number', number);
      // Gives the event loop a turn at each hundredth number, so that sending goes on while more
      // numbers are being pushed.
      if (number % 100 === 0) await turn();
    }
    // Answers take the same outbox as pushed events, so by the time this one arrives the numbers
    // before it must be there.
    const numbers = await person.read(`host.request('echo', []).then(() => numbers)`);
    assert.deepEqual(numbers, [...Array(5_000).keys()]);
    await window.settled();
  });

  test('a page cannot leave its address nor open a window; both are told', async () => {
    const left = next(window, 'leave');
    await person.click('#away');
    assert.deepEqual(await left, { address: 'https://example.com/away' });
    const opened = next(window, 'open');
    await person.click('#blank');
    assert.deepEqual(await opened, { address: 'https://example.com/new' });
    const asked = next(window, 'open');
    // A relative address is told in full and in the program's form: '/other' becomes a path under
    // the window's own address.
    assert.equal(await person.read(`open('/other')`), null);
    assert.deepEqual(await asked, { address: 'app-page://window/other' });
    assert.equal(await person.read('location.href'), 'https://window.app-page.invalid/');

    // Neither document needs a request that could be refused, so the page is brought back.
    for (const made of [`'about:blank'`, `URL.createObjectURL(new Blob(['<p>'], { type: 'text/html' }))`]) {
      // The word has been in the list since the page first loaded, so it must go before it can
      // show that the page has come back.
      heard.words.length = 0;
      await person.read(`location.href = ${made}`);
      await heard.until('the library runs');
      assert.equal(await person.read('location.href'), 'https://window.app-page.invalid/', made);
    }
  });

  test('a chosen file is known by its real path, and one made in memory has none', async () => {
    const path = join(folder, 'a file é.txt');
    writeFileSync(path, 'words');
    // The name has a space and a letter outside ASCII, while the browser runs with the C locale.
    await person.willPick([path]);
    assert.deepEqual(await view.chooseFiles({ kind: 'files', title: 'Add' }), [path]);

    await person.read(`document.querySelector('#pick').onchange = ({ target }) =>
      host.pathOf(target.files[0]).then((path) => host.request('heard', [path])); 0`);
    await person.click('#pick');
    await heard.until(path);
    assert.equal(await person.read(`host.pathOf(new File(['x'], 'made.pdf'))`), null);
  });

  test('a second window has a page of its own, and is gone once it is closed', async () => {
    const second = await open();
    const other = new Person(second);
    await heard.until('the library runs');
    assert.equal(view.windows.length, 2);
    await second.setBounds({ width: 700, height: 500 });
    assert.equal((await second.bounds()).width, 700);
    const closed = next(second, 'closed');
    await second.close();
    await closed;
    assert.deepEqual(view.windows, [window]);
    await assert.rejects(other.read('1'));
  });

  test('a question is answered by a key, and can be taken away', async () => {
    const box = { type: 'question', title: 'Ambrovex', message: '<Go on?>', buttons: ['No', 'Yes'] } as const;
    const shown = await view.openWindow({ address: messageBoxPage(box), title: 'Ambrovex' });
    const answer = next(shown, 'leave');
    const asked = new Person(shown);
    // A window begins with an empty document. Reading before this event could find that one in
    // place of the question.
    await next(shown, 'document');
    // Looks again at each frame until a button has the focus, since keys pressed earlier would go
    // nowhere.
    await asked.read(`new Promise((resolve) => {
      const look = () => document.activeElement?.matches('button') ? resolve() : requestAnimationFrame(look);
      look();
    })`);
    assert.match(String(await asked.read('document.body.textContent')), /<Go on\?>/);
    await asked.press('Tab');
    await asked.press('Enter');
    // The focus begins on 'No', button 0, so Tab moves it to 'Yes' and Enter presses button 1.
    assert.equal(pressedButton((await answer).address), 1);
    await shown.close();

    const away = new AbortController();
    const question = view.askMessage(box, away.signal);
    // The box is still being opened at this moment, so the signal falls between the first look at
    // it in `askMessage` and the listener.
    away.abort();
    assert.equal(await question, null);
  });

  test('a crashed page comes back in its window with everything it had', async () => {
    const crashed = next(window, 'crashed');
    person.crashPage();
    assert.deepEqual(await crashed, { reason: 'crashed' });
    // A page that has crashed takes nothing in. The push and the wait after it must still come to
    // an end.
    window.push('number', 1);
    await window.settled();
    heard.words.length = 0;
    const begun = next(window, 'document');
    await window.reload();
    await begun;
    await heard.until('served undefined', 'the library runs');
    assert.deepEqual(await person.read(`host.request('echo', [7])`), [7]);
  });
});

test('a killed browser is started again with its windows, but not twice within a minute', async () => {
  const { heard, view, open, close, killBrowser } = openedWindow();
  try {
    const window = await open();
    await window.takeKeys([{ key: 'k' }]);
    await heard.until('the library runs');
    const asked = view.askMessage({ type: 'info', title: 'Ambrovex', message: 'Still there?' });
    // One window opens after the other, so the question is there once this one is.
    await (await open()).close();
    heard.words.length = 0;
    killBrowser();
    await heard.until('the library runs');
    // A message box is not opened again. It ends with its browser, which counts as cancelling and
    // gives 0 here, as no cancel button is named.
    assert.equal(await asked, 0);
    // It is the same object as before, so whoever holds the window need not learn that the browser
    // changed.
    assert.deepEqual(view.windows, [window]);
    assert.deepEqual(await new Person(window).read(`host.request('echo', [7])`), [7]);

    const lost = new Promise((resolve) => view.onLost(resolve));
    killBrowser();
    assert.match(String(await lost), /twice within one minute/);
    assert.equal(window.closed, true);
    assert.deepEqual(view.windows, []);
  } finally {
    await close();
  }
});

test('a window that the person closes while the program is busy stays closed', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ambrovex-closed-'));
  const browser = join(folder, 'browser');
  writeFileSync(browser, CLOSED_AT_ONCE, { mode: 0o700 });
  const lines: string[] = [];
  const view = new ChromiumWebView({
    profile: join(folder, 'profile'),
    env: { ...process.env, AMBROVEX_BROWSER: browser },
    log: (line) => lines.push(line),
  });
  try {
    const window = await view.openWindow({ address: PAGE, title: 'Ambrovex' });
    // The window may have closed before this line is reached, and its event is not told again, so
    // the flag is looked at first.
    if (!window.closed) await next(window, 'closed');
    // The empty log shows that a window closed in this way is not taken for a lost one that should
    // be opened again.
    assert.deepEqual([view.windows, lines], [[], []]);
  } finally {
    await view.dispose();
    rmSync(folder, { recursive: true, maxRetries: 5 });
  }
});

test('without a browser that works the window says so', async () => {
  const profile = mkdtempSync(join(tmpdir(), 'ambrovex-none-'));
  try {
    // The first program does not exist; the second one starts and ends at once without showing a
    // window. Each has words of its own.
    for (const [program, words] of [
      ['/nowhere', /install Chromium/],
      ['/bin/false', /\/bin\/false showed none/],
    ] as const) {
      const view = new ChromiumWebView({ profile, env: { AMBROVEX_BROWSER: program }, log: () => {} });
      await assert.rejects(view.openWindow({ address: PAGE, title: 'Ambrovex' }), words);
      await view.dispose();
    }
  } finally {
    rmSync(profile, { recursive: true });
  }
});
