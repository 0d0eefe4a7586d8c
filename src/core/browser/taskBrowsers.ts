import type { HostTaskBrowser } from '../../shared/browser/engine.ts';
import {
  canOpenAgain,
  TASK_BROWSER_PAGE,
  type TaskBrowserFact,
  type TaskBrowserHandle,
  type TaskBrowserSize,
  type TaskBrowserStop,
} from '../../shared/browser/taskBrowser.ts';
import { QueueOfOne } from '../common/queueOfOne.ts';
import { allOpenWords, HERE, type PlaceWords, refusalWords, stopNote, stopWords } from './browserWords.ts';
import { hasLocalTarget, hasSharedTarget, isLoopbackHost } from './destinations.ts';
import type { KeptPage, KeptPages, StoppedFact } from './keptPages.ts';
import {
  type BrowserControl,
  type BrowserGuard,
  isWithCaptain,
  type OpenBrowser,
  OpenPage,
  siteOf,
  withoutQuery,
} from './openBrowser.ts';
import { type CaptainsHalf, type PageEventsHost, pageEvents } from './pageEvents.ts';
import { PageNotices } from './pageNotices.ts';
import { BookCount, RefBook } from './refBook.ts';

/** A browser that nobody used for so long stops. */
export const TASK_BROWSER_IDLE_MS = 30 * 60_000;
const BROWSERS_AT_ONCE = 4;

/** What a browser's own guard asks, and tells. */
export interface GuardOwner {
  /** Whether a port of this computer may be reached; `socketFrom` is the origin of the page that opens a WebSocket. */
  local(host: string, port: number, socketFrom?: string): boolean;
  onRefused(refusal: { readonly host: string; readonly port: number; readonly kind: string }): void;
}

export interface TaskBrowsersOptions {
  readonly engine: HostTaskBrowser;
  /** Names this run of the app. */
  readonly session: string;
  readonly max?: number;
  readonly place?: PlaceWords;
  readonly startGuard: (owner: GuardOwner) => Promise<BrowserGuard>;
  /** The task whose program listens on a port of this computer. */
  readonly ownerOfPort: (port: number) => string | undefined;
  /** Whether the captain allowed a private site, as of now. */
  readonly isListed: (host: string) => boolean;
  /** Where a task's pictures and downloads go. */
  readonly evidenceFolder: (taskId: string) => string;
  readonly kept: KeptPages;
  /** Whether the program that serves a task's page is on its way. */
  readonly isStarting: (taskId: string) => boolean;
  /** Tells the captain a line about a task. */
  readonly note: (taskId: string, words: string) => void;
  readonly onChange: (taskId: string) => void;
  readonly now?: () => number;
}

export interface BrowserOpening {
  /** Where its first page will go. */
  readonly url: string;
  /** The program of this computer that serves it. */
  readonly origin?: string | undefined;
  readonly byCaptain?: boolean;
  /** It opens where the task's last one was, so its page may show again what is the captain's. */
  readonly again?: boolean;
  /** What the captain is told. */
  readonly note: string;
}

/** What stays of a task's browsers from one to the next. */
interface TaskPlace {
  readonly queue: QueueOfOne;
  generation: number;
  readonly books: BookCount;
  /** How often the task closed: a browser that was on its way then has no task. */
  closes: number;
  browser?: OpenBrowser | undefined;
  stopped?: StoppedFact | undefined;
  stopWords?: string | undefined;
  /** The captain had held the browser that was here last. */
  wasHeld: boolean;
  /** Ends the command that runs. */
  running?: AbortController | undefined;
}

/** As many browsers are open as there may be, and none was stopped for this one. */
export class BrowsersFullError extends Error {
  override readonly name = 'BrowsersFullError';
}

/** The captain took the page, or it ended, while a command ran. */
export class CommandEndedError extends Error {
  override readonly name = 'CommandEndedError';
}

/**
 * The browsers of this computer's tasks, one for each at most. It alone opens and stops them, and knows what their tasks'
 * record says of them; what is done with their pages lies beside it, in files of its own.
 */
export class TaskBrowsers {
  readonly session: string;
  readonly #options: TaskBrowsersOptions;
  readonly #places = new Map<string, TaskPlace>();
  readonly #now: () => number;
  /** Browsers on their way, so that two opened at once can't pass the limit. */
  #opening = 0;
  #isClosed = false;
  #captain: CaptainsHalf | undefined;
  readonly #events: PageEventsHost;

