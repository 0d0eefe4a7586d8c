import type { BrowserKey, ScrollDirection } from './browserKeys.ts';
import type { TaskBrowserInput, TaskBrowserSize } from './taskBrowser.ts';

/** How a load of a page ended. */
export type LoadOutcome =
  /** Without a status the page moved within its document. */
  | { readonly ok: true; readonly status?: number; readonly isDownload?: true }
  /** A network error's name, one of the two codes below, or an error's words. */
  | { readonly ok: false; readonly code: string };

/** The page is the answer to a form that was sent. It is never sent again, so nothing was loaded. */
export const FORM_RESEND = 'form-resend';
export const NO_HISTORY = 'no-history';
/** The core refused the request. */
export const REFUSED_BY_CORE = 'ERR_BLOCKED_BY_CLIENT';

/** One node of a page's accessibility tree; that of a frame's document stands beneath the frame's node. */
export interface BrowserNode {
  readonly id: string;
  readonly role: string;
  readonly name: string;
  readonly value?: string;
  readonly ignored: boolean;
  readonly childIds: readonly string[];
  /**
   * As the tree names them: `url`, `level`, `checked`, `disabled`, `expanded`, `description`, `editable` ("plaintext" or
   * "richtext", for the field and for all within it). From the element: `title`, `datetime`, `password` for a field that
   * hides its text, and `clickable` for one that hears clicks.
   */
  readonly properties: Readonly<Record<string, string | number | boolean>>;
  /** By which the engine finds the element again; absent for a node that is no element. */
  readonly target?: number;
  /** The texts of a list's options. */
  readonly options?: readonly string[];
  /** Whether the window shows it; absent where that couldn't be told. */
  readonly onScreen?: boolean;
}

