import type { HostBrowserPage } from '../../../shared/browser/engine.ts';
import type { TaskBrowserSize } from '../../../shared/browser/taskBrowser.ts';
import type { DevToolsSession } from '../devtools/pipe.ts';

type Watcher = Parameters<HostBrowserPage['watch']>[0];

const JPEG_QUALITY = 80;

/** Shows a page to one watcher, as fast as that one takes the pictures. */
export class Screencast {
  readonly #session: DevToolsSession;
  readonly #size: () => TaskBrowserSize;
  #watcher: Watcher | undefined;
  #shown: Promise<unknown> = Promise.resolve();

  constructor(session: DevToolsSession, size: () => TaskBrowserSize) {
    this.#session = session;
    this.#size = size;
    session.on('Page.screencastFrame', ({ data: jpeg, sessionId }) => {
      // The browser is some pictures ahead, and makes the next one only once it hears that an earlier one arrived.
      const next = () => session.send('Page.screencastFrameAck', { sessionId }).catch(() => {});
      this.#shown = this.#shown.then(() => this.#watcher?.({ jpeg, ...size() })).then(next, next);
    });
  }

  watch(watcher: Watcher): () => void {
    this.#watcher = watcher;
    // Nor does it wait for the one before.
    this.#shown = Promise.resolve();
    this.restart();
    return () => {
      if (this.#watcher !== watcher) return;
      this.end();
    };
  }

  end(): void {
    if (!this.#watcher) return;
    this.#watcher = undefined;
    this.#session.send('Page.stopScreencast').catch(() => {});
  }

  /** For a new watcher, who sees the page at once, and for a page of another size. */
  restart(): void {
    if (!this.#watcher) return;
    const { width: maxWidth, height: maxHeight } = this.#size();
    this.#session.send('Page.stopScreencast').catch(() => {});
    const how = { format: 'jpeg', quality: JPEG_QUALITY, maxWidth, maxHeight } as const;
    this.#session.send('Page.startScreencast', how).catch(() => {});
  }
}
