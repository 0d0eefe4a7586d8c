import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { homedir } from 'node:os';
import { delimiter, isAbsolute, resolve } from 'node:path';
import type { Readable } from 'node:stream';
import type { JSONRPCMessage, Transport } from '@modelcontextprotocol/client';
import {
  integrationMcpProgramEnded,
  integrationMcpProgramLeft,
  integrationMcpProgramMissing,
} from '../../../shared/i18n/messages.ts';
import { readLines } from '../../common/lineReader.ts';
import { redactSecretWords } from '../../common/secretWords.ts';
import { settledWithin } from '../../common/settledWithin.ts';
import type { AgentProgram, AgentPrograms } from '../../processes/agentPrograms.ts';
import { bareEnv } from '../../processes/bareEnv.ts';
import { isProgram, programIn } from '../../processes/findProgram.ts';
import { type ChildEnvironment, hostEnv } from '../../processes/hostEnv.ts';
import { mcpLibrary } from '../signIn/mcpLibrary.ts';
import { connectMcp, type McpConnection, type McpHearing } from './mcpConnection.ts';
import { McpError } from './mcpFailure.ts';
import type { McpProgramRuns } from './mcpRuns.ts';

/** Where programs find the person's files and each other. What else the app has in its environment leads to sign-ins. */
const AROUND = /^(?:HOME|USER|LOGNAME|SHELL|USERPROFILE|USERNAME|APPDATA|LOCALAPPDATA|PATHEXT|COMSPEC)$/i;
/** How long a server may take to end by itself once nobody speaks with it. */
const LEAVE_MS = 2_000;
/** It may have to be fetched first. */
const START_LIMIT_MS = 3 * 60_000;
const MESSAGE_MAX_CHARACTERS = 64 * 1024 * 1024;
const MESSAGE_BEGINS = /^\s*[{[]/;
const LAST_WORDS_MAX = 300;
/** How long the last words of a program that ended may take. */
const LAST_WORDS_MS = 500;

/** Why a program can't be spoken with, as a whole sentence for the captain. */
export class McpConnectError extends McpError {
  constructor(message: string) {
    super('unreachable', message);
  }
}

/** A server that runs as a program of this computer, spoken with over its input and output. It ends with the app. */
export class McpProgram implements Transport {
  readonly #runs: McpProgramRuns;
  readonly #owner: string;
  readonly #programs: Pick<AgentPrograms, 'begin' | 'isClosing'>;
  #program: AgentProgram | undefined;
  #child: ChildProcess | undefined;
  #isClosed = false;
  /** Nobody answers there any more. */
  hasEnded = false;
  /** The question for its revision, until it is answered. */
  #probe: unknown;
  /** What it said last of its own troubles. */
  lastWords = '';
  onclose?: () => void;
  onerror?: (error: Error) => void;
  onmessage?: (message: JSONRPCMessage) => void;

  constructor(runs: McpProgramRuns, owner: string, programs: Pick<AgentPrograms, 'begin' | 'isClosing'>) {
    this.#runs = runs;
    this.#owner = owner;
    this.#programs = programs;
  }

  /** The client takes whatever has these two for a program, whose silence says that it is older. */
  get pid(): number | undefined {
    return this.#child?.pid;
  }

  get stderr(): Readable | null {
    return this.#child?.stderr ?? null;
  }

  /** Some older servers say nothing to what they don't know. */
  get ignoresProbe(): boolean {
    return this.#probe !== undefined;
  }

  async start(): Promise<void> {
    const { command } = this.#runs;
    const args = this.#runs.args.map(fromHome);
    const env = Object.fromEntries(
      Object.entries(this.#runs.env).map(([name, value]) => [name, fromHome(value)]),
    );
    const around = environment();
    const file = programOf(command, around.PATH ?? '');
    if (file === undefined) throw new McpConnectError(integrationMcpProgramMissing({ program: command }));
    const { deserializeMessage } = await mcpLibrary();
    const program = await this.#programs.begin(this.#owner);
    if (this.#isClosed || this.#programs.isClosing) throw new McpConnectError('The app is closing.');
    const child = started(file, args, { ...around, ...env, ...program.env });
    this.#program = program;
    this.#child = child;
    const over = () => void this.#left(child, program);
    child.on('error', over);
    child.once('exit', over);
    // Nobody reads there any more.
    child.stdin?.on('error', over);
    if (child.stdout) {
      readLines(
        child.stdout,
        (line) => {
          // Some print words of their own between the messages, and some without end.
          if (!MESSAGE_BEGINS.test(line)) return;
          try {
            const message = deserializeMessage(line);
            if ('id' in message && message.id === this.#probe) this.#probe = undefined;
            this.onmessage?.(message);
          } catch {
            // It only looked like one.
          }
        },
        MESSAGE_MAX_CHARACTERS,
      );
    }
    if (child.stderr) {
      readLines(
        child.stderr,
        (line) => {
          const words = redactSecretWords(line.trim()).slice(0, LAST_WORDS_MAX);
          // What follows a failure are places in its code.
          if (words !== '' && !/error/i.test(this.lastWords)) this.lastWords = words;
        },
        LAST_WORDS_MAX,
      );
    }
    if (child.pid === undefined)
      throw new McpConnectError(integrationMcpProgramMissing({ program: command }));
    program.started(child);
  }

  async send(message: JSONRPCMessage): Promise<void> {
    const { serializeMessage } = await mcpLibrary();
    const input = this.#child?.stdin;
    if (!input?.writable) throw new McpError('unreachable', 'The program has ended.');
    if ('id' in message && 'method' in message && message.method === 'server/discover') {
      this.#probe = message.id;
    }
    if (input.write(serializeMessage(message))) return;
    // Whoever waits for an answer hears it when the program ends.
    await Promise.race([once(input, 'drain'), once(input, 'close')]).catch(() => {});
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    const child = this.#child;
    if (child?.pid !== undefined && child.exitCode === null && child.signalCode === null) {
      const exited = once(child, 'exit');
      child.stdin?.end();
      await settledWithin(exited, LEAVE_MS);
    }
    // Starters such as npx leave what they started.
    if (child) await this.#program?.endAll(child);
    this.#ended();
  }

  /** It went by itself. What it said of that may still be on its way, and what it started is still there. */
  async #left(child: ChildProcess, program: AgentProgram): Promise<void> {
    if (this.#isClosed) return;
    this.#isClosed = true;
    const saidAll = once(child, 'close').catch(() => {});
    if (child.pid !== undefined) await settledWithin(saidAll, LAST_WORDS_MS);
    this.#ended();
    if (child.pid === undefined) return;
    await program.endAll(child).catch((error: unknown) => {
      console.error('[integrations] What an MCP server left running could not be ended:', error);
    });
  }

  #ended(): void {
    if (this.hasEnded) return;
    this.hasEnded = true;
    this.onclose?.();
  }
}

/**
 * Starts a server and connects to it. One that ends when it is asked for its revision speaks an older one, and is started
 * again without that question. Whoever ends or says nothing isn't asked the next time.
 */
export async function connectMcpProgram(
  start: () => McpProgram,
  {
    endsAtProbe,
    ...how
  }: {
    readonly hearing: McpHearing;
    readonly endsAtProbe: boolean;
    readonly signal?: AbortSignal | undefined;
  },
): Promise<{ readonly connection: McpConnection; readonly endsAtProbe: boolean }> {
  const legacy = { kind: 'legacy' } as const;
  const program = start();
  try {
    const prior = endsAtProbe ? legacy : undefined;
    const connection = await connectMcp(program, { ...how, limitMs: START_LIMIT_MS, prior });
    return { connection, endsAtProbe: endsAtProbe || program.ignoresProbe };
  } catch (error) {
    if (!(error instanceof McpError)) throw error;
    if (error.kind !== 'era' || endsAtProbe) throw withLastWords(error, program);
  }
  const again = start();
  try {
    return {
      connection: await connectMcp(again, { ...how, limitMs: START_LIMIT_MS, prior: legacy }),
      endsAtProbe: true,
    };
  } catch (error) {
    throw withLastWords(error, again);
  }
}

function withLastWords(error: unknown, { lastWords, hasEnded }: McpProgram): unknown {
  if (!(error instanceof McpError) || error instanceof McpConnectError || error.kind === 'refused')
    return error;
  if (lastWords !== '') return new McpConnectError(integrationMcpProgramEnded({ words: lastWords }));
  return hasEnded ? new McpConnectError(integrationMcpProgramLeft()) : error;
}

function environment(): ChildEnvironment {
  const host = hostEnv();
  const around = Object.entries(host).filter(([name]) => AROUND.test(name));
  return { ...bareEnv(), ...Object.fromEntries(around), PATH: host.PATH ?? '' };
}

/** A command with a slash is a path; any other is looked for where the person's own terminal finds it. */
function programOf(command: string, searchPath: string): string | undefined {
  if (!command.includes('/') && !isAbsolute(command)) return programIn(searchPath.split(delimiter), command);
  const path = resolve(homedir(), fromHome(command));
  return isProgram(path) ? path : undefined;
}

/** A path as a terminal takes it. */
function fromHome(word: string): string {
  return word.replace(/^~(?=\/|$)/, () => homedir());
}

function started(file: string, args: readonly string[], env: ChildEnvironment): ChildProcess {
  try {
    return spawn(file, args, {
      ...{ cwd: homedir(), env, stdio: 'pipe', windowsHide: true },
      detached: process.platform !== 'win32',
    });
  } catch {
    // The failure quotes what it refuses, a key too.
    throw new McpConnectError('The program can not be started with these values.');
  }
}
