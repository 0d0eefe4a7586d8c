import { ForgeError } from '../failures.ts';
import type { ApiAnswer, ApiRoute, ForgeApi } from './forgeApi.ts';
import { startOfList } from './startOfList.ts';

/** Where each host has its own id of the request. */
const REQUEST_IDS = ['x-github-request-id', 'x-request-id', 'x-arequestid', 'atl-traceid'];
const TOO_LONG = 'The answer exceeds the 256 KiB that are read';

/**
 * Reads one path. Where a list is too long, its page is asked for again with fewer items, the first of which is the
 * asked page's first.
 */
export async function readApi(api: ForgeApi, { method, path }: ApiRoute): Promise<ApiAnswer> {
  const answer = await api.call(method, path);
  if (!answer.isCut) return answer;
  const list = startOfList(answer.body);
  if (list === undefined) throw tooLong('and it is not a list that could be read in parts');
  if (list.wholeItems === 0) throw tooLong("and the list's first item alone does");
  const smaller = await api.call(method, withSmallerPage(path, api, list.wholeItems));
  if (smaller.isCut) throw tooLong(`and ${api.perPageParam} does not page it`);
  return smaller;
}

/** A host's answer as a crewmate reads it, whatever its status. */
export function apiAnswerText(api: ForgeApi, answer: ApiAnswer): string {
  const { status, headers } = answer;
  const { body, note } = api.withoutSecrets?.(bodyOf(answer)) ?? { body: bodyOf(answer) };
  const remaining = headers.get('x-ratelimit-remaining') ?? headers.get('ratelimit-remaining');
  const reset = Number(headers.get('x-ratelimit-reset') ?? headers.get('ratelimit-reset'));
  const nextPath = api.nextPath(headers.get('link'));
  const told = {
    status,
    ok: status >= 200 && status < 300,
    requestId: requestIdOf(answer),
    ...(remaining !== null && {
      rateLimit: {
        remaining: Number(remaining),
        ...(reset > 0 && { resetAt: new Date(reset * 1000).toISOString() }),
      },
    }),
    ...(nextPath !== null && { nextPath }),
    ...(note !== undefined && { note }),
    body,
  };
  return JSON.stringify(told, null, 1);
}

/** The host's own id of the request, where it names one. */
export function requestIdOf({ headers }: Pick<ApiAnswer, 'headers'>): string | undefined {
  return REQUEST_IDS.map((name) => headers.get(name)).find((id) => id !== null) ?? undefined;
}

/** The words for a request that found no answer. */
export function apiFailureText({ place }: Pick<ForgeApi, 'place'>, error: ForgeError): string {
  return `Cannot call ${place} (${error.failure}): ${error.message}`;
}

function tooLong(why: string): ForgeError {
  return new ForgeError('refused', `${TOO_LONG}, ${why}.`);
}

function withSmallerPage(path: string, api: ForgeApi, fits: number): string {
  const [place = '', written = ''] = path.split(/\?(.*)/s);
  const query = new URLSearchParams(written);
  const asked = Number(query.get(api.perPageParam)) || api.defaultPerPage;
  const length = largestDivisor(asked, fits);
  query.set(api.perPageParam, String(length));
  // An offset stays where it is; a page's number grows as pages shrink.
  if (api.pageParam === 'page') {
    const before = (Math.max(Number(query.get('page')) || 1, 1) - 1) * asked;
    query.set('page', String(before / length + 1));
  }
  return `${place}?${query}`;
}

/** Smaller than the number, so that the page does shrink. */
function largestDivisor(number: number, atMost: number): number {
  for (let divisor = Math.min(atMost, number - 1); divisor > 1; divisor -= 1) {
    if (number % divisor === 0) return divisor;
  }
  return 1;
}

function bodyOf({ body }: ApiAnswer): unknown {
  if (body === '') return null;
  try {
    return JSON.parse(body);
  } catch {
    return body;
  }
}
