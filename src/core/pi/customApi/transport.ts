import {
  type ClientRequest,
  Agent as HttpAgent,
  request as httpRequest,
  type IncomingMessage,
  type RequestOptions,
  validateHeaderName,
  validateHeaderValue,
} from 'node:http';
import { Agent as HttpsAgent, request as httpsRequest } from 'node:https';
import type { TcpNetConnectOpts } from 'node:net';
import { createSecureContext, getCACertificates, type SecureContext } from 'node:tls';
import type { CustomApiCredential, CustomApiInput } from '../../../shared/records/customApi.ts';
import { checkedLookup, type Resolver, resolveBySystem } from '../../common/checkedLookup.ts';
import { errorCode } from '../../common/errorCode.ts';
import { orAborted } from '../../common/orAborted.ts';
import { CustomApiError, CustomApiTokenError } from './customApiError.ts';
import { assertDestination, type Destination } from './destination.ts';
import { assertLiteralBearerKey } from './literalKey.ts';
import { refusalOf } from './refusal.ts';
import { createCustomApiTokens } from './tokenCommand.ts';

/** The most that a check reads of one answer. */
export const CHECK_BODY_LIMIT_BYTES = 1_048_576;

/** How long each step may take, and how much a turn may bring. A model on a small computer can think for minutes before its first word. */
export const CUSTOM_API_LIMITS = {
  resolveMs: 15_000,
  /** One whole request of a check. */
  checkMs: 180_000,
  /** A turn's server may be silent for this long, before its answer and within it. */
  turnIdleMs: 300_000,
  /** A server whose first address doesn't answer is tried at the next one. */
  connectMs: 3_000,
  /** Far beyond what any model writes: an answer that never ends would fill the memory. */
  turnBytes: 134_217_728,
} as const;

export interface CustomApiTransportOptions extends Destination {
  readonly baseUrl: string;
  readonly credential: CustomApiCredential;
  readonly headers?: CustomApiInput['headers'];
  /** Authorities in PEM that are trusted besides the known ones. */
  readonly certificates?: readonly string[];
  /** The server speaks Anthropic's Messages, which has a header of its own for the key. */
  readonly anthropic?: boolean;
  /** What it is used for; a check is bounded in time and size, a turn by silence alone. */
  readonly generation?: 'check' | 'turn';
}

export interface CustomApiAround {
  readonly resolve?: Resolver;
  readonly now?: () => number;
  readonly limits?: Readonly<Record<keyof typeof CUSTOM_API_LIMITS, number>>;
}

/** What a server answered with before its body; also told of a refusal. */
export interface CustomApiHead {
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;
}

export interface CustomApiReply extends CustomApiHead {
  /** Read once, as it arrives. Whoever stops reading ends the request. */
  readonly body: AsyncIterable<Uint8Array>;
  json(): Promise<unknown>;
}

export interface CustomApiTransport {
  readonly generation: 'check' | 'turn';
  /** A POST with a body, else a GET, to the path under the base address. Rejects with a `CustomApiError` alone. */
  request(
    path: string,
    body?: unknown,
    signal?: AbortSignal,
    onHead?: (head: CustomApiHead) => unknown,
  ): Promise<CustomApiReply>;
  /** Whether a text is the credential itself, which a server may echo. */
  isCredential(text: string): boolean;
  /** Ends what is under way, for good. */
  close(): void;
}

/** They say how a message travels, which only the connection itself knows. */
const HEADERS_OF_THE_CONNECTION: ReadonlySet<string> = new Set([
  ...['host', 'connection', 'keep-alive', 'proxy-connection', 'transfer-encoding', 'content-length'],
  ...['te', 'trailer', 'upgrade', 'expect', 'accept-encoding'],
]);
const CREDENTIAL_HEADERS: ReadonlySet<string> = new Set(['authorization', 'x-api-key']);

const ANTHROPIC_VERSION = '2023-06-01';

/**
 * The one way to a server of the captain's own. It connects only to addresses that the connection was approved for,
 * follows no redirect, and tells of a failure no more than its category.
 */
