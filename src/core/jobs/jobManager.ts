import { type ChildProcessByStdio, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { constants } from 'node:os';
import type { Readable } from 'node:stream';
import { StringDecoder } from 'node:string_decoder';
import { afterLastWords } from '../common/lastWords.ts';
import { settledWithin } from '../common/settledWithin.ts';
import { atUtilityQos } from '../common/utilityPriority.ts';
import { type AgentProgram, AgentPrograms } from '../processes/agentPrograms.ts';
import { hostEnv, type TaskShell, withTaskShell } from '../processes/hostEnv.ts';
import { CapturedOutput } from './capturedOutput.ts';
import type { InterruptedJob, JobRows } from './jobRows.ts';

const CLOSING = 'The app is closing, so no command starts any more.';

/** How long a command is waited on before it goes on as a background job. */
export const SYNC_CAP_MS = 3_000;
/** The most characters of output that a job's exit or receipt carries. */
export const JOB_TAIL_CAP = 8_000;
/** A program that a command left behind may hold its output open: what comes later than this is dropped. */
const DRAIN_MS = 200;

export interface RunRequest {
  readonly ownerId: string;
  /** A shell command line. */
  readonly command: string;
  readonly cwd: string;
  readonly shell?: TaskShell;
  /** Makes the command a job at once. */
  readonly background?: boolean;
  /** Ends the command while it is waited on; once it is a job, only its owner's end or the quit does. */
  readonly signal?: AbortSignal;
}

export type RunOutcome =
  | { readonly kind: 'done'; readonly exitCode: number; readonly output: string }
  | { readonly kind: 'job'; readonly jobId: string; readonly outputSoFar: string };

/** Runs a session's shell commands. */
export interface CommandRunner {
  run(request: RunRequest): Promise<RunOutcome>;
}

export interface JobExit {
  readonly ownerId: string;
  readonly jobId: string;
  readonly command: string;
  readonly exitCode: number;
  readonly durationMs: number;
  readonly tail: string;
}

export interface RunningJob {
  readonly jobId: string;
  readonly command: string;
  readonly startedAt: number;
}

export interface JobManagerOptions {
  readonly rows: JobRows;
  /** Called once for each job: the exit is what wakes its owner. */
  readonly onExit: (exit: JobExit) => void;
  /** The host's clock, by which starts and durations are told. */
  readonly now: () => number;
  /** The file for the output of a job that is too long for memory. */
  readonly overflowPath: (jobId: string) => string;
  readonly appendOverflow: (path: string, text: string) => void;
  readonly programs?: Pick<AgentPrograms, 'begin'>;
  /** The shell and what comes before the command line. */
  readonly shell?: readonly [program: string, ...args: readonly string[]];
  readonly capMs?: number;
}

type ReadableChild = ChildProcessByStdio<null, Readable, Readable>;

interface Command {
  readonly id: string;
  readonly program: AgentProgram;
  readonly request: RunRequest;
  readonly startedAt: number;
  readonly child: ReadableChild;
  readonly output: CapturedOutput;
  readonly exited: Promise<number>;
}

/**
 * Runs every shell command of the sessions whose background work is the host's: a command answers with its
 * output, or goes on as a job whose exit wakes its owner.
 */
export class JobManager implements CommandRunner {
  readonly #options: JobManagerOptions;
  readonly #programs: Pick<AgentPrograms, 'begin'>;
  readonly #commands = new Map<string, Command>();
  readonly #jobs = new Set<Command>();
  /** Asked to end: whatever they still take for it, they become no job. */
  readonly #ending = new WeakSet<Command>();
  #stopped = false;

  constructor(options: JobManagerOptions) {
    this.#options = options;
    this.#programs = options.programs ?? new AgentPrograms();
  }

  async run(request: RunRequest): Promise<RunOutcome> {
    const program = await this.#programs.begin(request.ownerId);
    if (this.#stopped) throw new Error(CLOSING);
    request.signal?.throwIfAborted();
    const child = this.#spawn(request, program);
    if (child.pid === undefined) throw await startFailure(child, request.cwd);
    // Nothing is awaited between the start and here: a quit or an interrupt finds every command that runs.
    const command = this.#follow(child, request, program);
    if (request.background) return this.#becomeJob(command);
    const endNow = () => this.#end(command);
    request.signal?.addEventListener('abort', endNow);
    const exitCode = await settledWithin(command.exited, this.#capMs());
    request.signal?.removeEventListener('abort', endNow);
    if (exitCode === undefined && !this.#ending.has(command)) return this.#becomeJob(command);
    return { kind: 'done', exitCode: await command.exited, output: command.output.read() };
  }

  runningJobs(ownerId: string): readonly RunningJob[] {
    return [...this.#jobs].flatMap(({ id: jobId, request, startedAt }) =>
      request.ownerId === ownerId ? { jobId, command: request.command, startedAt } : [],
    );
  }

  /** Ends every command of an owner whose work is over. */
  killForOwner(ownerId: string): void {
    for (const command of this.#commands.values()) {
      if (command.request.ownerId === ownerId) this.#end(command);
    }
  }

  /** The jobs that the previous run left behind, once; those of this run are none of them. */
  reportInterrupted(): readonly InterruptedJob[] {
    return this.#options.rows.takeInterrupted(new Set([...this.#jobs].map(({ id }) => id)));
  }

  /**
   * Ends everything for a quit. The rows of the jobs stay, marked, and their exits wake nobody: the next run
   * reports them.
   */
  async stop(): Promise<void> {
    this.#stopped = true;
    try {
      for (const job of this.#jobs) this.#options.rows.markStoppedByQuit(job.id);
    } finally {
      const running = [...this.#commands.values()];
      for (const command of running) this.#end(command);
      await Promise.all(running.map((command) => command.exited));
    }
  }

  #spawn(request: RunRequest, { env }: AgentProgram): ReadableChild {
    const [program, ...args] = this.#options.shell ?? ['bash', '-c'];
    const launch = atUtilityQos(program, [...args, request.command]);
    return spawn(launch.program, launch.args, {
      cwd: request.cwd,
      env: { ...this.#environment(request), ...env },
      detached: process.platform !== 'win32',
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
    });
  }

  #follow(child: ReadableChild, request: RunRequest, program: AgentProgram): Command {
    const id = randomUUID();
    const output = new CapturedOutput({
      path: () => this.#options.overflowPath(id),
      append: this.#options.appendOverflow,
    });
    const exited = exitOf(child, output);
    const command = { id, program, request, startedAt: this.#options.now(), child, output, exited };
    this.#commands.set(id, command);
    void exited.then(() => this.#commands.delete(id));
    return command;
  }

  /** The command-line tools compare the start with their own wall clock, and answer within the cap. */
  #environment({ shell, background }: RunRequest): NodeJS.ProcessEnv {
    return {
      ...withTaskShell(hostEnv(), shell),
      AMBROVEX_SHELL_STARTED_MS: String(Date.now()),
      AMBROVEX_SHELL_CAP_MS: background ? undefined : String(this.#capMs()),
    };
  }

  #capMs(): number {
    return this.#options.capMs ?? SYNC_CAP_MS;
  }

  #becomeJob(command: Command): RunOutcome {
    const { id, request, startedAt, output } = command;
    try {
      this.#options.rows.add({ id, ownerId: request.ownerId, command: request.command, startedAt });
    } catch (error) {
      // Nobody would know of it after a crash, and its owner is told that it failed.
      this.#end(command);
      throw error;
    }
    this.#jobs.add(command);
    void command.exited.then((exitCode) => this.#jobExited(command, exitCode));
    return { kind: 'job', jobId: id, outputSoFar: output.read(JOB_TAIL_CAP) };
  }

  #jobExited(job: Command, exitCode: number): void {
    this.#jobs.delete(job);
    if (this.#stopped) return;
    const { id, request, startedAt, output } = job;
    // An owner that is never woken would wait for ever. What ends in between is reported once more by the next start.
    this.#options.onExit({
      ownerId: request.ownerId,
      jobId: id,
      command: request.command,
      exitCode,
      durationMs: this.#options.now() - startedAt,
      tail: output.read(JOB_TAIL_CAP),
    });
    try {
      this.#options.rows.remove(id);
    } catch (error) {
      console.error('[jobs] The end of a job could not be saved:', error);
    }
  }

  /** Ends the command with all it started. */
  #end(command: Command): void {
    this.#ending.add(command);
    void command.program.endAll(command.child);
  }
}

/** A folder that is gone reads like a missing shell, so the failure names the folder. */
async function startFailure(child: ReadableChild, cwd: string): Promise<Error> {
  const [cause] = await once(child, 'error');
  return new Error(`No command could be started in ${cwd}`, { cause });
}

/** The exit code, as a shell tells it for a program that a signal ended, once the output is read. */
async function exitOf(child: ReadableChild, output: CapturedOutput): Promise<number> {
  const stopReading = [child.stdout, child.stderr].map((stream) =>
    readText(stream, (text) => output.append(text)),
  );
  const { code, signal } = await afterLastWords(child, DRAIN_MS);
  for (const stop of stopReading) stop();
  return code ?? 128 + (signal === null ? 0 : constants.signals[signal]);
}

/** Decodes a stream as one text, so that a character that lies across two pieces stays whole. */
function readText(stream: Readable, onText: (text: string) => void): () => void {
  const decoder = new StringDecoder('utf8');
  const read = (chunk: Buffer) => onText(decoder.write(chunk));
  stream.on('data', read);
  return () => {
    stream.off('data', read);
    stream.resume();
    onText(decoder.end());
  };
}
