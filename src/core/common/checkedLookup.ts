import { lookup as systemLookup } from 'node:dns/promises';
import { isIP, type LookupFunction } from 'node:net';

/** The addresses of a host's name, in the order in which they are tried. */
export type Resolver = (host: string) => Promise<readonly string[]>;

export const resolveBySystem: Resolver = async (host) =>
  (await systemLookup(host, { all: true, order: 'verbatim' })).map(({ address }) => address);

/**
 * A connection's own name lookup, the option `lookup` of `node:http`, `node:https` and their agents: the connection goes
 * to the very addresses that `check` let pass, since nobody asks for the name again. `check` throws to refuse them. A
 * host that is an address itself is never looked up, so it is checked here and now.
 */
export function checkedLookup(
  host: string,
  resolve: Resolver,
  check: (addresses: readonly string[]) => void,
): LookupFunction {
  if (isIP(host)) check([host]);
  const addressesOf = async (name: string) => {
    const addresses = await resolve(name);
    check(addresses);
    return addresses.map((address) => ({ address, family: isIP(address) }));
  };
  return (name, { all, family }, answer) => {
    const wanted = Number(String(family ?? 0).replace('IPv', ''));
    addressesOf(name).then(
      (addresses) => {
        const found = addresses.filter((one) => wanted === 0 || one.family === wanted);
        const [first] = found;
        if (first === undefined) answer(new Error(`${name} has no address.`), '');
        else if (all) answer(null, found);
        else answer(null, first.address, first.family);
      },
      (error) => answer(error, ''),
    );
  };
}
