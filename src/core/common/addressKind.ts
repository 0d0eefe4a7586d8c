import { BlockList, isIPv4, isIPv6 } from 'node:net';

/**
 * Where an address leads: this computer, the network around it, the internet, or a place where no server is. "metadata"
 * addresses hand out credentials of a cloud's computer; "stand-in" ones are what a local proxy answers for any name.
 */
export type AddressKind = 'local' | 'private' | 'public' | 'stand-in' | 'metadata' | 'reserved';

/** The first list that holds an address tells its kind. */
const IPV4_KINDS: readonly (readonly [AddressKind, BlockList])[] = [
  ['metadata', rangesOf('ipv4', ['169.254.169.254/32', '169.254.170.2/32', '100.100.100.200/32'])],
  ['metadata', rangesOf('ipv4', ['168.63.129.16/32', '192.0.0.192/32'])],
  ['local', rangesOf('ipv4', ['127.0.0.0/8'])],
  ['private', rangesOf('ipv4', ['10.0.0.0/8', '172.16.0.0/12', '192.168.0.0/16', '100.64.0.0/10'])],
  ['reserved', rangesOf('ipv4', ['0.0.0.0/8', '169.254.0.0/16', '192.0.0.0/24', '192.0.2.0/24'])],
  ['reserved', rangesOf('ipv4', ['198.51.100.0/24', '203.0.113.0/24', '224.0.0.0/3'])],
  ['stand-in', rangesOf('ipv4', ['198.18.0.0/15'])],
];
const IPV6_KINDS: readonly (readonly [AddressKind, BlockList])[] = [
  ['metadata', rangesOf('ipv6', ['fd00:ec2::254/128', 'fd20:ce::254/128'])],
  ['local', rangesOf('ipv6', ['::1/128'])],
  ['private', rangesOf('ipv6', ['fc00::/7'])],
  // Addresses that carry another one inside, which the far end would unpack, and those of examples.
  ['reserved', rangesOf('ipv6', ['2001::/23', '2001:db8::/32', '2002::/16'])],
  ['public', rangesOf('ipv6', ['2000::/3'])],
];

/** An IPv4 address inside an IPv6 one, as mapped by the system or by a network that speaks IPv6 alone. */
const CARRIED = /^\[(?:::ffff|64:ff9b:):([0-9a-f]{1,4}):([0-9a-f]{1,4})\]$/;

/** What isn't an address is "reserved" too. */
export function addressKind(address: string): AddressKind {
  if (isIPv4(address)) return kindIn(IPV4_KINDS, address, 'ipv4') ?? 'public';
  if (!isIPv6(address) || address.includes('%')) return 'reserved';
  const [, high, low] = CARRIED.exec(new URL(`http://[${address}]`).hostname) ?? [];
  if (high === undefined || low === undefined) return kindIn(IPV6_KINDS, address, 'ipv6') ?? 'reserved';
  const bytes = [high, low]
    .map((half) => Number.parseInt(half, 16))
    .flatMap((half) => [half >> 8, half & 255]);
  return addressKind(bytes.join('.'));
}

/** No page and no service for people is there, whatever somebody allows. */
export function neverReachable(address: string): boolean {
  const kind = addressKind(address);
  return kind === 'metadata' || kind === 'reserved';
}

function kindIn(
  kinds: readonly (readonly [AddressKind, BlockList])[],
  address: string,
  family: 'ipv4' | 'ipv6',
): AddressKind | undefined {
  return kinds.find(([, ranges]) => ranges.check(address, family))?.[0];
}

function rangesOf(family: 'ipv4' | 'ipv6', ranges: readonly string[]): BlockList {
  const list = new BlockList();
  for (const range of ranges) {
    const [network = '', prefix] = range.split('/');
    list.addSubnet(network, Number(prefix), family);
  }
  return list;
}
