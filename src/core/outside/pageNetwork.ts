/*
 * Fetches a page over HTTP or HTTPS and returns its status and readable words, checking where each
 * host leads before connecting. `pageNetwork` follows redirects in a loop; `opened` makes one
 * request whose lookup runs the check, and `wordsOf` reads and decodes the final answer. One time
 * limit covers the whole way, body included. Failures come out as `PrivateAddressError` or
 * `PageError`, so a caller can tell a refused address from a failed request.
 */
import { Agent as HttpAgent, request as httpRequest, type IncomingMessage } from 'node:http';
import { Agent as HttpsAgent, request as httpsRequest } from 'node:https';
import { type AddressKind, addressKind } from '../common/addressKind.ts';
import { checkedLookup, type Resolver, resolveBySystem } from '../common/checkedLookup.ts';
import { wordsOfPage } from '../common/pageWords.ts';

/**
 * Any final status is returned rather than thrown, so a 404 page arrives here with its words.
 */
export interface OpenedPage {
  readonly status: number;
  readonly words: string;
}

export interface PageAsk {
  readonly url: string;
  /** The captain named or allowed this address, so it may lie on this computer or in the network around it. */
  readonly mayBePrivate: boolean;
  /** Called where it does, before anything is asked there. */
  readonly isPrivate?: () => void;
}

export type PageNetwork = (ask: PageAsk) => Promise<OpenedPage>;

/** The address leads to this computer or the network around it. Nothing was sent there. */
export class PrivateAddressError extends Error {
  override readonly name = 'PrivateAddressError';
}

/** Nothing came of the request; `sent` says whether it may have reached its server. */
export class PageError extends Error {
  override readonly name = 'PageError';
  readonly sent: boolean;

  constructor(message: string, sent: boolean, options?: ErrorOptions) {
    super(message, options);
    this.sent = sent;
  }
}

/**
 * Replaces name resolution and address sorting; without it the system's resolver and `addressKind`
 * are used.
 */
interface Around {
  readonly resolve?: Resolver;
  readonly kindOf?: (address: string) => AddressKind;
}

/**
 * Counts redirects, not requests: steps 0 to 5 make up to six requests.
 */
const REDIRECTS_MAX = 5;
const PAGE_LIMIT_MS = 30_000;
const PAGE_MAX_BYTES = 3 * 1024 * 1024;
/**
 * Kinds the captain's permission can open. A kind that is neither public nor listed here is
 * refused even with permission.
 */
const PRIVATE: ReadonlySet<AddressKind> = new Set(['local', 'private', 'stand-in']);
/**
 * The media type must end or be followed by `;`, so `application/ld+json; charset=utf-8` passes
 * and `application/jsonp` doesn't.
 */
const TEXT = /^(?:text\/|application\/(?:json|xml|[\w.-]+\+(?:json|xml))(?:;|$))/i;

/**
 * Opens pages signed out. Each address on the way is checked, and the connection goes to the very address that was; a
 * redirect leads from the internet to no other network.
 */
export function pageNetwork({ resolve = resolveBySystem, kindOf = addressKind }: Around = {}): PageNetwork {
  const checkFor = (isPrivateAllowed: boolean, isPrivate?: () => void) => (addresses: readonly string[]) => {
    // Looks at all addresses given for the host together, so one private address among public ones
    // is enough to refuse it.
    const kinds = new Set(addresses.map(kindOf));
    const others = [...kinds].filter((kind) => kind !== 'public');
    if (others.some((kind) => !PRIVATE.has(kind))) throw new PageError('No page is there.', false);
    if (others.length > 0 && !isPrivateAllowed) {
      throw new PrivateAddressError('It lies on this computer or in the network around it.');
    }
    if (others.length > 0) isPrivate?.();
  };
  return async ({ url, mayBePrivate, isPrivate }) => {
    const signal = AbortSignal.timeout(PAGE_LIMIT_MS);
    const asked = new URL(url);
    let address = asked;
    for (let step = 0; step <= REDIRECTS_MAX; step += 1) {
      const check = checkFor(mayBePrivate && address.host === asked.host, isPrivate);
      const response = await opened(address, check, resolve, signal);
      const { statusCode: status = 0, headers } = response;
      // A relative target is resolved against the current address. One that can't be parsed gives
      // null, and the redirect's own body is then read as the page.
      const next = status >= 300 && status < 400 ? URL.parse(headers.location ?? '', address) : null;
      if (next === null) return { status, words: await wordsOf(response, address.href, signal) };
      // The redirect's body is not needed, so its connection is closed unread.
      response.destroy();
      if (!isWebAddress(next))
        throw new PageError(`It leads on to ${next.protocol}, which is no page.`, true);
      address = next;
    }
    throw new PageError(`It leads on more than ${REDIRECTS_MAX} times.`, true);
  };
}

