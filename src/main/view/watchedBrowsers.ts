/*
 * Keeps a set of windows for each watched task, so that pictures from the home reach the right
 * windows and the home is told to stop only when a task's last window leaves. Requests come in
 * through asked and go out through the function given to the constructor; pictures come back
 * through show. A task has an entry only while its set holds a window, which show and again both
 * rely on.
 */
import type { BrowserViewer } from '../../core/actor.ts';
import { OK } from '../../core/dispatcher/handlers.ts';
import {
  type CoreInvokeChannel,
  type InvokeResponse,
  type PushPayload,
  parseInvokeRequest,
} from '../../shared/ipc.ts';

type AskHome = (channel: CoreInvokeChannel, args: readonly unknown[]) => Promise<unknown>;

/** Which window watches which task's browser. To the home, all windows of this program are one. */
export class WatchedBrowsers {
  readonly #ask: AskHome;
  readonly #watched = new Map<string, Set<BrowserViewer>>();
  readonly #followed = new WeakSet<BrowserViewer>();

  constructor(ask: AskHome) {
    this.#ask = ask;
  }

  /** Answers a window's request about watching; nothing where it asks for something else. */
  asked(
    channel: CoreInvokeChannel,
    args: readonly unknown[],
    viewer: BrowserViewer | undefined,
  ): Promise<unknown> | undefined {
    // Without a viewer there is no window to show pictures to, so the request is left for the
    // caller to pass on.
    if (viewer && channel === 'amx:browser:watch') {
      return this.watch(...parseInvokeRequest(channel, args), viewer);
    }
    if (viewer && channel === 'amx:browser:unwatch') {
      return this.unwatch(...parseInvokeRequest(channel, args), viewer).then(() => OK);
    }
    return undefined;
  }

  async watch(taskId: string, viewer: BrowserViewer): Promise<InvokeResponse<'amx:browser:watch'>> {
    const viewers = this.#watched.get(taskId) ?? new Set();
    // Recorded before the home is asked, so a picture that arrives ahead of the answer is shown,
    // and a request that fails is made again by again().
    this.#watched.set(taskId, viewers.add(viewer));
    // A window may watch several tasks or the same one twice, but its end is listened for once,
    // and then covers whatever it watches at that time.
    if (!this.#followed.has(viewer)) {
      this.#followed.add(viewer);
      viewer.onGone(() => {
        for (const one of [...this.#watched.keys()]) this.unwatch(one, viewer).catch(() => {});
      });
    }
    return (await this.#ask('amx:browser:watch', [taskId])) as InvokeResponse<'amx:browser:watch'>;
  }

  async unwatch(taskId: string, viewer: BrowserViewer): Promise<void> {
    const viewers = this.#watched.get(taskId);
    // A window that wasn't watching ends here too, so a repeated unwatch doesn't reach the home.
    if (!viewers?.delete(viewer) || viewers.size > 0) return;
    this.#watched.delete(taskId);
    await this.#ask('amx:browser:unwatch', [taskId]);
  }

  show(frame: PushPayload<'amx:browser:frame'>): void {
    for (const viewer of this.#watched.get(frame.taskId) ?? []) void viewer.show(frame);
  }

  /** The home forgets who watched when the line breaks. */
  again(): void {
    for (const taskId of this.#watched.keys()) this.#ask('amx:browser:watch', [taskId]).catch(() => {});
  }
}
