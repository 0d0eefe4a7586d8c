import { setTimeout as after } from 'node:timers/promises';
import {
  FORM_RESEND,
  GUARD_ERROR_HEADER,
  type LoadOutcome,
  NO_HISTORY,
} from '../../../shared/browser/engine.ts';
import type { DevToolsSession } from '../devtools/pipe.ts';
import type { PagePart } from './pageParts.ts';

/** How long a page may take to grow quiet, and a step in its history to begin. */
const SETTLE_MS = 5_000;
const QUIET_MS = 100;
const LOOK_EVERY_MS = 20;
/** What takes longer is a page that listens to its server, not one that still loads. */
const REQUEST_COUNTS_MS = 2_000;
const COUNTED_REQUESTS = new Set(['Document', 'Script', 'Stylesheet', 'XHR', 'Fetch']);
const ERROR_PAGE_MS = 2_000;
const BLANK = 'about:blank';

interface Wait {
  readonly ended: Promise<LoadOutcome>;
  /** Its own load began: what the browser tells before that is of the one before. */
  hasBegun: boolean;
  /** A step in the history that leads to another place of the same document, which nothing loads. */
  staysInDocument: boolean;
  end(outcome: LoadOutcome): void;
}

/** Moves a page from one document to the next, and knows when it has come to rest. */
export class PageLoads {
  /** The app itself moves or closes the page, so the page isn't asked whether it may be left. */
  isAsked = false;
  readonly #session: DevToolsSession;
  readonly #frameId: string;
  readonly #onNavigated: (url: string) => void;
  #url = BLANK;
  #isGone = false;
  #isLoading = false;
  #wait: Wait | undefined;
  /** Of the newest answer for the page's own document, by the load that it belongs to. */
  #answer: { readonly loaderId: string; readonly outcome: LoadOutcome } | undefined;
  #committed: { readonly loaderId: string; readonly failed: boolean } | undefined;
  #failure: string | undefined;
  readonly #requests = new Map<string, number>();
  #movedAt = 0;

