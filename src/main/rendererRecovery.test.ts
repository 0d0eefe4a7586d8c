import assert from 'node:assert/strict';
import { test } from 'node:test';
import { RecordingWebView } from '../../test/standins/recordingWebView.ts';
import { followRendererRecovery } from './rendererRecovery.ts';
import type { CrashDetail } from './webview/webview.ts';

test('a crashed page is loaded again, but not when it crashes at once again', async (t) => {
  const window = await new RecordingWebView().openWindow({ address: 'app-page://window/', title: 'x' });
  let now = 0;
  followRendererRecovery(window, () => now);
  const log = t.mock.method(console, 'error', () => {});
  // An end that is no fault counts for nothing. The crash at 30 000 is refused and does not
  // restart the minute, so at 60 000 the difference to 0 is no longer under 60 000 and the page is
  // loaded again.
  const cases: readonly (readonly [number, CrashDetail['reason'], reloads: number])[] = [
    [0, 'ended', 0],
    [0, 'crashed', 1],
    [30_000, 'crashed', 1],
    [60_000, 'out-of-memory', 2],
    [121_000, 'abnormal-exit', 3],
  ];
  for (const [at, reason, reloads] of cases) {
    now = at;
    const before = window.reloads;
    window.tell('crashed', { reason });
    assert.equal(window.reloads, before, 'never while the crash is being told');
    // The reload itself waits in setImmediate, so one more turn lets it run before the count.
    await new Promise(setImmediate);
    assert.equal(window.reloads, reloads, `${reason} at ${at}`);
  }
  assert.deepEqual(
    log.mock.calls.map(({ arguments: [line] }) => line),
    ['Renderer recovery stopped: another crash within one minute.'],
  );
});
