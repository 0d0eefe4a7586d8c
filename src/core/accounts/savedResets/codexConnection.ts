/*
 * Runs `codex app-server` as a child process and exchanges JSON messages with it, one per line,
 * over stdin and stdout. `startCodex` prepares the home, spawns the process and finishes the
 * handshake before the caller gets the connection. A request waits under its number until a line
 * with that id comes back; lines with a method but no id go to the listeners. The end of the
 * process aborts one shared signal, which rejects whatever still waits, and `close` waits for that
 * same end.
 */
import { spawn } from 'node:child_process';
import { z } from 'zod';
import { readLines } from '../../common/lineReader.ts';
import { orAborted } from '../../common/orAborted.ts';
import { endProcessTree } from '../../common/processTree.ts';
import { hostEnv } from '../../processes/hostEnv.ts';
import { makeCodexHome } from './codexHome.ts';

/** How long Codex may take for one answer, for which it asks its own service. */
const ANSWER_LIMIT_MS = 90_000;

/** By these Codex would be somebody else, or keep its records elsewhere. */
const OTHER_IDENTITIES = [
  'CODEX_ACCESS_TOKEN',
  'CODEX_API_KEY',
  'CODEX_SQLITE_HOME',
  'OPENAI_API_KEY',
] as const;

/** Codex ended, or fell silent, with a request unanswered: nobody knows what became of it. */
export class CodexStoppedError extends Error {
  override readonly name = 'CodexStoppedError';
}

const messageSchema = z.object({
  id: z.union([z.number(), z.string()]).optional(),
  method: z.string().optional(),
  params: z.unknown().optional(),
  result: z.unknown().optional(),
  error: z.object({ message: z.string() }).optional(),
});

/** A running Codex that takes requests. */
export interface CodexConnection {
  request(method: string, params?: object): Promise<unknown>;
  /** Hears each notice of a kind until the answered function is called. */
  hear(method: string, listener: (params: unknown) => void): () => void;
  /** Rejects when Codex ends. */
  readonly stopped: Promise<never>;
  /** Ends Codex; settles once it is gone. */
  close(): Promise<void>;
}

export interface CodexStart {
  readonly executable: string;
  readonly home: string;
  /** The app's own version. */
  readonly version: string;
  /** Ends Codex. */
  readonly signal?: AbortSignal | undefined;
}

export async function startCodex({
  executable,
  home,
  version,
  signal,
}: CodexStart): Promise<CodexConnection> {
  makeCodexHome(home);
  const connection = connect(executable, home, signal);
  try {
    await connection.request('initialize', {
      clientInfo: { name: 'ambrovex', title: 'Ambrovex', version },
    });
    connection.tell('initialized');
    return connection;
  } catch (error) {
    // The caller never gets this connection, so nobody else could end the process after a failed
    // handshake.
    await connection.close();
    throw error;
  }
}

function connect(executable: string, home: string, signal: AbortSignal | undefined) {
  const { ...env }: Record<string, string> = { ...hostEnv(), CODEX_HOME: home };
  for (const name of OTHER_IDENTITIES) delete env[name];
  const codex = spawn(executable, ['app-server'], {
    cwd: home,
    env,
    stdio: ['pipe', 'pipe', 'ignore'],
    detached: process.platform !== 'win32',
    windowsHide: true,
  });
  const stopped = new AbortController();
  const gone = Promise.withResolvers<void>();
  // A program that can't be spawned may emit `error` without `exit`, so both lead here; otherwise
  // `close` could wait forever. A second call changes nothing, as the first reason stays.
  const over = (cause?: unknown) => {
    stopped.abort(new CodexStoppedError('Codex stopped before it answered.', { cause }));
    gone.resolve();
  };
  codex.on('error', over).on('exit', () => over());
  codex.stdin.on('error', () => {
    // It ended before it read everything; its end tells the rest.
  });
  const end = () => endProcessTree(codex, 'SIGKILL');
  signal?.addEventListener('abort', end, { once: true });
  // A signal that was aborted earlier fires no event any more.
  if (signal?.aborted) end();

  const answers = new Map<number, PromiseWithResolvers<unknown>>();
  const listeners = new Set<(method: string, params: unknown) => void>();
  let requests = 0;
  const send = (message: object) => codex.stdin.write(`${JSON.stringify(message)}\n`);
  readLines(codex.stdout, (line) => {
    const message = readMessage(line);
    if (message === undefined) return;
    const { id, method, params, result, error } = message;
    if (method === undefined) {
      // An answer under an unknown id, such as one that comes after its time limit, finds no entry
      // and is dropped.
      const answer = answers.get(Number(id));
      if (error) answer?.reject(new Error(error.message));
      else answer?.resolve(result);
    } else if (id === undefined) {
      // Goes through a copy, so that a listener added meanwhile doesn't hear this notice.
      for (const listener of [...listeners]) listener(method, params);
    } else {
      send({ id, error: { code: -32601, message: 'This client answers no requests.' } });
    }
  });
  const ended = orAborted(new Promise<never>(() => {}), stopped.signal);
  // Keeps an end that nobody listens for from becoming an unhandled rejection; whoever awaits
  // `stopped` still gets it.
  ended.catch(() => {});
  return {
    stopped: ended,
    tell: (method: string) => send({ method }),
    async request(method: string, params?: object): Promise<unknown> {
      stopped.signal.throwIfAborted();
      const id = ++requests;
      const answer = Promise.withResolvers<unknown>();
      answers.set(id, answer);
      // Only this request fails at the limit: Codex runs on, and others keep waiting. `initialize`
      // is number 1, the next request 2, so answers may come in any order.
      const limit = setTimeout(() => {
        answer.reject(new CodexStoppedError('Codex took too long to answer.'));
      }, ANSWER_LIMIT_MS);
      send({ id, method, ...(params && { params }) });
      try {
        return await orAborted(answer.promise, stopped.signal);
      } finally {
        clearTimeout(limit);
        answers.delete(id);
      }
    },
    hear(kind: string, listener: (params: unknown) => void): () => void {
      const hearing = (method: string, params: unknown) => {
        if (method === kind) listener(params);
      };
      listeners.add(hearing);
      return () => listeners.delete(hearing);
    },
    async close(): Promise<void> {
      signal?.removeEventListener('abort', end);
      // Both are null only while it runs: after a kill `exitCode` stays null, but `signalCode`
      // names the signal.
      if (codex.exitCode === null && codex.signalCode === null) end();
      await gone.promise;
    },
  };
}

/**
 * A line that isn't a valid message is skipped, so a request whose answer is garbled waits until
 * its limit.
 */
function readMessage(line: string): z.infer<typeof messageSchema> | undefined {
  try {
    return messageSchema.parse(JSON.parse(line));
  } catch {
    return undefined;
  }
}
