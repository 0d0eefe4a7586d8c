/*
 * Hands programs to one child process that starts them, and turns its messages back into promises.
 * Each run gets a number, is entered in a shared map and is sent off; the child answers under that
 * number with the program's process number and then its end, which settles the promise. The child
 * is forked at the first run, and anew at the next run after it was lost.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { keptCode } from '../common/keptCode.ts';
import { endProcessTree } from '../common/processTree.ts';
import type { ProgramEnd, ProgramNews, ProgramOrder } from './programRunner.ts';

interface Run {
  readonly end: (end: ProgramEnd) => void;
  pid?: number | undefined;
}

/**
 * The small process that starts programs. A new process begins as a copy of whoever starts it, which for the core takes
 * many times as long, and holds it up meanwhile.
 */
class ProgramStarter {
  readonly #runs = new Map<number, Run>();
  #asked = 0;
  #runner: ChildProcess | undefined;

  constructor() {
    // The limits of what runs end with this process, and a program that hangs would never end.
    process.on('exit', () => {
      for (const { pid } of this.#runs.values()) endProcessTree({ pid }, 'SIGTERM');
    });
  }

  async run(run: NonNullable<ProgramOrder['run']>, signal: AbortSignal | undefined): Promise<ProgramEnd> {
    const id = ++this.#asked;
    const runner = this.#running();
    const ask = (order: ProgramOrder) => void runner.send(order, () => {});
    // This only asks: the promise stays open until the child tells how the run ended.
    const callOff = () => ask({ id });
    const { promise, resolve } = Promise.withResolvers<ProgramEnd>();
    this.#runs.set(id, { end: resolve });
    // The child and its channel don't keep this process alive by themselves, so the channel must
    // do so while a run is awaited.
    runner.channel?.ref();
    signal?.addEventListener('abort', callOff);
    try {
      ask({ id, run });
      return await promise;
    } finally {
      signal?.removeEventListener('abort', callOff);
      this.#runs.delete(id);
      if (this.#runs.size === 0) runner.channel?.unref();
    }
  }

  #running(): ChildProcess {
    if (this.#runner) return this.#runner;
    // Advanced serialization carries binary input over as bytes, and the empty `execArgv` keeps
    // this process's own Node.js flags from the child.
    const runner = fork(fileURLToPath(new URL('./programRunner.ts', import.meta.url)), {
      env: keptCode(),
      execArgv: [],
      serialization: 'advanced',
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    });
    runner.unref();
    runner.on('message', (news: ProgramNews) => {
      const run = this.#runs.get(news.id);
      if (run === undefined) return;
      if ('end' in news) run.end(news.end);
      else run.pid = news.pid;
    });
    const gone = (failure: string) => {
      // Both 'error' and 'exit' can come for one child; the second must not fail runs that a newer
      // child has taken on.
      if (this.#runner !== runner) return;
      this.#runner = undefined;
      for (const { end, pid } of this.#runs.values()) {
        // Programs have their own group outside Windows and can outlive the child that watched
        // their limits, so they are ended here.
        endProcessTree({ pid }, 'SIGTERM');
        end({ failure, errorCode: undefined });
      }
    };
    runner.on('error', (error) => gone(error.message));
    runner.on('exit', () => gone('The process that starts programs has ended'));
    this.#runner = runner;
    return runner;
  }
}

export const programStarter = new ProgramStarter();
