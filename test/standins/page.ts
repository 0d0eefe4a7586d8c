import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, normalize } from 'node:path';
import { makePages } from '../../scripts/pages.ts';
import { Person } from '../../src/main/webview/chromium/person.ts';
import { ChromiumWebView } from '../../src/main/webview/chromium/webView.ts';
import type { WebWindow, WindowSize } from '../../src/main/webview/webview.ts';
import { answerFrom, type HomeAnswers } from './standInHome.ts';

const TYPES: Readonly<Record<string, string>> = {
  css: 'text/css',
  html: 'text/html',
  js: 'text/javascript',
  mjs: 'text/javascript',
  svg: 'image/svg+xml',
  woff2: 'font/woff2',
};

export interface ShownPage {
  readonly window: WebWindow;
  readonly person: Person;
  /** Waits until an expression in the page is true. */
  until(expression: string): Promise<void>;
}

/** A headless browser that shows the pages of out/pages, with a home behind them that answers what the test says. */
export class PageStage {
  readonly #profile = mkdtempSync(join(tmpdir(), 'ambrovex-page-'));
  readonly #view: ChromiumWebView;
  readonly #pages = makePages(true);

  constructor(switches: readonly string[] = [], answers: HomeAnswers = {}) {
    this.#view = new ChromiumWebView({ profile: this.#profile, headless: true, switches });
    this.#view.serveAddresses(async ({ address }) => {
      const { host, pathname } = new URL(address);
      const path = join(await this.#pages, host, normalize(pathname));
      const type = TYPES[path.split('.').at(-1) ?? ''] ?? 'application/octet-stream';
      return { headers: { 'content-type': type }, body: readFileSync(path) };
    });
    this.#view.answerRequests(({ channel, args }) => answerFrom(answers, channel, args));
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
        const limit = setTimeout(() => reject(new Error(${JSON.stringify(`Never: ${expression}`)})), 10000);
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
