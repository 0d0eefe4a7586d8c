import { z } from 'zod';
import { GITHUB_COM } from '../../../shared/forge/forgeKinds.ts';
import { ForgeClient } from '../forgeClient.ts';
import type { ForgeServerSignIn, WhoAmI } from '../signIns/signInProvider.ts';
import { githubApiBaseFor } from './githubApiBase.ts';

const userSchema = z.object({ login: z.string().min(1) });

export interface GitHubUserOptions {
  readonly apiBaseUrl: string;
  readonly host?: string;
  readonly fetch?: typeof fetch;
}

/** Whose a token is. */
export async function readGitHubUser(
  token: string,
  { apiBaseUrl, host = GITHUB_COM, fetch }: GitHubUserOptions,
): Promise<WhoAmI> {
  const client = new ForgeClient({
    place: host === GITHUB_COM ? 'GitHub' : host,
    host,
    apiBase: apiBaseUrl,
    token: async () => token,
    onSignInRejected: () => {},
    ...(fetch && { fetch }),
  });
  const answer = await client.send({ path: '/user' }).catch((error: unknown) => ({
    reason: error instanceof Error ? error.message : String(error),
  }));
  if ('reason' in answer) return { state: 'unavailable', ...answer };
  const { status, text, headers } = answer;
  if (status === 401) return { state: 'rejected', status };
  if (status !== 200) return { state: 'unavailable', status };
  const user = userSchema.safeParse(parsed(text)).data;
  if (user === undefined) return { state: 'unavailable', status, reason: 'unreadable answer' };
  return { state: 'ok', status, login: user.login, scopes: listed(headers.get('x-oauth-scopes') ?? '') };
}

/** Signs in to the public GitHub or an Enterprise Server with a key. */
export function createGitHubServer(endpoints: { readonly github: string }): ForgeServerSignIn {
  return {
    signIn: (host) => ({
      whoAmI: (key) =>
        readGitHubUser(key, {
          apiBaseUrl: githubApiBaseFor(host, endpoints),
          host: host.replace(/:\d+$/, ''),
        }),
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

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
