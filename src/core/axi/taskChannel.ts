import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { z } from 'zod';
import {
  CHANNEL_KEY_VARIABLE,
  type ChannelAnswer,
  type ChannelKey,
  type ChannelReply,
} from '../../shared/axi/channel.ts';
import { type ChannelRequest, channelRequestSchema } from '../../shared/axi/channelRequest.ts';
import { makeOwnerOnlyFolder, writeOwnerOnlyFile } from '../common/ownerOnlyFile.ts';
import { pathSegment } from '../common/pathSegment.ts';
import type { HostChildProcess, HostChildSpawner } from '../host.ts';
import type { TaskShell } from '../processes/hostEnv.ts';

/** So long before its shell gives up, a command is told that it goes on. */
const ANSWERS_BEFORE_MS = 400;

/** One request of a task's command, as whoever serves its family gets it. */
export interface ChannelCall extends Omit<ChannelRequest, 'key'> {
  readonly task: string;
  /** Aborts once nobody waits for the answer any more. */
  readonly signal: AbortSignal;
  /** How many milliseconds the answer may take before its shell stops listening; nothing where that listens on. */
  readonly timeLeft: number | undefined;
}

/** Serves the ops that begin with a family's name and a dot. */
export type ServesOps<Answer extends object = ChannelAnswer> = (
  call: ChannelCall,
) => Promise<Answer | ChannelReply<Answer>>;

export interface AxiChannelOptions {
  /** Starts the process that takes the commands' connections. */
  readonly spawner: HostChildSpawner;
  /** The folder that holds the commands. */
  readonly binDir: string;
  readonly version: string;
  /** The folder that holds the tasks' keys, and nothing else. */
  readonly keysDir: string;
  readonly now?: () => number;
}

interface Place {
  readonly folder: string;
  readonly at: string;
}

interface Listener {
  readonly child: HostChildProcess;
  readonly ready: Promise<void>;
}

interface Grant {
  readonly task: string;
  readonly serves: Readonly<Record<string, ServesOps<object>>>;
}

const messageSchema = z.union([
  z.object({ listening: z.literal(true) }),
  z.object({ id: z.int(), gone: z.literal(true) }),
  z.object({ id: z.int(), request: z.string() }),
]);

/**
 * The one way from a task's shell into the app. Each task has a key of its own, in a file that only this account can read;
 * a command shows it, and reaches what its task was granted and nothing else. It stops mistakes, not a hostile program of
 * the same account, which can read every key.
 */
export class AxiChannel {
  readonly #options: AxiChannelOptions;
  readonly #grants = new Map<string, Grant>();
  readonly #keyOf = new Map<string, string>();
  readonly #calls = new Map<number, AbortController>();
  #listener: Listener | undefined;
  /** Stays the same for the whole run, so that every key goes on working. */
  #place: Place | undefined;

  private constructor(options: AxiChannelOptions) {
    this.#options = options;
  }

  /** No key of an earlier run survives this. */
  static open(options: AxiChannelOptions): AxiChannel {
    rmSync(options.keysDir, { recursive: true, force: true });
    makeOwnerOnlyFolder(options.keysDir);
    return new AxiChannel(options);
  }

  /** Lets a task's shell reach what `serves` names by family. An earlier key of that task opens nothing any more. */
  async grant(task: string, serves: Grant['serves']): Promise<TaskShell> {
    const { binDir, keysDir, version } = this.#options;
    this.withdraw(task);
    const key = randomBytes(32).toString('hex');
    this.#grants.set(key, { task, serves });
    this.#keyOf.set(task, key);
    this.#place ??= newPlace();
    const { at } = this.#place;
    this.#listener ??= this.#start(this.#place);
    await this.#listener.ready;
    const path = join(keysDir, `${pathSegment(task)}.key`);
    writeOwnerOnlyFile(path, JSON.stringify({ at, key, version } satisfies ChannelKey));
    return { env: { [CHANNEL_KEY_VARIABLE]: path }, path: [binDir] };
  }

