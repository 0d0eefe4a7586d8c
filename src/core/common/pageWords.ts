import { Worker } from 'node:worker_threads';
import { keptCode } from '../common/keptCode.ts';

/** A page that takes longer to read, or more memory, was made for that. */
const READ_LIMIT_MS = 10_000;
const MEMORY_MB = 256;

/** The words of an HTML page, read beside the app's own thread: a page can be made to take for ever. */
export function wordsOfPage(html: string, address: string): Promise<string> {
  const worker = new Worker(new URL('./pageWordsThread.ts', import.meta.url), {
    workerData: { html, address },
    resourceLimits: { maxOldGenerationSizeMb: MEMORY_MB },
    env: keptCode(),
  });
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  const late = setTimeout(() => reject(new Error('The page takes too long to read.')), READ_LIMIT_MS);
  worker.once('message', resolve);
  worker.once('error', (error) => reject(new Error('The page can not be read.', { cause: error })));
  return promise.finally(() => {
    clearTimeout(late);
    void worker.terminate();
  });
}
