/*
 * Opens the program's windows in one browser process, answers their requests and brings them back
 * when that process ends. Openings queue up in `#opening`; each gets an empty page from
 * `#blankPage`, which starts the browser if none runs, and wraps it in a `ChromiumWindow`. After
 * that, requests that the browser has paused come to `#serve`, and the end of the browser's pipe
 * comes to `#recover`. Requests wait until their handler has been registered, so windows may be
 * opened before that.
 */
import { errorWords } from '../../../shared/common/errorWords.ts';
import {
  webviewBrowserMissing,
  webviewChooserMissing,
  webviewEndedTwice,
} from '../../../shared/i18n/messages.ts';
import type { Events } from '../devtools/protocol.ts';
import { ownAddress, servedAddress } from '../page/addresses.ts';
import type {
  AddressHandler,
  DesktopFeature,
  MessageBox,
  Notice,
  OpenDialog,
  PageRequest,
  RequestHandler,
  SaveDialog,
  ShownNotice,
  WebView,
  WebWindow,
  WindowOptions,
  WindowSize,
} from '../webview.ts';
import { type BlankPage, Browser, ignoreEnd } from './browser.ts';
import { choosersFor, runChooser, type SystemDialog } from './choosers.ts';
import { pickFiles } from './filePicker.ts';
import { blankAddress, type LaunchedBrowser, launchBrowser } from './launchBrowser.ts';
import { fitToMessage, MESSAGE_BOX_SIZE, messageBoxPage, pressedButton } from './messageBox.ts';
import { desktopNotice, pageNotice, showNotice } from './notice.ts';
import { placeOf } from './profile.ts';
import { answerAddress, byLowerName } from './servedAnswer.ts';
import { ChromiumWindow } from './window.ts';

export interface ChromiumOptions {
  /** The browser's own folder. Only one running program may use it: the caller holds a lock over it. */
  readonly profile: string;
  /**
   * Goes to the browser as well as to the desktop's choosers and notices.
   */
  readonly env?: NodeJS.ProcessEnv;
  readonly platform?: NodeJS.Platform;
  /** Switches for the engine that stood on the program's own command line. */
  readonly switches?: readonly string[];
  /** Draws windows that nobody sees. */
  readonly headless?: boolean;
  readonly log?: (line: string) => void;
  /** A browser on this profile that was launched for the first window. */
  readonly launched?: LaunchedBrowser | null;
}

const LOSS_WINDOW_MS = 60_000;
const GRANTED = [
  'notifications',
  'microphone',
  'clipboard-read',
  'clipboard-write',
  'local-fonts',
  'idle-detection',
];

/** The app's windows as those of a browser that is installed on this computer. It starts with the first window. */
export class ChromiumWebView implements WebView {
  readonly #options: Required<Omit<ChromiumOptions, 'launched'>>;
  #launched: LaunchedBrowser | null;
  /**
   * A set keeps the order of opening, so the first item is the oldest window. That one serves for
   * choosers and notices when no other is named.
   */
  readonly #windows = new Set<ChromiumWindow>();
  /**
   * Kept apart because boxes are not listed in `windows` and do not come back after a loss. They
   * still count as open, so the browser stays for them.
   */
  readonly #boxes = new Set<ChromiumWindow>();
  /**
   * As a promise it makes early requests wait for the handler. It resolves once, so a second
   * handler is ignored.
   */
  readonly #requestHandler = Promise.withResolvers<RequestHandler>();
  readonly #addressHandler = Promise.withResolvers<AddressHandler>();
  readonly #lostListeners = new Set<(reason: string) => void>();
  #browser: Browser | null = null;
  /** The names of the windows whose size and place the browser remembers. */
  #placedWindows = new Set<string>();
  /**
   * Minus infinity is further back than any loss window, so the first loss is never a repeated
   * one.
   */
  #lastLoss = Number.NEGATIVE_INFINITY;
  /**
   * The last opening in the queue. It may have failed, so whatever follows it catches its error
   * first.
   */
  #opening: Promise<unknown> = Promise.resolve();
  #disposed = false;
  /**
   * Ends the wait for a window that is being opened, and takes the desktop's dialogs and notices away: they are programs
   * of their own, and would outlive the windows.
   */
  readonly #ending = new AbortController();

