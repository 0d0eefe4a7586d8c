import { ForgeError } from '../failures.ts';
import type { ForgeClient } from '../forgeClient.ts';
import { API_RESPONSE_MAX_BYTES } from './apiLimits.ts';
import type { ApiAnswer } from './forgeApi.ts';

/**
 * Sends one raw request as it is. Whatever the host says to it is its answer, except a redirect; only a look of the app's
 * own follows a project that moved.
 */
export async function rawCall(
  client: Pick<ForgeClient, 'send'>,
  method: string,
  path: string,
  body?: string,
  followsMoves = false,
): Promise<ApiAnswer> {
  const sent = body === undefined ? {} : { body };
  const answer = await client.send({
    ...{ method, path, ...sent, followsMoves },
    ...{ maxBytes: API_RESPONSE_MAX_BYTES, cut: true },
  });
  const { status, headers, text, isCut } = answer;
  if (status >= 300 && status < 400 && status !== 304) {
    throw new ForgeError('refused', 'It answered with a redirect, and none is followed.', { status });
  }
  return { status, headers, body: text, ...(isCut && { isCut }) };
}

/** An answer without a credential that stands in it, and a note that says so where it held anything. */
export function withoutField(
  body: unknown,
  field: string,
  what: string,
): { readonly body: unknown; readonly note?: string } {
  let isFound = false;
  const cleaned = JSON.parse(JSON.stringify(body), (key, value) => {
    if (key !== field || !value) return value;
    isFound = true;
    return undefined;
  });
  return isFound ? { body: cleaned, note: `${field}, ${what}, was left out.` } : { body };
}
