import { parseUrl } from '../common/parseUrl.ts';

export interface DialAddress {
  /** Without the brackets of an IPv6 address. */
  readonly host: string;
  readonly port: number;
}

const ADDRESS = /^(?:\[([^[\]]+)\]|([^:[\]]+)):(\d{1,5})$/;
const LABEL = /^(?!-)[A-Za-z0-9_-]{1,63}(?<!-)$/;

/** Host and port of an address as links and settings hold it; nothing for any other text. */
export function splitDialAddress(address: string): DialAddress | undefined {
  const [, literal, name, digits] = ADDRESS.exec(address) ?? [];
  const port = Number(digits);
  if (!(port >= 1 && port <= 65_535)) return;
  if (literal !== undefined) return isIpv6(literal) ? { host: literal, port } : undefined;
  return name !== undefined && isHostName(name) ? { host: name, port } : undefined;
}

export function joinDialAddress({ host, port }: DialAddress): string {
  return host.includes(':') ? `[${host}]:${port}` : `${host}:${port}`;
}

function isHostName(name: string): boolean {
  return (
    name.length <= 253 &&
    name
      .replace(/\.$/, '')
      .split('.')
      .every((label) => LABEL.test(label))
  );
}

/** Zones, such as `%en0`, mean something on one computer alone. */
function isIpv6(literal: string): boolean {
  return literal.includes(':') && !literal.includes('%') && parseUrl(`http://[${literal}]/`) !== undefined;
}
