import type { NetworkInterfaceInfo } from 'node:os';
import { joinDialAddress } from '../../shared/link/dialAddress.ts';
import { addressKind } from '../common/addressKind.ts';

export type Interfaces = Readonly<Record<string, readonly NetworkInterfaceInfo[] | undefined>>;

/** The addresses at which others of the same network reach this computer, and then its names there. */
export function privateTargets(
  interfaces: Interfaces,
  names: readonly string[],
  port: number,
): readonly string[] {
  const addresses = Object.values(interfaces)
    .flatMap((infos) => infos ?? [])
    // A link-local address means nothing without the interface's name, which differs on the other side.
    .filter(({ address, internal, scopeid }) => !internal && !scopeid && addressKind(address) === 'private')
    .toSorted((one, other) => Number(one.family === 'IPv6') - Number(other.family === 'IPv6'))
    .map(({ address }) => address);
  return [...new Set([...addresses, ...names])].map((host) => joinDialAddress({ host, port }));
}
