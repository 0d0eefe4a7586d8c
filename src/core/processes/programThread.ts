import { Worker } from 'node:worker_threads';
import { endProcessTree } from '../common/processTree.ts';
import type { ProgramEnd, ProgramNews, ProgramOrder } from './programRunner.ts';

interface Run {
  readonly end: (end: ProgramEnd) => void;
  pid?: number | undefined;
}

/**
 * The thread that starts programs. To start one holds up whoever does it until the new process has begun, which on a
 * busy computer takes a hundred milliseconds.
 */
class ProgramThread {
  readonly #runs = new Map<number, Run>();
  #asked = 0;
  #worker: Worker | undefined;

  constructor() {
    // The limits of what runs end with this process, and a program that hangs would never end.
    process.on('exit', () => {
      for (const { pid } of this.#runs.values()) endProcessTree({ pid }, 'SIGTERM');
    });
  }

  async run(run: NonNullable<ProgramOrder['run']>, signal: AbortSignal | undefined): Promise<ProgramEnd> {
    const id = ++this.#asked;
    const worker = this.#running();
    const ask = (order: ProgramOrder) => worker.postMessage(order);
    const callOff = () => ask({ id });
    const { promise, resolve } = Promise.withResolvers<ProgramEnd>();
    this.#runs.set(id, { end: resolve });
    worker.ref();
    signal?.addEventListener('abort', callOff);
    try {
      ask({ id, run });
      return await promise;
    } finally {
      signal?.removeEventListener('abort', callOff);
      this.#runs.delete(id);
      if (this.#runs.size === 0) worker.unref();
    }
  }

  #running(): Worker {
    if (this.#worker) return this.#worker;
    const worker = new Worker(new URL('./programRunner.ts', import.meta.url), { execArgv: [], env: {} });
    worker.on('message', (news: ProgramNews) => {
      const run = this.#runs.get(news.id);
      if (run === undefined) return;
      if ('end' in news) run.end(news.end);
      else run.pid = news.pid;
    });
    worker.on('error', (error: Error) => {
      this.#worker = undefined;
      for (const { end } of this.#runs.values()) end({ failure: error.message, errorCode: undefined });
    });
    this.#worker = worker;
    return worker;
  }
}

export const programThread = new ProgramThread();
