import { setTimeout as sleepFor } from 'node:timers/promises';
import { z } from 'zod';
import { errorWords } from '../../../shared/common/errorWords.ts';
import { forgesCodeExpired, forgesRefused, forgesUnavailable } from '../../../shared/i18n/messages.ts';
import type { DeviceCode, Renewal, TokenAnswer } from './signInProvider.ts';

/** What a host means by an interval where it names none, and how much longer it wants to be left alone when it says so. */
const INTERVAL_MS = 5_000;
/** No answer makes the app ask without a pause. */
const SHORTEST_INTERVAL_MS = 1_000;

/** A host that lets an application in by a code, which a person types on its page. */
export interface DeviceFlow {
  /** What a person calls the host. */
  readonly name: string;
  /** Where the code is typed. */
  readonly page: string;
  /** Asks for a code, or for the token that it stands for. Throws where there is no answer to the question. */
  readonly ask: (
    what: 'code' | 'token',
    sent: Readonly<Record<string, string>>,
    ended?: AbortSignal,
  ) => Promise<unknown>;
  readonly scopes: string;
  readonly scopesIn: (scope: string) => readonly string[];
  /** The wait between two questions. */
  readonly sleep?: ((ms: number, signal: AbortSignal) => Promise<void>) | undefined;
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

export async function requestDeviceCode({ name, page, scopes, ask }: DeviceFlow): Promise<DeviceCode> {
  const answer = await ask('code', { scope: scopes }).catch(() => undefined);
  const code = codeSchema.safeParse(answer).data;
  if (code === undefined) throw new Error(forgesUnavailable({ host: name }));
  return {
    userCode: code.user_code,
    verificationUri: page,
    deviceCode: code.device_code,
    intervalMs: intervalOf(code) ?? INTERVAL_MS,
    lifeMs: code.expires_in * 1000,
  };
}

export async function pollForToken(
  flow: DeviceFlow,
  { deviceCode, intervalMs: first, lifeMs }: DeviceCode,
  signal: AbortSignal,
): Promise<TokenAnswer> {
  const { name, ask, sleep = (ms, ended) => sleepFor(ms, undefined, { signal: ended }) } = flow;
  const asked = { device_code: deviceCode, grant_type: 'urn:ietf:params:oauth:grant-type:device_code' };
  let intervalMs = first;
  for (let waitedMs = 0; waitedMs < lifeMs; waitedMs += intervalMs) {
    await sleep(intervalMs, signal).catch((error: unknown) => {
      signal.throwIfAborted();
      throw error;
    });
    signal.throwIfAborted();
    // The person has the code's whole life; the host may be out of reach for a moment of it.
    const answer = await ask('token', asked, signal).catch(() => undefined);
    signal.throwIfAborted();
    const token = tokenSchema.safeParse(answer).data;
    if (token !== undefined) return granted(flow, token);
    const refusal = refusalSchema.safeParse(answer).data;
    const error = refusal?.error;
    if (error === 'slow_down') intervalMs = intervalOf(refusal) ?? intervalMs + INTERVAL_MS;
    else if (error === 'expired_token') break;
    else if (error !== undefined && error !== 'authorization_pending') {
      throw new Error(forgesRefused({ host: name }), { cause: new Error(error) });
    }
  }
  throw new Error(forgesCodeExpired());
}

export async function refreshSignIn(flow: DeviceFlow, refreshToken: string): Promise<Renewal> {
  const asked = { refresh_token: refreshToken, grant_type: 'refresh_token' };
  try {
    const answer = await flow.ask('token', asked);
    const refusal = refusalSchema.safeParse(answer).data;
    if (refusal) return { state: 'refused', error: refusal.error };
    const token = tokenSchema.safeParse(answer).data;
    if (token) return { state: 'renewed', answer: granted(flow, token) };
    return { state: 'unavailable', reason: 'unreadable answer' };
  } catch (error) {
    return { state: 'unavailable', reason: errorWords(error) };
  }
}

function intervalOf({ interval }: { readonly interval?: number | undefined } = {}): number | undefined {
  return interval === undefined ? undefined : Math.max(interval * 1000, SHORTEST_INTERVAL_MS);
}

function granted({ scopesIn }: DeviceFlow, answer: z.infer<typeof tokenSchema>): TokenAnswer {
  const { expires_in: life, refresh_token: refreshToken, refresh_token_expires_in: refreshLife } = answer;
  return {
    token: answer.access_token,
    scopes: scopesIn(answer.scope),
    ...(life !== undefined && { lifeMs: life * 1000 }),
    ...(refreshToken !== undefined && { refreshToken }),
    ...(refreshLife !== undefined && { refreshLifeMs: refreshLife * 1000 }),
  };
}