  constructor({ session, frameId }: PagePart, onNavigated: (url: string) => void) {
    this.#session = session;
    this.#frameId = frameId;
    this.#onNavigated = onNavigated;
    const isMain = (event: { readonly frameId: string }) => event.frameId === frameId;
    session.on('Page.frameStartedLoading', (event) => {
      if (isMain(event)) this.#isLoading = true;
    });
    session.on('Page.frameStartedNavigating', (event) => {
      if (!isMain(event)) return;
      if (this.#wait) this.#wait.staysInDocument = event.navigationType === 'historySameDocument';
      if (this.#wait?.staysInDocument) return;
      this.#committed = undefined;
      if (this.#wait) this.#wait.hasBegun = true;
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId !== undefined) return;
      this.#url = frame.unreachableUrl ?? `${frame.url}${frame.urlFragment ?? ''}`;
      this.#committed = { loaderId: frame.loaderId, failed: frame.unreachableUrl !== undefined };
      this.#requests.clear();
      if (!isBlank(this.#url)) this.#onNavigated(this.#url);
    });
    session.on('Page.navigatedWithinDocument', (event) => {
      if (!isMain(event)) return;
      this.#url = event.url;
      if (!this.#isLoading || this.#wait?.staysInDocument) this.#wait?.end({ ok: true });
    });
    session.on('Page.domContentEventFired', () => {
      if (this.#committed) this.#wait?.end(this.#outcomeOf(this.#committed));
    });
    session.on('Page.frameStoppedLoading', (event) => {
      if (!isMain(event)) return;
      this.#isLoading = false;
      this.#movedAt = Date.now();
      // A download, or an answer without a document, leaves the page where it was.
      if (this.#wait?.hasBegun && !this.#committed) {
        this.#wait.end({ ok: false, code: this.#failure ?? 'ERR_ABORTED' });
      }
    });
  }

  get url(): string {
    return this.#isGone ? '' : this.#url;
  }

  /** Has the requests of a part of the page count as signs that it still moves. */
  follow({ session }: PagePart): void {
    session.on('Network.requestWillBeSent', ({ requestId, type = '' }) => {
      if (COUNTED_REQUESTS.has(type)) this.#requests.set(requestId, Date.now());
    });
    session.on('Network.responseReceived', ({ requestId, type, frameId, response: { status, headers } }) => {
      if (type !== 'Document' || frameId !== this.#frameId) return;
      const guardError = Object.entries(headers).find(
        ([name]) => name.toLowerCase() === GUARD_ERROR_HEADER,
      )?.[1];
      // A document's request has the name of its load.
      this.#answer = {
        loaderId: requestId,
        outcome: guardError ? { ok: false, code: guardError } : { ok: true, status },
      };
    });
    const end = ({ requestId }: { readonly requestId: string }) => {
      if (this.#requests.delete(requestId)) this.#movedAt = Date.now();
    };
    session.on('Network.loadingFinished', end);
    session.on('Network.loadingFailed', (failed) => {
      if (this.#failure !== FORM_RESEND) this.#failure = codeOf(failed.errorText);
      end(failed);
    });
  }

  async load(url: string): Promise<LoadOutcome> {
    return this.#asked(async (wait) => {
      const { errorText, loaderId, isDownload } = await this.#session.send('Page.navigate', { url });
      if (isDownload) return { ok: true, isDownload };
      if (errorText) {
        // The browser shows a page of its own in place of the one that failed.
        await Promise.race([wait.ended, after(ERROR_PAGE_MS, undefined, { ref: false })]);
        const answer = loaderId === this.#answer?.loaderId ? this.#answer?.outcome : undefined;
        return answer ?? { ok: false, code: codeOf(errorText) };
      }
      return loaderId === undefined ? { ok: true } : wait.ended;
    });
  }

  reload(): Promise<LoadOutcome> {
    return this.#asked(async (wait) => {
      await this.#session.send('Page.reload');
      return wait.ended;
    });
  }

  history(direction: 'back' | 'forward'): Promise<LoadOutcome> {
    return this.#asked(async (wait) => {
      const { currentIndex, entries } = await this.#session.send('Page.getNavigationHistory');
      const next = currentIndex + (direction === 'back' ? -1 : 1);
      const entry = entries[next];
      // Every page begins with an empty document that nobody opened.
      if (!entry || (next === 0 && isBlank(entry.url))) return { ok: false, code: NO_HISTORY };
      await this.#session.send('Page.navigateToHistoryEntry', { entryId: entry.id });
      return Promise.race([wait.ended, after(SETTLE_MS, { ok: true } as const, { ref: false })]);
    });
  }

  /** Waits for the document that a page was opened with. */
  async arrive(): Promise<void> {
    await this.#asked((wait) =>
      Promise.race([wait.ended, after(SETTLE_MS, { ok: true } as const, { ref: false })]),
    );
  }

  /** A form would have been sent a second time. */
  resendRefused(): void {
    this.#failure = FORM_RESEND;
  }

  async settle(): Promise<void> {
    const end = Date.now() + SETTLE_MS;
    this.#movedAt = Date.now();
    while (Date.now() < end && !this.#isQuiet()) await after(LOOK_EVERY_MS);
    if (this.#isGone) throw new Error('The page is gone.');
  }

  gone(): void {
    this.#isGone = true;
    // What closes isn't asked either.
    this.isAsked = true;
    this.#wait?.end({ ok: false, code: 'ERR_ABORTED' });
  }

  #isQuiet(): boolean {
    const now = Date.now();
    const loads = [...this.#requests.values()].some((since) => now - since < REQUEST_COUNTS_MS);
    return this.#isGone || (!this.#isLoading && !loads && now - this.#movedAt >= QUIET_MS);
  }

  async #asked(move: (wait: Wait) => Promise<LoadOutcome>): Promise<LoadOutcome> {
    const { promise, resolve } = Promise.withResolvers<LoadOutcome>();
    const wait: Wait = { ended: promise, end: resolve, hasBegun: false, staysInDocument: false };
    this.#wait?.end({ ok: false, code: 'ERR_ABORTED' });
    this.#wait = wait;
    this.isAsked = true;
    this.#failure = undefined;
    try {
      return await move(wait);
    } catch (error) {
      return { ok: false, code: error instanceof Error ? error.message : String(error) };
    } finally {
      if (this.#wait === wait) {
        this.#wait = undefined;
        this.isAsked = this.#isGone;
      }
    }
  }

  #outcomeOf({ loaderId, failed }: { readonly loaderId: string; readonly failed: boolean }): LoadOutcome {
    if (this.#answer?.loaderId === loaderId) return this.#answer.outcome;
    return failed ? { ok: false, code: this.#failure ?? 'ERR_FAILED' } : { ok: true };
  }
}

function isBlank(url: string): boolean {
  return url.startsWith(BLANK);
}

function codeOf(errorText: string): string {
  return errorText.replace(/^net::/, '');
}
