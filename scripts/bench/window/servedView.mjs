import { statSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { WINDOW_SCRIPT } from '../../../src/main/pageFiles.ts';
import { ChromiumWebView } from '../../../src/main/webview/chromium/webView.ts';
import { files } from './observe.mjs';

export { ChromiumWebView };

/** Asks for the page's script as soon as it can be served, and tells how many bytes of modules that took. */
ChromiumWebView.prototype.serveAddresses = async (serve) => {
  await serve({ address: WINDOW_SCRIPT, method: 'GET', headers: {} });
  const size = [...files].reduce((sum, file) => sum + statSync(fileURLToPath(file)).size, 0);
  console.log(JSON.stringify([process.pid, size]));
};
