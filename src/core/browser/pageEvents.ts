import type {
  BrowserRequest,
  HostBrowserAsk,
  HostBrowserEvents,
  HostFileChooser,
} from '../../shared/browser/engine.ts';
import type { TaskBrowserFact } from '../../shared/browser/taskBrowser.ts';
import { dialogWords, downloadWords, openedWords, passkeyWords, refusalWords } from './browserWords.ts';
import { decidePageRequest, originOf } from './destinations.ts';
import { isWithCaptain, type OpenBrowser, OpenPage, siteOf } from './openBrowser.ts';
import type { RefBook } from './refBook.ts';

/** One more page that a site opens is refused. */
const TASK_BROWSER_PAGES_MAX = 8;

type OpenFact = Extract<TaskBrowserFact, { state: 'open' }>;

/** What the captain's half of the task browsers decides of a browser's life. */
export interface CaptainsHalf {
  /** A site asks for a permission while the captain holds the page. */
  onAsk(browser: OpenBrowser, ask: HostBrowserAsk): Promise<boolean>;
  /** A page asks for a file while the captain takes or holds it. */
  onFileChooser(browser: OpenBrowser, page: OpenPage, chooser: HostFileChooser): void;
  /** A page asked something in a box of its own while the captain held it: "confirm: Pay now?". Nobody answered. */
  onDialog(browser: OpenBrowser, text: string): void;
  onNavigated(browser: OpenBrowser, page: OpenPage): void;
  /** Whether a page with the captain's sign-ins may go there by itself. */
  mayGo(browser: OpenBrowser, url: string): boolean;
  /** Such a page was kept from going there. */
  ledAway(browser: OpenBrowser, page: OpenPage, url: string): void;
  /** Shows the page that an address belongs in, before its crewmate opens it there. */
  pageFor(browser: OpenBrowser, url: string): Promise<void>;
  /** What more the task's record says of its browser. */
  factOf(
    browser: OpenBrowser,
  ): Partial<Pick<OpenFact, 'keepAs' | 'rule' | 'offer' | 'saved' | 'ask' | 'told'>>;
  /** The sites whose kept sign-ins the task was given, for the next run of the app. */
  signInsOf(taskId: string): readonly string[];
  /** The same as the last run of the app wrote it down. */
  hadSignIns(taskId: string, sites: readonly string[]): void;
  /** The browser has ended, for whatever reason. */
  onStopped(browser: OpenBrowser): void;
}

/** What the events of a page ask of the task browsers. */
export interface PageEventsHost {
  readonly isListed: (host: string) => boolean;
  readonly captain: () => CaptainsHalf | undefined;
  isLive(browser: OpenBrowser): boolean;
  newBook(taskId: string): RefBook;
  changed(taskId: string): void;
  /** The browser's own page went away. */
  gone(browser: OpenBrowser, reason: string): void;
}

/** What a page logs when a request was refused, which the refusal itself says better. */
const SAID_BY_REFUSAL =
  /ERR_BLOCKED_BY_CLIENT|ERR_TUNNEL_CONNECTION_FAILED|Establishing a tunnel via proxy server failed/;

/** What a page logs by itself without anything being wrong: a site without an icon, a payload for who is signed in. */
const NOISE = /favicon\.ico|[?&]_rsc=/;

