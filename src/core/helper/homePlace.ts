import { networkInterfaces } from 'node:os';
import { splitDialAddress } from '../../shared/link/dialAddress.ts';
import type { HomePlace } from './helperWords.ts';

/** Where a home answers, for the words about it. One at an address of this computer's own runs here, as another user. */
export function placeOf(
  { at }: { readonly at: string },
  interfaces: typeof networkInterfaces = networkInterfaces,
): HomePlace {
  const host = splitDialAddress(at)?.host ?? at;
  const own = Object.values(interfaces()).flatMap((each) => each?.map(({ address }) => address) ?? []);
  return { host, thisMac: host === 'localhost' || own.includes(host) };
}
