import { parseUrl } from '../common/parseUrl.ts';

export const LOOPBACK_HOSTS: readonly string[] = ['localhost', '127.0.0.1', '[::1]'];
export const LOCALHOST_SUFFIX = '.localhost';

/** Whether a card, or the app for it, may open an address: any https one, and plain http only on this computer. */
export function isSafeCardHref(href: string): boolean {
  const address = parseUrl(href);
  if (address === undefined) return false;
  if (address.protocol === 'https:') return true;
  // Nobody else can register a name under "localhost".
  return (
    address.protocol === 'http:' &&
    (LOOPBACK_HOSTS.includes(address.hostname) || address.hostname.endsWith(LOCALHOST_SUFFIX))
  );
}
