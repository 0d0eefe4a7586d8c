import { type ChildProcess, spawn } from 'node:child_process';
import { Readable, Writable } from 'node:stream';
import { webviewWindowFailed } from '../../../shared/i18n/messages.ts';
import { DevToolsPipe, type DevToolsSession } from '../devtools/pipe.ts';
import type { Events } from '../devtools/protocol.ts';
import type { LaunchedBrowser } from './launchBrowser.ts';

export interface BrowserOptions {
  readonly headless: boolean;
  readonly env: NodeJS.ProcessEnv;
  /** Ends the wait for a window that is on its way: nobody wants it any more. */
  readonly signal: AbortSignal;
  /** Hears the address of a page that nobody here opened. It is closed at once. */
  onStrayPage(address: string, opener: string | undefined): void;
  log(line: string): void;
}

/** A window of the browser, with nothing in it yet. */
export interface BlankPage {
  /** Of the empty document that it begins with. */
  readonly address: string;
  readonly targetId: string;
  readonly sessionId: string;
  readonly session: DevToolsSession;
  /** Resolves when it was closed, also before anybody here could look at it. */
  readonly gone: Promise<void>;
}

type AttachedTarget = Events['Target.attachedToTarget'];

interface AwaitedPage {
  readonly address: string;
  resolve(page: BlankPage): void;
  reject(error: Error): void;
}

/** Only a browser that hangs takes so long, also on a slow computer that is busy. */
const START_LIMIT_MS = 120_000;
const CLOSE_LIMIT_MS = 3_000;
const COMPLAINTS_KEPT = 2_000;

/** One running browser and the pages it opened. It ends with this process, whose end of the pipe it reads. */
export class Browser {
  readonly pipe: DevToolsPipe;
  readonly #launched: LaunchedBrowser;
  readonly #options: BrowserOptions;
  #awaited: AwaitedPage | null;
  #complaints = '';

  private constructor(launched: LaunchedBrowser, options: BrowserOptions, firstPage: AwaitedPage) {
    this.#launched = launched;
    this.#options = options;
    this.#awaited = firstPage;
    const { child } = launched;
    child.stderr?.on('data', (text) => {
      this.#complaints = `${this.#complaints}${text}`.slice(-COMPLAINTS_KEPT);
    });
    this.pipe = pipeOf(child);
    // The processes of a killed browser hold its end of the pipe for seconds.
    child.on('exit', () => this.pipe.end());
    this.pipe.ended.then(() => this.#fail(this.#complaints));
    options.signal.addEventListener('abort', () =>
      this.#giveUp(new Error('The window is no longer wanted.')),
    );
    this.pipe.browser.on('Target.attachedToTarget', (target) => this.#take(target));
  }

  /** Takes over a launched browser, and waits for its first window. */
  static async takeOver(
    launched: LaunchedBrowser,
    options: BrowserOptions,
  ): Promise<{ browser: Browser; page: BlankPage }> {
    const { promise, resolve, reject } = Promise.withResolvers<BlankPage>();
    const browser = new Browser(launched, options, { address: launched.address, resolve, reject });
    // Nothing waits for the answers: the browser reads its commands in order, before any page of ours can load.
    ignoreEnd(
      browser.pipe.browser.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
      browser.pipe.browser.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'page' }],
      }),
      browser.pipe.browser.send('Target.setDiscoverTargets', { discover: true }),
      browser.pipe.browser.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
    );
    if (launched.child.pid === undefined) browser.#fail('its process did not start');
    try {
      return { browser, page: await browser.#within(START_LIMIT_MS, promise) };
    } catch (error) {
      // One that still starts would hear of its end by the pipe much later.
      launched.child.kill();
      await browser.close();
      throw error;
    }
  }

  /** Opens one more window. Calls must not overlap. */
  async openPage(address: string): Promise<BlankPage> {
    const { promise, resolve, reject } = Promise.withResolvers<BlankPage>();
    this.#awaited = { address, resolve, reject };
    if (this.#options.headless) {
      await this.pipe.browser.send('Target.createTarget', { url: address, newWindow: true });
    } else {
      // A second start on the same profile hands its window to the browser that runs, and ends.
      const { program, switches } = this.#launched;
      const { env } = this.#options;
      const others = switches.filter((name) => name !== '--remote-debugging-pipe');
      const messenger = spawn(program, [...others, `--app=${address}`], { env, stdio: 'ignore' });
      messenger.on('error', (error) => this.#fail(error.message));
      // With nobody to hand it to, it would become a browser of its own.
      this.pipe.ended.then(() => messenger.kill());
    }
    return this.#within(START_LIMIT_MS, promise);
  }

  close(): Promise<void> {
    return endBrowser(this.#launched.child, this.pipe);
  }

  #take({ sessionId, targetInfo }: AttachedTarget): void {
    const session = this.pipe.session(sessionId);
    const { targetId, url: address } = targetInfo;
    if (this.#awaited?.address === address) {
      this.#awaited.resolve({ address, targetId, sessionId, session, gone: this.#goneOf(sessionId) });
      this.#awaited = null;
      return;
    }
    ignoreEnd(this.pipe.browser.send('Target.closeTarget', { targetId }));
    this.#options.onStrayPage(address, targetInfo.openerId);
  }

  #goneOf(sessionId: string): Promise<void> {
    return new Promise((resolve) => {
      const end = this.pipe.browser.on('Target.detachedFromTarget', (closed) => {
        if (closed.sessionId !== sessionId) return;
        end();
        resolve();
      });
    });
  }

  #fail(why: string): void {
    if (!this.#awaited) return;
    const { program } = this.#launched;
    this.#options.log(`${program} opened no window: ${why.trim()}`);
    this.#giveUp(new Error(webviewWindowFailed({ program })));
  }

  #giveUp(why: Error): void {
    this.#awaited?.reject(why);
    this.#awaited = null;
  }

  async #within(limit: number, page: Promise<BlankPage>): Promise<BlankPage> {
    const timer = setTimeout(() => this.#fail(`It took more than ${limit} ms.`), limit);
    try {
      return await page;
    } finally {
      clearTimeout(timer);
    }
  }
}

/** For commands whose outcome nobody needs: they fail only when their page or the browser has gone. */
export function ignoreEnd(...calls: readonly (Promise<unknown> | undefined)[]): void {
  for (const call of calls) call?.catch(() => {});
}

/** Resolves once the browser's process is gone: after its end of the pipe, it still writes its profile. */
export async function endBrowser(child: ChildProcess, pipe: DevToolsPipe): Promise<void> {
  const isGone = child.pid === undefined || child.exitCode !== null || child.signalCode !== null;
  const gone = isGone ? undefined : new Promise((resolve) => child.once('exit', resolve));
  ignoreEnd(pipe.browser.send('Browser.close'));
  const timer = setTimeout(() => child.kill('SIGKILL'), CLOSE_LIMIT_MS);
  await Promise.all([gone, pipe.ended]);
  clearTimeout(timer);
}

export function pipeOf({ stdio: [, , , commands, messages] }: ChildProcess): DevToolsPipe {
  if (!(commands instanceof Writable && messages instanceof Readable))
    throw new Error('No pipe to the browser.');
  return new DevToolsPipe(commands, messages);
}
