import type { TaskBrowserFrame } from '../../../shared/browser/taskBrowser.ts';
import type { BrowserViewer } from '../../actor.ts';
import { settledWithin } from '../../common/settledWithin.ts';
import type { OpenPage } from '../openBrowser.ts';
import type { TaskBrowsers } from '../taskBrowsers.ts';

/** A window that takes no picture for so long holds the others up no more. */
const SLOW_VIEWER_MS = 2_000;

interface Watched {
  readonly viewers: Set<BrowserViewer>;
  page?: OpenPage | undefined;
  last?: TaskBrowserFrame | undefined;
  end: () => void;
}

/** Shows the windows that watch a task what its selected page looks like. A page that nobody watches makes no pictures. */
export class PageFeed {
  readonly #browsers: TaskBrowsers;
  readonly #watched = new Map<string, Watched>();
  readonly #gone = new WeakSet<BrowserViewer>();

  constructor(browsers: TaskBrowsers) {
    this.#browsers = browsers;
  }

  /** Until the window no longer watches, or goes. It also sees the browser that the task opens later. */
  watch(taskId: string, viewer: BrowserViewer): void {
    const watched = this.#watched.get(taskId) ?? { viewers: new Set(), end: () => {} };
    this.#watched.set(taskId, watched);
    watched.viewers.add(viewer);
    if (!this.#gone.has(viewer)) {
      this.#gone.add(viewer);
      viewer.onGone(() => {
        for (const one of [...this.#watched.keys()]) this.unwatch(one, viewer);
      });
    }
    this.follow(taskId);
    // A page that stands still makes no new picture for it.
    if (watched.last) void viewer.show(watched.last);
  }

  unwatch(taskId: string, viewer: BrowserViewer): void {
    const watched = this.#watched.get(taskId);
    watched?.viewers.delete(viewer);
    if (watched?.viewers.size !== 0) return;
    watched.end();
    this.#watched.delete(taskId);
  }

  /** The task's browser may show another page now, or none. */
  follow(taskId: string): void {
    const watched = this.#watched.get(taskId);
    const page = this.#browsers.current(taskId)?.selected;
    if (!watched || watched.page === page) return;
    watched.end();
    watched.page = page;
    watched.last = undefined;
    watched.end = page?.page.watch((picture) => this.#show(taskId, watched, page, picture)) ?? (() => {});
  }

  /** Settles once the windows have it, and only then the next picture is made. */
  async #show(
    taskId: string,
    watched: Watched,
    page: OpenPage,
    {
      jpeg: picture,
      width,
      height,
    }: { readonly jpeg: string; readonly width: number; readonly height: number },
  ): Promise<void> {
    if (watched.page !== page) return;
    const frame = { taskId, picture, width, height };
    watched.last = frame;
    const shown = [...watched.viewers].map((viewer) => viewer.show(frame));
    await settledWithin(Promise.allSettled(shown), SLOW_VIEWER_MS);
  }
}
