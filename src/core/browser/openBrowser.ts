import type { BrowserProxy, HostBrowserPage, HostFileChooser } from '../../shared/browser/engine.ts';
import type { TaskBrowserSize } from '../../shared/browser/taskBrowser.ts';
import { PageLog } from './pageLog.ts';
import type { PageNotices } from './pageNotices.ts';
import type { BookCount, RefBook } from './refBook.ts';

/** Whose hands a browser is in; nothing while the crewmate drives it, or nobody. */
export type BrowserControl = 'waiting' | 'taking' | 'captain';

/** The way on which a browser's traffic leaves, which checks where each connection really goes. */
export interface BrowserGuard extends BrowserProxy {
  close(): void | Promise<void>;
}

/** One page of an open browser. */
export class OpenPage {
  /** It shows sites with the sign-ins that the captain kept. */
  readonly isKept: boolean;
  #page: HostBrowserPage | undefined;
  readonly log = new PageLog();
  /** The refs of the document that it shows. */
  book: RefBook;
  /** The lines of the last answer, against which the next one tells what changed. */
  answered: readonly string[] | undefined;
  /** The page waits for a file. */
  chooser: HostFileChooser | undefined;
  /** The document that it showed last, or is on its way to. */
  lastUrl = '';
  /** A site opened it, and it has not come to its first document yet. */
  isArriving = false;
  /** A load that the crewmate asked for is under way. */
  loading = false;
  /** The task's own page, whose place this one with the captain's sign-ins has taken. */
  own: OpenPage | undefined;
  /** Where the page went by itself since the last answer. */
  moved: string | undefined;

  constructor(book: RefBook, isKept = false) {
    this.book = book;
    this.isKept = isKept;
  }

  /** Events of a page come before the engine has handed it over. */
  get page(): HostBrowserPage {
    if (!this.#page) throw new Error('The page is not open yet.');
    return this.#page;
  }

  joined(page: HostBrowserPage): this {
    this.#page = page;
    return this;
  }

  /** Also while its first document is on its way, and once it is gone. */
  get url(): string {
    const url = this.#page?.url() ?? '';
    return url === '' || url === 'about:blank' ? this.lastUrl : url;
  }

  /** What was read before says nothing of what it shows now. */
  forget(book: RefBook): void {
    this.book = book;
    this.answered = undefined;
    this.chooser = undefined;
    this.moved = undefined;
    this.log.errors = 0;
  }
}

/** A task's open browser. `TaskBrowsers` alone opens and stops it. */
export interface OpenBrowser {
  readonly taskId: string;
  /** Its place among the task's browsers of this run, the first being 1. */
  readonly generation: number;
  readonly guard: BrowserGuard;
  /** The first is the browser's own, and the others were opened by sites. */
  readonly pages: OpenPage[];
  /** The page that commands act on. */
  selected: OpenPage;
  /** Settles once a page that a site opens is there. */
  arrival: Promise<void> | undefined;
  control: BrowserControl | undefined;
  /** The captain has held it, so that its pages may show what is theirs. */
  wasHeld: boolean;
  /** The programs of this computer that the crewmate opened in it, as origins with their port. */
  readonly origins: Set<string>;
  /** What allowed requests reached beyond those. */
  readonly reached: Set<string>;
  readonly notices: PageNotices;
  size: TaskBrowserSize;
  did: string | undefined;
  /** When a command last used it. */
  usedAt: number;
  /** How the task's browser before it ended, until the crewmate was told. */
  earlier: string | undefined;
  readonly books: BookCount;
  /** Books with such a number, or a lower one, are of the task's earlier browsers. */
  readonly booksBefore: number;
  /** The captain opened it with a click of their own. */
  readonly byCaptain: boolean;
  /** The project's folder that is served for its page. */
  folder?: string;
  /** Whatever ends with the browser. */
  readonly ends: AsyncDisposableStack;
}

/** Whether the page is the captain's for now. */
export function isWithCaptain({ control }: Pick<OpenBrowser, 'control'>): boolean {
  return control === 'taking' || control === 'captain';
}

/** Host and port, as people name a site; empty for a page without one. */
export function siteOf(url: string): string {
  return URL.parse(url)?.host ?? '';
}

/** The address without what it carries beyond its path, such as a sign-in's code. */
export function withoutQuery(url: string): string {
  return url.replace(/[?#].*$/s, '');
}