export function createCustomApiTransport(
  options: CustomApiTransportOptions,
  { resolve = resolveBySystem, now = Date.now, limits = CUSTOM_API_LIMITS }: CustomApiAround = {},
): CustomApiTransport {
  const { credential, generation = 'check' } = options;
  const base = baseOf(options.baseUrl);
  const sent = checkedHeaders(options);
  const closing = new AbortController();
  const tokens =
    credential.kind === 'command'
      ? createCustomApiTokens(credential.settings, { now, closing: closing.signal })
      : undefined;
  const connection = connectionTo(base, options, {
    resolve: (host) => resolveWithin(limits.resolveMs, resolve(host)),
    tryMs: limits.connectMs,
  });

  const exchange = async (path: string, body: unknown, end: AbortSignal, key: string | undefined) => {
    const text = body === undefined ? undefined : JSON.stringify(body);
    const headers = {
      accept: 'application/json, text/event-stream',
      'user-agent': 'ambrovex',
      ...(text !== undefined && {
        'content-type': 'application/json',
        'content-length': String(Buffer.byteLength(text)),
      }),
      ...(options.anthropic && { 'anthropic-version': ANTHROPIC_VERSION }),
      ...(key !== undefined &&
        (options.anthropic ? { 'x-api-key': key } : { authorization: `Bearer ${key}` })),
      ...sent,
    };
    const request = (base.protocol === 'https:' ? httpsRequest : httpRequest)({
      ...connection(),
      method: text === undefined ? 'GET' : 'POST',
      path: pathUnder(base, path),
      headers,
    });
    return answered(request, text, end);
  };

  return {
    generation,
    async request(path, body, signal, onHead) {
      const caller = AbortSignal.any([closing.signal, ...(signal ? [signal] : [])]);
      const watch = new Watch(caller, generation === 'turn' ? limits.turnIdleMs : limits.checkMs, {
        renews: generation === 'turn',
      });
      const failure = (error: unknown) => {
        if (closing.signal.aborted) return new CustomApiError('closed');
        if (signal?.aborted) return new CustomApiError('cancelled');
        if (watch.isOver) return new CustomApiError(generation === 'turn' ? 'stalled' : 'timeout');
        return error instanceof CustomApiError ? error : new CustomApiError(connectionFailure(error));
      };
      try {
        caller.throwIfAborted();
        let key = credential.kind === 'bearer' ? credential.key : undefined;
        if (tokens) key = await orAborted(tokens.current(), watch.signal);
        let response = await exchange(path, body, watch.signal, key);
        for (
          let renewed = false;
          tokens && key !== undefined && response.statusCode === 401;
          renewed = true
        ) {
          response.destroy();
          tokens.drop(key);
          if (renewed) throw new CustomApiTokenError();
          key = await orAborted(tokens.current(), watch.signal);
          response = await exchange(path, body, watch.signal, key);
        }
        watch.heard();
        const head = headOf(response);
        await onHead?.(head);
        const refusal = await refusalOf(response);
        if (refusal) throw new CustomApiError(refusal);
        const chunks = bodyOf(
          response,
          watch,
          generation === 'check' ? CHECK_BODY_LIMIT_BYTES : limits.turnBytes,
          failure,
        );
        return { ...head, body: chunks, json: () => jsonOf(chunks) };
      } catch (error) {
        const told = failure(error);
        watch.end();
        throw told;
      }
    },
    isCredential: (text) =>
      credential.kind === 'bearer' ? text === credential.key : tokens?.isHeld(text) === true,
    close: () => closing.abort(),
  };
}

/** Ends a request when its caller wants that, or its time is up. */
class Watch {
  readonly #over = new AbortController();
  readonly #timer: NodeJS.Timeout;
  readonly #renews: boolean;
  readonly signal: AbortSignal;
  isOver = false;

  constructor(caller: AbortSignal, limitMs: number, { renews }: { readonly renews: boolean }) {
    this.#renews = renews;
    this.signal = AbortSignal.any([caller, this.#over.signal]);
    this.#timer = setTimeout(() => {
      this.isOver = true;
      this.#over.abort();
    }, limitMs);
    this.#timer.unref();
  }

