import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { resolve } from 'node:path';
import type { Readable } from 'node:stream';
import type { Channel } from './channel.ts';

const LAST_WORDS_MS = 50;

export interface ToolAnswer {
  readonly text: string;
  readonly isError?: boolean;
}

type Input = Readonly<Record<string, unknown>>;

/** The tools of the stand-in client: a few of the real one's, those of the program's server, and two for tests. */
export class Tools {
  readonly #channel: Channel;
  readonly #background = new Map<string, string>();
  readonly #shells = new Set<ChildProcess>();
  /** Called with the words that tell of a background command's end. */
  onBackgroundEnd: (notice: string) => void = () => {};

  constructor(channel: Channel) {
    this.#channel = channel;
  }

  async run(id: string, name: string, input: Input, signal: AbortSignal): Promise<ToolAnswer> {
    const [, server, tool] = /^mcp__([^_]+)__(.+)$/.exec(name) ?? [];
    if (server && tool) return this.#callServer(server, tool, input, signal);
    switch (name) {
      case 'Bash':
        return this.#bash(id, input, signal);
      case 'Write':
        writeFileSync(resolve(String(input.file_path)), String(input.content));
        return { text: 'Written.' };
      /** Says messages of the client's stream just as the test gives them. */
      case 'Say':
        for (const message of Array.isArray(input.messages) ? input.messages : []) this.#channel.say(message);
        return { text: 'Said.' };
      /** The client dies in the midst of its turn. */
      case 'Die':
        return process.exit(Number(input.code ?? 1));
      default:
        return { text: `No such tool available: ${name}`, isError: true };
    }
  }

  async #callServer(server: string, name: string, args: Input, signal: AbortSignal): Promise<ToolAnswer> {
    const id = Math.floor(Math.random() * 1e9);
    const send = (message: object) =>
      this.#channel.ask({
        subtype: 'mcp_message',
        server_name: server,
        message: { jsonrpc: '2.0', ...message },
      });
    const cancel = () => void send({ method: 'notifications/cancelled', params: { requestId: id } });
    signal.addEventListener('abort', cancel, { once: true });
    const answer = await send({ id, method: 'tools/call', params: { name, arguments: args } });
    signal.removeEventListener('abort', cancel);
    return readCallResult(answer);
  }

  async #bash(id: string, input: Input, signal: AbortSignal): Promise<ToolAnswer> {
    const command = String(input.command);
    // Each command has a group of its own, so that it outlives a client that is killed.
    const shell = spawn('sh', ['-c', command], { stdio: ['ignore', 'pipe', 'inherit'], detached: true });
    this.#shells.add(shell);
    shell.on('exit', () => this.#shells.delete(shell));
    if (input.run_in_background) {
      this.#keepInBackground(id, command, shell);
      return { text: `Command running in background with ID: ${id}` };
    }
    const stop = () => endGroup(shell);
    signal.addEventListener('abort', stop, { once: true });
    // What the command leaves running can keep its output open.
    shell.on('exit', () => setTimeout(() => shell.stdout.destroy(), LAST_WORDS_MS));
    const output = await textOf(shell.stdout);
    signal.removeEventListener('abort', stop);
    return { text: output };
  }

  /** What runs ends with a client that ends by itself; what a finished command left running goes on. */
  endCommands(): void {
    for (const shell of this.#shells) endGroup(shell);
  }

  #keepInBackground(id: string, command: string, shell: ChildProcess): void {
    this.#background.set(id, command);
    this.#tellBackground();
    shell.on('exit', (code) => {
      this.#background.delete(id);
      this.#tellBackground();
      this.onBackgroundEnd(`Background command "${command}" completed (exit code ${code})`);
    });
  }

  #tellBackground(): void {
    const tasks = [...this.#background].map(([task_id, description]) => ({
      task_id,
      task_type: 'local_bash',
      description,
    }));
    this.#channel.say({ type: 'system', subtype: 'background_tasks_changed', tasks });
  }
}

async function textOf(stream: Readable): Promise<string> {
  const chunks: Buffer[] = [];
  stream.on('data', (chunk: Buffer) => chunks.push(chunk));
  await once(stream, 'close');
  return Buffer.concat(chunks).toString();
}

function endGroup({ pid }: ChildProcess): void {
  if (pid !== undefined) process.kill(-pid, 'SIGKILL');
}

function readCallResult(answer: unknown): ToolAnswer {
  const { result, error } = Object(answer).mcp_response;
  if (error) return { text: error.message, isError: true };
  const parts: readonly { readonly text: string }[] = result.content;
  return { text: parts.map((part) => part.text).join(''), isError: result.isError === true };
}
