import { ignoreEnd } from '../chromium/browser.ts';
import type { DevToolsPipe, DevToolsSession } from '../devtools/pipe.ts';

/** What one process draws of a page: the page itself, or a frame of another site with the frames within it. */
export interface PagePart {
  /** Its number on the page, the page itself being 0. */
  readonly place: number;
  readonly frameId: string;
  readonly session: DevToolsSession;
  readonly parent?: PagePart;
}

/** An element by its part and the browser's own number for it there. */
export interface ElementPlace {
  readonly part: PagePart;
  readonly backendNodeId: number;
}

/** A document of the browser with a session of its own. */
export interface OpenedTarget {
  readonly sessionId: string;
  readonly targetId: string;
}

const PLACES = 2 ** 32;

/** Elements of all parts of a page have one number each, by which the page's user names them. */
export function targetNumber(part: PagePart, backendNodeId: number): number {
  return part.place * PLACES + backendNodeId;
}

export class PageParts {
  readonly root: PagePart;
  readonly #pipe: DevToolsPipe;
  readonly #parts = new Map<string, PagePart>();
  #places = 0;

  constructor(pipe: DevToolsPipe, page: OpenedTarget) {
    this.#pipe = pipe;
    this.root = { place: 0, frameId: page.targetId, session: pipe.session(page.sessionId) };
    this.#parts.set(page.sessionId, this.root);
  }

  get all(): readonly PagePart[] {
    return [...this.#parts.values()];
  }

  /** Nothing once the frame that held the element is gone. */
  placeOf(target: number): ElementPlace | undefined {
    const part = this.all.find(({ place }) => place === Math.floor(target / PLACES));
    return part && { part, backendNodeId: target % PLACES };
  }

  /** Hands over the page itself and then each part that joins it, before its own scripts run. */
  follow(prepare: (part: PagePart) => void, part = this.root): void {
    const { session } = part;
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId: frameId, type } }) => {
      // A worker has nothing to prepare, and stands still until somebody lets it go.
      if (type === 'worker')
        return ignoreEnd(this.#pipe.session(sessionId).send('Runtime.runIfWaitingForDebugger'));
      this.#places += 1;
      const joined = { place: this.#places, frameId, session: this.#pipe.session(sessionId), parent: part };
      this.#parts.set(sessionId, joined);
      this.follow(prepare, joined);
    });
    session.on('Target.detachedFromTarget', (gone) => this.#parts.delete(gone.sessionId));
    prepare(part);
  }
}
