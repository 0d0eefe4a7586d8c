import type { IncomingMessage } from 'node:http';
import type { CustomApiFailureCategory } from '../../../shared/customApiFailure.ts';

/** As much of a refusal as is read, to learn whether the conversation is too long. */
const REFUSAL_LIMIT_BYTES = 65_536;

const READABLE = /^\s*(?:application\/(?:[\w.+-]+\+)?json|text\/event-stream)\s*(?:;|$)/i;

const BY_STATUS: Readonly<Record<number, CustomApiFailureCategory>> = {
  401: 'key-rejected',
  403: 'access-refused',
  404: 'not-found',
  408: 'timeout',
  413: 'context-limit',
  429: 'too-busy',
  503: 'too-busy',
  504: 'timeout',
  529: 'too-busy',
};

/** Why an answer isn't read, or nothing for one that is. */
export async function refusalOf(response: IncomingMessage): Promise<CustomApiFailureCategory | undefined> {
  const { statusCode = 0, headers } = response;
  if (statusCode >= 200 && statusCode < 300) {
    const isPlain = (headers['content-encoding'] ?? 'identity') === 'identity';
    return isPlain && READABLE.test(headers['content-type'] ?? '') ? undefined : 'malformed';
  }
  if (statusCode < 400) return 'redirected';
  const known = BY_STATUS[statusCode];
  if (known) return known;
  if (await isTooLong(response)) return 'context-limit';
  return statusCode < 500 ? 'refused' : 'server-fault';
}

/** Servers tell an overlong request in words of their own, which go no further than here. */
async function isTooLong(response: IncomingMessage): Promise<boolean> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of response) {
    chunks.push(chunk);
    size += chunk.length;
    if (size > REFUSAL_LIMIT_BYTES) break;
  }
  const { saysTooLong } = await import('./overflowWords.ts');
  return saysTooLong(Buffer.concat(chunks).toString('utf8'));
}
