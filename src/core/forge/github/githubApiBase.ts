import { GITHUB_COM } from '../../../shared/forge/forgeKinds.ts';
import { developmentAddress, type Environment } from '../developmentAddress.ts';

export const GITHUB_API_URL = 'https://api.github.com';
export const GITHUB_UPLOAD_URL = 'https://uploads.github.com';

/** Where the public GitHub's API lives. Only a run from source can be sent elsewhere. */
export function githubApiBaseUrl(packaged: boolean, env: Environment): string {
  return developmentAddress(packaged, env, 'GITHUB_API_URL') ?? GITHUB_API_URL;
}

/** The API of a host: an Enterprise Server has its own. */
export function githubApiBaseFor(host: string, { github }: { readonly github: string }): string {
  return host.toLowerCase() === GITHUB_COM ? github : `https://${host}/api/v3`;
}
