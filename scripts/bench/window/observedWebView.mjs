/*
 * Changes the web view's class so that a window, once its document is there, prints when its first
 * frame was painted. The class is exported again under its own name, so it can stand in for the
 * real module.
 */
import { ChromiumWebView } from '../../../src/main/webview/chromium/webView.ts';

export { ChromiumWebView };

const FIRST_PAINT = `new Promise((resolve) => new PerformanceObserver((list) =>
  resolve(performance.timeOrigin + list.getEntries()[0].startTime)).observe({ type: 'paint', buffered: true }))`;

const { openWindow } = ChromiumWebView.prototype;

/** Prints the time of the first frame, by the clock of the system. */
ChromiumWebView.prototype.openWindow = async function (options) {
  const window = await openWindow.call(this, options);
  window.on('document', async () => {
    const { Person } = await import('../../../test/standins/person.ts');
    console.log(await new Person(window).read(FIRST_PAINT));
  });
  return window;
};
