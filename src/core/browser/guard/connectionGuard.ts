import { randomBytes, timingSafeEqual } from 'node:crypto';
import { createServer, request as httpRequest, type IncomingMessage, type ServerResponse } from 'node:http';
import { type AddressInfo, isIP, type Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import { pipeline } from 'node:stream';
import {
  type BrowserProxy,
  GUARD_ERROR_HEADER,
  GUARD_SIGN_IN_HOST,
  REFUSED_BY_CORE,
} from '../../../shared/browser/engine.ts';
import { type AddressKind, addressKind, neverReachable } from '../../common/addressKind.ts';
import { type Resolver, resolveBySystem } from '../../common/checkedLookup.ts';
import { isLoopbackHost } from '../destinations.ts';
import { type Connect, connectBySystem } from './dial.ts';
import { socketOrigin } from './socketOrigin.ts';

export interface GuardRefusal {
  /** The name or address asked for, an IPv6 address without its brackets. */
  readonly host: string;
  readonly port: number;
  readonly kind: 'private' | 'unresolved' | 'unreachable';
  /** Every address of a resolved name, in the resolver's order. */
  readonly answers: readonly { readonly address: string; readonly kind: AddressKind }[];
  /** The name left the private sites list while it was dialed. */
  readonly listed: boolean;
}

export interface GuardOptions {
  onRefused(refusal: GuardRefusal): void;
  /** Whether the name is on the private sites list now: asked again after a dial. */
  listed(host: string): boolean;
  readonly lookup: Resolver;
  readonly connect?: Connect;
  /**
   * Whether this port of this computer may be reached; without it none may. For a WebSocket it is asked again with the
   * origin of the page that opens it, empty where that can't be read.
   */
  local?(host: string, port: number, socketFrom?: string): boolean;
}

export interface ConnectionGuard extends BrowserProxy {
  close(): void;
}

/** Every address of a name, as this computer's own programs find them. */
export const browserLookup: Resolver = resolveBySystem;

const USERNAME = 'task-browser';
const TLS_PORT = 443;
const HTTP_PORT = 80;
const SIGN_IN_ASKED = { 'Proxy-Authenticate': 'Basic realm="task browser"' };
const PROXY_HEADERS = /^proxy-(?:authorization|connection)$/i;

/**
 * Starts the proxy through which a task browser reaches anything at all. It resolves each name once and connects to the
 * very address that it checked, so no name leads a page to this computer or into the network around it.
 */
export async function startConnectionGuard(options: GuardOptions): Promise<ConnectionGuard> {
  const { listed, connect = connectBySystem } = options;
  const password = randomBytes(24).toString('base64url');
  const signIn = Buffer.from(`Basic ${Buffer.from(`${USERNAME}:${password}`).toString('base64')}`);
  const open = new Set<Duplex>();
  let isClosed = false;

  const kept = <Kept extends Duplex>(socket: Kept): Kept => {
    open.add(socket);
    socket.on('error', () => socket.destroy()).on('close', () => open.delete(socket));
    if (isClosed) socket.destroy();
    return socket;
  };

  const isSignedIn = ({ headers }: IncomingMessage): boolean => {
    const shown = Buffer.from(headers['proxy-authorization'] ?? '');
    return shown.length === signIn.length && timingSafeEqual(shown, signIn);
  };

  /** Connects to a checked address, or tells why there is none. */
  const reach = async ({ host, port }: Target): Promise<Socket | Refused> => {
    const refuse = (
      kind: GuardRefusal['kind'],
      answers: GuardRefusal['answers'] = [],
      wasListed = false,
    ): Refused => {
      options.onRefused({ host: bare(host), port, kind, answers, listed: wasListed });
      return REFUSED[kind];
    };
    if (isLoopbackHost(host)) {
      if (!options.local?.(host, port)) return refuse('private');
      return (await dialed(loopbackAddresses(host), port)) ?? refuse('unreachable');
    }
    if (isIP(bare(host)) !== 0) {
      if (addressKind(bare(host)) !== 'public') return refuse('private');
      return (await dialed([bare(host)], port)) ?? refuse('unreachable');
    }
    const isListed = listed(host);
    // What the resolver throws says no more than that there is no address.
    const addresses = await options.lookup(host).catch(() => []);
    const answers = addresses.map((address) => ({ address, kind: addressKind(address) }));
    if (answers.length === 0) return refuse('unresolved');
    const candidates = answers.filter(({ address, kind }) => {
      if (kind === 'public') return true;
      if (!isListed || neverReachable(address)) return false;
      return kind !== 'local' || options.local?.(bracketed(address), port) === true;
    });
    if (candidates.length === 0) return refuse('private', answers);
    const socket = await dialed(
      candidates.map(({ address }) => address),
      port,
    );
    if (!socket) return refuse('unreachable', answers);
    if (!isListed || listed(host)) return socket;
    socket.destroy();
    return refuse('private', answers, true);
  };

  const dialed = async (addresses: readonly string[], port: number): Promise<Socket | undefined> => {
    for (const address of addresses) {
      const socket = isClosed ? undefined : await connect(address, port).catch(() => undefined);
      if (socket) return kept(socket);
    }
    return undefined;
  };

  const tunnel = async (request: IncomingMessage, browser: Duplex, head: Buffer): Promise<void> => {
    const answer = (status: string, headers: Readonly<Record<string, string>> = {}) => {
      const lines = Object.entries(headers).map(([name, value]) => `${name}: ${value}\r\n`);
      browser.end(`HTTP/1.1 ${status}\r\n${lines.join('')}Content-Length: 0\r\nConnection: close\r\n\r\n`);
    };
    if (!isSignedIn(request)) return answer('407 Proxy Authentication Required', SIGN_IN_ASKED);
    const target = targetOf(`https://${request.url}`, TLS_PORT);
    if (target?.host === GUARD_SIGN_IN_HOST) return void browser.end('HTTP/1.1 204 No Content\r\n\r\n');
    if (!target) return answer('400 Bad Request');
    const site = await reach(target);
    if ('status' in site) return answer(`${site.status} ${site.phrase}`);
    if (browser.destroyed) return void site.destroy();
    browser.on('close', () => endSoon(site));
    site.on('close', () => endSoon(browser));
    browser.write('HTTP/1.1 200 Connection Established\r\n\r\n');
    if (head.length > 0) browser.unshift(head);
    site.pipe(browser);
    if (isLoopbackHost(target.host)) {
      const from = await socketOrigin(browser);
      if (from !== undefined && !options.local?.(target.host, target.port, from)) {
        options.onRefused({
          ...target,
          host: bare(target.host),
          kind: 'private',
          answers: [],
          listed: false,
        });
        return void browser.destroy();
      }
    }
    browser.pipe(site);
  };

  const forward = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const answer = (status: number, headers: Readonly<Record<string, string>> = {}) =>
      response.writeHead(status, { ...headers, Connection: 'close' }).end();
    if (!isSignedIn(request)) return void answer(407, SIGN_IN_ASKED);
    const url = URL.parse(request.url ?? '');
    const target = url?.protocol === 'http:' ? targetOf(url.href, HTTP_PORT) : undefined;
    if (!url || !target) return void answer(400);
    if (!isLoopbackHost(target.host) && !listed(target.host)) return void answer(403);
    const site = await reach(target);
    if ('status' in site) return void answer(site.status, { [GUARD_ERROR_HEADER]: site.error });
    response.on('close', () => site.destroy());
    const sent = httpRequest({
      createConnection: () => site,
      method: request.method,
      path: `${url.pathname}${url.search}`,
      headers: ownHeaders(request.rawHeaders),
    });
    sent.on('response', (answered) => {
      response.writeHead(answered.statusCode ?? 502, answered.statusMessage, answered.rawHeaders);
      // A stream of events says nothing for a long time after its headers.
      response.flushHeaders();
      pipeline(answered, response, () => {});
    });
    // The browser sends a request again whose connection ends without an answer, and a form would be there twice.
    sent.on('error', () => {
      if (response.headersSent) response.destroy();
      else answer(502, { [GUARD_ERROR_HEADER]: 'ERR_EMPTY_RESPONSE' });
    });
    pipeline(request, sent, () => {});
  };

  const server = createServer({ requireHostHeader: false, requestTimeout: 0 });
  server.on('connection', kept);
  server.on('connect', (request, browser, head) => {
    tunnel(request, browser, head).catch(() => browser.destroy());
  });
  server.on('request', (request, response) => {
    forward(request, response).catch(() => response.destroy());
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(0, '127.0.0.1', resolve);
  });
  const { port } = server.address() as AddressInfo;
  return {
    host: '127.0.0.1',
    port,
    username: USERNAME,
    password,
    close: () => {
      isClosed = true;
      server.close();
      for (const socket of open) socket.destroy();
    },
  };
}

