/*
 * Asks a host's API whose a token is and sorts the outcome into ok, rejected or unavailable. The
 * question brings the path and the readers of login and scopes, so nothing here depends on one
 * host's format.
 */
import { errorWords } from '../../../shared/common/errorWords.ts';
import { ForgeClient, type ForgeClientOptions, jsonOf } from '../forgeClient.ts';
import type { WhoAmI } from './signInProvider.ts';

export interface WhoAmIQuestion extends Pick<ForgeClientOptions, 'place' | 'host' | 'apiBase'> {
  readonly path: string;
  /** The login that the host's answer names. */
  readonly loginIn: (body: unknown, headers: Headers) => string | undefined;
  readonly scopesIn?: (headers: Headers) => readonly string[];
  readonly fetch?: typeof fetch | undefined;
}

/** Asks a host whose a token is. Only a 401 says that the host doesn't take it. */
export async function askWhoAmI(token: string, question: WhoAmIQuestion): Promise<WhoAmI> {
  const { path, loginIn, scopesIn, fetch, ...host } = question;
  // A refusal is told by the result alone, so the client's own report of it goes nowhere.
  const options = { ...host, token: async () => token, onSignInRejected: () => {} };
  const client = new ForgeClient({ ...options, ...(fetch && { fetch }) });
  // A request that fails becomes a result with a reason, which the check below tells from an
  // answer.
  const answer = await client.send({ path }).catch((error: unknown) => ({
    reason: errorWords(error),
  }));
  if ('reason' in answer) return { state: 'unavailable', ...answer };
  const { status, headers } = answer;
  if (status === 401) return { state: 'rejected', status };
  if (status !== 200) return { state: 'unavailable', status };
  const login = loginIn(jsonOf(answer), headers);
  if (!login) return { state: 'unavailable', status, reason: 'unreadable answer' };
  return { state: 'ok', status, login, ...(scopesIn && { scopes: scopesIn(headers) }) };
}
