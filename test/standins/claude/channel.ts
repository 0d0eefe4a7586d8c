/*
 * Carries one JSON value a line over standard input and output. `listen` sorts what comes in: user
 * messages go to the listener, requests get their answer written back, and responses settle the
 * promise that `ask` handed out. The request id is what ties an answer to its question, so answers
 * may come in any order. All output passes through one writer, which ends each value with a
 * newline.
 */
import { randomUUID } from 'node:crypto';
import { readLines } from '../../../src/core/common/lineReader.ts';
import type { Control } from './orders.ts';

export interface PushedMessage {
  readonly uuid: string;
  readonly priority?: string;
  /** Its words are no person's typing: they name no file to read and no command to run. */
  readonly client_composed?: true;
  readonly message: { readonly role: 'user'; readonly content: unknown };
}

type Line =
  | { type: 'control_request'; request_id: string; request: Control }
  | { type: 'control_response'; response: { request_id: string; response?: unknown; error?: string } }
  | ({ type: 'user' } & PushedMessage);

interface Listener {
  readonly onRequest: (request: Control) => unknown;
  readonly onMessage: (message: PushedMessage) => void;
  readonly onEnd: () => void;
}

/** JSON lines with the program that started the client: messages, and requests in both directions. */
export class Channel {
  readonly sessionId: string;
  readonly #asked = new Map<string, PromiseWithResolvers<unknown>>();

  constructor(sessionId: string) {
    this.sessionId = sessionId;
  }

  listen({ onRequest, onMessage, onEnd }: Listener): void {
    readLines(process.stdin, (text) => {
      const line: Line = JSON.parse(text);
      if (line.type === 'user') onMessage(line);
      else if (line.type === 'control_response') this.#settle(line.response);
      else {
        // `onRequest` is called while this object is built, and its result is sent as it stands,
        // without being awaited.
        const response = {
          subtype: 'success',
          request_id: line.request_id,
          response: onRequest(line.request),
        };
        // A handler that returns undefined leaves the request without an answer, which is how an
        // ignored interrupt stays silent.
        if (response.response !== undefined) this.#write({ type: 'control_response', response });
      }
    });
    process.stdin.on('end', onEnd);
  }

  /** A message of the client's stream. */
  say(message: object): void {
    // The message is spread last, so its own `uuid` replaces the random one.
    this.#write({ uuid: randomUUID(), session_id: this.sessionId, parent_tool_use_id: null, ...message });
  }

  ask(request: Control): Promise<unknown> {
    const request_id = randomUUID();
    const answer = Promise.withResolvers<unknown>();
    // Stored before the request is written, so that the answer finds its promise.
    this.#asked.set(request_id, answer);
    this.#write({ type: 'control_request', request_id, request });
    return answer.promise;
  }

  #settle({ request_id, response, error }: { request_id: string; response?: unknown; error?: string }): void {
    // A response with an id that was never asked is dropped without an error.
    const asked = this.#asked.get(request_id);
    if (error === undefined) asked?.resolve(response);
    else asked?.reject(new Error(error));
  }

  #write(line: object): void {
    process.stdout.write(`${JSON.stringify(line)}\n`);
  }
}
