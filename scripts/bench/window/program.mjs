// Starts the program as a person does, and prints when its window's page was first painted, by the clock of the system.

import { enableCompileCache } from 'node:module';

enableCompileCache();
const { ChromiumWebView } = await import('../../../src/main/webview/chromium/webView.ts');

const FIRST_PAINT = `new Promise((resolve) => new PerformanceObserver((list) =>
  resolve(performance.timeOrigin + list.getEntries()[0].startTime)).observe({ type: 'paint', buffered: true }))`;

const { openWindow } = ChromiumWebView.prototype;
ChromiumWebView.prototype.openWindow = async function (options) {
  const window = await openWindow.call(this, options);
  window.on('document', async () => {
    const { Person } = await import('../../../src/main/webview/chromium/person.ts');
    const person = new Person(window);
    console.log(await person.read(FIRST_PAINT));
  });
  return window;
};
await import('../../../src/main/start.mjs');
