import {
  type ClientRequest,
  Agent as HttpAgent,
  request as httpRequest,
  type IncomingMessage,
} from 'node:http';
import { Agent as HttpsAgent, request as httpsRequest } from 'node:https';
import { type AddressKind, addressKind } from './addressKind.ts';
import { checkedLookup, type Resolver, resolveBySystem } from './checkedLookup.ts';

/**
 * The nearest network that requests may reach. A service on the internet leads to others there; one in the captain's own
 * network may also name its neighbours, and one on this computer anything that a person reaches from here.
 */
export type Reach = 'public' | 'private' | 'local';

const REACHED: Readonly<Record<Reach, ReadonlySet<AddressKind>>> = {
  // Behind some local proxies every name of the internet has a made-up address.
  public: new Set(['public', 'stand-in']),
  private: new Set(['public', 'stand-in', 'private']),
  local: new Set(['public', 'stand-in', 'private', 'local']),
};

/**
 * The longest answer, and the longest single message of a stream that goes on. A tool may bring a file of 25 MB, in base64 and
 * twice: as its data, and again as text for older clients.
 */
const ANSWER_MAX_BYTES = 96 * 1024 * 1024;

const ALIVE_MS = 30_000;

/** Why there is no answer. Only after "dropped" may the request have arrived. */
export type FetchFailure = 'address' | 'unreachable' | 'redirected' | 'dropped';

/** In fixed words: what the platform says of a request can quote its headers, and so a key. */
export class CheckedFetchError extends TypeError {
  override readonly name = 'CheckedFetchError';
  readonly failure: FetchFailure;

  constructor(failure: FetchFailure, cause?: unknown) {
    super(`The request failed: ${failure}.`, { cause });
    this.failure = failure;
  }
}

export type CheckedFetch = (address: string | URL, init?: RequestInit) => Promise<Response>;

export interface CheckedFetchOptions {
  readonly reach: Reach;
  readonly resolve?: Resolver;
  /** Ends every request, and the reading of every answer. */
  readonly signal?: AbortSignal;
}

/** The least that lets requests go to all of these; nothing where no server is. */
export function reachOf(addresses: readonly string[]): Reach | undefined {
  const kinds = addresses.map(addressKind);
  const all = ['public', 'private', 'local'] as const;
  return kinds.length === 0
    ? undefined
    : all.find((reach) => kinds.every((kind) => REACHED[reach].has(kind)));
}

/** Throws where a request may not go: too near, in the open over the internet, or to where no server is. */
export function assertReached(address: URL, reach: Reach, addresses: readonly string[]): void {
  const kinds = addresses.map(addressKind);
  const isOpen =
    address.protocol === 'http:' && kinds.some((kind) => kind === 'public' || kind === 'stand-in');
  const isReached = kinds.length > 0 && kinds.every((kind) => REACHED[reach].has(kind));
  if (isOpen || !isReached) throw new CheckedFetchError('address');
}

/**
 * A `fetch` for addresses that somebody else names. It connects only to where `reach` lets it, sends what it is given once,
 * and follows no redirect.
 */
export function checkedFetch({
  reach,
  resolve = resolveBySystem,
  signal,
}: CheckedFetchOptions): CheckedFetch {
  return async (address, init = {}) => {
    const url = URL.parse(String(address));
    const isWeb = url?.protocol === 'https:' || url?.protocol === 'http:';
    if (!url || !isWeb || url.username !== '' || url.password !== '') throw new CheckedFetchError('address');
    const ends = [signal, init.signal].filter((end) => end instanceof AbortSignal);
    const end = AbortSignal.any(ends);
    end.throwIfAborted();
    const { headers, body } = await written(url, init);
    const host = url.hostname.replace(/^\[|\]$/g, '');
    const isSecure = url.protocol === 'https:';
    const request = (isSecure ? httpsRequest : httpRequest)({
      // The common ones keep lines open, which would lead past the next check.
      agent: isSecure ? new HttpsAgent() : new HttpAgent(),
      ...{
        host,
        port: url.port,
        path: `${url.pathname}${url.search}`,
        method: init.method ?? 'GET',
        headers,
      },
      lookup: checkedLookup(host, resolve, (addresses) => assertReached(url, reach, addresses)),
    });
    return responseOf(await answered(request, { body, end, isSecure }), end);
  };
}

