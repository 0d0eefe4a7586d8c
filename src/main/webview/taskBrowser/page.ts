import { setTimeout as after } from 'node:timers/promises';
import type {
  BrowserRequest,
  HostBrowserCookies,
  HostBrowserEvents,
  HostBrowserOpen,
  HostBrowserPage,
  LoadOutcome,
} from '../../../shared/browser/engine.ts';
import type { TaskBrowserSize } from '../../../shared/browser/taskBrowser.ts';
import type { DevToolsPipe, DevToolsSession } from '../devtools/pipe.ts';
import type { RemoteObject } from '../devtools/protocol.ts';
import type { DownloadOwner } from './downloads.ts';
import { boxOf } from './elementPlaces.ts';
import { IsolatedWorld, scriptValue } from './isolatedWorld.ts';
import { readNodes } from './outline.ts';
import { PageAsks } from './pageAsks.ts';
import { PageHands } from './pageHands.ts';
import { PageLoads } from './pageLoads.ts';
import { type OpenedTarget, type PagePart, PageParts } from './pageParts.ts';
import { PagePictures } from './pagePictures.ts';
import type { RequestingPage } from './requests.ts';
import { Screencast } from './screencast.ts';
import { readStorage, writeStorage } from './siteData.ts';

/** What a page needs of the browser that it is in. */
export interface PageHost {
  readonly pipe: DevToolsPipe;
  readonly browserContextId: string | undefined;
  readonly cookies: HostBrowserCookies;
  /** Hears of each part of the page before its scripts run. */
  follow(page: DrivenPage, part: PagePart): void;
  /** The page has ended, by itself or because it was closed. */
  ended(page: DrivenPage): void;
  close(page: DrivenPage): Promise<void>;
  readonly showWindow: ((page: DrivenPage, shown: boolean) => Promise<void>) | undefined;
}

type LetIn = Pick<PageOptions, 'viewport' | 'events'>;

const TITLE_LIMIT_MS = 1_000;
const BUSY_AFTER_MS = 2_000;

type PageOptions = Pick<HostBrowserOpen, 'viewport' | 'downloads' | 'events'>;

/** One page of a task's browser. It begins paused, and runs once `start` was called. */
export class DrivenPage implements HostBrowserPage, RequestingPage, DownloadOwner {
  readonly frameId: string;
  readonly browserContextId: string | undefined;
  readonly downloads: string;
  readonly cookies: HostBrowserCookies;
  readonly showWindow?: (shown: boolean) => Promise<void>;
  readonly #host: PageHost;
  readonly #events: HostBrowserEvents;
  readonly #parts: PageParts;
  readonly #loads: PageLoads;
  readonly #hands: PageHands;
  readonly #pictures: PagePictures;
  readonly #screencast: Screencast;
  readonly #asks: PageAsks;
  readonly #world: IsolatedWorld;
  /** Pages that it opened, and that nobody was handed yet. */
  readonly #opening = new Set<Promise<unknown>>();
  #size: TaskBrowserSize;
  #title = '';
  #isHanded = false;
  #isGone = false;

