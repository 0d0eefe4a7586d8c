// Starts the program as a person does, but for one thing: its web view tells when the window's page was first painted.

import { registerHooks } from 'node:module';

const OBSERVED = import.meta.resolve('./observedWebView.mjs');

registerHooks({
  resolve(specifier, context, next) {
    const found = next(specifier, context);
    const isObserved = found.url.endsWith('/webview/chromium/webView.ts') && context.parentURL !== OBSERVED;
    return isObserved ? { url: OBSERVED, format: 'module', shortCircuit: true } : found;
  },
});
await import('../../../src/main/start.mjs');