/** The platform's own reading of what `fetch` takes. */
async function written(url: URL, { method = 'GET', headers = {}, body = null }: RequestInit) {
  try {
    const request = new Request(url, { method, headers, body });
    const bytes = Buffer.from(await request.arrayBuffer());
    const sent = {
      ...Object.fromEntries(request.headers),
      ...(body !== null && { 'content-length': bytes.length }),
    };
    return { headers: sent, body: bytes };
  } catch {
    throw new CheckedFetchError('address');
  }
}

function answered(
  request: ClientRequest,
  {
    body,
    end,
    isSecure,
  }: { readonly body: Uint8Array; readonly end: AbortSignal; readonly isSecure: boolean },
): Promise<IncomingMessage> {
  const { promise, resolve, reject } = Promise.withResolvers<IncomingMessage>();
  let isConnected = false;
  const give = () => request.destroy();
  request.on('socket', (socket) => {
    // Whoever only listens would never hear that the other side is gone.
    socket.setKeepAlive(true, ALIVE_MS);
    socket.once(isSecure ? 'secureConnect' : 'connect', () => {
      isConnected = true;
    });
  });
  request.on('response', resolve);
  request.on('error', (error) => {
    if (end.aborted) reject(end.reason);
    else if (error instanceof CheckedFetchError) reject(error);
    else reject(new CheckedFetchError(isConnected ? 'dropped' : 'unreachable', error));
  });
  request.on('close', () => end.removeEventListener('abort', give));
  end.addEventListener('abort', give, { once: true });
  request.end(body);
  return promise;
}

function responseOf(message: IncomingMessage, end: AbortSignal): Response {
  const { statusCode: status = 0, statusMessage: statusText = '' } = message;
  // Whoever reads the body hears of its failure; until then, nobody listens.
  message.on('error', () => {});
  if (status >= 300 && status < 400) {
    message.destroy();
    throw new CheckedFetchError('redirected');
  }
  const headers = new Headers();
  for (const [name, values = []] of Object.entries(message.headersDistinct)) {
    for (const value of values) headers.append(name, value);
  }
  const hasBody = status !== 204 && status !== 205;
  if (!hasBody) message.resume();
  try {
    return new Response(hasBody ? streamOf(message, end) : null, {
      status,
      statusText,
      headers,
    });
  } catch (error) {
    message.destroy();
    throw new CheckedFetchError('dropped', error);
  }
}

/** Whoever cancels it ends the line, also before anything was read. */
function streamOf(message: IncomingMessage, end: AbortSignal): ReadableStream<Uint8Array> {
  const chunks = bodyOf(message, end);
  return new ReadableStream(
    {
      pull: async (stream) => {
        const { done, value } = await chunks.next();
        if (done) stream.close();
        else stream.enqueue(value);
      },
      cancel: () => void message.destroy(),
    },
    { highWaterMark: 0 },
  );
}

async function* bodyOf(message: IncomingMessage, end: AbortSignal): AsyncGenerator<Uint8Array> {
  const goesOn = message.headers['content-type']?.includes('text/event-stream') === true;
  const give = () => message.destroy();
  end.addEventListener('abort', give, { once: true });
  let size = 0;
  try {
    if (end.aborted) throw end.reason;
    for await (const chunk of message) {
      const bytes: Buffer = chunk;
      // An empty line ends a message of the stream.
      size = goesOn && /\n\r?\n/.test(bytes.toString('latin1')) ? 0 : size + bytes.length;
      if (size > ANSWER_MAX_BYTES) throw new CheckedFetchError('dropped');
      yield bytes;
    }
  } catch (error) {
    if (end.aborted) throw end.reason;
    throw error instanceof CheckedFetchError ? error : new CheckedFetchError('dropped', error);
  } finally {
    end.removeEventListener('abort', give);
    message.destroy();
  }
}