export function isWebAddress({ protocol, username, password }: URL): boolean {
  return /^https?:$/.test(protocol) && username === '' && password === '';
}

function opened(
  address: URL,
  check: (addresses: readonly string[]) => void,
  resolve: Resolver,
  signal: AbortSignal,
): Promise<IncomingMessage> {
  const isSecure = address.protocol === 'https:';
  // `URL` keeps the brackets around an IPv6 host: `[::1]` becomes `::1`.
  const host = address.hostname.replace(/^\[|\]$/g, '');
  // The agent is made for this one request and keeps no connection, so no socket opened under
  // another check is reused.
  const options = { keepAlive: false, lookup: checkedLookup(host, resolve, check) };
  const settled = Promise.withResolvers<IncomingMessage>();
  let isConnected = false;
  const request = (isSecure ? httpsRequest : httpRequest)(address, {
    agent: isSecure ? new HttpsAgent(options) : new HttpAgent(options),
    headers: {
      accept: 'text/html, text/*;q=0.9, application/json;q=0.8',
      'accept-encoding': 'identity',
      'user-agent': 'ambrovex',
    },
    signal,
  });
  // From here on a failure counts as `sent`, since the server may have seen something. A failed
  // lookup or refused connection comes before it.
  request.on('socket', (socket) => socket.once('connect', () => (isConnected = true)));
  request.on('response', settled.resolve);
  request.on('error', (error) => {
    // Errors of these two classes pass unchanged, so a refusal isn't reworded as an unreachable
    // server.
    const isOwn = error instanceof PrivateAddressError || error instanceof PageError;
    const why = signal.aborted ? 'It gave no answer in time.' : `It could not be reached: ${error.message}.`;
    settled.reject(isOwn ? error : new PageError(why, isConnected, { cause: error }));
  });
  request.end();
  return settled.promise;
}

async function wordsOf(response: IncomingMessage, address: string, signal: AbortSignal): Promise<string> {
  const type = response.headers['content-type'] ?? 'text/html';
  // Nothing here decompresses, so an encoded body is treated like a type without text: a short
  // note stands in for the words.
  if (!TEXT.test(type) || !/^(?:identity)?$/i.test(response.headers['content-encoding'] ?? '')) {
    response.destroy();
    return `(No words: it is ${type}.)`;
  }
  const { bytes, isCut } = await firstOf(response, signal);
  // Without a charset in the header this is undefined, and `decoded` falls back to UTF-8.
  const text = decoded(bytes, /charset="?([\w-]+)/i.exec(type)?.[1]);
  const words = /^(?:text\/html|application\/xhtml\+xml)/i.test(type)
    ? await wordsOfPage(text, address)
    : text;
  return isCut ? `${words}\n\n(The page goes on.)` : words;
}

async function firstOf(response: IncomingMessage, signal: AbortSignal) {
  const chunks: Buffer[] = [];
  let size = 0;
  try {
    for await (const chunk of response) {
      chunks.push(Buffer.from(chunk));
      size += chunk.length;
      // Leaving the loop also destroys the stream, so the rest isn't downloaded. A body of exactly
      // the limit counts as whole.
      if (size > PAGE_MAX_BYTES) break;
    }
  } catch (error) {
    const why = signal.aborted ? 'Its answer did not end in time.' : 'Its answer broke off.';
    throw new PageError(why, true, { cause: error });
  }
  return { bytes: Buffer.concat(chunks).subarray(0, PAGE_MAX_BYTES), isCut: size > PAGE_MAX_BYTES };
}

function decoded(bytes: Buffer, charset = 'utf-8'): string {
  try {
    // Throws for a charset name it doesn't know; the bytes are then read as UTF-8.
    return new TextDecoder(charset).decode(bytes);
  } catch {
    return bytes.toString('utf8');
  }
}
