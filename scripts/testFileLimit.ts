// Loaded into every process of a test run. The runner limits tests, but would wait forever for a file that leaves
// something open after them or never finishes loading.

import { isMainThread } from 'node:worker_threads';

const FILE_LIMIT_MS = 10 * 60_000;

const [, file] = process.argv;
if (isMainThread && file?.endsWith('.test.ts')) {
  setTimeout(() => {
    const open = process.getActiveResourcesInfo().join(', ') || 'nothing';
    console.error(`${file} has not ended after ${FILE_LIMIT_MS / 60_000} minutes. Still open: ${open}.`);
    process.exit(1);
  }, FILE_LIMIT_MS).unref();
}