interface Target {
  /** As addresses hold it, an IPv6 address in brackets. */
  readonly host: string;
  readonly port: number;
}

interface Refused {
  readonly status: number;
  readonly phrase: string;
  readonly error: string;
}

const REFUSED: Readonly<Record<GuardRefusal['kind'], Refused>> = {
  private: { status: 403, phrase: 'Forbidden', error: REFUSED_BY_CORE },
  unresolved: { status: 502, phrase: 'Bad Gateway', error: 'ERR_NAME_NOT_RESOLVED' },
  unreachable: { status: 502, phrase: 'Bad Gateway', error: 'ERR_CONNECTION_REFUSED' },
};

function targetOf(address: string, standardPort: number): Target | undefined {
  const url = URL.parse(address);
  if (!url?.hostname) return undefined;
  return { host: url.hostname, port: Number(url.port || standardPort) };
}

/** Development servers listen at one of the two, and browsers try both. */
function loopbackAddresses(host: string): readonly string[] {
  return isIP(bare(host)) === 0 ? ['::1', '127.0.0.1'] : [bare(host)];
}

/** What is still on its way out goes first. */
function endSoon(stream: Duplex): void {
  if (stream.writableFinished) stream.destroy();
  else stream.end(() => stream.destroy());
}

function ownHeaders(headers: readonly string[]): string[] {
  return headers.filter((_, index) => !PROXY_HEADERS.test(headers[index - (index % 2)] ?? ''));
}

function bare(host: string): string {
  return host.replace(/^\[|\]$/g, '');
}

function bracketed(address: string): string {
  return isIP(address) === 6 ? `[${address}]` : address;
}
