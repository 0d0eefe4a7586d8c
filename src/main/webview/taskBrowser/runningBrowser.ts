import type { ChildProcess } from 'node:child_process';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as after } from 'node:timers/promises';
import {
  GUARD_SIGN_IN_HOST,
  type HostBrowserCookies,
  type HostBrowserOpen,
  type HostBrowserPage,
} from '../../../shared/browser/engine.ts';
import { endBrowser, ignoreEnd, pipeOf } from '../chromium/browser.ts';
import type { DevToolsPipe } from '../devtools/pipe.ts';
import type { Events } from '../devtools/protocol.ts';
import { Downloads } from './downloads.ts';
import { DrivenPage, type PageHost } from './page.ts';
import type { OpenedTarget } from './pageParts.ts';
import { Requests } from './requests.ts';
import { contextCookies } from './siteData.ts';

type AttachedTarget = Events['Target.attachedToTarget'];

/** A page that a site is about to open: where it goes, and which page it comes from. */
interface Announced {
  readonly page: DrivenPage;
  readonly url: string;
  readonly at: number;
}

/** A page that the browser didn't let a site open was announced all the same. */
const ANNOUNCED_MS = 10_000;

interface RunningOptions {
  readonly profile: string;
  /** Its pages have windows that people can see. */
  readonly hasWindows: boolean;
  onPageEnded(): void;
}

const DOWNLOADS = 'task-downloads';
/** Only a browser that hangs takes so long, also on a slow computer that is busy. */
const START_LIMIT_MS = 120_000;

/** What a site stored lasts, but for its cookies, which have a jar of their own. */
const STORED =
  'file_systems,indexeddb,local_storage,shader_cache,websql,service_workers,cache_storage,shared_storage,storage_buckets';

/** One browser process with pages of tasks in it. */
export class RunningBrowser {
  readonly pipe: DevToolsPipe;
  isRunning = true;
  readonly #child: ChildProcess;
  readonly #options: RunningOptions;
  readonly #requests: Requests;
  readonly #downloads: Downloads;
  readonly #pages = new Map<string, DrivenPage>();
  readonly #awaited = new Map<string, (target: OpenedTarget) => void>();
  #announced: readonly Announced[] = [];
  #opened = 0;

