// Waits for the browsers of tasks.

import { isIP } from 'node:net';
import { addressKind } from '../../common/addressKind.ts';
import { isLoopbackHost } from '../destinations.ts';

/**
 * The address of a page that anybody on the internet reaches over https, without its fragment; throws for any other, and
 * says why. It looks at the text alone and resolves no name.
 */
export function pageAddress(text: string): URL {
  const url = URL.parse(text.trim());
  if (!url || (/^https?:$/.test(url.protocol) && !/^https?:\/\//i.test(text.trim()))) {
    throw new Error(`${JSON.stringify(text)} is not a whole web address.`);
  }
  if (url.protocol === 'http:') throw new Error('It is an address over plain http.');
  if (url.protocol !== 'https:') throw new Error(`It is a ${url.protocol} address.`);
  if (url.username || url.password) throw new Error('It carries a sign-in.');
  const refused = whyNotPublic(url.hostname.replace(/^\[|\]$/g, ''));
  if (refused) throw new Error(refused);
  url.hash = '';
  return url;
}

function whyNotPublic(host: string): string | undefined {
  const kind = isIP(host) === 0 ? 'public' : addressKind(host);
  if (kind === 'local' || isLoopbackHost(host)) return `${host} is this computer.`;
  if (kind === 'public') return undefined;
  return kind === 'private' ? `${host} is in a private network.` : `${host} is no address of a website.`;
}
