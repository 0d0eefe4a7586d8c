import type { HomeForges } from '../homeForges.ts';
import type { ListedHost } from './remoteProjectsText.ts';

type KnownHost = Pick<ListedHost, 'host' | 'name' | 'signedIn' | 'login'>;

/** The code hosts that the app knows, each with its projects for whoever looks for one. */
export function listedHosts(
  forges: Pick<HomeForges, 'accountForge' | 'kindOf'>,
  known: readonly KnownHost[],
): readonly ListedHost[] {
  return known.map((host) => ({
    ...host,
    nestedNamespace: forges.kindOf(host.host) === 'gitlab',
    // A host that this version can't ask is told as one that can't be listed.
    list: async () => forges.accountForge(host.host).listProjects(),
    find: async (fullName) => forges.accountForge(host.host).findProject(fullName),
  }));
}
