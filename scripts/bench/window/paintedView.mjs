import { ChromiumWebView } from '../../../src/main/webview/chromium/webView.ts';

export { ChromiumWebView };

/** When the page drew its first frame and its first content, by the clock of the system. */
const PAINTS = `new Promise((resolve) => new PerformanceObserver(() => {
  const paints = performance.getEntriesByType('paint').map(({ startTime }) => performance.timeOrigin + startTime);
  if (paints.length === 2) resolve(paints);
}).observe({ type: 'paint', buffered: true }))`;

const { openWindow } = ChromiumWebView.prototype;

ChromiumWebView.prototype.openWindow = async function (options) {
  const window = await openWindow.call(this, options);
  window.on('document', async () => {
    const { Person } = await import('../../../test/standins/person.ts');
    console.log(JSON.stringify([process.pid, ...Object(await new Person(window).read(PAINTS))]));
  });
  return window;
};