  constructor(options: TaskBrowsersOptions) {
    this.#options = options;
    this.session = options.session;
    this.#now = options.now ?? Date.now;
    this.#events = {
      isListed: options.isListed,
      captain: () => this.#captain,
      isLive: (browser) => this.isLive(browser),
      newBook: (taskId) => this.newBook(taskId),
      changed: options.onChange,
      gone: (browser, reason) => void this.stop(browser, 'gone', reason),
    };
  }

  /** Hands over what the captain's hands decide. */
  joinCaptain(half: CaptainsHalf): void {
    this.#captain = half;
  }

  /** Has a browser show the page that an address belongs in, before its crewmate opens it there. */
  async pageFor(browser: OpenBrowser, url: string): Promise<void> {
    await this.#captain?.pageFor(browser, url);
  }

  get openCount(): number {
    return this.#open().length;
  }

  current(taskId: string): OpenBrowser | undefined {
    return this.#places.get(taskId)?.browser;
  }

  isOpen(taskId: string): boolean {
    return this.current(taskId) !== undefined;
  }

  /** The browser that a window or a card was shown; nothing once that has ended, or the app started again. */
  named(taskId: string, { session, generation }: TaskBrowserHandle): OpenBrowser | undefined {
    const browser = this.current(taskId);
    return session === this.session && generation === browser?.generation ? browser : undefined;
  }

  isLive(browser: OpenBrowser): boolean {
    return this.current(browser.taskId) === browser;
  }

  /** What the task's record says of its browser. */
  fact(taskId: string): TaskBrowserFact | undefined {
    const place = this.#places.get(taskId);
    if (place?.browser) return this.#openFact(place.browser);
    if (this.#isClosed) return undefined;
    const fact = place?.stopped ?? this.#options.kept.of(taskId)?.fact;
    const isStarting = fact?.state === 'stopped' && canOpenAgain(fact) && this.#options.isStarting(taskId);
    return isStarting ? { ...fact, starting: true } : fact;
  }

  /** Says that the fact may be another one now. */
  changed(taskId: string): void {
    if (this.#isClosed) return;
    this.#options.onChange(taskId);
  }

  /** How the task's last browser ended, as "was stopped by the captain", until the next one opens and says so. */
  stopWords(taskId: string): string | undefined {
    return this.#places.get(taskId)?.stopWords;
  }

  /**
   * Runs the commands of a task's crewmate one after another. `signal` aborts with a `CommandEndedError` once the captain
   * takes the page or the browser stops: the command then does nothing more, and what it read is dropped.
   */
  inTurn<Result>(taskId: string, command: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
    const place = this.#placeOf(taskId);
    return place.queue.run(async () => {
      const running = new AbortController();
      place.running = running;
      try {
        return await command(running.signal);
      } finally {
        if (place.running === running) place.running = undefined;
        this.used(place.browser);
      }
    });
  }

  /** Another task's program took the port over since this task's pages came from there. */
  isOthersPort(taskId: string, port: number): boolean {
    const owner = this.#options.ownerOfPort(port);
    return owner !== undefined && owner !== taskId;
  }

  /** Begins the time anew after which a browser stops for want of use. */
  used(browser: OpenBrowser | undefined): void {
    if (browser) browser.usedAt = this.#now();
  }

  /** The refs of a page's next document. Their numbers go on across the task's browsers. */
  newBook(taskId: string): RefBook {
    return new RefBook(this.#placeOf(taskId).books);
  }

  /** Opens an empty page for a task without a browser. Throws `BrowsersFullError`, and what the engine throws. */
  async open(taskId: string, opening: BrowserOpening): Promise<OpenBrowser> {
    const { max = BROWSERS_AT_ONCE, place: words = HERE, note, kept } = this.#options;
    if (this.openCount + this.#opening >= max) throw new BrowsersFullError(allOpenWords(max, words));
    const place = this.#placeOf(taskId);
    const { closes } = place;
    this.#opening += 1;
    try {
      const browser = await this.#started(taskId, opening);
      if (this.#isClosed || place.browser || place.closes !== closes) {
        await ended(browser);
        throw new CommandEndedError('Nobody waits for this browser any more.');
      }
      place.browser = browser;
      place.stopped = undefined;
      place.stopWords = undefined;
      kept.drop(taskId);
      note(taskId, opening.note);
      return browser;
    } finally {
      this.#opening -= 1;
    }
  }

  /**
   * Opens one more page for a browser, with `kept` the guard of the sites that the captain stays signed in to. It is not
   * among the browser's pages yet: whoever puts it there says what becomes of the one whose place it takes.
   */
  async openPage(browser: OpenBrowser, kept?: BrowserGuard): Promise<OpenPage> {
    const page = new OpenPage(this.newBook(browser.taskId), kept !== undefined);
    page.lastUrl = browser.selected.url;
    return this.#opened(browser, page, kept ?? browser.guard);
  }

  /** Puts a browser into other hands. What a page shows and says while the captain has it is theirs, and stays so. */
  handTo(browser: OpenBrowser, control: BrowserControl | undefined): void {
    const wasWithCaptain = isWithCaptain(browser);
    browser.control = control;
    const isTheirs = isWithCaptain(browser);
    browser.notices.isPaused = isTheirs;
    if (isTheirs) {
      browser.wasHeld = true;
      this.#endCommand(browser.taskId, "The captain has this task's browser now.");
    } else if (wasWithCaptain) {
      for (const page of browser.pages) page.forget(this.newBook(browser.taskId));
      this.used(browser);
      // It had the size of the captain's window.
      void this.resize(browser, TASK_BROWSER_PAGE);
    }
    this.changed(browser.taskId);
  }

  /** All its pages take that size. */
  async resize(browser: OpenBrowser, size: TaskBrowserSize): Promise<void> {
    if (browser.size.width === size.width && browser.size.height === size.height) return;
    browser.size = size;
    await Promise.allSettled(browser.pages.map(({ page }) => page.resize(size)));
    this.changed(browser.taskId);
  }

  /** Settles once its pages are closed. Nothing of it is the task's any more at once. */
  async stop(browser: OpenBrowser, stopped: TaskBrowserStop, goneReason = 'crashed'): Promise<void> {
    if (!this.isLive(browser)) return;
    const { taskId } = browser;
    const place = this.#placeOf(taskId);
    place.stopped = this.#stoppedFact(browser, stopped);
    place.stopWords = stopWords(stopped, goneReason);
    place.wasHeld = browser.wasHeld;
    place.browser = undefined;
    // The crewmate's own command to stop it goes on.
    if (stopped !== 'crewmate') this.#endCommand(taskId, "This task's browser stopped.");
    const words = stopNote(stopped);
    if (words !== undefined) this.#options.note(taskId, words);
    this.#captain?.onStopped(browser);
    this.changed(taskId);
    await ended(browser);
  }

  async stopByCaptain(
    taskId: string,
  ): Promise<{ readonly ok: true } | { readonly ok: false; readonly text: string }> {
    const browser = this.current(taskId);
    if (!browser) return { ok: false, text: "This task's browser is not running." };
    await this.stop(browser, 'captain');
    return { ok: true };
  }

  /** Stops the browsers that nobody used for too long. One in the captain's hands is in use. */
  async stopIdle(): Promise<void> {
    const idle = this.#open().filter(
      (browser) => !isWithCaptain(browser) && this.#now() - browser.usedAt >= TASK_BROWSER_IDLE_MS,
    );
    await Promise.all(idle.map((browser) => this.stop(browser, 'idle')));
  }

  /** The task closed, so that its browser can't be opened again. */
  async closeTask(taskId: string): Promise<void> {
    const place = this.#places.get(taskId);
    this.#options.kept.drop(taskId);
    if (!place) return;
    place.closes += 1;
    if (place.browser) await this.stop(place.browser, 'task-closed');
    else if (place.stopped) {
      place.stopped = { ...place.stopped, stopped: 'task-closed' };
      this.changed(taskId);
    }
  }

  /** The app quits. The next run knows which browsers were open. */
  async closeAll(): Promise<void> {
    if (this.#isClosed) return;
    this.#isClosed = true;
    const open = this.#open();
    this.#options.kept.keep(new Map(open.map((browser) => [browser.taskId, this.#keptPage(browser)])));
    for (const { taskId } of open) this.#endCommand(taskId, 'Ambrovex quits.');
    this.#places.clear();
    await Promise.all(open.map(ended));
  }

  async #started(
    taskId: string,
    { url, origin, byCaptain = false, again = false }: BrowserOpening,
  ): Promise<OpenBrowser> {
    const reach = { origins: new Set(origin === undefined ? [] : [origin]), reached: new Set<string>() };
    const notices = new PageNotices();
    const guard = await this.#options.startGuard({
      // What only the captain's own way led to is there for its own pages alone.
      local: (host, port, socketFrom) =>
        !this.isOthersPort(taskId, port) &&
        (hasLocalTarget(reach.origins, host, port) ||
          hasSharedTarget([reach.origins.union(reach.reached)], host, port, socketFrom)),
      onRefused: ({ host, port, kind }) => {
        const isHere = kind === 'private' && isLoopbackHost(host);
        const why = this.isOthersPort(taskId, port) ? 'others-port' : 'unopened-port';
        notices.keep('refusals', isHere ? refusalWords(`${host}:${port}`, why) : refusalWords(host, kind));
      },
    });
    const place = this.#placeOf(taskId);
    place.generation += 1;
    const first = new OpenPage(this.newBook(taskId));
    first.lastUrl = url;
    const browser: OpenBrowser = {
      ...{ taskId, generation: place.generation, guard, pages: [first], selected: first, control: undefined },
      ...{
        arrival: undefined,
        wasHeld: again && place.wasHeld,
        ...reach,
        notices,
        size: TASK_BROWSER_PAGE,
        did: undefined,
        usedAt: this.#now(),
      },
      ...{
        byCaptain,
        ends: new AsyncDisposableStack(),
        earlier: place.stopWords,
        books: place.books,
        booksBefore: place.books.newest,
      },
    };
    browser.ends.defer(() => guard.close());
    try {
      await this.#opened(browser, first, guard);
    } catch (error) {
      await browser.ends.disposeAsync();
      throw error;
    }
    return browser;
  }

  async #opened(browser: OpenBrowser, page: OpenPage, guard: BrowserGuard): Promise<OpenPage> {
    const { engine, evidenceFolder } = this.#options;
    const { host, port, username, password } = guard;
    const opened = await engine.open({
      viewport: browser.size,
      proxy: { host, port, username, password },
      ...(page.isKept && { kept: true }),
      downloads: evidenceFolder(browser.taskId),
      events: pageEvents(browser, page, this.#events),
    });
    return page.joined(opened);
  }

  #openFact(browser: OpenBrowser): TaskBrowserFact {
    const { pages, selected, generation, control, did, size } = browser;
    return {
      ...{ state: 'open', session: this.session, generation, size },
      ...named(selected),
      url: selected.url,
      ...(control && { control }),
      ...(pages.length > 1 && { page: pages.indexOf(selected) + 1, pages: pages.map(named) }),
      ...(did !== undefined && { did }),
      ...(selected.isKept && { kept: true }),
      ...this.#captain?.factOf(browser),
    };
  }

  #stoppedFact({ selected, generation }: OpenBrowser, stopped: TaskBrowserStop): StoppedFact {
    const { url } = selected;
    const at = this.#now();
    return { state: 'stopped', session: this.session, generation, site: siteOf(url), url, stopped, at };
  }

  #keptPage(browser: OpenBrowser): KeptPage {
    const fact = this.#stoppedFact(browser, 'gone');
    const { wasHeld } = browser;
    const url = wasHeld ? withoutQuery(fact.url) : fact.url;
    return {
      fact: { ...fact, url, quit: true },
      ...(browser.folder !== undefined && { folder: browser.folder }),
      ...{ wasHeld, books: browser.books.newest },
      signIns: [...(this.#captain?.signInsOf(browser.taskId) ?? [])],
    };
  }

  #endCommand(taskId: string, why: string): void {
    this.#places.get(taskId)?.running?.abort(new CommandEndedError(why));
  }

  #open(): readonly OpenBrowser[] {
    return [...this.#places.values()].flatMap(({ browser }) => (browser ? [browser] : []));
  }

  #placeOf(taskId: string): TaskPlace {
    const known = this.#places.get(taskId);
    if (known) return known;
    const { books, wasHeld = false, signIns = [] } = this.#options.kept.of(taskId) ?? {};
    if (signIns.length > 0) this.#captain?.hadSignIns(taskId, signIns);
    const place: TaskPlace = {
      ...{ queue: new QueueOfOne(), generation: 0, closes: 0, wasHeld },
      // A ref from before the app quit names nothing in this run.
      books: new BookCount(books),
    };
    this.#places.set(taskId, place);
    return place;
  }
}

function named({ url, page }: OpenPage): { readonly site: string; readonly title: string } {
  return { site: siteOf(url), title: page.title() };
}

/** Closes all that belongs to a browser. What is gone already needs no end. */
async function ended({ pages, ends }: OpenBrowser): Promise<void> {
  await Promise.allSettled(pages.map(({ page }) => page.close()));
  try {
    await ends.disposeAsync();
  } catch (error) {
    console.error("[browser] A part of a task's browser did not end well:", error);
  }
}