  heard(): void {
    if (this.#renews) this.#timer.refresh();
  }

  /** Also lets go of the connection, if it is still there. */
  end(): void {
    clearTimeout(this.#timer);
    this.#over.abort();
  }
}

function baseOf(baseUrl: string): URL {
  const base = URL.parse(baseUrl);
  const isWeb = base?.protocol === 'https:' || base?.protocol === 'http:';
  if (!base || !isWeb || base.username !== '' || base.password !== '')
    throw new CustomApiError('destination');
  return base;
}

function pathUnder({ pathname, search }: URL, path: string): string {
  return `${pathname.replace(/\/$/, '')}/${path}${search}`;
}

/** The captain's headers by their names in lower case. A connection carries one credential. */
function checkedHeaders({ credential, headers = [] }: CustomApiTransportOptions): Record<string, string> {
  if (!['bearer', 'local-no-key', 'command'].includes(credential.kind))
    throw new CustomApiError('key-unsendable');
  if (credential.kind === 'bearer') assertLiteralBearerKey(credential.key);
  const sent: Record<string, string> = {};
  for (const { name, value } of headers) {
    const lower = name.toLowerCase();
    const isTaken = credential.kind !== 'local-no-key' && CREDENTIAL_HEADERS.has(lower);
    if (isTaken || HEADERS_OF_THE_CONNECTION.has(lower) || !isHeader(name, value)) {
      throw new CustomApiError('header');
    }
    sent[lower] = value;
  }
  return sent;
}

function isHeader(name: string, value: string): boolean {
  try {
    validateHeaderName(name);
    validateHeaderValue(name, value);
    return true;
  } catch {
    return false;
  }
}

type ConnectionOptions = RequestOptions &
  Pick<TcpNetConnectOpts, 'autoSelectFamilyAttemptTimeout'> & { readonly secureContext?: SecureContext };

/** Where each request connects to, and whom it trusts there. */
function connectionTo(
  base: URL,
  { certificates = [], ...destination }: CustomApiTransportOptions,
  { resolve, tryMs }: { readonly resolve: Resolver; readonly tryMs: number },
): () => ConnectionOptions {
  const host = base.hostname.replace(/^\[|\]$/g, '');
  const check = (addresses: readonly string[]) => assertDestination(destination, addresses);
  const trusted =
    certificates.length === 0
      ? undefined
      : // Given alone, they would take the place of the known authorities.
        createSecureContext({ ca: [...getCACertificates('default'), ...certificates] });
  // The program's common ones keep lines open, which would lead past the next check, and may go through a proxy.
  const agent = base.protocol === 'https:' ? new HttpsAgent() : new HttpAgent();
  return () => {
    return {
      agent,
      protocol: base.protocol,
      host,
      port: base.port,
      lookup: checkedLookup(host, resolve, check),
      autoSelectFamilyAttemptTimeout: tryMs,
      ...(trusted && { secureContext: trusted }),
    };
  };
}

async function resolveWithin(
  limitMs: number,
  answer: Promise<readonly string[]>,
): Promise<readonly string[]> {
  const late = AbortSignal.timeout(limitMs);
  return orAborted(answer, late).catch((error: unknown) => {
    throw late.aborted ? new CustomApiError('timeout') : error;
  });
}

function answered(
  request: ClientRequest,
  body: string | undefined,
  end: AbortSignal,
): Promise<IncomingMessage> {
  const { promise, resolve, reject } = Promise.withResolvers<IncomingMessage>();
  let under: ClientRequest | IncomingMessage = request;
  const give = () => under.destroy(new CustomApiError('cancelled'));
  request.on('response', (response) => {
    under = response;
    // Whoever reads it hears of a failure; until then, nobody listens.
    response.on('error', () => {});
    resolve(response);
  });
  request.on('error', reject);
  request.on('close', () => end.removeEventListener('abort', give));
  if (end.aborted) give();
  end.addEventListener('abort', give, { once: true });
  request.end(body);
  return promise;
}

function headOf({ statusCode = 0, headers }: IncomingMessage): CustomApiHead {
  const texts = Object.entries(headers).flatMap(([name, value]) =>
    value === undefined ? [] : [[name, String(value)]],
  );
  return { status: statusCode, headers: Object.fromEntries(texts) };
}

async function* bodyOf(
  response: IncomingMessage,
  watch: Watch,
  limit: number,
  failure: (error: unknown) => CustomApiError,
): AsyncGenerator<Uint8Array> {
  let size = 0;
  try {
    for await (const chunk of response) {
      watch.heard();
      size += chunk.length;
      if (size > limit) throw new CustomApiError('oversized');
      yield chunk;
    }
  } catch (error) {
    // A connection that drops within an answer leaves half of it.
    const isDropped = errorCode(error) === 'ECONNRESET';
    throw failure(isDropped ? new CustomApiError('malformed') : error);
  } finally {
    watch.end();
  }
}

async function jsonOf(chunks: AsyncIterable<Uint8Array>): Promise<unknown> {
  const parts: Uint8Array[] = [];
  for await (const chunk of chunks) parts.push(chunk);
  try {
    return JSON.parse(Buffer.concat(parts).toString('utf8'));
  } catch {
    throw new CustomApiError('malformed');
  }
}

const CERTIFICATE_FAULT = /CERT|SELF_SIGNED|UNABLE_TO_|ALTNAME|CRL/;

function connectionFailure(error: unknown): 'certificate' | 'unreachable' {
  return CERTIFICATE_FAULT.test(String(errorCode(error))) ? 'certificate' : 'unreachable';
}
