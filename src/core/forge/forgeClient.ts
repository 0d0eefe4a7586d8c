import { Readable } from 'node:stream';
import type { ReadableStream } from 'node:stream/web';
import type { ZodType } from 'zod';
import { errorWords } from '../../shared/common/errorWords.ts';
import { jsonIn } from '../../shared/common/jsonIn.ts';
import { BodyTooLargeError, readBoundedBody } from '../common/boundedBody.ts';
import { errorCode } from '../common/errorCode.ts';
import { ForgeAllowanceSpent, ForgeError, type ForgeFailure } from './failures.ts';
import { KnownAnswers } from './knownAnswers.ts';

const REQUEST_LIMIT_MS = 30_000;
const ANSWER_MAX_BYTES = 16 * 1024 * 1024;
/** A project that was renamed more than once is still told at its last address by the first redirect. */
const MOST_MOVES = 3;
/** How much is read of why something was refused that would have been streamed. */
const REFUSAL_MAX_BYTES = 64 * 1024;

export interface ForgeClientOptions {
  /** What a person calls the host. */
  readonly place: string;
  readonly host: string;
  /** Where the API lives, without a slash at its end. */
  readonly apiBase: string;
  /**
   * The sign-in to send now; asked at every request, so that a new one counts at once. A token that its host takes with a
   * name alone stands behind it and a colon.
   */
  readonly token: () => Promise<string | undefined>;
  /** Hears once of each request that the host answered with 401. */
  readonly onSignInRejected: () => void;
  /**
   * Where the host says whose a sign-in is, for a host that refuses single things with a 401 too: only when it refuses
   * that as well, the sign-in counts as refused.
   */
  readonly userPath?: string;
  /** How long an answer may be where its request says nothing else. */
  readonly maxBytes?: number;
  /** The words about an answer that is longer, in place of the usual ones. */
  readonly tooLargeWords?: (what?: string) => string;
  /** Sent with every request, unless it has its own. */
  readonly headers?: Readonly<Record<string, string>>;
  /** The host's own words in the body of a refusal. */
  readonly wordsOf?: (body: unknown) => string | undefined;
  /** Shared by all who ask the host, where it marks its answers. */
  readonly knownAnswers?: KnownAnswers;
  /** The host leads on from a project's old name, by redirects that stay within its API. */
  readonly followsMoves?: boolean;
  readonly fetch?: typeof fetch;
  readonly timeLimitMs?: number;
  readonly now?: () => number;
}

export interface ForgeRequest {
  readonly method?: string;
  /** From the API's base on, or a whole address on the API's own origin. */
  readonly path: string;
  readonly headers?: Readonly<Record<string, string>>;
  /** Sent as JSON unless it is text, bytes or a stream already. */
  readonly body?: unknown;
  /** What is read, such as "The log", for the words about one that is too long. */
  readonly what?: string;
  readonly maxBytes?: number;
  readonly timeLimitMs?: number;
  /** A longer answer is cut there in place of being refused. */
  readonly cut?: boolean;
  /** Whether a project's old name leads on, where that isn't as usual with the host. */
  readonly followsMoves?: boolean;
  readonly signal?: AbortSignal;
  /** Runs after everything that could still fail, right before the request leaves. */
  readonly beforeSend?: () => void | Promise<void>;
}

export interface ForgeAnswer {
  readonly status: number;
  readonly headers: Headers;
  readonly text: string;
  /** The host said more. */
  readonly isCut?: true;
  /** A 401 about this alone: the host still answers for the sign-in. */
  readonly isSignedIn?: true;
}

/**
 * Requests to one code host with the app's own sign-in. No redirect leads out of the API, so the sign-in reaches no
 * other host; a failure says whether anything had left.
 */
export class ForgeClient {
  readonly #options: ForgeClientOptions;
  #hasMoved = false;

  constructor(options: ForgeClientOptions) {
    this.#options = options;
  }

  /** Whether a request was led on, so that the project's old name and owner are no longer those the host tells. */
  get hasMoved(): boolean {
    return this.#hasMoved;
  }

