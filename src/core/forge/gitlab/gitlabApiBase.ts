import { GITLAB_COM } from '../../../shared/forge/forgeKinds.ts';
import { developmentAddress, type Environment } from '../developmentAddress.ts';

/** Where the public GitLab's API lives. Only a run from source can be sent elsewhere. */
export function gitlabApiBaseUrl(packaged: boolean, env: Environment): string {
  return developmentAddress(packaged, env, 'GITLAB_API_URL') ?? apiOf(GITLAB_COM);
}

/** The API of a host: a server of the person's own has its own. */
export function gitlabApiBaseFor(host: string, { gitlab }: { readonly gitlab: string }): string {
  return host.toLowerCase() === GITLAB_COM ? gitlab : apiOf(host);
}

function apiOf(host: string): string {
  return `https://${host}/api/v4`;
}
