import type { CrashDetail, WebWindow } from './webview/webview.ts';

const RECOVERY_WINDOW_MS = 60_000;
const FAULTS: ReadonlySet<CrashDetail['reason']> = new Set(['crashed', 'out-of-memory', 'abnormal-exit']);

/** Loads a window's page again after its process crashed, once a minute at most: a page that crashes at once stays. */
export function followRendererRecovery(
  window: Pick<WebWindow, 'on' | 'closed' | 'reload'>,
  now: () => number = () => performance.now(),
): void {
  let last = Number.NEGATIVE_INFINITY;
  window.on('crashed', ({ reason }) => {
    if (!FAULTS.has(reason) || window.closed) return;
    const crashedAt = now();
    if (crashedAt - last < RECOVERY_WINDOW_MS) {
      console.error('Renderer recovery stopped: another crash within one minute.');
      return;
    }
    last = crashedAt;
    setImmediate(() => {
      if (window.closed) return;
      window
        .reload()
        .catch((error) => console.error('[ambrovex] the page could not be loaded again:', error));
    });
  });
}