  /** The answer as it came, whatever its status. */
  async send(request: ForgeRequest): Promise<ForgeAnswer> {
    const { knownAnswers } = this.#options;
    const { address, headers } = await this.#prepared(request);
    const isWholeRead = (request.method ?? 'GET') === 'GET' && !request.cut;
    const key = knownAnswers && isWholeRead ? KnownAnswers.keyOf(address, headers) : undefined;
    const known = key && knownAnswers?.get(key);
    const asked = { ...headers, ...(known && { 'If-None-Match': known.etag }) };
    const maxBytes = request.maxBytes ?? this.#options.maxBytes ?? ANSWER_MAX_BYTES;
    const answer = await this.#exchange(request, address, asked, async ({ status, headers, body }) => {
      const said = request.cut ? await firstOf(body, maxBytes) : { text: await textOf(body, maxBytes) };
      return { status, headers, ...said };
    });
    const isSignedIn = answer.status === 401 && !(await this.#isRejected(headers));
    if (known && answer.status === 304) return { ...answer, status: 200, text: known.text };
    const etag = answer.headers.get('etag');
    if (key && etag && answer.status === 200) knownAnswers?.keep(key, { etag, text: answer.text });
    return isSignedIn ? { ...answer, isSignedIn } : answer;
  }

  /** The answer to a read whose body is no text, or too long to hold: whoever asked reads it, or ends it. */
  async open(request: ForgeRequest): Promise<Response> {
    const { address, headers } = await this.#prepared(request);
    const response = await this.#exchange(request, address, headers, async (answered) => answered);
    const { status, ok, headers: told } = response;
    if (ok || (status >= 300 && status < 400)) return response;
    const text = await firstOf(response.body, REFUSAL_MAX_BYTES).then(
      (said) => said.text,
      () => '',
    );
    const isSignedIn = status === 401 && !(await this.#isRejected(headers));
    this.accept(request, { status, headers: told, text, ...(isSignedIn && { isSignedIn }) });
    return response;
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

  /** The answer as its schema reads it; one that says something else is a failure, and nothing of it is used. */
  async read<Answer>(request: ForgeRequest, schema: ZodType<Answer>): Promise<Answer> {
    const answer = schema.safeParse(await this.json(request));
    if (answer.success) return answer.data;
    throw new ForgeError('transient', `${this.#options.place} gave an answer that can't be read.`, {
      cause: answer.error,
    });
  }

  /** Throws the failure that a status means, in the host's own words where it gave any. */
  accept({ method = 'GET', path }: ForgeRequest, answer: ForgeAnswer): void {
    const { status } = answer;
    if (status >= 200 && status < 300) return;
    const { place, apiBase, wordsOf } = this.#options;
    const asked = path.replace(apiBase, '').replace(/\?.*/s, '');
    const words = status < 400 ? 'a redirect, and none is followed' : wordsOf?.(jsonOf(answer));
    const message = `${place} answered ${status} to ${method} ${asked}${words ? `: ${words}` : ''}`;
    const resetAt = allowanceReset(answer, this.#options.now ?? Date.now);
    if (resetAt !== undefined) throw new ForgeAllowanceSpent(resetAt, message, { status });
    throw new ForgeError(answer.isSignedIn ? 'permission' : failureOf(status), message, { status });
  }

  async #prepared(request: ForgeRequest) {
    const { place, host } = this.#options;
    const address = this.#address(request.path);
    const token = await this.#options.token();
    if (token === undefined) {
      throw new ForgeError('sign-in', `Not signed in to ${place} (${host})`, { beforeSend: true });
    }
    await request.beforeSend?.();
    const headers = {
      Accept: 'application/json',
      Authorization: token.includes(':') ? `Basic ${btoa(token)}` : `Bearer ${token}`,
      ...typed(request.body),
      ...this.#options.headers,
      ...request.headers,
    };
    return { address, headers };
  }

  /** After a 401: whether the host refuses the sign-in itself, which is then told once. */
  async #isRejected({ Authorization }: { readonly Authorization: string }): Promise<boolean> {
    const { userPath: path, onSignInRejected } = this.#options;
    if (path !== undefined) {
      const isRefused = await this.#exchange(
        { path },
        this.#address(path),
        { Authorization },
        async ({ status, body }) => {
          await body?.cancel();
          return status === 401;
        },
      ).catch(() => false);
      if (!isRefused) return false;
    }
    onSignInRejected();
    return true;
  }

  async #exchange<Taken>(
    request: ForgeRequest,
    address: URL,
    headers: Readonly<Record<string, string>>,
    take: (response: Response) => Promise<Taken>,
  ): Promise<Taken> {
    const { place } = this.#options;
    const { method = 'GET', timeLimitMs = this.#options.timeLimitMs ?? REQUEST_LIMIT_MS } = request;
    const limit = AbortSignal.timeout(timeLimitMs);
    const signal = request.signal ? AbortSignal.any([request.signal, limit]) : limit;
    try {
      const sent = { method, headers, ...encoded(request.body), redirect: 'manual', signal } as const;
      const ask = this.#options.fetch ?? fetch;
      let response = await ask(address, sent);
      for (let moves = 0; moves < MOST_MOVES; moves += 1) {
        const next = this.#movedTo(request, response, address);
        if (next === undefined) break;
        this.#hasMoved = true;
        await response.body?.cancel();
        response = await ask(next, sent);
      }
      return await take(response);
    } catch (error) {
      request.signal?.throwIfAborted();
      if (error instanceof BodyTooLargeError) throw this.#tooLarge(request, error);
      const why = limit.aborted ? 'it gave no answer in time' : reasonOf(error);
      const details = { beforeSend: neverConnected(error), cause: error };
      throw new ForgeError('transient', `${place} could not be reached: ${why}.`, details);
    }
  }

  /** Where the host has the project now. A write goes on only where the redirect says that it stays the same request. */
  #movedTo(request: ForgeRequest, { status, headers }: Response, from: URL): URL | undefined {
    const { followsMoves = this.#options.followsMoves, method = 'GET', body } = request;
    const isRead = method === 'GET' || method === 'HEAD';
    const leadsOn = isRead ? [301, 302, 307, 308] : [307, 308];
    if (!followsMoves || !leadsOn.includes(status) || body instanceof Readable) return undefined;
    const next = URL.parse(headers.get('location') ?? '', from);
    const base = new URL(this.#options.apiBase);
    const isWithin =
      next?.origin === base.origin && next.pathname.startsWith(`${base.pathname.replace(/\/$/, '')}/`);
    return isWithin ? next : undefined;
  }

  #tooLarge({ what }: ForgeRequest, cause: BodyTooLargeError): ForgeError {
    const { place, tooLargeWords } = this.#options;
    const usual = what
      ? `${what} exceeds the ${sizeWords(cause.limit)} read limit.`
      : `${place}'s answer is too large to read.`;
    const words = tooLargeWords?.(what) ?? usual;
    return new ForgeError('refused', words, { cause });
  }

  #address(path: string): URL {
    const { apiBase, place } = this.#options;
    const base = new URL(apiBase);
    const address = URL.parse(path.startsWith('/') ? `${apiBase}${path}` : path);
    if (address?.origin !== base.origin) {
      throw new ForgeError('refused', `${place} isn't asked at another address.`, { beforeSend: true });
    }
    // An owner or a name of dots would lead the request to something else than it is about.
    if (
      path.startsWith('/') &&
      address.pathname !== base.pathname.replace(/\/$/, '') + path.replace(/[?#].*/s, '')
    ) {
      throw new ForgeError('refused', `Not sent: the path "${path}" leads elsewhere.`, { beforeSend: true });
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

/** When a host whose allowance is spent takes requests again; it says so with a 403 as well as with a 429. */
function allowanceReset({ status, headers }: ForgeAnswer, now: () => number): number | undefined {
  if (status !== 403 && status !== 429) return undefined;
  const wait = headers.get('retry-after');
  if (wait) return /^\d+$/.test(wait) ? now() + Number(wait) * 1000 : Date.parse(wait) || undefined;
  const told = (name: string) => headers.get(`x-ratelimit-${name}`) ?? headers.get(`ratelimit-${name}`);
  const reset = Number(told('reset'));
  return told('remaining') === '0' && reset > 0 ? reset * 1000 : undefined;
}

/** What an answer says; nothing where it can't be read. */
export function jsonOf({ text }: Pick<ForgeAnswer, 'text'>): unknown {
  return jsonIn(text);
}

function typed(body: unknown): Readonly<Record<string, string>> {
  const isRaw = body === undefined || body instanceof Uint8Array || body instanceof Readable;
  return isRaw ? {} : { 'Content-Type': 'application/json' };
}

function encoded(body: unknown): {
  readonly body?: NonNullable<RequestInit['body']>;
  readonly duplex?: 'half';
} {
  if (body === undefined) return {};
  // The two libraries declare the same stream apart.
  if (body instanceof Readable)
    return { body: Readable.toWeb(body) as NonNullable<RequestInit['body']>, duplex: 'half' };
  if (typeof body === 'string') return { body };
  return { body: body instanceof Uint8Array ? new Uint8Array(body) : JSON.stringify(body) };
}

function sizeWords(bytes: number): string {
  const kib = Math.floor(bytes / 1024);
  return kib < 1024 ? `${kib} KiB` : `${Math.floor(kib / 1024)} MiB`;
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

async function firstOf(
  body: Response['body'],
  maxBytes: number,
): Promise<{ readonly text: string; readonly isCut?: true }> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  // Leaving the loop ends the download.
  for await (const chunk of body ?? []) {
    chunks.push(chunk);
    size += chunk.length;
    if (size > maxBytes) break;
  }
  const text = Buffer.concat(chunks).subarray(0, maxBytes).toString();
  return size > maxBytes ? { text, isCut: true } : { text };
}

/** Without a connection nothing has left. */
const NOT_CONNECTED: ReadonlySet<unknown> = new Set([
  'ECONNREFUSED',
  'EHOSTUNREACH',
  'ENETUNREACH',
  'ENOTFOUND',
  'EAI_AGAIN',
  'UND_ERR_CONNECT_TIMEOUT',
]);

function neverConnected(error: unknown): boolean {
  return error instanceof Error && NOT_CONNECTED.has(errorCode(error.cause));
}

/** What went wrong under a request that found no answer; the outer error only says that it failed. */
function reasonOf(error: unknown): string {
  const cause = error instanceof Error && error.cause instanceof Error ? error.cause : error;
  return errorWords(cause);
}
