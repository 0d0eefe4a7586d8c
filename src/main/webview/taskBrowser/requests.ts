import {
  type BrowserProxy,
  type BrowserRequest,
  GUARD_SIGN_IN_HOST,
} from '../../../shared/browser/engine.ts';
import type { DevToolsSession } from '../devtools/pipe.ts';
import type { Events } from '../devtools/protocol.ts';

/** A page as its requests know it. */
export interface RequestingPage {
  readonly frameId: string;
  readonly browserContextId: string | undefined;
  allow(request: BrowserRequest): boolean;
  /** A form would have been sent a second time, so nothing was. */
  resendRefused(): void;
  signInBoxRefused(url: string): void;
}

type Paused = Events['Fetch.requestPaused'];

const RELOADS = /^(?:reload|restoreWithPost)/;

/**
 * Holds every request of a browser until its page was asked: those of documents, of frames however deep, and of every kind of
 * worker. What nobody can be asked about is never sent.
 */
export class Requests {
  readonly #browser: DevToolsSession;
  readonly #pages = new Map<string, RequestingPage>();
  readonly #frames = new Map<string, RequestingPage>();
  /** The context of each worker, whose requests come in its own name. */
  readonly #workers = new Map<string, string | undefined>();
  readonly #reloading = new Set<string>();
  readonly #guards = new Map<string, BrowserProxy>();

  constructor(browser: DevToolsSession) {
    this.#browser = browser;
    browser.on('Fetch.requestPaused', (paused) => this.#decide(paused));
    browser.on('Fetch.authRequired', (challenge) => this.#signIn(challenge));
    browser.on(
      'Target.targetCreated',
      ({ targetInfo: { targetId, type, parentFrameId, browserContextId } }) => {
        if (!type.endsWith('worker')) return;
        const page = parentFrameId === undefined ? undefined : this.#frames.get(parentFrameId);
        if (page) this.#frames.set(targetId, page);
        else this.#workers.set(targetId, browserContextId);
      },
    );
    browser.on('Target.targetDestroyed', ({ targetId }) => this.#workers.delete(targetId));
  }

  /** Answers the sign-in that this guard asks for. */
  addGuard(guard: BrowserProxy): () => void {
    const origin = `${guard.host}:${guard.port}`;
    this.#guards.set(origin, guard);
    return () => this.#guards.delete(origin);
  }

  addPage(page: RequestingPage): void {
    this.#pages.set(page.frameId, page);
    this.#frames.set(page.frameId, page);
  }

  /** Hears of the frames and the loads of one part of a page. */
  follow(page: RequestingPage, part: DevToolsSession): void {
    part.on('Page.frameAttached', ({ frameId }) => this.#frames.set(frameId, page));
    part.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
      if (RELOADS.test(navigationType)) this.#reloading.add(frameId);
      else this.#reloading.delete(frameId);
    });
  }

  removePage(page: RequestingPage): void {
    this.#pages.delete(page.frameId);
    for (const [frameId, owner] of this.#frames) if (owner === page) this.#frames.delete(frameId);
  }

  pageOf(frameId: string): RequestingPage | undefined {
    return this.#frames.get(frameId);
  }

  #decide({ requestId, frameId, resourceType, request: { url, method } }: Paused): void {
    const refuse = (errorReason: 'Aborted' | 'BlockedByClient') =>
      this.#browser.send('Fetch.failRequest', { requestId, errorReason });
    const isDocument = resourceType === 'Document';
    const page = this.#frames.get(frameId);
    let sent: Promise<unknown>;
    if (isDocument && method !== 'GET' && this.#reloading.has(frameId)) {
      sent = refuse('Aborted');
      page?.resendRefused();
    } else if (this.#isAllowed(frameId, { url, topLevel: isDocument && page?.frameId === frameId })) {
      sent = this.#browser.send('Fetch.continueRequest', { requestId });
    } else {
      sent = refuse('BlockedByClient');
    }
    // The page may have left meanwhile, and its request with it.
    sent.catch(() => {});
  }

  #isAllowed(frameId: string, request: BrowserRequest): boolean {
    if (URL.parse(request.url)?.hostname === GUARD_SIGN_IN_HOST) return true;
    const page = this.#frames.get(frameId);
    if (page) return page.allow(request);
    if (!this.#workers.has(frameId)) return false;
    // A worker that pages share may only what each of them may.
    const context = this.#workers.get(frameId);
    const sharing = [...this.#pages.values()].filter(
      ({ browserContextId = context }) => browserContextId === context,
    );
    return sharing.length > 0 && sharing.every((one) => one.allow(request));
  }

  #signIn({ requestId, frameId, request, authChallenge }: Events['Fetch.authRequired']): void {
    const isProxy = authChallenge.source === 'Proxy';
    const guard = isProxy ? this.#guards.get(URL.parse(authChallenge.origin)?.host ?? '') : undefined;
    if (!isProxy) this.#frames.get(frameId)?.signInBoxRefused(request.url);
    const { username = '', password = '' } = guard ?? {};
    const authChallengeResponse = guard
      ? ({ response: 'ProvideCredentials', username, password } as const)
      : ({ response: 'CancelAuth' } as const);
    this.#browser.send('Fetch.continueWithAuth', { requestId, authChallengeResponse }).catch(() => {});
  }
}
