import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { makePages } from '../../scripts/pages.ts';
import { readFrameLib } from '../../src/main/frames/frameLib.ts';
import { FrameMountRegistry, type PanelSources } from '../../src/main/frames/frameMounts.ts';
import { handleFrameProtocol } from '../../src/main/frames/frameProtocol.ts';
import { frameHandlers } from '../../src/main/ipc/frameHandlers.ts';
import { servePageFile } from '../../src/main/pageFiles.ts';
import { ChromiumWebView } from '../../src/main/webview/chromium/webView.ts';
import type { WebWindow, WindowSize } from '../../src/main/webview/webview.ts';
import type { CoreInvokeChannel, InvokeResponse } from '../../src/shared/ipc.ts';
import { PATIENCE_MS } from './patience.ts';
import { Person } from './person.ts';
import { answerFrom, type HomeAnswers } from './standInHome.ts';
import { TEST_VERSION } from './testVersion.ts';

export interface ShownPage {
  readonly window: WebWindow;
  readonly person: Person;
  /** Waits until an expression in the page is true. */
  until(expression: string): Promise<void>;
}

/** The smallest window, in its content's pixels, that every screen is laid out to fit. */
export const SMALLEST_WINDOW = { width: 960, height: 640 } as const;

/** Without motion a page rests as soon as it is drawn, and leaves the computer to the other tests. */
export const CALM: readonly string[] = ['--force-prefers-reduced-motion'];

/**
 * A headless browser that shows the pages of out/pages and the frames in them, with a home behind them that answers what
 * the test says.
 */
export class PageStage {
  readonly #profile = mkdtempSync(join(tmpdir(), 'ambrovex-page-'));
  readonly #view: ChromiumWebView;
  readonly #pages = makePages(true);

  constructor(
    switches: readonly string[] = CALM,
    answers: HomeAnswers = {},
    /** The files of panels that aren't the app's own. */
    files: PanelSources['files'] = async () => undefined,
  ) {
    this.#view = new ChromiumWebView({ profile: this.#profile, headless: true, switches });
    const lib = this.#pages.then(readFrameLib);
    const mounts = lib.then(
      ({ pins }) =>
        new FrameMountRegistry({
          look: () => ({ theme: 'dark', language: 'en' }),
          panels: { version: TEST_VERSION, pins, files, pinsOf: async () => undefined },
        }),
    );
    const frames = mounts.then(frameHandlers);
    async function dispatch<Channel extends CoreInvokeChannel>(
      channel: Channel,
      args: readonly unknown[],
    ): Promise<InvokeResponse<Channel>>;
    async function dispatch(channel: string, args: readonly unknown[]): Promise<unknown> {
      return answerFrom(answers, channel, args);
    }
    const serveFrame = Promise.all([this.#pages, mounts, lib]).then(([pages, registry, library]) =>
      handleFrameProtocol({
        mounts: registry,
        shell: { dispatch },
        lib: library,
        fontsDir: join(pages, 'window/fonts'),
      }),
    );
    this.#view.serveAddresses(async (request) =>
      request.address.startsWith('app-frame:')
        ? (await serveFrame)(request)
        : servePageFile(await this.#pages, request.address),
    );
    this.#view.answerRequests(async ({ window, channel, args }) => {
      const handlers = await frames;
      return Object.hasOwn(handlers, channel)
        ? Reflect.apply(Reflect.get(handlers, channel), undefined, [window, ...args])
        : answerFrom(answers, channel, args);
    });
  }

  /** Opens a page by its folder, with whatever its address asks it for. */
  async open(page: string, asked = '', size: WindowSize = { width: 1280, height: 800 }): Promise<ShownPage> {
    const address = `app-page://${page}/index.html${asked}`;
    const pageScript = readFileSync(join(await this.#pages, 'preload.js'), 'utf8');
    const window = await this.#view.openWindow({ address, title: page, size, pageScript });
    await new Promise<void>((resolve) => window.on('document', ({ frame }) => frame ?? resolve()));
    const person = new Person(window);
    const until = async (expression: string) => {
      await person.read(`new Promise((resolve, reject) => {
        const limit = setTimeout(() => reject(new Error(${JSON.stringify(`Never: ${expression}`)})), ${PATIENCE_MS});
        const look = () => {
          if (!(${expression})) return requestAnimationFrame(look);
          clearTimeout(limit);
          resolve();
        };
        look();
      })`);
    };
    await until(`document.readyState === 'complete' && document.querySelector('#root')?.firstChild`);
    await person.read('document.fonts.ready.then(() => true)');
    return { window, person, until };
  }

  async close(): Promise<void> {
    await this.#view.dispose();
    rmSync(this.#profile, { recursive: true, force: true, maxRetries: 5 });
  }
}
