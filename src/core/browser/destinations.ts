import { isIP } from 'node:net';
import type { BrowserRequest } from '../../shared/browser/engine.ts';
import { addressKind } from '../common/addressKind.ts';

type IsListed = (host: string) => boolean;

/** An origin is written with its port, also where that is the scheme's own. */
export type OpenDecision =
  { readonly allowed: true; readonly origin: string } | { readonly allowed: false; readonly reason: string };

export type RefusedRequest =
  /** A port of this computer that the crewmate has not opened. */
  'unopened-port' | 'plain-http' | 'private-address' | 'no-website';

export type RequestDecision =
  /** `reach` is a loopback origin that the browser reaches from now on. */
  | { readonly allowed: true; readonly reach?: string }
  | { readonly allowed: false; readonly host: string; readonly kind: RefusedRequest };

/** What a browser's requests are held against, as it is at the moment of each. */
export interface BrowserReach {
  /** The loopback origins that its crewmate opened. */
  readonly origins: ReadonlySet<string>;
  /** Those that allowed requests led to beside them. */
  readonly reached: ReadonlySet<string>;
  readonly isListed: IsListed;
  /** The captain holds the page, so a sign-in may lead it back to a program on this computer. */
  readonly withCaptain: boolean;
}

export function isLoopbackHost(host: string): boolean {
  return (
    host === 'localhost' ||
    host.endsWith('.localhost') ||
    host === '[::1]' ||
    (isIP(host) === 4 && host.startsWith('127.'))
  );
}

/** Whether a crewmate may open this address. Decided by its text alone: where a name leads, the connection guard checks. */
export function checkOpenable(text: string, isListed: IsListed): OpenDecision {
  const address = text.trim();
  const url = URL.parse(address);
  if (!url || !/^https?:$/.test(url.protocol) || !/^https?:\/\//i.test(address)) {
    return refused(
      'A task browser opens whole web addresses alone, such as `http://localhost:5173/` or `https://example.com/`.',
    );
  }
  const { hostname: host, protocol } = url;
  if (isLoopbackHost(host)) return { allowed: true, origin: originOf(url) };
  if (host === '0.0.0.0' || host === '[::]') {
    url.hostname = 'localhost';
    return refused(`${host} is no address to open. Open ${url.href} instead.`);
  }
  if (isAddress(host) && addressKind(bare(host)) !== 'public') {
    return refused(
      `${host} is an address in a private network, which task browsers don't reach. A site there opens by its name once the captain allowed it as a private site.`,
    );
  }
  if (protocol === 'http:' && !isListed(host)) {
    const secure = address.replace(/^http:/i, 'https:');
    return refused(
      `A website opens over plain http only when it is a private site the captain allowed. Open ${secure} instead.`,
    );
  }
  return { allowed: true, origin: originOf(url) };
}

/** Whether a page of a task's browser may send this request. Each task's browser reaches what its own crewmate opened. */
export function decidePageRequest(
  { url, topLevel }: BrowserRequest,
  { origins, reached, isListed, withCaptain }: BrowserReach,
): RequestDecision {
  const decision = decide(url, new Set([...origins, ...reached]), isListed);
  if (decision.allowed || decision.kind !== 'unopened-port' || !withCaptain || !topLevel) return decision;
  return { allowed: true, reach: originOf(new URL(url)) };
}

/** Whether one of these origins is this host and port. For the connection guard, which sees no more of a request. */
export function hasLocalTarget(origins: Iterable<string>, host: string, port: number): boolean {
  const target = `//${isIP(host) === 6 ? `[${host}]` : host}:${port}`;
  return [...origins].some((origin) => origin.endsWith(target));
}

/**
 * The same for the guard that all pages of the kept profile share. It alone sees a page's socket, which goes only to a port
 * that the browser of its own page opened; `socketFrom` is that page's origin.
 */
export function hasSharedTarget(
  browsers: Iterable<ReadonlySet<string>>,
  host: string,
  port: number,
  socketFrom?: string,
): boolean {
  const page = socketFrom === undefined ? undefined : URL.parse(socketFrom);
  return [...browsers].some(
    (origins) =>
      hasLocalTarget(origins, host, port) &&
      (socketFrom === undefined || (page != null && origins.has(originOf(page)))),
  );
}

/** The origin of a web address as this room's sets hold it. */
export function originOf({ protocol, hostname, port }: URL): string {
  return `${protocol}//${hostname}:${port || (isSecure(protocol) ? 443 : 80)}`;
}

function decide(address: string, origins: ReadonlySet<string>, isListed: IsListed): RequestDecision {
  if (/^(?:data|blob|about):/i.test(address)) return { allowed: true };
  const url = URL.parse(address);
  if (!url || !/^(?:http|ws)s?:$/.test(url.protocol)) {
    return { allowed: false, host: url?.host ?? '', kind: 'no-website' };
  }
  const { hostname: host, protocol } = url;
  const no = (kind: RefusedRequest): RequestDecision => ({ allowed: false, host: url.host, kind });
  if (isLoopbackHost(host)) {
    const isOpened = origins.has(originOf(url).replace(/^ws/, 'http'));
    return isOpened ? { allowed: true } : no('unopened-port');
  }
  if (isAddress(host) && addressKind(bare(host)) !== 'public') return no('private-address');
  return isSecure(protocol) || isListed(host) ? { allowed: true } : no('plain-http');
}

function refused(reason: string): OpenDecision {
  return { allowed: false, reason };
}

function isSecure(protocol: string): boolean {
  return protocol === 'https:' || protocol === 'wss:';
}

function isAddress(host: string): boolean {
  return isIP(bare(host)) !== 0;
}

function bare(host: string): string {
  return host.replace(/^\[|\]$/g, '');
}
