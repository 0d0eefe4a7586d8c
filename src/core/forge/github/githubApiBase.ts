import { settingFrom } from '../../../shared/common/environment.ts';
import { GITHUB_COM } from '../../../shared/forge/forgeKinds.ts';

export const GITHUB_API_URL = 'https://api.github.com';
export const GITHUB_UPLOAD_URL = 'https://uploads.github.com';

type Environment = Readonly<Record<string, string | undefined>>;

/** Where the public GitHub's API lives. Only a run from source can be sent elsewhere. */
export function githubApiBaseUrl(packaged: boolean, env: Environment): string {
  const other = packaged ? undefined : settingFrom(env, 'GITHUB_API_URL');
  return other ? other.replace(/\/$/, '') : GITHUB_API_URL;
}

/** The API of a host: an Enterprise Server has its own. */
export function githubApiBaseFor(host: string, { github }: { readonly github: string }): string {
  return host.toLowerCase() === GITHUB_COM ? github : `https://${host}/api/v3`;
}
