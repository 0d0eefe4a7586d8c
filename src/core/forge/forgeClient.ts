// Waits for the code hosts.

import { Readable } from 'node:stream';
import type { ReadableStream } from 'node:stream/web';
import { BodyTooLargeError, readBoundedBody } from '../common/boundedBody.ts';
import { ForgeError, type ForgeFailure } from './failures.ts';

const REQUEST_LIMIT_MS = 30_000;
const ANSWER_MAX_BYTES = 16 * 1024 * 1024;

export interface ForgeClientOptions {
  /** What a person calls the host. */
  readonly place: string;
  readonly host: string;
  /** Where the API lives, without a slash at its end. */
  readonly apiBase: string;
  /** The sign-in to send now; asked at every request, so that a new one counts at once. */
  readonly token: () => Promise<string | undefined>;
  /** Hears once of each request that the host answered with 401. */
  readonly onSignInRejected: () => void;
  readonly fetch?: typeof fetch;
  readonly timeLimitMs?: number;
}

export interface ForgeRequest {
  readonly method?: string;
  /** From the API's base on, or a whole address on the API's own origin. */
  readonly path: string;
  readonly headers?: Readonly<Record<string, string>>;
  /** Sent as JSON unless it is text or bytes already. */
  readonly body?: unknown;
  readonly maxBytes?: number;
  readonly signal?: AbortSignal;
  /** Runs after everything that could still fail, right before the request leaves. */
  readonly beforeSend?: () => void | Promise<void>;
}

export interface ForgeAnswer {
  readonly status: number;
  readonly headers: Headers;
  readonly text: string;
}

/**
 * Requests to one code host with the app's own sign-in. No redirect is followed, so the sign-in reaches no other host;
 * a failure says whether anything had left.
 */
export class ForgeClient {
  readonly #options: ForgeClientOptions;

  constructor(options: ForgeClientOptions) {
    this.#options = options;
  }

  /** The answer as it came, whatever its status. */
  async send(request: ForgeRequest): Promise<ForgeAnswer> {
    const { place, host, onSignInRejected, timeLimitMs = REQUEST_LIMIT_MS } = this.#options;
    const { method = 'GET', headers = {}, maxBytes = ANSWER_MAX_BYTES } = request;
    const address = this.#address(request.path);
    const token = await this.#options.token();
    if (token === undefined) {
      throw new ForgeError('sign-in', `Not signed in to ${place} (${host}).`, { beforeSend: true });
    }
    await request.beforeSend?.();
    const limit = AbortSignal.timeout(timeLimitMs);
    const signal = request.signal ? AbortSignal.any([request.signal, limit]) : limit;
    let answer: ForgeAnswer;
    try {
      const response = await (this.#options.fetch ?? fetch)(address, {
        method,
        headers: {
          Accept: 'application/json',
          Authorization: `Bearer ${token}`,
          ...typed(request.body),
          ...headers,
        },
        body: encoded(request.body),
        redirect: 'manual',
        signal,
      });
      const { status, headers: answered, body } = response;
      answer = { status, headers: answered, text: await textOf(body, maxBytes) };
    } catch (error) {
      request.signal?.throwIfAborted();
      if (error instanceof BodyTooLargeError) {
        throw new ForgeError(
          'refused',
          `${place} answered ${method} ${request.path} with more than can be read.`,
          {
            cause: error,
          },
        );
      }
      const why = limit.aborted ? 'it gave no answer in time' : reasonOf(error);
      throw new ForgeError('transient', `${place} could not be reached: ${why}.`, { cause: error });
    }
    if (answer.status === 401) onSignInRejected();
    return answer;
  }

  /** The parsed answer of a request that the host carried out; any other status is its failure. */
  async json(request: ForgeRequest): Promise<unknown> {
    const answer = await this.send(request);
    this.accept(request, answer);
    try {
      return answer.text === '' ? null : JSON.parse(answer.text);
    } catch (error) {
      throw new ForgeError('transient', `${this.#options.place} gave an answer that can't be read.`, {
        cause: error,
      });
    }
  }

  /** Throws the failure that a status means. */
  accept({ method = 'GET', path }: ForgeRequest, { status }: Pick<ForgeAnswer, 'status'>): void {
    if (status >= 200 && status < 300) return;
    throw new ForgeError(failureOf(status), `${this.#options.place} answered ${status} to ${method} ${path}`);
  }

  #address(path: string): URL {
    const { apiBase, place } = this.#options;
    const base = new URL(apiBase);
    const address = URL.parse(path.startsWith('/') ? `${apiBase}${path}` : path);
    if (address?.origin !== base.origin) {
      throw new ForgeError('refused', `${place} isn't asked at another address.`, { beforeSend: true });
    }
    return address;
  }
}

export function failureOf(status: number): ForgeFailure {
  if (status === 401) return 'sign-in';
  if (status === 403) return 'permission';
  if (status === 404) return 'not-found';
  return status === 429 || status >= 500 ? 'transient' : 'refused';
}

function typed(body: unknown): Readonly<Record<string, string>> {
  return body === undefined || body instanceof Uint8Array ? {} : { 'Content-Type': 'application/json' };
}

function encoded(body: unknown): string | Uint8Array<ArrayBuffer> | null {
  if (body === undefined) return null;
  if (typeof body === 'string') return body;
  return body instanceof Uint8Array ? new Uint8Array(body) : JSON.stringify(body);
}

async function textOf(body: Response['body'], maxBytes: number): Promise<string> {
  if (body === null) return '';
  // The two libraries declare the same stream apart.
  const stream = Readable.fromWeb(body as ReadableStream<Uint8Array>);
  try {
    return (await readBoundedBody(stream, maxBytes)).toString();
  } finally {
    stream.destroy();
  }
}

/** What went wrong under a request that found no answer; the outer error only says that it failed. */
function reasonOf(error: unknown): string {
  const cause = error instanceof Error && error.cause instanceof Error ? error.cause : error;
  return cause instanceof Error ? cause.message : String(cause);
}
