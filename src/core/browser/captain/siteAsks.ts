import type { BrowserAskKind, HostBrowserAsk, HostFileChooser } from '../../../shared/browser/engine.ts';
import type { TaskBrowserAskAnswer } from '../../../shared/browser/taskBrowser.ts';
import {
  taskBrowserAskCamera,
  taskBrowserAskClipboard,
  taskBrowserAskFile,
  taskBrowserAskLocation,
  taskBrowserAskMicrophone,
  taskBrowserAskNotifications,
  taskBrowserAskPlatform,
  taskBrowserToldPasskey,
} from '../../../shared/i18n/messages.ts';
import { type OpenBrowser, type OpenPage, siteOf } from '../openBrowser.ts';

interface StandingAsk {
  readonly id: string;
  readonly kind: BrowserAskKind | 'file';
  readonly text: string;
  readonly page?: OpenPage;
  readonly chooser?: HostFileChooser;
  settle(isAllowed: boolean): void;
}

interface BrowserAsks {
  readonly standing: StandingAsk[];
  told?: string | undefined;
}

const ASK_WORDS: Readonly<Record<StandingAsk['kind'], (fill: { site: string }) => string>> = {
  camera: taskBrowserAskCamera,
  microphone: taskBrowserAskMicrophone,
  location: taskBrowserAskLocation,
  notifications: taskBrowserAskNotifications,
  clipboard: taskBrowserAskClipboard,
  platform: taskBrowserAskPlatform,
  passkey: taskBrowserToldPasskey,
  file: taskBrowserAskFile,
};

/** What sites ask of the captain while they hold a task's page, one ask after another. */
export class SiteAsks {
  readonly #of = new WeakMap<OpenBrowser, BrowserAsks>();
  readonly #changed: (taskId: string) => void;
  #count = 0;

  constructor(changed: (taskId: string) => void) {
    this.#changed = changed;
  }

  /** Resolves with the captain's answer, and with a no once the ask has ended. */
  ask(browser: OpenBrowser, { kind, url, ended }: HostBrowserAsk): Promise<boolean> {
    const text = ASK_WORDS[kind]({ site: siteOf(url) });
    if (kind === 'passkey') {
      this.tell(browser, text);
      return Promise.resolve(false);
    }
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const ask = this.#add(browser, { kind, text, settle: resolve });
    void ended.then(() => this.#end(browser, ask));
    return promise;
  }

  askForFile(browser: OpenBrowser, page: OpenPage, chooser: HostFileChooser): void {
    const text = ASK_WORDS.file({ site: siteOf(page.url) });
    this.#add(browser, { kind: 'file', text, page, chooser, settle: () => {} });
  }

  /** False when the site doesn't ask for it any more. */
  answer(browser: OpenBrowser, id: string, answer: TaskBrowserAskAnswer): boolean {
    const ask = this.#find(browser, id);
    if (!ask || (ask.kind === 'file' && answer === 'once')) return false;
    this.#end(browser, ask, answer === 'once');
    return true;
  }

  /** What waits for the files; it is asked no more. */
  takeChooser(browser: OpenBrowser, id: string): HostFileChooser | undefined {
    const ask = this.#find(browser, id);
    if (!ask?.chooser) return undefined;
    this.#end(browser, ask);
    return ask.chooser;
  }

  /** Shows the captain a line until they hand the page back, or it moves. */
  tell(browser: OpenBrowser, told: string): void {
    this.#asksOf(browser).told = told;
    this.#changed(browser.taskId);
  }

  /** The page has moved, so that its field is gone and what was told is no longer about it. */
  moved(browser: OpenBrowser, page: OpenPage): void {
    const asks = this.#of.get(browser);
    if (!asks) return;
    asks.told = undefined;
    for (const ask of asks.standing.filter((one) => one.page === page)) this.#end(browser, ask);
  }

  /** Nobody answers any more. */
  endAll(browser: OpenBrowser): void {
    for (const ask of this.#of.get(browser)?.standing ?? []) ask.settle(false);
    this.#of.delete(browser);
  }

  factOf(browser: OpenBrowser) {
    const { standing: [ask] = [], told } = this.#of.get(browser) ?? {};
    return {
      ...(ask && { ask: { id: ask.id, kind: ask.kind, text: ask.text } }),
      ...(told !== undefined && { told }),
    };
  }

  #add(browser: OpenBrowser, asked: Omit<StandingAsk, 'id'>): StandingAsk {
    this.#count += 1;
    const ask = { id: `ask-${this.#count}`, ...asked };
    this.#asksOf(browser).standing.push(ask);
    this.#changed(browser.taskId);
    return ask;
  }

  #end(browser: OpenBrowser, ask: StandingAsk, isAllowed = false): void {
    ask.settle(isAllowed);
    const standing = this.#of.get(browser)?.standing ?? [];
    const place = standing.indexOf(ask);
    if (place === -1) return;
    standing.splice(place, 1);
    this.#changed(browser.taskId);
  }

  #find(browser: OpenBrowser, id: string): StandingAsk | undefined {
    return this.#of.get(browser)?.standing.find((ask) => ask.id === id);
  }

  #asksOf(browser: OpenBrowser): BrowserAsks {
    const known = this.#of.get(browser) ?? { standing: [] };
    this.#of.set(browser, known);
    return known;
  }
}
