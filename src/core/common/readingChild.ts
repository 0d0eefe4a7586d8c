import type { z } from 'zod';
import type { HostChildProcess, HostChildSpawner } from '../host.ts';

/** What a reading child is sent: the file to open, once and first, then one query at a time. */
export type ReadingChildRequest<Query> =
  | { readonly type: 'open'; readonly path: string }
  | { readonly type: 'query'; readonly id: number; readonly request: Query };

/** What it says: how opening the file went, then the answer to each query or why there is none. */
export type ReadingChildAnswer<Answer> =
  | { readonly type: 'ready' }
  | { readonly type: 'failed'; readonly message: string }
  | { readonly type: 'answer'; readonly id: number; readonly answer: Answer }
  | { readonly type: 'error'; readonly id: number; readonly message: string };

/** How long a child may take to start and open the file, and how long one answer may take. */
export interface ReadingTimeouts {
  readonly openMs: number;
  readonly answerMs: number;
}

export interface ReadingChildOptions {
  /** Nothing on a host that starts no such child: every read is then refused. */
  readonly spawner: HostChildSpawner | undefined;
  readonly path: string;
  /** How the child is called in the errors of its readers, such as "The record reader". */
  readonly name: string;
  readonly timeouts: ReadingTimeouts;
}

interface Read {
  readonly request: unknown;
  readonly settle: (answer: unknown) => void;
  readonly reject: (error: Error) => void;
}

/**
 * Reads a database file in a process of its own, which starts with the first read. A query can't be stopped from
 * within: one that takes too long ends the child, and a fresh one goes on with the reads that wait.
 */
export class ReadingChild {
  readonly #options: ReadingChildOptions;
  #waiting: Read[] = [];
  #running: Read | undefined;
  #asked = 0;
  #child: HostChildProcess | undefined;
  #ready = false;
  #limit: NodeJS.Timeout | undefined;
  #disposed = false;

  constructor(options: ReadingChildOptions) {
    this.#options = options;
  }

  /** Nothing while no child runs. */
  get pid(): number | undefined {
    return this.#child?.pid;
  }

  ask<Answer>(request: unknown, answerSchema: z.ZodType<Answer>): Promise<Answer> {
    if (this.#disposed || this.#options.spawner === undefined) {
      return Promise.reject(new Error(`${this.#options.name} is unavailable.`));
    }
    return new Promise((resolve, reject) => {
      const settle = (answer: unknown) => {
        const read = answerSchema.safeParse(answer);
        if (read.success) resolve(read.data);
        else reject(read.error);
      };
      this.#waiting.push({ request, settle, reject });
      this.#next();
    });
  }

  dispose(): void {
    this.#disposed = true;
    const pending = [...(this.#running ? [this.#running] : []), ...this.#waiting];
    this.#running = undefined;
    this.#waiting = [];
    this.#endChild();
    for (const read of pending) read.reject(new Error(`${this.#options.name} was shut down.`));
  }

  #next(): void {
    if (this.#running !== undefined || this.#waiting.length === 0) return;
    if (this.#child !== undefined) {
      if (this.#ready) this.#send(this.#child);
    } else if (this.#options.spawner !== undefined) {
      this.#start(this.#options.spawner.spawn());
    }
  }

  #start(child: HostChildProcess): void {
    const { path, timeouts, name } = this.#options;
    this.#child = child;
    child.onMessage((message) => {
      if (child === this.#child && isAnswer(message)) this.#hear(message);
    });
    child.onOutput?.((line) => console.error(`[reads] ${line}`));
    child.onExit(() => {
      if (child === this.#child) this.#lose(`${name} stopped.`);
    });
    this.#allow(timeouts.openMs, `${name} did not start in time.`);
    child.postMessage({ type: 'open', path } satisfies ReadingChildRequest<never>);
  }

  #send(child: HostChildProcess): void {
    this.#running = this.#waiting.shift();
    this.#asked += 1;
    const { timeouts, name } = this.#options;
    this.#allow(timeouts.answerMs, `${name} did not answer in time.`);
    const request = this.#running?.request;
    child.postMessage({ type: 'query', id: this.#asked, request } satisfies ReadingChildRequest<unknown>);
  }

  #hear(message: ReadingChildAnswer<unknown>): void {
    if (message.type === 'ready') {
      this.#ready = true;
      clearTimeout(this.#limit);
    } else if (message.type === 'failed') {
      this.#lose(message.message);
    } else if (message.id === this.#asked && this.#running !== undefined) {
      const read = this.#running;
      this.#running = undefined;
      clearTimeout(this.#limit);
      if (message.type === 'answer') read.settle(message.answer);
      else read.reject(new Error(message.message));
    }
    this.#next();
  }

  /** The read that ran fails with the child. Where none ran yet, the file can't be read, and all that wait fail. */
  #lose(reason: string): void {
    const failed = this.#running === undefined ? this.#waiting : [this.#running];
    if (this.#running === undefined) this.#waiting = [];
    this.#running = undefined;
    this.#endChild();
    for (const read of failed) read.reject(new Error(reason));
    this.#next();
  }

  #endChild(): void {
    const child = this.#child;
    this.#child = undefined;
    this.#ready = false;
    clearTimeout(this.#limit);
    child?.kill();
  }

  #allow(ms: number, reason: string): void {
    this.#limit = setTimeout(() => this.#lose(reason), ms);
  }
}

/** The child is this very program, so what it says is taken as it declares it. */
function isAnswer(message: unknown): message is ReadingChildAnswer<unknown> {
  return typeof message === 'object' && message !== null && 'type' in message;
}
