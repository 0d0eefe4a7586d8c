// Goes before the program with --import: its web view is then one that tells of itself, and else all is as a person
// starts it. The variable names which one, since what a person types has no place for it.

import module from 'node:module';

const OBSERVED = import.meta.resolve(`./${process.env.AMBROVEX_BENCH_VIEW}.mjs`);

/** Of every module that this process has asked for. */
export const files = new Set();

// npm may run on an older Node.js, which can't be observed and has nothing to tell.
module.registerHooks?.({
  resolve(specifier, context, next) {
    const found = next(specifier, context);
    const isView = found.url.endsWith('/webview/chromium/webView.ts') && context.parentURL !== OBSERVED;
    if (found.url.startsWith('file:')) files.add(found.url);
    return isView ? { url: OBSERVED, format: 'module', shortCircuit: true } : found;
  },
});
