import { Worker } from 'node:worker_threads';
import { keptCode } from './keptCode.ts';
import { QueueOfOne } from './queueOfOne.ts';

/** A check that takes longer, or more memory, was made for that. */
const CHECK_LIMIT_MS = 5_000;
const MEMORY_MB = 256;

/** A JSON Schema that somebody else wrote and, where one is to be judged by it, a value. */
export interface SchemaOrder {
  readonly schema: Readonly<Record<string, unknown>>;
  readonly value?: unknown;
}

/** The first thing of a value that doesn't fit, in the words of JSON Schema. */
export interface SchemaMisfit {
  /** Such as "/steps/1"; empty for the whole value. */
  readonly place: string;
  readonly keyword: string;
  readonly params: Readonly<Record<string, unknown>>;
  readonly message: string;
}

export type SchemaVerdict =
  | { readonly kind: 'fits' }
  | { readonly kind: 'misfit'; readonly misfit: SchemaMisfit }
  /** Nothing can be judged by the schema. */
  | { readonly kind: 'unusable'; readonly reason: string }
  /** The check was ended before it came to an answer. */
  | { readonly kind: 'endless' };

/** What the thread tells of an order: that it begins with it, then what came of it. */
export type SchemaNews = 'begun' | SchemaVerdict;

/**
 * The thread in which schemas of others are checked, one order after another: a pattern such as `^(a+)+$` takes years
 * over a short text. What it is ended over costs nobody else their answer.
 */
export class SchemaThread {
  readonly #limitMs: number;
  readonly #queue = new QueueOfOne();
  #worker: Worker | undefined;

  constructor(limitMs = CHECK_LIMIT_MS) {
    this.#limitMs = limitMs;
  }

  /** Judges the value, or without one the schema alone. */
  judge(order: SchemaOrder): Promise<SchemaVerdict> {
    return this.#queue.run(() => this.#ask(order));
  }

  async #ask(order: SchemaOrder): Promise<SchemaVerdict> {
    const worker = this.#running();
    const { promise, resolve } = Promise.withResolvers<SchemaVerdict>();
    let late: NodeJS.Timeout | undefined;
    const end = () => {
      this.#worker = undefined;
      resolve({ kind: 'endless' });
      void worker.terminate();
    };
    const hear = (news: SchemaNews) => {
      if (news === 'begun') late = setTimeout(end, this.#limitMs);
      else resolve(news);
    };
    worker.on('message', hear).once('exit', end).ref();
    try {
      worker.postMessage(order);
      return await promise;
    } finally {
      clearTimeout(late);
      worker.off('message', hear).off('exit', end).unref();
    }
  }

  #running(): Worker {
    if (this.#worker) return this.#worker;
    const worker = new Worker(new URL('./schemaJudge.ts', import.meta.url), {
      execArgv: [],
      env: keptCode(),
      resourceLimits: { maxOldGenerationSizeMb: MEMORY_MB },
    });
    // Its exit follows, and says all that matters.
    worker.on('error', (error) => console.error('[schemas] A check failed:', error));
    this.#worker = worker;
    return worker;
  }
}

export const schemaThread = new SchemaThread();