  withdraw(task: string): void {
    const key = this.#keyOf.get(task);
    if (key === undefined) return;
    this.#keyOf.delete(task);
    this.#grants.delete(key);
    rmSync(join(this.#options.keysDir, `${pathSegment(task)}.key`), { force: true });
  }

  close(): void {
    const listener = this.#listener;
    this.#listener = undefined;
    this.#grants.clear();
    for (const call of this.#calls.values()) call.abort();
    listener?.child.kill();
    if (this.#place) rmSync(this.#place.folder, { recursive: true, force: true });
    rmSync(this.#options.keysDir, { recursive: true, force: true });
  }

  /** Starts anew should it ever die. One that never listened waits for the next grant: it would die again at once. */
  #start(place: Place): Listener {
    const child = this.#options.spawner.spawn();
    const { promise: ready, resolve } = Promise.withResolvers<void>();
    const listener = { child, ready };
    let hasListened = false;
    child.onMessage((message) => {
      const { data } = messageSchema.safeParse(message);
      if (!data) return;
      if ('listening' in data) {
        hasListened = true;
        resolve();
      } else if ('gone' in data) this.#calls.get(data.id)?.abort();
      else void this.#serve(child, data.id, data.request);
    });
    child.onExit(() => {
      // Whoever waits for it goes on: its command says that it found nobody.
      resolve();
      if (this.#listener !== listener) return;
      if (process.platform !== 'win32') rmSync(place.at, { force: true });
      this.#listener = hasListened ? this.#start(place) : undefined;
    });
    child.postMessage({ listen: place.at });
    return listener;
  }

  async #serve(child: HostChildProcess, id: number, text: string): Promise<void> {
    const call = new AbortController();
    this.#calls.set(id, call);
    try {
      const reply = await this.#answer(text, call.signal);
      child.postMessage({ id, reply: `${JSON.stringify(reply)}\n` });
    } finally {
      this.#calls.delete(id);
    }
  }

  async #answer(text: string, signal: AbortSignal): Promise<ChannelReply<object>> {
    const { data } = channelRequestSchema.safeParse(jsonOf(text));
    const grant = data && this.#grants.get(data.key);
    if (!grant)
      return failed(
        'This key opens nothing now: the task has ended, or Ambrovex started again.',
        'NO_CHANNEL',
      );
    const { key: _, ...request } = data;
    const family = request.op.split('.', 1)[0] ?? '';
    const serves = Object.hasOwn(grant.serves, family) ? grant.serves[family] : undefined;
    if (!serves) return failed('This task was not given that command.', 'REFUSED');
    try {
      const timeLeft = this.#timeLeft(request);
      const answer = await serves({ ...request, task: grant.task, signal, timeLeft });
      return isReply(answer) ? answer : { kind: 'answer', answer };
    } catch (error) {
      return failed(error instanceof Error ? error.message : String(error), 'FAILED');
    }
  }

  #timeLeft({ startedAt, capMs }: Pick<ChannelRequest, 'startedAt' | 'capMs'>): number | undefined {
    if (startedAt === undefined || capMs === undefined) return;
    const { now = Date.now } = this.#options;
    return Math.max(0, startedAt + capMs - ANSWERS_BEFORE_MS - now());
  }
}

function newPlace(): Place {
  // A socket's whole path may have 108 bytes, which a data folder can fill by itself.
  const folder = mkdtempSync(join(tmpdir(), 'amx-'));
  const at =
    process.platform === 'win32' ? `\\\\.\\pipe\\${randomBytes(16).toString('hex')}` : join(folder, 's');
  return { folder, at };
}

function isReply(answer: object): answer is ChannelReply<object> {
  return 'kind' in answer;
}

function failed(text: string, code: string): ChannelReply<never> {
  return { kind: 'failed', text, code };
}

function jsonOf(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return;
  }
}
