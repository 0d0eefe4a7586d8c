import { z } from 'zod';
import { GITHUB_COM } from '../../../shared/forge/forgeKinds.ts';
import { askAddress } from '../signIns/askAddress.ts';
import { askWhoAmI } from '../signIns/askWhoAmI.ts';
import type { ForgeServerSignIn, WhoAmI } from '../signIns/signInProvider.ts';
import { hostNameOf } from '../signIns/signInStore.ts';
import { githubApiBaseFor } from './githubApiBase.ts';

const loginSchema = z.object({ login: z.string().min(1) }).transform(({ login }) => login);
/** GitHub says in every answer where its API is described, also to those whom it lets see nothing. */
const describedSchema = z.union([
  z.object({ documentation_url: z.string() }),
  z.object({ current_user_url: z.string() }),
]);

export interface GitHubUserOptions {
  readonly apiBaseUrl: string;
  readonly host?: string;
  readonly fetch?: typeof fetch;
}

/** Whose a token is. */
export function readGitHubUser(
  token: string,
  { apiBaseUrl, host = GITHUB_COM, fetch }: GitHubUserOptions,
): Promise<WhoAmI> {
  return askWhoAmI(token, {
    place: host === GITHUB_COM ? 'GitHub' : host,
    host,
    apiBase: apiBaseUrl,
    path: '/user',
    loginIn: (body) => loginSchema.safeParse(body).data,
    scopesIn: (headers) => listed(headers.get('x-oauth-scopes') ?? ''),
    fetch,
  });
}

/** Signs in to the public GitHub or an Enterprise Server with a key. */
export function createGitHubServer(endpoints: { readonly github: string }): ForgeServerSignIn {
  return {
    signIn: (host) => ({
      newKeyPage: '/settings/tokens/new?scopes=repo,workflow&description=Ambrovex',
      whoAmI: (key) =>
        readGitHubUser(key, { apiBaseUrl: githubApiBaseFor(host, endpoints), host: hostNameOf(host) }),
      async isThere() {
        const answer = await askAddress(githubApiBaseFor(host, endpoints));
        return describedSchema.safeParse(answer?.body).success;
      },
    }),
  };
}

/** The members of a list with commas. */
export function listed(text: string): string[] {
  return text
    .split(',')
    .map((word) => word.trim())
    .filter((word) => word !== '');
}
