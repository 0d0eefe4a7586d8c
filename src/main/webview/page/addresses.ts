/**
 * The app's own address schemes, and the addresses under which the browser knows them. A browser refuses
 * frames, fonts and module scripts of a scheme it has never heard of, so each host of an own scheme is served
 * as a host under `.invalid`, a name that no network ever answers: `app-frame://lib/boot.mjs` is loaded from
 * `https://lib.app-frame.invalid/boot.mjs`. Stored values, the contract and published policies keep the own form.
 */

/** `app-page` holds the pages of the app's own windows. */
export const OWN_SCHEMES = ['app-page', 'app-frame', 'app-model'] as const;
export type OwnScheme = (typeof OWN_SCHEMES)[number];

const SCHEMES = OWN_SCHEMES.join('|');
const OWN_ADDRESS = new RegExp(`^(${SCHEMES})://([^/?#]+)(.*)$`, 's');
const SERVED_ADDRESS = new RegExp(`^https://([^/?#]+)\\.(${SCHEMES})\\.invalid(?=[/?#]|$)(.*)$`, 's');
const OWN_ORIGIN = new RegExp(`(?<![\\w-])(${SCHEMES})://([\\w.-]+)`, 'g');
const POLICY_SOURCE = new RegExp(`(?<=^|[\\s;])(${SCHEMES}):(?:(?=[\\s;]|$)|//([^/\\s;]+))`, 'g');
const JSON_ADDRESS = new RegExp(`(?<=")(${SCHEMES})://([^/?#"\\s]+)(?=[^"\\s]*")`, 'g');

/** The address to load an own address from; any other address comes back as it is. */
export function servedAddress(address: string): string {
  return address.replace(OWN_ADDRESS, (_, scheme, host, rest) => `${servedOrigin(scheme, host)}${rest}`);
}

/** The own form of an address that the browser names, or null for an address that is not the app's own. */
export function ownAddress(served: string): string | null {
  const [, host, scheme, rest] = SERVED_ADDRESS.exec(served) ?? [];
  return host === undefined ? null : `${scheme}://${host}${rest}`;
}

/** A content security policy as the browser must read it; a whole scheme becomes all of its hosts. */
export function servedPolicy(policy: string): string {
  return policy.replace(POLICY_SOURCE, (_, scheme, host = '*') => servedOrigin(scheme, host));
}

/** Text in which own addresses stand among others: a style sheet, or an attribute that loads something. */
export function servedText(text: string): string {
  return text.replace(OWN_ORIGIN, (_, scheme, host) => servedOrigin(scheme, host));
}

/** JSON in which whole strings are own addresses, such as an import map; words that mention one stay. */
export function servedJson(json: string): string {
  return json.replace(JSON_ADDRESS, (_, scheme, host) => servedOrigin(scheme, host));
}

function servedOrigin(scheme: string, host: string): string {
  return `https://${host}.${scheme}.invalid`;
}