  constructor(target: OpenedTarget, { viewport, downloads, events }: PageOptions, host: PageHost) {
    const { pipe, browserContextId, cookies, showWindow } = host;
    this.frameId = target.targetId;
    this.browserContextId = browserContextId;
    this.downloads = downloads;
    this.cookies = cookies;
    if (showWindow) this.showWindow = (shown) => showWindow(this, shown);
    this.#host = host;
    this.#events = events;
    this.#size = viewport;
    this.#asks = new PageAsks({
      browser: pipe.browser,
      browserContextId,
      onAsk: (ask) => events.onAsk(ask),
    });
    this.#parts = new PageParts(pipe, target);
    const { root } = this.#parts;
    const size = () => this.#size;
    this.#loads = new PageLoads(root, (url) => {
      this.#title = '';
      this.#tell(() => events.onNavigated(url));
    });
    this.#world = new IsolatedWorld(root);
    this.#hands = new PageHands(this.#parts, this.#world, size);
    this.#pictures = new PagePictures(this.#parts, this.#world, size, (at) => this.#drawAt(at));
    this.#screencast = new Screencast(root.session, size);
    this.#parts.follow((part) => this.#follow(part));
  }

  /** Lets the page run. */
  async start(): Promise<void> {
    const { session } = this.#parts.root;
    await Promise.all([
      this.#drawAt(this.#size),
      // Otherwise a page behind another one draws nothing and hears of no focus.
      session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
      // It finds no place by itself, and a site that may ask for one would wait for ever.
      session.send('Emulation.setGeolocationOverride'),
      session.send('Runtime.runIfWaitingForDebugger'),
    ]);
  }

  /** From now on the page's events are told. */
  handOver(): this {
    this.#isHanded = true;
    return this;
  }

  allow(request: BrowserRequest): boolean {
    return !this.#isGone && this.#events.allow(request);
  }

  resendRefused(): void {
    this.#loads.resendRefused();
  }

  signInBoxRefused(url: string): void {
    this.#tell(() => this.#events.onRefusal({ kind: 'sign-in-box', url }));
  }

  /** The site wants to open a page of its own. */
  onPopup(url: string): ReturnType<HostBrowserEvents['onPopup']> {
    return this.#isGone ? undefined : this.#events.onPopup(url);
  }

  /** Lets in a page of the same browser that this one opened. It counts as open once its first document is there. */
  async letIn(target: OpenedTarget, url: string, { viewport, events }: LetIn): Promise<void> {
    const page = new DrivenPage(target, { viewport, events, downloads: this.downloads }, this.#host);
    const isEmpty = url === '' || url.startsWith('about:');
    const ready = Promise.all([
      isEmpty || page.#loads.arrive().then(() => page.#readTitle()),
      page.handOver().start(),
    ]);
    this.#opening.add(ready);
    try {
      await ready;
      events.opened(page);
    } finally {
      this.#opening.delete(ready);
    }
  }

  onDownload: HostBrowserEvents['onDownload'] = (download) => this.#events.onDownload(download);

  /** It ended by itself. */
  gone(reason: string): void {
    if (this.#isGone) return;
    this.#end();
    this.#events.onGone(reason);
  }

  url(): string {
    return this.#loads.url;
  }

  title(): string {
    return this.#isGone ? '' : this.#title;
  }

  async load(url: string): Promise<LoadOutcome> {
    await this.#endBusyScript();
    return this.#loads.load(url);
  }

  async reload(): Promise<LoadOutcome> {
    await this.#endBusyScript();
    return this.#loads.reload();
  }

  history(direction: 'back' | 'forward'): Promise<LoadOutcome> {
    return this.#loads.history(direction);
  }

  async settle(): Promise<void> {
    await this.#loads.settle();
    await Promise.allSettled([this.#readTitle(), ...this.#opening]);
  }

  async nodes() {
    if (this.#isGone) return [];
    return unlessGone(readNodes(this.#parts.all, this.#size), () => this.#isGone, []);
  }

  async box(target: number) {
    const place = this.#parts.placeOf(target);
    return place && boxOf(place);
  }

  click: PageHands['click'] = (point, landed) => this.#hands.click(point, landed);
  isCovered: PageHands['isCovered'] = (target, point) => this.#hands.isCovered(target, point);
  hover: PageHands['hover'] = (point) => this.#hands.hover(point);
  drag: PageHands['drag'] = (from, to) => this.#hands.drag(from, to);
  focus: PageHands['focus'] = (target, selectAll) => this.#hands.focus(target, selectAll);
  insertText: PageHands['insertText'] = (text) => this.#hands.insertText(text);
  press: PageHands['press'] = (key, landed) => this.#hands.press(key, landed);
  scroll: PageHands['scroll'] = (to) => this.#hands.scroll(to);
  choose: PageHands['choose'] = (target, option) => this.#hands.choose(target, option);

  async capture(what: Parameters<HostBrowserPage['capture']>[0] = {}) {
    if (this.#isGone) return undefined;
    // A still page behind another one of its browser draws no new picture, which would be waited for without end. A
    // window would come before whatever the captain works in.
    if (!this.showWindow) await this.#parts.root.session.send('Page.bringToFront');
    return this.#pictures.capture(what);
  }

  async resize(size: TaskBrowserSize): Promise<void> {
    if (this.#isGone || (size.width === this.#size.width && size.height === this.#size.height)) return;
    this.#size = size;
    await this.#drawAt(size);
    this.#screencast.restart();
  }

  watch(show: Parameters<HostBrowserPage['watch']>[0]): () => void {
    return this.#screencast.watch(show);
  }

  async input(input: Parameters<HostBrowserPage['input']>[0]): Promise<void> {
    switch (input.kind) {
      case 'back':
      case 'forward':
        await this.#loads.history(input.kind);
        return;
      case 'reload':
        await this.#loads.reload();
        return;
      default:
        await this.#hands.input(input);
    }
  }

  async evaluate(expression: string): Promise<unknown> {
    const asked = { expression, awaitPromise: true, returnByValue: true };
    return scriptValue(await this.#parts.root.session.send('Runtime.evaluate', asked));
  }

  revokeAsks(): Promise<void> {
    return this.#asks.revoke();
  }

  storage(which: 'local' | 'session') {
    return readStorage(this.#world, which);
  }

  setStorage: HostBrowserPage['setStorage'] = (which, items) => writeStorage(this.#world, which, items);

  async close(): Promise<void> {
    if (this.#isGone) return;
    this.#screencast.end();
    this.#end();
    await this.#host.close(this);
  }

  #end(): void {
    this.#isGone = true;
    this.#loads.gone();
    this.#asks.end();
    this.#host.ended(this);
  }

  /** A script that never ends would keep the page from ever being left. */
  async #endBusyScript(): Promise<void> {
    const { session } = this.#parts.root;
    const answered = session.send('Runtime.evaluate', { expression: '0' }).then(
      () => true,
      () => true,
    );
    if (await Promise.race([answered, after(BUSY_AFTER_MS, false, { ref: false })])) return;
    await session.send('Runtime.terminateExecution').catch(() => {});
  }

  /** The browser tells nobody of a new title. */
  async #readTitle(): Promise<void> {
    const read = this.#world.run('document.title').catch(() => '');
    // A page that is busy with itself answers nothing.
    const title = await Promise.race([read, after(TITLE_LIMIT_MS, this.#title, { ref: false })]);
    this.#title = String(title);
  }

  /** Nothing is told of a page that nobody was handed yet, or that ended. */
  #tell(event: () => void): void {
    if (this.#isHanded && !this.#isGone) event();
  }

  #drawAt({ width, height }: TaskBrowserSize): Promise<unknown> {
    return this.#parts.root.session.send('Emulation.setDeviceMetricsOverride', {
      ...{ width, height, screenWidth: width, screenHeight: height, deviceScaleFactor: 1, mobile: false },
    });
  }

  #follow(part: PagePart): void {
    const { session } = part;
    this.#host.follow(this, part);
    this.#loads.follow(part);
    this.#asks.follow(part);
    this.#hear(session);
    const sent = [
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Log.enable'),
      // Nobody reads what was answered.
      session.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }),
      session.send('Page.setInterceptFileChooserDialog', { enabled: true }),
      session.send('Target.setAutoAttach', {
        ...{ autoAttach: true, waitForDebuggerOnStart: true, flatten: true },
        filter: [{ type: 'iframe' }, { type: 'worker' }],
      }),
      // The browser takes commands in their order, so a frame's own scripts come after all of these.
      ...(part.parent ? [session.send('Runtime.runIfWaitingForDebugger')] : []),
    ];
    for (const command of sent) command.catch(() => {});
  }

  #hear(session: DevToolsSession): void {
    const events = this.#events;
    session.on('Page.javascriptDialogOpening', ({ type, message }) => {
      const accept = type === 'beforeunload' && this.#loads.isAsked;
      session.send('Page.handleJavaScriptDialog', { accept }).catch(() => {});
      if (!accept) this.#tell(() => events.onDialog(`${type}: ${message}`));
    });
    session.on('Page.fileChooserOpened', ({ backendNodeId, mode }) => {
      const choose = async (files: readonly string[]) => {
        if (backendNodeId === undefined) throw new Error('The page takes no files there.');
        await session.send('DOM.setFileInputFiles', { files, backendNodeId });
      };
      this.#tell(() => events.onFileChooser({ multiple: mode === 'selectMultiple', choose }));
    });
    session.on('Runtime.consoleAPICalled', ({ type: level, args }) => {
      const text = args.map(textOf).join(' ');
      this.#tell(() => events.onConsole({ level, text }));
      if (level === 'error') this.#tell(() => events.onPageError(text));
    });
    const raised = (text: string) => {
      this.#tell(() => events.onConsole({ level: 'error', text }));
      this.#tell(() => events.onPageError(text));
    };
    session.on('Runtime.exceptionThrown', ({ exceptionDetails: { text, exception } }) =>
      raised(exception?.description ?? text),
    );
    session.on('Log.entryAdded', ({ entry: { level, text, url } }) => {
      if (level === 'error') raised(url ? `${text} (${url})` : text);
    });
    session.on(
      'Network.requestWillBeSent',
      ({ requestId: id, type = 'Other', request, redirectResponse }) => {
        const { url, method } = request;
        if (redirectResponse) {
          this.#tell(() => events.onNetwork({ kind: 'response', id, status: redirectResponse.status }));
        }
        this.#tell(() => events.onNetwork({ kind: 'request', id, method, type, url }));
      },
    );
    session.on('Network.responseReceived', ({ requestId: id, response: { status } }) =>
      this.#tell(() => events.onNetwork({ kind: 'response', id, status })),
    );
    session.on('Network.loadingFailed', ({ requestId: id, errorText }) =>
      this.#tell(() => events.onNetwork({ kind: 'failed', id, error: errorText.replace(/^net::/, '') })),
    );
  }
}

function textOf({ type, value, description }: RemoteObject): string {
  if (type === 'string') return String(value);
  return description ?? JSON.stringify(value) ?? type;
}

/** What a page answers that ended meanwhile. */
async function unlessGone<Value>(
  read: Promise<Value>,
  isGone: () => boolean,
  otherwise: Value,
): Promise<Value> {
  try {
    return await read;
  } catch (error) {
    if (isGone()) return otherwise;
    throw error;
  }
}
