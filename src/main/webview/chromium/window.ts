import { z } from 'zod';
import type { DevToolsSession } from '../devtools/pipe.ts';
import type { Events } from '../devtools/protocol.ts';
import { ownAddress, servedAddress } from '../page/addresses.ts';
import type { KeyChord } from '../page/keys.ts';
import type { PageMessage } from '../page/linkPage.ts';
import type { WatchMessage } from '../page/watchDocument.ts';
import type {
  CrashDetail,
  PageRequest,
  WebWindow,
  WindowBounds,
  WindowEvents,
  WindowOptions,
} from '../webview.ts';
import { WindowListeners } from '../windowListeners.ts';
import { type BlankPage, type Browser, ignoreEnd } from './browser.ts';
import { DocumentWatch } from './documentWatch.ts';
import { filePath } from './filePicker.ts';
import { LINK, LINK_BINDING, linkSource } from './injected.ts';
import { Outbox } from './outbox.ts';

export interface WindowSurroundings {
  readonly platform: NodeJS.Platform;
  answer(request: PageRequest): unknown;
  log(line: string): void;
}

const pageMessage: z.ZodType<PageMessage> = z.union([
  z.tuple([z.literal('request'), z.string(), z.string(), z.array(z.unknown()), z.array(z.number())]),
  z.tuple([z.literal('file'), z.string()]),
  z.tuple([z.literal('open'), z.string()]),
]);

/** How the browser names the end of a page's process, where it is a fault. */
const CRASH_REASONS: Readonly<Record<string, CrashDetail['reason']>> = {
  crashed: 'crashed',
  'abnormal termination': 'abnormal-exit',
  'failed to launch': 'abnormal-exit',
  oom: 'out-of-memory',
  'oom killed': 'out-of-memory',
};

/** One window of the app. It outlives its page's process, and the browser when that has to start again. */
export class ChromiumWindow implements WebWindow {
  focused = false;
  focusedFrame: string | null = null;
  closed = false;

  readonly options: WindowOptions;
  /** Resolves when the page has begun. */
  filled: Promise<void>;
  /** Resolves when the browser has taken in what begins each document: a page that is served earlier lacks it. */
  prepared: Promise<unknown> = Promise.resolve();
  readonly #surroundings: WindowSurroundings;
  readonly #listeners = new WindowListeners();
  readonly #outbox = new Outbox((messages) => this.#deliver(messages));
  #browser: Browser;
  #page: BlankPage;
  /** The top document's own world, which alone may send requests. */
  readonly #topContexts = new Set<number>();
  #watch: DocumentWatch | null = null;
  #keys: readonly KeyChord[] | 'all' = [];
  #crashed = false;
  /** Whether the window's own page has taken the place of the empty one that every window begins with. */
  #isFilled = false;
  #focusMoves = 0;

  constructor(options: WindowOptions, surroundings: WindowSurroundings, browser: Browser, page: BlankPage) {
    this.options = options;
    this.#surroundings = surroundings;
    this.#browser = browser;
    this.#page = page;
    this.filled = this.#fill();
    ignoreEnd(this.filled);
  }

  /** Goes on in a new browser, after the one it was in has ended. */
  async moveTo(browser: Browser, page: BlankPage): Promise<void> {
    this.#browser = browser;
    this.#page = page;
    this.filled = this.#fill();
    await this.filled;
  }

  get session(): DevToolsSession {
    return this.#page.session;
  }

  isTopFrame(id: string): boolean {
    return this.#page.targetId === id;
  }

  /** Whether a top document may be loaded here. Any other address is told and not loaded. */
  admits(address: string): boolean {
    if (withoutHash(address) === withoutHash(this.options.address)) return true;
    this.#listeners.tell('leave', { address });
    return false;
  }

  /** Tells that the page asked for a window of its own. */
  refuse(address: string): void {
    this.#listeners.tell('open', { address: ownAddress(address) ?? address });
  }

  push(channel: string, payload: unknown): void {
    this.#outbox.send(['push', channel, payload]);
  }

  settled(): Promise<void> {
    return this.#outbox.settled();
  }

