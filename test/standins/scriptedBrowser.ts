/*
 * Plays a browser engine in memory, with documents looked up by address instead of fetched. Loads,
 * reloads and steps through the history all run through `#go`, which asks the host's `allow`,
 * tells the network events and swaps the page's document. Actions find elements by their `target`,
 * keep typed or chosen values in `#values` beside the unchanged script, and mostly leave a line in
 * `did` for a test to compare. The promises `opens`, `loads` and `clicks` are gates: a test puts a
 * pending one there to hold a step and resolves it to let the step go on.
 */
import {
  type BrowserBox,
  type BrowserNode,
  type BrowserPicture,
  type ChoiceResult,
  type HostBrowserCookies,
  type HostBrowserOpen,
  type HostBrowserPage,
  type HostCookie,
  type HostTaskBrowser,
  type LoadOutcome,
  NO_HISTORY,
  type PageStorage,
  REFUSED_BY_CORE,
} from '../../src/shared/browser/engine.ts';
import type { TaskBrowserInput, TaskBrowserSize } from '../../src/shared/browser/taskBrowser.ts';

/** An element of a scripted document; those with a `target` can be acted on. */
export interface ScriptedElement extends Partial<Omit<BrowserNode, 'id' | 'childIds'>> {
  readonly role: string;
  /**
   * Without one, `ScriptedPage.box` works out a place from the `target`.
   */
  readonly box?: BrowserBox;
  /** Something else lies over it. */
  readonly isCovered?: boolean;
  readonly children?: readonly ScriptedElement[];
}

export interface ScriptedDocument {
  readonly title: string;
  /**
   * Counts as 200 when left out. Another status still makes a load that succeeded, as the outcome
   * is ok with that status.
   */
  readonly status?: number;
  readonly elements?: readonly ScriptedElement[];
  /** What a click on an element does to the page; by its `target`. */
  readonly clicked?: (target: number, page: ScriptedPage) => void;
}

/** An engine whose sites are written down beforehand. It keeps the contract's promises, and notes what is done on its pages. */
export class ScriptedEngine implements HostTaskBrowser {
  /**
   * Closed pages stay in the list, so that a test can still read what was done on them;
   * `openPages` leaves them out.
   */
  readonly pages: ScriptedPage[] = [];
  /**
   * One jar for every page opened with `kept`; other pages get a jar of their own.
   */
  readonly keptCookies = new ScriptedCookies();
  readonly forgotten: string[] = [];
  readonly #sites: ReadonlyMap<string, ScriptedDocument>;
  /** Pages that are opened wait for it. */
  opens: Promise<void> = Promise.resolve();

  constructor(sites: Readonly<Record<string, ScriptedDocument>> = {}) {
    this.#sites = new Map(Object.entries(sites));
  }

  get openPages(): readonly ScriptedPage[] {
    return this.pages.filter(({ isClosed }) => !isClosed);
  }

  document(url: string): ScriptedDocument | undefined {
    // An exact address wins; otherwise everything from the first "?" or "#" is cut off. So
    // "/list?page=2#top" finds the document written for "/list", unless one is written for the
    // full address.
    return this.#sites.get(url) ?? this.#sites.get(url.replace(/[?#].*$/, ''));
  }

  async open(options: HostBrowserOpen): Promise<ScriptedPage> {
    await this.opens;
    const page = new ScriptedPage(this, options);
    this.pages.push(page);
    return page;
  }

  async forget(origins: readonly string[]): Promise<void> {
    this.forgotten.push(...origins);
  }

  async close(): Promise<void> {
    // `openPages` builds a new array, so closing pages doesn't disturb the loop.
    for (const page of this.openPages) await page.close();
  }
}

const BLANK: ScriptedDocument = { title: '' };