export interface BrowserBox {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

export interface BrowserPoint {
  readonly x: number;
  readonly y: number;
}

export interface BrowserPicture {
  readonly png: Uint8Array;
  readonly width: number;
  readonly height: number;
}

export type ChoiceResult =
  | { readonly kind: 'chosen' }
  /** A field for dates, times or colours takes values of one form, such as this one. */
  | { readonly kind: 'malformed'; readonly example: string }
  | { readonly kind: 'no-match'; readonly options: readonly string[] }
  | { readonly kind: 'not-a-list' }
  /** Neither a list nor a field that words can be typed into now: those would land wherever the page's cursor is. */
  | { readonly kind: 'takes-no-text' };

export interface HostCookie {
  readonly name: string;
  readonly value: string;
  /** With a leading dot for a cookie of a whole domain. */
  readonly domain: string;
  readonly path: string;
  readonly secure: boolean;
  readonly httpOnly: boolean;
  readonly sameSite?: 'strict' | 'lax' | 'no_restriction';
  /** Seconds since 1970; absent for a cookie that ends with the browser. */
  readonly expires?: number;
}

/** Two cookies are the same one when name, domain and path agree. */
export interface HostBrowserCookies {
  all(): Promise<readonly HostCookie[]>;
  /** All of them, or none. */
  set(cookies: readonly HostCookie[]): Promise<void>;
  remove(cookies: readonly Pick<HostCookie, 'name' | 'domain'>[]): Promise<void>;
}

export interface PageStorage {
  readonly origin: string;
  readonly items: readonly (readonly [name: string, value: string])[];
}

export type BrowserAskKind =
  'camera' | 'microphone' | 'location' | 'notifications' | 'clipboard' | 'platform' | 'passkey';

/** A site asks for a permission. */
export interface HostBrowserAsk {
  readonly kind: BrowserAskKind;
  /** The origin of the site that asks. */
  readonly url: string;
  /** Settles when the ask no longer stands. */
  readonly ended: Promise<void>;
}

export interface HostFileChooser {
  readonly multiple: boolean;
  /** Gives the waiting field these files. Throws when the field is gone. */
  choose(files: readonly string[]): Promise<void>;
}

/** `id` joins an answer to its request. */
export type HostNetworkEvent =
  | {
      readonly kind: 'request';
      readonly id: string;
      readonly method: string;
      /** "Document", "Script", "Fetch" and so on. */
      readonly type: string;
      readonly url: string;
    }
  | { readonly kind: 'response'; readonly id: string; readonly status: number }
  | { readonly kind: 'failed'; readonly id: string; readonly error: string };

export interface BrowserRequest {
  readonly url: string;
  /** The top document's own navigation. */
  readonly topLevel: boolean;
}

export interface HostDownload {
  readonly state: 'completed' | 'cancelled';
  readonly bytes: number;
  /** Its name in the folder for downloads: one safe segment, and never that of a file that was there. */
  readonly name: string;
}

/** What the core hears of one page. No event comes after its end, and none is waited for but those that answer. */
export interface HostBrowserEvents {
  /** Asked before any request leaves the browser, whatever started it. */
  allow(request: BrowserRequest): boolean;
  /** The top document became another one. */
  onNavigated(url: string): void;
  onPageError(text: string): void;
  onConsole(line: { readonly level: string; readonly text: string }): void;
  /** The page ended by itself: "crashed", "closed itself". */
  onGone(reason: string): void;
  onAsk(ask: HostBrowserAsk): Promise<boolean>;
  onFileChooser(chooser: HostFileChooser): void;
  onNetwork(event: HostNetworkEvent): void;
  /** What the page that it wants to open gets, or nothing to refuse it. Nothing of a refused one is ever sent. */
  onPopup(url: string): Pick<HostBrowserOpen, 'viewport' | 'kept' | 'events'> | undefined;
  /** Called on the events that `onPopup` answered: their page can take commands now. */
  opened(page: HostBrowserPage): void;
  /** The engine dismissed a dialog: "confirm: Pay now?". */
  onDialog(text: string): void;
  onDownload(download: HostDownload): void;
  /** The engine refused the browser's own sign-in box. */
  onRefusal(refusal: { readonly kind: 'sign-in-box'; readonly url: string }): void;
}

/**
 * The browser's connection guard answers this host itself. A browser loads it once, and from then on its sockets, which
 * can't be asked for a sign-in, show theirs at once.
 */
export const GUARD_SIGN_IN_HOST = 'sign-in.task-browser.invalid';
/** In the guard's own answers to plain http: the network error that the browser would have met without it. */
export const GUARD_ERROR_HEADER = 'x-task-browser-error';

/** The way on which all traffic of a browser leaves. */
export interface BrowserProxy {
  readonly host: string;
  readonly port: number;
  readonly username: string;
  readonly password: string;
}

export interface HostBrowserOpen {
  readonly viewport: TaskBrowserSize;
  readonly proxy: BrowserProxy;
  /** A page of the profile that lasts. Without it the page shares its site data with nobody, and leaves none. */
  readonly kept?: true;
  readonly downloads: string;
  readonly events: HostBrowserEvents;
}

export interface HostBrowserPage {
  load(url: string): Promise<LoadOutcome>;
  /** Answers `FORM_RESEND` for the answer to a form that was sent. */
  reload(): Promise<LoadOutcome>;
  history(direction: 'back' | 'forward'): Promise<LoadOutcome>;
  /** Waits until the page is quiet; throws once it is gone. */
  settle(): Promise<void>;
  /** Both are empty once the page is gone. */
  url(): string;
  title(): string;
  /** Empty once the page is gone. */
  nodes(): Promise<readonly BrowserNode[]>;
  /** In the viewport; nothing for an element that is no longer on the page. */
  box(target: number): Promise<BrowserBox | undefined>;
  /** Calls `landed` once the page has the press: it may never answer it. */
  click(point: BrowserPoint, landed?: () => void): Promise<void>;
  /** Whether something else lies over the element there, and would get a click. */
  isCovered(target: number, point: BrowserPoint): Promise<boolean>;
  hover(point: BrowserPoint): Promise<void>;
  drag(from: BrowserPoint, to: BrowserPoint): Promise<void>;
  /** With `selectAll` what is typed next takes the place of what the field holds. */
  focus(target: number, selectAll?: boolean): Promise<void>;
  insertText(text: string): Promise<void>;
  press(key: BrowserKey, landed?: () => void): Promise<void>;
  /** Returns once the page has moved. A target is scrolled to. */
  scroll(to: ScrollDirection | number): Promise<void>;
  /** Of a list, and of the fields whose value is set as a whole: dates, times, colours and sliders. */
  choose(target: number, option: string): Promise<ChoiceResult>;
  /**
   * Nothing when the element is gone. The elements of `covered` are painted over; a picture on which one of them
   * couldn't be placed isn't taken, and throws.
   */
  capture(what?: {
    readonly fullPage?: boolean;
    readonly target?: number;
    readonly covered?: readonly number[];
  }): Promise<BrowserPicture | undefined>;
  resize(size: TaskBrowserSize): Promise<void>;
  /**
   * Hands over every new picture until the function that it answers is called; a new watcher takes the place of the last.
   * The next picture is made only once the promise for this one is kept.
   */
  watch(
    show: (picture: {
      readonly jpeg: string;
      readonly width: number;
      readonly height: number;
    }) => Promise<void>,
  ): () => void;
  input(input: TaskBrowserInput): Promise<void>;
  /** For the app's own reads; never offered to a crewmate. */
  evaluate(expression: string): Promise<unknown>;
  /** Takes back every permission that a yes granted to this browser. */
  revokeAsks(): Promise<void>;
  /** This browser's own. */
  readonly cookies: HostBrowserCookies;
  /** Of the origin that the page is on; nothing where it has none. */
  storage(which: 'local' | 'session'): Promise<PageStorage | undefined>;
  /** Throws, and writes nothing, for another origin than the page's. */
  setStorage(which: 'local' | 'session', items: PageStorage): Promise<void>;
  /** Only where pages have a window that people can see. */
  showWindow?(shown: boolean): Promise<void>;
  /** Calling it again does nothing. */
  close(): Promise<void>;
}

/**
 * Opens the browsers of tasks. It knows no task: the core decides every request, and what it refuses is never sent. No
 * site learns that an app drives the browser.
 */
export interface HostTaskBrowser {
  /** Resolves once the page can take commands; rejects when no browser could be started. */
  open(options: HostBrowserOpen): Promise<HostBrowserPage>;
  /** Those of the profile that lasts, also while none of its pages is open. */
  readonly keptCookies: HostBrowserCookies;
  /** Clears what these origins stored in pages of the profile that lasts. */
  forget(origins: readonly string[]): Promise<void>;
  close(): Promise<void>;
}