/** What each event of a page does to its browser. One of a page that left, or of a browser that stopped, does nothing. */
export function pageEvents(
  browser: OpenBrowser,
  entry: OpenPage,
  host: PageEventsHost,
  arrived: () => void = () => {},
): HostBrowserEvents {
  const { notices } = browser;
  const isLive = () => host.isLive(browser) && browser.pages.includes(entry);
  const refuse = (site: string, kind: string) => notices.keep('refusals', refusalWords(site, kind));

  const isBarred = ({ url, topLevel }: BrowserRequest): boolean =>
    entry.isKept && topLevel && !host.captain()?.mayGo(browser, url);

  const allow = (request: BrowserRequest): boolean => {
    const { origins, reached } = browser;
    const decision = decidePageRequest(request, {
      origins,
      // A program that the captain's sign-in returned to is reached by its own pages, and by no site's hidden request.
      reached: request.topLevel || isAt(entry, reached) ? reached : NOWHERE,
      isListed: host.isListed,
      withCaptain: isWithCaptain(browser),
    });
    if (!decision.allowed) {
      refuse(decision.host, decision.kind);
      return false;
    }
    if (isBarred(request)) return false;
    if (decision.reach !== undefined) browser.reached.add(decision.reach);
    return true;
  };

  return {
    allow(request) {
      const isAllowed = allow(request);
      if (!isAllowed && isBarred(request)) host.captain()?.ledAway(browser, entry, request.url);
      return isAllowed;
    },
    onNavigated(url) {
      const { isArriving } = entry;
      entry.isArriving = false;
      if (!isLive()) return;
      entry.forget(host.newBook(browser.taskId));
      if (!isArriving && !entry.loading && !isWithCaptain(browser)) entry.moved = url;
      entry.lastUrl = url;
      host.captain()?.onNavigated(browser, entry);
      host.changed(browser.taskId);
    },
    onFileChooser(chooser) {
      if (!isLive()) return;
      if (isWithCaptain(browser)) host.captain()?.onFileChooser(browser, entry, chooser);
      else entry.chooser = chooser;
    },
    onPageError(text) {
      if (isWithCaptain(browser) || SAID_BY_REFUSAL.test(text) || NOISE.test(text)) return;
      entry.log.errors += 1;
      notices.keep('errors', text);
    },
    // What happens on a page while the captain has it is theirs, on those that it opens too.
    onConsole(line) {
      if (!isWithCaptain(browser)) entry.log.onConsole(line);
    },
    onNetwork(event) {
      if (!isWithCaptain(browser) || event.kind !== 'request') entry.log.onNetwork(event);
    },
    onGone(reason) {
      if (!isLive()) return;
      const place = browser.pages.indexOf(entry);
      if (place === 0) return host.gone(browser, reason);
      leave(browser, entry);
      const how = reason === 'crashed' ? 'stopped working and was closed' : reason;
      notices.keep('pageNotes', `Page ${place + 1} (${siteOf(entry.url)}) ${how}.`);
      host.changed(browser.taskId);
    },
    async onAsk(ask) {
      const captain = host.captain();
      if (isLive() && browser.control === 'captain' && captain) return captain.onAsk(browser, ask);
      if (ask.kind === 'passkey') notices.keep('refusals', passkeyWords(siteOf(ask.url)));
      return false;
    },
    onPopup(url) {
      const isAllowed = isLive() && browser.pages.length < TASK_BROWSER_PAGES_MAX;
      if (!isAllowed || !allow({ url, topLevel: true })) {
        notices.keep('popups', `The page wanted to open another page at ${url}, which was refused.`);
        return;
      }
      const page = new OpenPage(host.newBook(browser.taskId), entry.isKept);
      page.isArriving = true;
      page.lastUrl = url;
      const { promise, resolve } = Promise.withResolvers<void>();
      browser.arrival = promise;
      return {
        viewport: browser.size,
        ...(entry.isKept && { kept: true as const }),
        events: pageEvents(browser, page, host, resolve),
      };
    },
    opened(page) {
      arrived();
      if (!host.isLive(browser) || browser.pages.length >= TASK_BROWSER_PAGES_MAX) return void page.close();
      browser.pages.push(entry.joined(page));
      browser.selected = entry;
      notices.keep('pageNotes', openedWords(browser.pages.length, siteOf(entry.url)));
      host.changed(browser.taskId);
    },
    onDialog(text) {
      if (isLive() && isWithCaptain(browser)) host.captain()?.onDialog(browser, text);
      else notices.keep('dialogs', dialogWords(text));
    },
    onDownload: (download) => notices.keep('downloads', downloadWords(download)),
    onRefusal: ({ url }) => refuse(siteOf(url), 'sign-in-box'),
  };
}

const NOWHERE: ReadonlySet<string> = new Set();

function isAt({ url }: OpenPage, origins: ReadonlySet<string>): boolean {
  const page = URL.parse(url);
  return page !== null && origins.has(originOf(page));
}

/** A page that a site opened leaves its browser, whose commands act on the first page again. */
export function leave(browser: OpenBrowser, entry: OpenPage): void {
  browser.pages.splice(browser.pages.indexOf(entry), 1);
  if (browser.selected === entry) browser.selected = browser.pages[0] ?? entry;
  void entry.page.close();
}
