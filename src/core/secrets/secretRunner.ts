import { type ChildProcess, spawn } from 'node:child_process';
import { constants } from 'node:os';
import type { AgentPrograms } from '../processes/agentPrograms.ts';
import type { ChildEnvironment } from '../processes/hostEnv.ts';
import { UseInvalidatedError } from './secretRequests.ts';

export interface SecretRun {
  /** Whose program it is: it ends with that task. */
  readonly owner: string;
  readonly file: string;
  readonly argv0: string;
  readonly args: readonly string[];
  readonly cwd: string;
  readonly env: ChildEnvironment;
  /** The most that is taken of what it prints; without it, nobody reads a byte. */
  readonly outputBytes?: number;
  readonly limitMs?: number;
}

export interface SecretRunEnd {
  readonly exitCode: number;
  /** Filled with zeros by whoever asked for it. Absent where it held more than was taken. */
  readonly output?: Uint8Array;
  /** It went on past its time, or something that it left behind still held its output. */
  readonly isLate?: boolean;
}

/** A program that was ended by a signal, as shells tell it. */
const SIGNALLED = 128;

/** Runs one program that is given secrets, or that prints them. Nothing that it says gets into an error or a log. */
export async function runWithSecrets(agentPrograms: AgentPrograms, run: SecretRun): Promise<SecretRunEnd> {
  const program = await agentPrograms.begin(run.owner);
  const takes = run.outputBytes !== undefined;
  const child = start(run, { ...run.env, ...program.env });
  const exited = new Promise<number>((resolve, reject) => {
    // The failure quotes the program's environment. One that has no process never began.
    child.on('error', () => child.pid === undefined && reject(new UseInvalidatedError()));
    child.on('exit', (code, signal) => resolve(code ?? SIGNALLED + (signal ? constants.signals[signal] : 0)));
  });
  exited.catch(() => {});
  if (child.pid !== undefined) program.started(child);
  const output = takes && child.stdout ? collect(child, run.outputBytes ?? 0) : undefined;
  const late = Promise.withResolvers<'late'>();
  const timer = run.limitMs === undefined ? undefined : setTimeout(() => late.resolve('late'), run.limitMs);
  try {
    const ended = await Promise.race([Promise.all([exited, output?.closed]), late.promise]);
    if (ended !== 'late') {
      const bytes = output?.bytes();
      return { exitCode: ended[0], ...(bytes && { output: bytes }) };
    }
    output?.clear();
    await program.endAll(child);
    return { exitCode: SIGNALLED + constants.signals.SIGKILL, isLate: true };
  } catch (error) {
    output?.clear();
    throw error;
  } finally {
    clearTimeout(timer);
  }
}

function start({ file, argv0, args, cwd, outputBytes }: SecretRun, env: ChildEnvironment): ChildProcess {
  try {
    return spawn(file, args, {
      ...{ argv0, cwd, env },
      stdio: ['ignore', outputBytes === undefined ? 'ignore' : 'pipe', 'ignore'],
      detached: process.platform !== 'win32',
      windowsHide: true,
    });
  } catch {
    // The failure quotes the value that it refuses.
    throw new UseInvalidatedError();
  }
}

function collect(child: ChildProcess, most: number) {
  const pieces: Buffer[] = [];
  let size = 0;
  const clear = () => {
    for (const piece of pieces.splice(0)) piece.fill(0);
  };
  child.stdout?.on('data', (piece: Buffer) => {
    size += piece.length;
    if (size > most) {
      piece.fill(0);
      clear();
    } else pieces.push(piece);
  });
  const closed = new Promise<void>((resolve) => child.stdout?.on('close', resolve));
  return {
    closed,
    clear,
    bytes: () => {
      if (size > most) return;
      const whole = Buffer.concat(pieces);
      clear();
      return whole;
    },
  };
}
