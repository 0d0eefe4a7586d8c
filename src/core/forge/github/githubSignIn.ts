import { setTimeout as sleepFor } from 'node:timers/promises';
import { z } from 'zod';
import { errorWords } from '../../../shared/common/errorWords.ts';
import { GITHUB_COM } from '../../../shared/forge/forgeKinds.ts';
import { forgesCodeExpired, forgesRefused, forgesUnavailable } from '../../../shared/i18n/messages.ts';
import { developmentAddress, type Environment } from '../developmentAddress.ts';
import type { DeviceCode, ForgeSignInProvider, Renewal, TokenAnswer } from '../signIns/signInProvider.ts';
import { listed, readGitHubUser } from './githubUser.ts';

export const GITHUB_OAUTH_URL = 'https://github.com';
const GITHUB_NAME = 'GitHub';
/** What the work on projects needs: their code, and the files that describe their checks. */
const SCOPES = 'repo workflow';
const REQUEST_LIMIT_MS = 30_000;
/** What GitHub means by an interval where it names none, and how much longer it wants to be left alone when it says so. */
const INTERVAL_MS = 5_000;
/** No answer makes the app ask without a pause. */
const SHORTEST_INTERVAL_MS = 1_000;

export interface GitHubSignInOptions {
  /** The app's own id at GitHub. */
  readonly clientId: string;
  readonly oauthBaseUrl: string;
  readonly apiBaseUrl: string;
  readonly fetch?: typeof fetch;
  /** The wait between two questions. */
  readonly sleep?: (ms: number, signal: AbortSignal) => Promise<void>;
}

const codeSchema = z.object({
  device_code: z.string(),
  user_code: z.string(),
  expires_in: z.number(),
  interval: z.number().optional(),
});
const tokenSchema = z.object({
  access_token: z.string().min(1),
  scope: z.string().default(''),
  expires_in: z.number().optional(),
  refresh_token: z.string().optional(),
  refresh_token_expires_in: z.number().optional(),
});
const refusalSchema = z.object({ error: z.string(), interval: z.number().optional() });

/** Where GitHub's pages live. Only a run from source can be sent elsewhere. */
export function githubOAuthBaseUrl(packaged: boolean, env: Environment): string {
  return developmentAddress(packaged, env, 'GITHUB_OAUTH_URL') ?? GITHUB_OAUTH_URL;
}

/** Signs in to the public GitHub by a code that the person types on its page. */
export function createGitHubSignIn(options: GitHubSignInOptions): ForgeSignInProvider {
  return {
    host: GITHUB_COM,
    name: GITHUB_NAME,
    start: () => requestDeviceCode(options),
    wait: (code, signal) => pollForToken(code, options, signal),
    whoAmI: (token) => readGitHubUser(token, options),
    renew: (refreshToken) => refreshSignIn(refreshToken, options),
  };
}

async function requestDeviceCode(options: GitHubSignInOptions): Promise<DeviceCode> {
  const answer = await ask(options, '/login/device/code', { scope: SCOPES }).catch(() => undefined);
  const code = codeSchema.safeParse(answer).data;
  if (code === undefined) throw new Error(forgesUnavailable({ host: GITHUB_NAME }));
  return {
    userCode: code.user_code,
    verificationUri: `${options.oauthBaseUrl}/login/device`,
    deviceCode: code.device_code,
    intervalMs: intervalOf(code) ?? INTERVAL_MS,
    lifeMs: code.expires_in * 1000,
  };
}

async function pollForToken(
  { deviceCode, intervalMs: first, lifeMs }: DeviceCode,
  options: GitHubSignInOptions,
  signal: AbortSignal,
): Promise<TokenAnswer> {
  const { sleep = (ms, ended) => sleepFor(ms, undefined, { signal: ended }) } = options;
  const asked = { device_code: deviceCode, grant_type: 'urn:ietf:params:oauth:grant-type:device_code' };
  let intervalMs = first;
  for (let waitedMs = 0; waitedMs < lifeMs; waitedMs += intervalMs) {
    await sleep(intervalMs, signal).catch((error: unknown) => {
      signal.throwIfAborted();
      throw error;
    });
    signal.throwIfAborted();
    // The person has the code's whole life; GitHub may be out of reach for a moment of it.
    const answer = await ask(options, '/login/oauth/access_token', asked, signal).catch(() => undefined);
    signal.throwIfAborted();
    const token = tokenSchema.safeParse(answer).data;
    if (token !== undefined) return granted(token);
    const refusal = refusalSchema.safeParse(answer).data;
    const error = refusal?.error;
    if (error === 'slow_down') intervalMs = intervalOf(refusal) ?? intervalMs + INTERVAL_MS;
    else if (error === 'expired_token') break;
    else if (error !== undefined && error !== 'authorization_pending') {
      throw new Error(forgesRefused({ host: GITHUB_NAME }), { cause: new Error(error) });
    }
  }
  throw new Error(forgesCodeExpired());
}

function intervalOf({ interval }: { readonly interval?: number | undefined } = {}): number | undefined {
  return interval === undefined ? undefined : Math.max(interval * 1000, SHORTEST_INTERVAL_MS);
}

async function refreshSignIn(refreshToken: string, options: GitHubSignInOptions): Promise<Renewal> {
  const asked = { refresh_token: refreshToken, grant_type: 'refresh_token' };
  try {
    const answer = await ask(options, '/login/oauth/access_token', asked);
    const refusal = refusalSchema.safeParse(answer).data;
    if (refusal) return { state: 'refused', error: refusal.error };
    const token = tokenSchema.safeParse(answer).data;
    if (token) return { state: 'renewed', answer: granted(token) };
    return { state: 'unavailable', reason: 'unreadable answer' };
  } catch (error) {
    return { state: 'unavailable', reason: errorWords(error) };
  }
}

function granted(answer: z.infer<typeof tokenSchema>): TokenAnswer {
  const { expires_in: life, refresh_token: refreshToken, refresh_token_expires_in: refreshLife } = answer;
  return {
    token: answer.access_token,
    scopes: listed(answer.scope),
    ...(life !== undefined && { lifeMs: life * 1000 }),
    ...(refreshToken !== undefined && { refreshToken }),
    ...(refreshLife !== undefined && { refreshLifeMs: refreshLife * 1000 }),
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