  async takeKeys(keys: readonly KeyChord[] | 'all'): Promise<void> {
    this.#keys = keys;
    await this.#watch?.takeKeys(keys);
  }

  on<Name extends keyof WindowEvents>(
    event: Name,
    listener: (detail: WindowEvents[Name]) => void,
  ): () => void {
    return this.#listeners.on(event, listener);
  }

  async show(): Promise<void> {
    const { windowId, bounds } = await this.#place();
    if (bounds.windowState === 'minimized') {
      await this.#browser.pipe.browser.send('Browser.setWindowBounds', {
        windowId,
        bounds: { windowState: 'normal' },
      });
    }
    await this.session.send('Page.bringToFront');
  }

  async reload(): Promise<void> {
    await this.session.send('Page.reload');
  }

  async bounds(): Promise<Required<WindowBounds>> {
    const { left = 0, top = 0, width = 0, height = 0 } = (await this.#place()).bounds;
    return { left, top, width, height };
  }

  async setBounds(bounds: WindowBounds): Promise<void> {
    const { windowId } = await this.#place();
    await this.#browser.pipe.browser.send('Browser.setWindowBounds', { windowId, bounds });
  }

  async close(): Promise<void> {
    if (this.closed) return;
    const { promise, resolve } = Promise.withResolvers<void>();
    this.on('closed', resolve);
    ignoreEnd(this.session.send('Page.close'));
    await promise;
  }

  /** The value of an expression in the page's own world, awaited, as JSON carries it. */
  async evaluate(expression: string): Promise<unknown> {
    const { result, exceptionDetails } = await this.session.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  /** Ends the window for its listeners, when it was closed or can't come back. */
  end(): void {
    if (this.closed) return;
    this.#blur();
    this.closed = true;
    this.#listeners.tell('closed', undefined);
  }

  async #fill(): Promise<void> {
    const { pipe } = this.#browser;
    const { session, sessionId, targetId, gone } = this.#page;
    this.#topContexts.clear();
    this.#crashed = false;
    this.#isFilled = false;
    const endCrashes = pipe.browser.on('Target.targetCrashed', (crash) => {
      if (crash.targetId === targetId) this.#crash(crash.status);
    });
    gone.then(() => {
      endCrashes();
      this.end();
    });
    session.on('Runtime.executionContextCreated', ({ context }) => {
      if (!context.auxData?.isDefault || context.auxData.frameId !== targetId) return;
      this.#crashed = false;
      this.#topContexts.add(context.id);
    });
    session.on('Runtime.executionContextDestroyed', (gone) =>
      this.#topContexts.delete(gone.executionContextId),
    );
    session.on('Runtime.executionContextsCleared', () => this.#topContexts.clear());
    session.on('Runtime.bindingCalled', (call) => this.#hearPage(call));
    session.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception, text } }) =>
      this.#surroundings.log(`uncaught in the page: ${exception?.description ?? text}`),
    );
    session.on('Page.javascriptDialogOpening', ({ type }) =>
      ignoreEnd(session.send('Page.handleJavaScriptDialog', { accept: type === 'beforeunload' })),
    );

    // The document that the window begins with would show its address for a title.
    ignoreEnd(session.send('Page.stopLoading'));
    const ready: Promise<unknown>[] = [];
    if (this.options.pageScript !== undefined) {
      const source = linkSource(this.options.pageScript);
      ready.push(
        session.send('Runtime.addBinding', { name: LINK_BINDING }),
        session.send('Page.addScriptToEvaluateOnNewDocument', { source }),
      );
    }
    this.#watch = new DocumentWatch(pipe, sessionId, {
      platform: this.#surroundings.platform,
      keys: this.#keys,
      hear: (message) => this.#hearDocument(message),
    });
    this.prepared = Promise.all([...ready, this.#watch.ready]);
    // The browser starts the page's process while that of the empty one takes the scripts in.
    await Promise.all([this.prepared, this.#load()]);
    this.#isFilled = true;
  }

  async #load(): Promise<void> {
    const { address } = this.options;
    const { errorText } = await this.session.send('Page.navigate', { url: servedAddress(address) });
    if (errorText) this.#surroundings.log(`${address} did not load: ${errorText}`);
    // What the window held before its page is no place to go back to.
    ignoreEnd(this.session.send('Page.resetNavigationHistory'));
  }

  #place() {
    return this.#browser.pipe.browser.send('Browser.getWindowForTarget', { targetId: this.#page.targetId });
  }

  #hearPage({ name, payload, executionContextId }: Events['Runtime.bindingCalled']): void {
    if (name !== LINK_BINDING || !this.#topContexts.has(executionContextId)) return;
    const message = pageMessage.parse(JSON.parse(payload));
    if (message[0] === 'request') this.#answer(message);
    else if (message[0] === 'file') this.#answerPath(message[1]);
    else this.refuse(message[1]);
  }

  async #answer([, id, channel, sent, missing]: Extract<PageMessage, readonly ['request', ...unknown[]]>) {
    const args = sent.map((argument, place) => (missing.includes(place) ? undefined : argument));
    try {
      const value = await this.#surroundings.answer({ window: this, channel, args });
      this.#outbox.send(['answer', id, value]);
    } catch (error) {
      const { name, message } = error instanceof Error ? error : new Error(String(error));
      this.#outbox.send(['refuse', id, name, message]);
    }
  }

  async #answerPath(id: string): Promise<void> {
    const { session } = this;
    const path = await session
      .send('Runtime.evaluate', { expression: `${LINK}.file(${JSON.stringify(id)})` })
      .then(({ result }) => filePath(session, result))
      .catch(() => null);
    this.#outbox.send(['answer', id, path]);
  }

  #hearDocument(message: WatchMessage): void {
    const { frame } = message;
    if (message.type === 'key') {
      const { press, taken, typed } = message;
      this.#listeners.tell('key', { frame, press, taken, typed });
    } else if (message.type === 'release') {
      this.#listeners.tell('release', { frame, code: message.code });
    } else if (message.type === 'open') {
      this.refuse(message.address);
    } else {
      if (message.type === 'document') this.#begin(frame, message.address);
      if (message.focused) this.#focus(frame);
      else if (message.type === 'focus') this.#checkFocus();
    }
  }

  /** A document begins. One that needs no request, such as an empty one, can take the page's place unasked. */
  #begin(frame: string | null, address: string): void {
    const isMade = address === 'about:blank' || address === this.#page.address || address.startsWith('blob:');
    const isForeign = frame === null && isMade;
    if (frame === null && !isForeign) this.#allowSound();
    if (!isForeign) this.#listeners.tell('document', { frame });
    else if (this.#isFilled) ignoreEnd(this.#load());
  }

  /**
   * A page may sound only once somebody has pressed something in it. Music that played when the app was closed goes on by
   * itself; the frames in the page still wait for a press of their own.
   */
  #allowSound(): void {
    ignoreEnd(this.session.send('Runtime.evaluate', { expression: 'undefined', userGesture: true }));
  }

  #focus(frame: string | null): void {
    this.#focusMoves += 1;
    this.focusedFrame = frame;
    if (this.focused) return;
    this.focused = true;
    this.#listeners.tell('focus', undefined);
  }

  /** A document lost the keyboard: to another one of this window, or to another window. */
  async #checkFocus(): Promise<void> {
    const moves = this.#focusMoves;
    const focused = await this.evaluate('document.hasFocus()').catch(() => false);
    if (focused !== true && moves === this.#focusMoves) this.#blur();
  }

  #blur(): void {
    if (!this.focused) return;
    this.focused = false;
    this.#listeners.tell('blur', undefined);
  }

  #crash(status: string): void {
    this.#crashed = true;
    this.#topContexts.clear();
    this.session.failPending('The page has crashed.');
    this.#listeners.tell('crashed', { reason: CRASH_REASONS[status] ?? 'ended' });
  }

  async #deliver(messages: string): Promise<void> {
    if (this.#crashed || this.closed) return;
    await this.session.send('Runtime.evaluate', {
      expression: `globalThis.${LINK}?.take(${JSON.stringify(messages)})`,
    });
  }
}

function withoutHash(address: string): string {
  return address.replace(/#.*$/s, '');
}