  constructor(child: ChildProcess, options: RunningOptions) {
    this.#child = child;
    this.#options = options;
    this.pipe = pipeOf(child);
    // The processes of a killed browser hold its end of the pipe for seconds.
    child.on('exit', () => this.pipe.end());
    const { browser } = this.pipe;
    this.#requests = new Requests(browser);
    this.#downloads = new Downloads(browser, join(options.profile, DOWNLOADS), (frameId) => {
      const page = this.#requests.pageOf(frameId);
      return page && this.#pages.get(page.frameId);
    });
    browser.on('Target.attachedToTarget', (target) => this.#take(target));
    browser.on('Target.targetCrashed', ({ targetId }) => {
      const page = this.#pages.get(targetId);
      if (page) this.#closeTarget(targetId);
      page?.gone('crashed');
    });
    browser.on('Target.targetDestroyed', ({ targetId }) => this.#pages.get(targetId)?.gone('closed itself'));
    this.pipe.ended.then(() => {
      this.isRunning = false;
      for (const page of [...this.#pages.values()]) page.gone('crashed');
    });
  }

  /** Rejects when the browser doesn't start. */
  async start(): Promise<void> {
    const { browser } = this.pipe;
    const late = after(START_LIMIT_MS, undefined, { ref: false }).then(() => {
      throw new Error('It took too long.');
    });
    const started = Promise.all([
      browser.send('Fetch.enable', { patterns: [{ urlPattern: '*' }], handleAuthRequests: true }),
      browser.send('Target.setDiscoverTargets', { discover: true }),
      browser.send('Target.setAutoAttach', {
        ...{ autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: [{ type: 'page' }] },
      }),
      // What a killed app was still saving there is nobody's.
      rm(join(this.profile, DOWNLOADS), { recursive: true, force: true }),
    ]);
    await Promise.race([started, late]);
  }

  get profile(): string {
    return this.#options.profile;
  }

  get pageCount(): number {
    return this.#pages.size;
  }

  /** Opens a page whose site data is its own, and gone with the last page that it or its sites opened. */
  async openOwn(options: HostBrowserOpen): Promise<HostBrowserPage> {
    const { browser } = this.pipe;
    const { proxy } = options;
    const { browserContextId } = await browser.send('Target.createBrowserContext', {
      disposeOnDetach: true,
      proxyServer: `http://${proxy.host}:${proxy.port}`,
      // Addresses of this computer pass the guard as well.
      proxyBypassList: '<-loopback>',
    });
    const removeGuard = this.#requests.addGuard(proxy);
    const host = this.#hostOf(browserContextId, contextCookies(browser, browserContextId), async () => {
      removeGuard();
      await browser.send('Target.disposeBrowserContext', { browserContextId }).catch(() => {});
    });
    try {
      await this.#downloads.allow(browserContextId);
      return await this.#open(options, host);
    } catch (error) {
      removeGuard();
      ignoreEnd(browser.send('Target.disposeBrowserContext', { browserContextId }));
      throw error;
    }
  }

  /** Opens a page that shares the profile's site data. */
  async openShared(options: HostBrowserOpen, cookies: HostBrowserCookies): Promise<HostBrowserPage> {
    this.#requests.addGuard(options.proxy);
    await this.#downloads.allow();
    return this.#open(
      options,
      this.#hostOf(undefined, cookies, async () => {}),
    );
  }

  /** Keeps the profile's session cookies while no page of a task is open, and answers a way to clear what sites stored. */
  async openKeeper(): Promise<(origins: readonly string[]) => Promise<void>> {
    const { sessionId } = await this.#blankTarget(undefined);
    const session = this.pipe.session(sessionId);
    await session.send('Runtime.runIfWaitingForDebugger');
    return async (origins) => {
      await Promise.all(
        origins.map((origin) => session.send('Storage.clearDataForOrigin', { origin, storageTypes: STORED })),
      );
    };
  }

  close(): Promise<void> {
    return endBrowser(this.#child, this.pipe);
  }

  #hostOf(
    browserContextId: string | undefined,
    cookies: HostBrowserCookies,
    dispose: () => Promise<void>,
  ): PageHost {
    const { browser } = this.pipe;
    const { hasWindows } = this.#options;
    const pages = new Set<DrivenPage>();
    return {
      pipe: this.pipe,
      browserContextId,
      cookies,
      follow: (page, part) => {
        if (!part.parent) {
          pages.add(page);
          this.#pages.set(page.frameId, page);
          this.#requests.addPage(page);
        }
        this.#requests.follow(page, part.session);
        const announce = (url: string) => {
          const at = Date.now();
          this.#announced = [
            ...this.#announced.filter((one) => at - one.at < ANNOUNCED_MS),
            { page, url, at },
          ];
        };
        part.session.on('Page.windowOpen', ({ url }) => announce(url));
        part.session.on('Page.frameRequestedNavigation', ({ url, disposition }) => {
          if (disposition.startsWith('new')) announce(url);
        });
      },
      ended: (page) => {
        pages.delete(page);
        this.#pages.delete(page.frameId);
        this.#requests.removePage(page);
        if (pages.size === 0) void dispose().then(this.#options.onPageEnded);
      },
      close: async (page) => {
        this.#downloads.cancelOf(page);
        await browser.send('Target.closeTarget', { targetId: page.frameId }).catch(() => {});
      },
      showWindow: hasWindows ? (page, shown) => this.#showWindow(page.frameId, shown) : undefined,
    };
  }

  async #open(options: HostBrowserOpen, host: PageHost): Promise<HostBrowserPage> {
    const page = new DrivenPage(await this.#blankTarget(host.browserContextId), options, host);
    await page.start();
    // Its sockets know the guard's sign-in only from a request that was asked for it.
    await page.evaluate(`fetch('https://${GUARD_SIGN_IN_HOST}/', { mode: 'no-cors' }).catch(() => {})`);
    if (host.showWindow) await host.showWindow(page, false);
    return page.handOver();
  }

  async #blankTarget(browserContextId: string | undefined): Promise<OpenedTarget> {
    this.#opened += 1;
    // It is told by its address, since its session comes before the answer that names it.
    const url = `about:blank#${this.#opened}`;
    const opened = new Promise<OpenedTarget>((resolve) => this.#awaited.set(url, resolve));
    const context = browserContextId === undefined ? {} : { browserContextId };
    await this.pipe.browser.send('Target.createTarget', { url, newWindow: true, ...context });
    return opened;
  }

  #take({ sessionId, targetInfo: { targetId, url, browserContextId, openerId } }: AttachedTarget): void {
    const awaited = this.#awaited.get(url);
    if (awaited) {
      this.#awaited.delete(url);
      awaited({ sessionId, targetId });
      return;
    }
    void this.#takePopup({ sessionId, targetId }, browserContextId, openerId);
  }

  /** A site opened it. Nothing of it was sent yet. */
  async #takePopup(
    target: OpenedTarget,
    browserContextId: string | undefined,
    openerId: string | undefined,
  ): Promise<void> {
    const isOpener = ({ frameId, browserContextId: own = browserContextId }: DrivenPage) =>
      openerId === undefined ? own === browserContextId : frameId === openerId;
    const announced = this.#announced.find(({ page }) => isOpener(page));
    this.#announced = this.#announced.filter((one) => one !== announced);
    const answer = announced?.page.onPopup(announced.url || 'about:blank');
    if (!announced || !answer) {
      // The script that opened it stands still while the page does. What the page asks for is refused: it is nobody's.
      ignoreEnd(this.pipe.session(target.sessionId).send('Runtime.runIfWaitingForDebugger'));
      return this.#closeTarget(target.targetId);
    }
    try {
      await announced.page.letIn(target, announced.url, answer);
    } catch {
      this.#closeTarget(target.targetId);
    }
  }

  #closeTarget(targetId: string): void {
    ignoreEnd(this.pipe.browser.send('Target.closeTarget', { targetId }));
  }

  async #showWindow(targetId: string, shown: boolean): Promise<void> {
    const { windowId } = await this.pipe.browser.send('Browser.getWindowForTarget', { targetId });
    const bounds = { windowState: shown ? 'normal' : 'minimized' } as const;
    await this.pipe.browser.send('Browser.setWindowBounds', { windowId, bounds });
  }
}
