import type { Readable, Writable } from 'node:stream';
import { z } from 'zod';
import {
  answerSchemas,
  type CommandAnswers,
  type CommandName,
  type CommandParameters,
  type EventName,
  type Events,
  eventSchemas,
} from './protocol.ts';

/** The way to one target of the browser, or to the browser itself. */
export interface DevToolsSession {
  /** Rejects when the browser refuses, and when the target or the browser ends before it answers. */
  send<Name extends CommandName>(
    command: Name,
    ...parameters: object extends CommandParameters[Name]
      ? [parameters?: CommandParameters[Name]]
      : [parameters: CommandParameters[Name]]
  ): Promise<CommandAnswers[Name]>;
  /** Gives back the end of the listening. Listening ends by itself with the target. */
  on<Name extends EventName>(event: Name, listener: (detail: Events[Name]) => void): () => void;
  /** Fails every call in flight: a page that crashed answers none of them, though its session goes on. */
  failPending(reason: string): void;
}

interface PendingCall {
  readonly session: string;
  answer(result: unknown): void;
  fail(error: Error): void;
}

const MESSAGE_END = 0;
const BROWSER_SESSION = '';

const messageSchema = z.object({
  id: z.number().optional(),
  method: z.string().optional(),
  params: z.unknown().optional(),
  sessionId: z.string().default(BROWSER_SESSION),
  result: z.unknown().optional(),
  error: z.object({ message: z.string() }).optional(),
});
type Message = z.output<typeof messageSchema>;

/**
 * A client of the two pipes that a browser started with `--remote-debugging-pipe` reads commands from and
 * writes answers and events to. Events reach their listeners in the order in which the browser sent them.
 */
export class DevToolsPipe {
  readonly browser: DevToolsSession = this.session(BROWSER_SESSION);
  /** Resolves when the browser has closed its end. */
  readonly ended: Promise<void>;

  readonly #commands: Writable;
  readonly #messages: Readable;
  readonly #calls = new Map<number, PendingCall>();
  readonly #listeners = new Map<string, Map<string, Set<(detail: unknown) => void>>>();
  #lastCall = 0;
  #open = true;

  constructor(commands: Writable, messages: Readable) {
    this.#commands = commands;
    this.#messages = messages;
    // A write to a browser that is gone fails here; its calls fail with the end of the messages.
    commands.on('error', () => {});
    let partial: Buffer[] = [];
    messages.on('data', (chunk: Buffer) => {
      let start = 0;
      for (let end = chunk.indexOf(MESSAGE_END); end >= 0; end = chunk.indexOf(MESSAGE_END, start)) {
        partial.push(chunk.subarray(start, end));
        this.#take(Buffer.concat(partial).toString());
        partial = [];
        start = end + 1;
      }
      if (start < chunk.length) partial.push(chunk.subarray(start));
    });
    this.ended = new Promise((resolve) => {
      const end = () => {
        this.#open = false;
        this.#failCalls(() => true, 'The browser has ended.');
        this.#listeners.clear();
        resolve();
      };
      messages.on('error', end).on('close', end);
    });
  }

  /** Ends the connection from this side, which ends a browser that still runs. */
  end(): void {
    this.#commands.end();
    this.#messages.destroy();
  }

  session(id: string): DevToolsSession {
    return {
      send: (command, ...[parameters]) => this.#call(id, command, parameters ?? {}),
      on: (event, listener) =>
        this.#listen(id, event, (detail) => listener(eventSchemas[event].parse(detail))),
      failPending: (reason) => this.#failCalls((session) => session === id, reason),
    };
  }

  #call<Name extends CommandName>(
    session: string,
    method: Name,
    params: object,
  ): Promise<CommandAnswers[Name]> {
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    if (this.#open) {
      const id = ++this.#lastCall;
      const fail = (error: Error) => reject(new Error(`${method}: ${error.message}`));
      this.#calls.set(id, { session, answer: resolve, fail });
      const target = session === BROWSER_SESSION ? {} : { sessionId: session };
      this.#commands.write(`${JSON.stringify({ id, method, params, ...target })}\0`);
    } else {
      reject(new Error(`${method}: The browser has ended.`));
    }
    return promise.then((result) => answerSchemas[method].parse(result));
  }

  #listen(session: string, event: string, listener: (detail: unknown) => void): () => void {
    const byEvent = getOrAdd(this.#listeners, session, () => new Map<string, Set<typeof listener>>());
    const listeners = getOrAdd(byEvent, event, () => new Set<typeof listener>());
    listeners.add(listener);
    return () => listeners.delete(listener);
  }

  #take(text: string): void {
    const message = messageSchema.parse(JSON.parse(text));
    if (message.id !== undefined) this.#settle(message.id, message);
    else if (message.method !== undefined) this.#tell(message.method, message);
  }

  #settle(id: number, { result, error }: Message): void {
    const call = this.#calls.get(id);
    this.#calls.delete(id);
    if (error) call?.fail(new Error(error.message));
    else call?.answer(result);
  }

  #tell(event: string, { sessionId, params }: Message): void {
    for (const listener of [...(this.#listeners.get(sessionId)?.get(event) ?? [])]) {
      try {
        listener(params);
      } catch (error) {
        // One listener's fault is not the others', nor the pipe's.
        queueMicrotask(() => {
          throw error;
        });
      }
    }
    if (event === 'Target.detachedFromTarget') this.#forget(params);
  }

  #forget(detail: unknown): void {
    const { sessionId } = eventSchemas['Target.detachedFromTarget'].parse(detail);
    this.#failCalls((session) => session === sessionId, 'The page has closed.');
    this.#listeners.delete(sessionId);
  }

  #failCalls(among: (session: string) => boolean, reason: string): void {
    for (const [id, call] of this.#calls) {
      if (!among(call.session)) continue;
      this.#calls.delete(id);
      call.fail(new Error(reason));
    }
  }
}

function getOrAdd<Key, Value>(map: Map<Key, Value>, key: Key, make: () => Value): Value {
  const present = map.get(key);
  if (present !== undefined) return present;
  const made = make();
  map.set(key, made);
  return made;
}
