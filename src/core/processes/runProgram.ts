import { type ChildProcess, spawn } from 'node:child_process';
import type { Readable } from 'node:stream';
import { endProcessTree } from '../common/processTree.ts';
import type { ChildEnvironment } from './hostEnv.ts';

export interface ProgramRun {
  readonly program: string;
  readonly args: readonly string[];
  /** All that the program finds around it; `hostEnv` is what the person's own commands have. */
  readonly env: ChildEnvironment;
  readonly cwd?: string;
  /** What the program reads; by default nothing. */
  readonly input?: string | Uint8Array;
  /** How long it may take; without a limit, as long as it does. */
  readonly limitMs?: number;
  /** The most bytes of output that are taken from it. */
  readonly outputLimit?: number;
  readonly signal?: AbortSignal;
}

export interface ProgramAnswer {
  readonly code: number;
  readonly stdout: string;
  readonly stderr: string;
}

export const OUTPUT_LIMIT = 64 * 1024 * 1024;
/** How long a program that is asked to end has for it, so that it can take away its locks. */
const END_GRACE_MS = 2_000;
/** How long output may still come behind the exit: something that the program left running can hold it open. */
const LAST_WORDS_MS = 200;

/** A program that was ended because it went past one of its limits. */
export class ProgramLimitError extends Error {
  override readonly name = 'ProgramLimitError';
  readonly limit: 'time' | 'output';

  constructor(program: string, limit: 'time' | 'output') {
    super(`${program} ${limit === 'time' ? 'took too long' : 'printed too much'} and was ended`);
    this.limit = limit;
  }
}

/** A program that ended with a failure of its own. */
export class FailedProgramError extends Error {
  override readonly name = 'FailedProgramError';
  readonly answer: ProgramAnswer;

  /** The first line, and only that, names the command; what follows are the program's own words. */
  constructor(command: readonly string[], answer: ProgramAnswer, words: string = answer.stderr) {
    const [line, ...more] = command.join(' ').split('\n');
    super(`Command failed: ${line}${more.length > 0 ? ' …' : ''}\n${words.trimEnd()}`.trimEnd());
    this.answer = answer;
  }
}

/** An end that was asked for, in the form in which Node.js tells one. */
class AbortError extends Error {
  override readonly name = 'AbortError';
  readonly code = 'ABORT_ERR';

  constructor(signal: AbortSignal) {
    super('The operation was aborted', { cause: signal.reason });
  }
}

/**
 * Runs a program to its end and answers what it said, whatever its exit code. Throws when it can't start, goes past a
 * limit or is ended from outside; by then it is gone, with all that it had started.
 */
export async function runProgram(run: ProgramRun): Promise<ProgramAnswer> {
  const { program, signal, limitMs } = run;
  if (signal?.aborted) throw new AbortError(signal);
  const child = spawn(program, run.args, {
    env: run.env,
    cwd: run.cwd,
    // A group of its own can be ended whole, and has no terminal to ask a question on.
    detached: process.platform !== 'win32',
    windowsHide: true,
  });
  let stopped: Error | undefined;
  const stop = (reason: Error) => {
    if (stopped !== undefined) return;
    stopped = reason;
    endGroup(child);
  };
  const read = readOutput(child, run.outputLimit ?? OUTPUT_LIMIT, () =>
    stop(new ProgramLimitError(program, 'output')),
  );
  const abort = () => signal && stop(new AbortError(signal));
  const limit =
    limitMs === undefined
      ? undefined
      : setTimeout(() => stop(new ProgramLimitError(program, 'time')), limitMs);
  signal?.addEventListener('abort', abort);
  running.add(child);
  // One that ends without reading everything tells why by its exit.
  child.stdin?.on('error', () => {});
  child.stdin?.end(run.input);
  try {
    const code = await read.exit;
    if (stopped !== undefined) throw stopped;
    if (code === null) throw new Error(`${program} was ended by ${child.signalCode}`);
    return { code, stdout: read.text('stdout'), stderr: read.text('stderr') };
  } finally {
    running.delete(child);
    clearTimeout(limit);
    signal?.removeEventListener('abort', abort);
  }
}

/** What a program printed; throws `FailedProgramError` when it says by its exit that it failed. */
export async function outputOf(run: ProgramRun): Promise<string> {
  const answer = await runProgram(run);
  if (answer.code !== 0) throw new FailedProgramError([run.program, ...run.args], answer);
  return answer.stdout;
}

const running = new Set<ChildProcess>();
// Their limits end with this process, and one that hangs would never end.
process.on('exit', () => {
  for (const child of running) endProcessTree(child, 'SIGTERM');
});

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
