import { createHash } from 'node:crypto';
import { servedPolicy, servedText } from '../page/addresses.ts';
import { servedMarkup } from '../page/markup.ts';
import type { AddressAnswer, AddressHandler, AddressRequest } from '../webview.ts';

export interface ServedAnswer {
  readonly status: number;
  /** By their names in lower case. */
  readonly headers: Readonly<Record<string, string>>;
  readonly body: string | Uint8Array;
  readonly taken?: (() => void) | undefined;
}

const COMMON_HEADERS: Readonly<Record<string, string>> = {
  'cache-control': 'no-store',
  'x-content-type-options': 'nosniff',
  // A sandboxed frame has no origin of its own that could be named, and needs its modules and fonts all the same.
  'access-control-allow-origin': '*',
};

/** What the browser is told for one of the app's own addresses. A handler that fails is answered as an error. */
export async function answerAddress(
  serve: AddressHandler,
  request: AddressRequest,
  log: (line: string) => void,
): Promise<ServedAnswer> {
  try {
    const answer = await serve(request);
    return answer ? { ...servedAnswer(answer), taken: answer.taken } : { status: 404, headers: {}, body: '' };
  } catch (error) {
    log(`${request.address} was not served: ${error}`);
    return { status: 500, headers: {}, body: '' };
  }
}

/** An answer with the app's own addresses translated in its policy and, for a document or style sheet, its body. */
export function servedAnswer(answer: AddressAnswer): ServedAnswer {
  const { status = 200 } = answer;
  const headers = { ...COMMON_HEADERS, ...byLowerName(answer.headers) };
  const type = headers['content-type']?.split(';')[0]?.trim();
  const policy = headers['content-security-policy'];
  const served = { ...headers, ...(policy ? { 'content-security-policy': servedPolicy(policy) } : {}) };
  if (type === 'text/css') return { status, headers: served, body: servedText(textOf(answer.body)) };
  if (type !== 'text/html') return { status, headers: served, body: answer.body };

  const hashes = new Map<string, string>();
  let markup = servedMarkup(textOf(answer.body), (before, after) =>
    hashes.set(scriptHash(before), scriptHash(after)),
  );
  for (const [before, after] of hashes) {
    markup = markup.replaceAll(before, after);
    if (served['content-security-policy']) {
      served['content-security-policy'] = served['content-security-policy'].replaceAll(before, after);
    }
  }
  return { status, headers: served, body: markup };
}

export function byLowerName(headers: Readonly<Record<string, string>>): Record<string, string> {
  return Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]));
}

function textOf(body: string | Uint8Array): string {
  return typeof body === 'string' ? body : Buffer.from(body).toString();
}

/** A document's parser turns every line ending into a line feed before a script is hashed. */
function scriptHash(script: string): string {
  return `sha256-${createHash('sha256').update(script.replace(/\r\n?/g, '\n')).digest('base64')}`;
}
