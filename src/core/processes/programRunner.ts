import { type ChildProcess, spawn } from 'node:child_process';
import type { Readable } from 'node:stream';
import { errorWords } from '../../shared/common/errorWords.ts';
import { errorCode } from '../common/errorCode.ts';
import { endProcessTree } from '../common/processTree.ts';
import type { ProgramAnswer, ProgramLimit, ProgramRun } from './runProgram.ts';

/** How long a program that is asked to end has for it, so that it can take away its locks. */
const END_GRACE_MS = 2_000;
/** How long output may still come behind the exit: something that the program left running can hold it open. */
const LAST_WORDS_MS = 200;

/** What the runner is asked: to run a program or, without one, to call the run off. */
export interface ProgramOrder {
  readonly id: number;
  readonly run?: Omit<ProgramRun, 'signal'> & { readonly outputLimit: number };
}

/** What the runner tells of a run: the program's number once it runs, then how it ended. */
export type ProgramNews = { readonly id: number } & (
  | { readonly pid: number | undefined }
  | { readonly end: ProgramEnd }
);

/** The answer, or why there is none. */
export type ProgramEnd = ProgramAnswer | ProgramLimit | 'called-off' | ProgramFailure;

/** An error without what is lost on its way out of a process. */
export interface ProgramFailure {
  readonly failure: string;
  readonly errorCode: unknown;
}

const calledOff = new Map<number, () => void>();

// The core needs it until its own end, whatever the terminal or the system's end of all programs sends to both.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => {});
process.on('disconnect', () => process.exit());

process.on('message', async ({ id, run }: ProgramOrder) => {
  if (run === undefined) return calledOff.get(id)?.();
  const say = (news: ProgramNews) => process.send?.(news, () => {});
  const end = await runToEnd(id, run, (pid) => say({ id, pid })).catch((error: unknown) => ({
    failure: errorWords(error),
    errorCode: errorCode(error),
  }));
  calledOff.delete(id);
  say({ id, end });
});

async function runToEnd(
  id: number,
  run: NonNullable<ProgramOrder['run']>,
  onStart: (pid: number | undefined) => void,
): Promise<ProgramEnd> {
  const child = spawn(run.program, run.args, {
    env: run.env,
    cwd: run.cwd,
    // A group of its own can be ended whole, and has no terminal to ask a question on.
    detached: process.platform !== 'win32',
    windowsHide: true,
  });
  onStart(child.pid);
  let stopped: ProgramLimit | 'called-off' | undefined;
  const stop = (reason: ProgramLimit | 'called-off') => {
    if (stopped !== undefined) return;
    stopped = reason;
    endGroup(child);
  };
  calledOff.set(id, () => stop('called-off'));
  const read = readOutput(child, run.outputLimit, () => stop('output'));
  const limit = run.limitMs === undefined ? undefined : setTimeout(stop, run.limitMs, 'time');
  // One that ends without reading everything tells why by its exit.
  child.stdin?.on('error', () => {});
  child.stdin?.end(run.input);
  try {
    const code = await read.exit;
    if (stopped !== undefined) return stopped;
    if (code === null) throw new Error(`${run.program} was ended by ${child.signalCode}`);
    return { code, stdout: read.text('stdout'), stderr: read.text('stderr') };
  } finally {
    clearTimeout(limit);
  }
}

function endGroup(child: ChildProcess): void {
  endProcessTree(child, 'SIGTERM');
  const force = setTimeout(() => endProcessTree(child, 'SIGKILL'), END_GRACE_MS);
  child.once('exit', () => {
    clearTimeout(force);
    // The program is gone; what it had started may have ignored the polite end.
    endProcessTree(child, 'SIGKILL');
  });
}

interface ReadOutput {
  /** The exit code, or null after a signal, once the output is read; rejects when the program never started. */
  readonly exit: Promise<number | null>;
  text(stream: 'stdout' | 'stderr'): string;
}

function readOutput(child: ChildProcess, limit: number, onTooMuch: () => void): ReadOutput {
  const chunks: Record<'stdout' | 'stderr', Buffer[]> = { stdout: [], stderr: [] };
  let size = 0;
  let news = false;
  const read = (stream: Readable | null, into: Buffer[]) =>
    stream?.on('data', (chunk: Buffer) => {
      news = true;
      size += chunk.length;
      if (size > limit) onTooMuch();
      else into.push(chunk);
    });
  read(child.stdout, chunks.stdout);
  read(child.stderr, chunks.stderr);
  const exit = new Promise<number | null>((resolve, reject) => {
    child.on('error', (error) => child.pid === undefined && reject(error));
    child.on('close', resolve);
    child.on('exit', (code) => {
      const waitForMore = () => {
        news = false;
        // On a busy computer the wait can be over before what lies ready was read, so one more look follows it.
        setTimeout(() => setImmediate(() => (news ? waitForMore() : settle())), LAST_WORDS_MS).unref();
      };
      const settle = () => {
        child.stdout?.destroy();
        child.stderr?.destroy();
        resolve(code);
      };
      waitForMore();
    });
  });
  return { exit, text: (stream) => Buffer.concat(chunks[stream]).toString('utf8') };
}