export class ScriptedPage implements HostBrowserPage {
  /** "click 20 10", "type Ann", in order. */
  readonly did: string[] = [];
  readonly options: HostBrowserOpen;
  readonly cookies: ScriptedCookies;
  isClosed = false;
  /** The page answers clicks after it. */
  clicks: Promise<void> = Promise.resolve();
  /** Loads wait for it. */
  loads: Promise<void> = Promise.resolve();
  size: TaskBrowserSize;
  readonly #engine: ScriptedEngine;
  readonly #storage = new Map<string, PageStorage>();
  readonly #visited: string[] = [];
  /**
   * The index in `#visited` of the current address; -1 until a first load succeeds.
   */
  #place = -1;
  #url = 'about:blank';
  #document = BLANK;
  #values = new Map<number, string>();
  /**
   * With `all`, the next text replaces the element's value instead of following it.
   */
  #focused: { readonly target: number; all: boolean } | undefined;
  #requests = 0;

  constructor(engine: ScriptedEngine, options: HostBrowserOpen) {
    this.#engine = engine;
    this.options = options;
    this.size = options.viewport;
    this.cookies = options.kept ? engine.keptCookies : new ScriptedCookies();
  }

  url = () => (this.isClosed ? '' : this.#url);
  title = () => (this.isClosed ? '' : this.#document.title);

  /** The site itself goes to another address. */
  async load(url: string): Promise<LoadOutcome> {
    const outcome = await this.#go(url);
    if (outcome.ok) {
      this.#place += 1;
      // Only a load that succeeded enters the history, and it drops whatever lay ahead. With a, b,
      // c visited and the place back at a (0), loading d moves the place to 1 and leaves a, d.
      this.#visited.splice(this.#place, Number.POSITIVE_INFINITY, url);
    }
    return outcome;
  }

  reload = () => this.#go(this.#url);

  async history(direction: 'back' | 'forward'): Promise<LoadOutcome> {
    const place = this.#place + (direction === 'back' ? -1 : 1);
    // Beyond either end this is undefined: going back from place 0 looks up -1. The place then
    // stays as it was and nothing is loaded.
    const url = this.#visited[place];
    if (url === undefined) return { ok: false, code: NO_HISTORY };
    this.#place = place;
    return this.#go(url);
  }

  /** Shows another document at once, as a script of the page would. */
  show(document: Partial<ScriptedDocument>, url = this.#url): void {
    // Merged into the current document without `#go`: no permission is asked, no event is told,
    // and typed values and the history stay.
    this.#document = { ...this.#document, ...document };
    this.#url = url;
  }

  /** The page ends by itself. */
  end(reason: string): void {
    // Set before the event, so that a listener already finds the page closed. `close` sets the
    // same flag but doesn't call `onGone`.
    this.isClosed = true;
    this.options.events.onGone(reason);
  }

  /** The site opens a page of its own; nothing when that was refused. */
  async opensPage(url: string): Promise<ScriptedPage | undefined> {
    const let_in = this.options.events.onPopup(url);
    if (!let_in) return;
    // What the host answered is laid over this page's options, so the new page can have events of
    // its own while it inherits the rest.
    const page = new ScriptedPage(this.#engine, { ...this.options, ...let_in });
    this.#engine.pages.push(page);
    await page.load(url);
    // Told after the load has finished, so that the host receives a page with its document in
    // place, or one still blank when the load failed.
    page.options.events.opened(page);
    return page;
  }

  async settle(): Promise<void> {
    if (this.isClosed) throw new Error('The page is gone.');
  }

  async nodes(): Promise<readonly BrowserNode[]> {
    if (this.isClosed) return [];
    const nodes: BrowserNode[] = [];
    // Adds an element and then its children, and returns its id. `box` and `isCovered` are taken
    // out because they belong to the script and not to a node.
    const add = ({ box: _, isCovered: _isCovered, children = [], ...element }: ScriptedElement): string => {
      // The id is the node's index in the list. A parent goes in before its children: the root is
      // "0", its first child "1", and that child's own first child "2".
      const id = `${nodes.length}`;
      // A typed value wins over the scripted one, even when it is empty. Elements without a target
      // look under -1, where no value is expected.
      const value = this.#values.get(element.target ?? -1) ?? element.value;
      const place = nodes.push({
        id,
        ...NODE,
        ...element,
        ...(value !== undefined && { value }),
        childIds: [],
      });
      const childIds = children.map(add);
      // The children's ids are known only now, so the entry that was added with an empty list is
      // replaced. `push` returned the new length, hence the minus one.
      nodes[place - 1] = { ...(nodes[place - 1] as BrowserNode), childIds };
      return id;
    };
    add({ role: 'RootWebArea', name: this.#document.title, children: this.#document.elements ?? [] });
    return nodes;
  }

  async box(target: number): Promise<BrowserBox | undefined> {
    const element = this.isClosed ? undefined : this.#element(target);
    // Target 3 without a box lies at 30, 30 and is 20 wide and 10 high. Neighbours by number touch
    // at one corner: 3 ends at 50, 40 and 4 begins at 40, 40.
    return element && (element.box ?? { x: 10 * target, y: 10 * target, width: 20, height: 10 });
  }

  isCovered = async (target: number) => this.#element(target)?.isCovered === true;

  async click({ x, y }: { readonly x: number; readonly y: number }, landed?: () => void): Promise<void> {
    this.did.push(`click ${x} ${y}`);
    // Called before the wait, so that a caller can learn that the click has landed while `clicks`
    // still holds back its effect.
    landed?.();
    await this.clicks;
    for (const { target } of this.#elements()) {
      const box = target === undefined ? undefined : await this.box(target);
      const isThere = box && x >= box.x && x <= box.x + box.width && y >= box.y && y <= box.y + box.height;
      // The first box that holds the point takes the click, edges included, and the search ends
      // even if the document does nothing on clicks. Parents come before their children, so a
      // parent with a target wins where the boxes overlap.
      if (isThere && target !== undefined) return this.#document.clicked?.(target, this);
    }
  }

  async hover({ x, y }: { readonly x: number; readonly y: number }): Promise<void> {
    this.did.push(`hover ${x} ${y}`);
  }

  async drag(from: { readonly x: number }, to: { readonly x: number }): Promise<void> {
    this.did.push(`drag ${from.x} ${to.x}`);
  }

  async focus(target: number, selectAll = false): Promise<void> {
    this.#focused = { target, all: selectAll };
  }

  async insertText(text: string): Promise<void> {
    this.did.push(`type ${text}`);
    if (!this.#focused) return;
    const { target, all } = this.#focused;
    // With "Ann" in the field, typing "a" gives "Anna"; after a focus that selects all it gives
    // "a".
    const before = all ? '' : (this.#values.get(target) ?? this.#element(target)?.value ?? '');
    this.#values.set(target, before + text);
    // The selection is used up by the first text, so the next one is appended.
    this.#focused.all = false;
  }

  async press(key: string, landed?: () => void): Promise<void> {
    this.did.push(`press ${key}`);
    landed?.();
    if (key === 'Delete' || key === 'Backspace') {
      // Only a full selection is cleared; without one the key is noted and the value stays.
      if (this.#focused?.all) this.#values.set(this.#focused.target, '');
    }
  }

  async scroll(to: string | number): Promise<void> {
    this.did.push(`scroll ${to}`);
  }

  async choose(target: number, option: string): Promise<ChoiceResult> {
    const options = this.#element(target)?.options;
    if (!options) return { kind: 'not-a-list' };
    // Hands back the options that exist, so that the caller can name them.
    if (!options.includes(option)) return { kind: 'no-match', options };
    this.#values.set(target, option);
    return { kind: 'chosen' };
  }

  async capture({
    fullPage = false,
    target,
    covered = [],
  }: Parameters<HostBrowserPage['capture']>[0] = {}): Promise<BrowserPicture | undefined> {
    // An unknown target gives no picture and leaves no note.
    if (target !== undefined && !this.#element(target)) return;
    this.did.push(['capture', ...covered].join(' '));
    return {
      png: Buffer.from('a picture'),
      width: this.size.width,
      height: fullPage ? 2400 : this.size.height,
    };
  }

  async resize(size: TaskBrowserSize): Promise<void> {
    this.size = size;
  }

  watch(): () => void {
    this.did.push('watch');
    return () => this.did.push('unwatch');
  }

  async input(input: TaskBrowserInput): Promise<void> {
    this.did.push(`captain ${input.kind}`);
    // Goes through `insertText`, so a captain's text leaves two notes, "captain text" and "type
    // ...", and changes the focused element.
    if (input.kind === 'text') await this.insertText(input.text);
  }

  evaluate = async () => undefined;
  revokeAsks = async () => void this.did.push('revoke');

  async storage(which: 'local' | 'session'): Promise<PageStorage | undefined> {
    const origin = URL.parse(this.#url)?.origin;
    // A blank page has the opaque origin, which `URL` spells as the text "null"; it has no storage
    // to give.
    if (origin === undefined || origin === 'null') return;
    return this.#storage.get(which) ?? { origin, items: [] };
  }

  async setStorage(which: 'local' | 'session', items: PageStorage): Promise<void> {
    if (items.origin !== URL.parse(this.#url)?.origin) throw new Error('The page is at another origin.');
    this.#storage.set(which, items);
  }

  async close(): Promise<void> {
    this.isClosed = true;
  }

  async #go(url: string): Promise<LoadOutcome> {
    const { events } = this.options;
    await this.loads;
    // Asked before anything else happens: a refused address makes no network event and leaves the
    // page as it was.
    if (!events.allow({ url, topLevel: true })) return { ok: false, code: REFUSED_BY_CORE };
    this.#requests += 1;
    const id = `request ${this.#requests}`;
    events.onNetwork({ kind: 'request', id, method: 'GET', type: 'Document', url });
    const document = this.#engine.document(url);
    // An address that no site is written for fails like a refused connection, and the page keeps
    // its earlier document and address.
    if (!document) {
      events.onNetwork({ kind: 'failed', id, error: 'ERR_CONNECTION_REFUSED' });
      return { ok: false, code: 'ERR_CONNECTION_REFUSED' };
    }
    const { status = 200 } = document;
    events.onNetwork({ kind: 'response', id, status });
    this.#document = document;
    this.#url = url;
    // Typed and chosen values last until the next successful load, a reload included.
    this.#values = new Map();
    // Told after the new document and address are in place, so that a listener that reads the page
    // sees them.
    events.onNavigated(url);
    return { ok: true, status };
  }

  #element(target: number): ScriptedElement | undefined {
    return this.#elements().find((element) => element.target === target);
  }

  #elements(): readonly ScriptedElement[] {
    // Lists an element before its children, at any depth; `click` depends on this order.
    const within = (element: ScriptedElement): readonly ScriptedElement[] => [
      element,
      ...(element.children ?? []).flatMap(within),
    ];
    return (this.#document.elements ?? []).flatMap(within);
  }
}

/**
 * Laid under each scripted element by `nodes`, so that a script needs to give only what differs.
 */
const NODE = { name: '', ignored: false, properties: {}, onScreen: true };

export class ScriptedCookies implements HostBrowserCookies {
  #cookies: readonly HostCookie[] = [];

  all = async () => this.#cookies;

  async set(cookies: readonly HostCookie[]): Promise<void> {
    const isSame = (a: HostCookie) => (b: HostCookie) =>
      a.name === b.name && a.domain === b.domain && a.path === b.path;
    // A cookie replaces the one with the same name, domain and path; with another path both are
    // kept.
    this.#cookies = [...this.#cookies.filter((old) => !cookies.some(isSame(old))), ...cookies];
  }

  async remove(cookies: readonly Pick<HostCookie, 'name' | 'domain'>[]): Promise<void> {
    // The path isn't compared, so a name goes from every path of its domain.
    this.#cookies = this.#cookies.filter(
      (old) => !cookies.some(({ name, domain }) => old.name === name && old.domain === domain),
    );
  }
}
