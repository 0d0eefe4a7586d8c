import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type {
  BrowserProxy,
  HostBrowserCookies,
  HostBrowserOpen,
  HostBrowserPage,
  HostTaskBrowser,
} from '../../../shared/browser/engine.ts';
import { settingFrom } from '../../../shared/common/environment.ts';
import { findBrowser, findChrome } from '../chromium/find.ts';
import { launchTaskBrowser } from './launch.ts';
import { RunningBrowser } from './runningBrowser.ts';
import { contextCookies } from './siteData.ts';

/** Names the browser that tasks use: "built-in" for the one that shows the app's windows, "chrome" for Google Chrome. */
export const ENGINE_SWITCH = 'TASK_BROWSER_ENGINE';

export interface TaskBrowserHostOptions {
  readonly env: NodeJS.ProcessEnv;
  readonly platform: NodeJS.Platform;
  /** Holds nothing that outlives a run. */
  readonly scratch: string;
  /** The profile in which the captain's sign-ins last. */
  readonly kept: string;
}

/** The profile's process as it runs: through which guard, and how what sites stored in it is cleared. */
interface KeptRun {
  readonly browser: RunningBrowser;
  readonly proxy: Way;
  forget(origins: readonly string[]): Promise<void>;
}

type Way = Pick<BrowserProxy, 'host' | 'port'>;

/** For a browser that opens no page: nothing listens there. */
const NOWHERE: Way = { host: '127.0.0.1', port: 9 };

/** Opens the browsers of tasks in an installed browser of the Chromium family, whose processes show no window of the app. */
export class TaskBrowserHost implements HostTaskBrowser {
  readonly keptCookies: HostBrowserCookies;
  readonly #options: TaskBrowserHostOptions;
  /** All pages but those of the profile that lasts. It runs while one of them is open. */
  #own: Promise<RunningBrowser> | undefined;
  #kept: Promise<KeptRun | undefined> = Promise.resolve(undefined);
  #opening = 0;
  #starts = 0;
  #isClosed = false;

  constructor(options: TaskBrowserHostOptions) {
    this.#options = options;
    const cookies = async () => contextCookies((await this.#keptRun()).browser.pipe.browser);
    this.keptCookies = {
      all: async () => (await cookies()).all(),
      set: async (given) => (await cookies()).set(given),
      remove: async (named) => (await cookies()).remove(named),
    };
  }

  async open(options: HostBrowserOpen): Promise<HostBrowserPage> {
    if (options.kept)
      return (await this.#keptRun(options.proxy)).browser.openShared(options, this.keptCookies);
    this.#opening += 1;
    try {
      return await (await this.#ownRun()).openOwn(options);
    } finally {
      this.#opening -= 1;
      this.#endUnused();
    }
  }

  async forget(origins: readonly string[]): Promise<void> {
    await (await this.#keptRun()).forget(origins);
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    const [own, kept] = await Promise.all([
      this.#own?.catch(() => undefined),
      this.#kept.catch(() => undefined),
    ]);
    await Promise.all([own?.close(), kept?.browser.close()]);
    await rm(this.#options.scratch, REMOVE);
  }

  #ownRun(): Promise<RunningBrowser> {
    if (this.#own) return this.#own;
    // An app that was killed left what it held there.
    const cleared = this.#starts === 0 ? rm(this.#options.scratch, REMOVE) : undefined;
    this.#starts += 1;
    // A browser that still ends holds its profile.
    const profile = join(this.#options.scratch, String(this.#starts));
    const run = Promise.resolve(cleared).then(() => this.#start(profile));
    this.#own = run;
    run.then(
      async (browser) => {
        await browser.pipe.ended;
        if (this.#own === run) this.#own = undefined;
      },
      () => {
        this.#own = undefined;
      },
    );
    return run;
  }

  /** The browser ends with the last of its pages. */
  #endUnused(): void {
    const run = this.#own;
    run?.then(
      async (browser) => {
        if (this.#own !== run || this.#opening > 0 || browser.pageCount > 0) return;
        this.#own = undefined;
        await browser.close();
        await rm(browser.profile, REMOVE);
      },
      () => {},
    );
  }

  /** With a guard for those who open a page. The process then runs on, since its sites' session cookies end with it. */
  async #keptRun(proxy?: Way): Promise<KeptRun> {
    const run = this.#kept.then(
      (current) => this.#keptThrough(current, proxy),
      () => this.#keptThrough(undefined, proxy),
    );
    this.#kept = run;
    return run;
  }

  async #keptThrough(current: KeptRun | undefined, proxy: Way | undefined): Promise<KeptRun> {
    const isSame = !proxy || (proxy.host === current?.proxy.host && proxy.port === current.proxy.port);
    if (current?.browser.isRunning && isSame) return current;
    if (current && current.browser.pageCount > 0) {
      throw new Error('Pages with kept sign-ins are open through another guard.');
    }
    await current?.browser.close();
    const way = proxy ?? NOWHERE;
    const browser = await this.#start(this.#options.kept, way);
    return { browser, proxy: way, forget: await browser.openKeeper() };
  }

  async #start(profile: string, proxy?: Way): Promise<RunningBrowser> {
    const { env, platform } = this.#options;
    const isChrome = settingFrom(env, ENGINE_SWITCH) === 'chrome';
    const program = isChrome ? findChrome(env, platform) : findBrowser(env, platform);
    if (this.#isClosed || program === null) {
      throw new Error(program === null ? 'No browser for tasks is installed.' : 'The app is closing.');
    }
    const hasWindows = isChrome && (platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY));
    const child = await launchTaskBrowser({ program, profile, env, platform, headless: !hasWindows, proxy });
    const browser = new RunningBrowser(child, {
      ...{ profile, hasWindows },
      onPageEnded: () => this.#endUnused(),
    });
    try {
      await browser.start();
      return browser;
    } catch (error) {
      await browser.close();
      throw new Error(`${program} did not start.`, { cause: error });
    }
  }
}

const REMOVE = { recursive: true, force: true, maxRetries: 5 } as const;