  constructor({
    launched = null,
    log = (line) => console.error(`[window] ${line}`),
    ...options
  }: ChromiumOptions) {
    this.#launched = launched;
    this.#options = {
      env: process.env,
      platform: process.platform,
      switches: [],
      headless: false,
      ...options,
      // What breaks off because the windows are closed for good is no fault.
      log: (line) => this.#disposed || log(line),
    };
  }

  get windows(): readonly WebWindow[] {
    return [...this.#windows];
  }

  get canNotify(): boolean {
    return this.#windows.size > 0;
  }

  answerRequests(handler: RequestHandler): void {
    this.#requestHandler.resolve(handler);
  }

  serveAddresses(handler: AddressHandler): void {
    this.#addressHandler.resolve(handler);
  }

  openWindow(options: WindowOptions): Promise<WebWindow> {
    return this.#open(options, this.#windows);
  }

  /**
   * The first of four things settles the answer: a button, the closing of the window, Escape or
   * the signal. Later ones change nothing, as a promise settles once. Closing and Escape give the
   * cancel button, or 0 when none is named.
   */
  async askMessage(box: MessageBox, signal?: AbortSignal): Promise<number | null> {
    if (signal?.aborted) return null;
    const answer = Promise.withResolvers<number | null>();
    const options = { address: messageBoxPage(box), title: box.title, size: MESSAGE_BOX_SIZE };
    const window = await this.#open(options, this.#boxes);
    const withdraw = () => answer.resolve(null);
    signal?.addEventListener('abort', withdraw);
    // The signal may have fired while the window was opening, before the listener was there, and
    // it does not fire again.
    if (signal?.aborted) withdraw();
    // A button is a link to an address that the window does not admit, so a press arrives as
    // 'leave' and the page stays. `pressedButton` gives null for any other address.
    window.on('leave', ({ address }) => {
      const pressed = pressedButton(address);
      if (pressed !== null) answer.resolve(pressed);
    });
    window.on('closed', () => answer.resolve(box.cancelButton ?? 0));
    window.on('key', ({ taken }) => taken && answer.resolve(box.cancelButton ?? 0));
    // These are not awaited: a window that ends in the meantime makes them fail, while the answer
    // still comes through 'closed'.
    ignoreEnd(
      window.takeKeys([{ key: 'Escape' }]),
      window.filled.then(() => fitToMessage(window)),
    );
    const pressed = await answer.promise;
    signal?.removeEventListener('abort', withdraw);
    await window.close();
    return pressed;
  }

  async chooseFiles(dialog: OpenDialog): Promise<readonly string[] | null> {
    const { kind, title, startAt } = dialog;
    if (kind !== 'files') {
      const path = await this.#askDesktop({ kind, title, ...(startAt ? { startAt } : {}) });
      // 'absent' means that no chooser of the desktop could be used, and the page's picker may
      // step in. Null is the person's own cancelling and is final.
      if (path !== 'absent') return path === null ? null : [path];
    }
    // An owner that is closed, or is no window of this view, gives way to the oldest window.
    const window = [...this.#windows].find((each) => each === dialog.owner) ?? [...this.#windows][0];
    // The page's picker is not used for folders, so without a desktop chooser there is no way
    // left.
    if (kind === 'folder' || !window) throw new Error(webviewChooserMissing());
    return pickFiles(window.session, kind === 'files');
  }

  async chooseSavePath(dialog: SaveDialog): Promise<string | null> {
    const path = await this.#askDesktop(dialog);
    if (path === 'absent') throw new Error(webviewChooserMissing());
    return path;
  }

  showNotice(notice: Notice): ShownNotice {
    const { env, platform, headless } = this.#options;
    const window = [...this.#windows][0];
    // The ways are functions, so listing them starts nothing. The desktop's comes first, and the
    // page's is there only while a window is open.
    const ways = [
      ...(platform === 'linux' && !headless ? [() => desktopNotice(notice, env)] : []),
      ...(window ? [() => pageNotice(notice, window.session)] : []),
    ];
    return showNotice(notice, ways, this.#ending.signal);
  }

  has(_feature: DesktopFeature): boolean {
    return false;
  }

  onLost(listener: (reason: string) => void): () => void {
    this.#lostListeners.add(listener);
    return () => this.#lostListeners.delete(listener);
  }

  async dispose(): Promise<void> {
    // Set before anything is awaited: an opening that is under way then fails in `#blankPage`
    // rather than start a browser, and what breaks off is not logged.
    this.#disposed = true;
    this.#ending.abort();
    // The abort above ends the wait for a new browser. Once the queue is through, a browser that
    // did start stands in `#browser` and can be closed below.
    await this.#opening.catch(() => {});
    // Still set only if no opening got as far as taking a browser.
    this.#launched?.child.kill();
    await this.#browser?.close();
  }

  /** One window opens at a time: the browser tells them apart by their blank page alone. */
  #open(options: WindowOptions, among: Set<ChromiumWindow>): Promise<ChromiumWindow> {
    // The error of an earlier opening is swallowed for this one alone; the caller of that opening
    // still receives it.
    const opened = this.#opening
      .catch(() => {})
      .then(async () => {
        const { browser, page } = await this.#blankPage(
          blankAddress(options.title, among === this.#boxes ? 'box' : 'window', this.#options.switches),
          options.size,
        );
        const { platform, log } = this.#options;
        const answer = async (request: PageRequest) => (await this.#requestHandler.promise)(request);
        const window = new ChromiumWindow(options, { platform, log, answer }, browser, page);
        // Follows the constructor in the same turn. `#serve` looks the window up here, and would
        // not know the first request for its page otherwise.
        among.add(window);
        window.on('closed', () => among.delete(window));
        this.#grant(browser, options.address);
        // For a place that the browser remembers, the size in the options would undo what the
        // person last chose.
        if (options.size && !this.#placedWindows.has(placeOf(page.address)))
          ignoreEnd(window.setBounds(options.size));
        this.#placedWindows.add(placeOf(page.address));
        return window;
      });
    this.#opening = opened;
    return opened;
  }

  async #blankPage(
    address: string,
    size?: WindowSize,
  ): Promise<{ readonly browser: Browser; readonly page: BlankPage }> {
    if (this.#browser && this.#openWindows().length === 0) {
      // A browser without a window ends by itself, and could do so in the middle of opening one.
      await this.#browser.close();
      this.#browser = null;
    }
    // Looked at after the wait above, during which `dispose` may have been called.
    if (this.#disposed) throw new Error('The windows have been closed for good.');
    if (this.#browser) return { browser: this.#browser, page: await this.#browser.openPage(address) };
    // A browser that was launched ahead is used if it shows the very address that this window
    // would begin with.
    const launched =
      this.#launched?.address === address ? this.#launched : launchBrowser(this.#options, address, size);
    this.#launched = null;
    if (!launched) throw new Error(webviewBrowserMissing());
    // Starts afresh from what this launch reports as remembered; `#open` adds each place it opens.
    this.#placedWindows = new Set(launched.placedWindows);
    const { env, headless, log } = this.#options;
    const started = await Browser.takeOver(launched, {
      headless,
      env,
      log,
      signal: this.#ending.signal,
      onStrayPage: (stray, opener) => this.#refusePage(stray, opener),
    });
    const { browser } = started;
    this.#browser = browser;
    browser.pipe.browser.on('Fetch.requestPaused', (request) => this.#serve(browser, request));
    // Names its own browser, so that a late end of an old one is not taken for the end of its
    // successor.
    browser.pipe.ended.then(() => this.#recover(browser));
    return started;
  }

  /** A question for any of these would name a host that no person knows. */
  #grant({ pipe }: Browser, address: string): void {
    if (!ownAddress(servedAddress(address))) return;
    // The browser knows the page by its served address, so the permission has to name that origin.
    const { origin } = new URL(servedAddress(address));
    for (const name of GRANTED) {
      ignoreEnd(
        pipe.browser.send('Browser.setPermission', { permission: { name }, setting: 'granted', origin }),
      );
    }
  }

  #openWindows(): readonly ChromiumWindow[] {
    return [...this.#windows, ...this.#boxes];
  }

  /** Answers one request of any document, worker or style sheet. None of them reaches a network. */
  async #serve({ pipe }: Browser, paused: Events['Fetch.requestPaused']): Promise<void> {
    const { requestId, frameId, resourceType, request } = paused;
    const address = ownAddress(request.url);
    const window = this.#openWindows().find((each) => each.isTopFrame(frameId));
    const isPage = resourceType === 'Document' && window !== undefined;
    // `admits` also tells 'leave' when it refuses, so it is asked only about the window's top
    // document.
    const leaves = isPage && !window.admits(address ?? request.url);
    // Holds the page back until its scripts and key watch are in place. If preparing them failed,
    // the page is not served at all.
    const isLost = isPage && !leaves && (await window.prepared.then(() => false).catch(() => true));
    if (leaves || isLost || address === null) {
      // An aborted navigation leaves the page standing; a blocked one would put the browser's words in its place.
      const errorReason = leaves || isLost ? 'Aborted' : 'BlockedByClient';
      ignoreEnd(pipe.browser.send('Fetch.failRequest', { requestId, errorReason }));
      return;
    }
    const answer = await answerAddress(
      await this.#addressHandler.promise,
      {
        address,
        method: request.method,
        headers: byLowerName(request.headers),
        ...(request.postData === undefined ? {} : { body: request.postData }),
      },
      this.#options.log,
    );
    const { status, headers, body, taken } = answer;
    const fulfilled = pipe.browser.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: status,
      responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
      body: Buffer.from(body).toString('base64'),
    });
    // `taken` runs once the browser has accepted the answer, and not when it refused it.
    ignoreEnd(fulfilled.then(taken));
  }

  #refusePage(address: string, opener: string | undefined): void {
    // An opener that is a frame inside a page matches no window, so its page is logged like one
    // without an opener.
    const window = this.#openWindows().find((each) => opener !== undefined && each.isTopFrame(opener));
    if (window) window.refuse(address);
    else this.#options.log(`a page that the browser opened by itself was closed: ${address}`);
  }

  async #askDesktop(dialog: SystemDialog): Promise<string | null | 'absent'> {
    for (const chooser of choosersFor(dialog, this.#options.platform)) {
      const path = await runChooser(chooser, this.#options.env, this.#ending.signal);
      // A path or a cancelling ends the search, so the person is not asked again by the next
      // chooser.
      if (path !== 'absent') return path;
    }
    return 'absent';
  }

  /** The browser has ended. Windows that nobody closed come back in a new one, once a minute at most. */
  #recover(browser: Browser): void {
    if (this.#browser !== browser) return;
    this.#browser = null;
    // Ending a box tells 'closed', which answers its question as cancelled. The box removes itself
    // from the set meanwhile, which a set allows during a loop.
    for (const box of this.#boxes) box.end();
    if (this.#windows.size === 0) return;
    const now = performance.now();
    // Ends at 10 s and 50 s are 40 s apart, so the windows are given up. With the second at 80 s
    // they are opened again.
    const recent = now - this.#lastLoss < LOSS_WINDOW_MS;
    this.#lastLoss = now;
    if (this.#disposed || recent) {
      this.#lose(webviewEndedTwice());
      return;
    }
    this.#options.log('the browser ended; its windows are opened again');
    // Joins the queue, so a window asked for in the meantime opens after the old ones are back.
    this.#opening = this.#opening
      .catch(() => {})
      .then(async () => {
        for (const window of this.#windows) {
          const { title, size } = window.options;
          // The first window finds no browser and starts one; those after it get a page in that
          // same browser.
          const { browser: next, page } = await this.#blankPage(
            blankAddress(title, 'window', this.#options.switches),
            size,
          );
          await window.moveTo(next, page);
        }
      })
      .catch((error) => this.#lose(errorWords(error)));
  }

  #lose(reason: string): void {
    // Each window leaves the set as it ends, so the listeners below already find `windows` empty.
    // After `dispose` they are not told, since the end was asked for.
    for (const window of this.#windows) window.end();
    if (this.#disposed) return;
    this.#options.log(`the windows are lost: ${reason}`);
    for (const listener of this.#lostListeners) listener(reason);
  }
}
