import { GITHUB_COM } from '../../../shared/forge/forgeKinds.ts';
import { developmentAddress, type Environment } from '../developmentAddress.ts';
import { type DeviceFlow, pollForToken, refreshSignIn, requestDeviceCode } from '../signIns/deviceFlow.ts';
import type { ForgeSignInProvider } from '../signIns/signInProvider.ts';
import { listed, readGitHubUser } from './githubUser.ts';

export const GITHUB_OAUTH_URL = 'https://github.com';
const GITHUB_NAME = 'GitHub';
/** What the work on projects needs: their code, and the files that describe their checks. */
const SCOPES = 'repo workflow';
const REQUEST_LIMIT_MS = 30_000;
const PATHS = { code: '/login/device/code', token: '/login/oauth/access_token' } as const;

export interface GitHubSignInOptions {
  /** The app's own id at GitHub. */
  readonly clientId: string;
  readonly oauthBaseUrl: string;
  readonly apiBaseUrl: string;
  readonly fetch?: typeof fetch;
  /** The wait between two questions. */
  readonly sleep?: (ms: number, signal: AbortSignal) => Promise<void>;
}

/** Where GitHub's pages live. Only a run from source can be sent elsewhere. */
export function githubOAuthBaseUrl(packaged: boolean, env: Environment): string {
  return developmentAddress(packaged, env, 'GITHUB_OAUTH_URL') ?? GITHUB_OAUTH_URL;
}

/** Signs in to the public GitHub by a code that the person types on its page. */
export function createGitHubSignIn(options: GitHubSignInOptions): ForgeSignInProvider {
  const flow: DeviceFlow = {
    name: GITHUB_NAME,
    page: `${options.oauthBaseUrl}/login/device`,
    scopes: SCOPES,
    scopesIn: listed,
    sleep: options.sleep,
    ask: (what, sent, ended) => ask(options, PATHS[what], sent, ended),
  };
  return {
    host: GITHUB_COM,
    name: GITHUB_NAME,
    start: () => requestDeviceCode(flow),
    wait: (code, signal) => pollForToken(flow, code, signal),
    whoAmI: (token) => readGitHubUser(token, options),
    renew: (refreshToken) => refreshSignIn(flow, refreshToken),
  };
}

/** GitHub answers here with the status 200 also where it refuses; any other is no answer to the question. */
async function ask(
  { clientId, oauthBaseUrl, fetch: send = fetch }: GitHubSignInOptions,
  path: string,
  sent: Readonly<Record<string, string>>,
  ended?: AbortSignal,
): Promise<unknown> {
  const limit = AbortSignal.timeout(REQUEST_LIMIT_MS);
  const response = await send(`${oauthBaseUrl}${path}`, {
    method: 'POST',
    headers: { Accept: 'application/json' },
    body: new URLSearchParams({ client_id: clientId, ...sent }),
    redirect: 'error',
    signal: ended ? AbortSignal.any([ended, limit]) : limit,
  });
  if (!response.ok) throw new Error(`answered ${response.status}`);
  return response.json();
}
