import { Readable } from 'node:stream';
import type { ReadableStream } from 'node:stream/web';
import { readBoundedBody } from '../common/boundedBody.ts';
import type { BoundHttpRequest } from './contract.ts';

const BODY_LIMIT_BYTES = 16 * 1024 * 1024;
const ANSWER_MS = 120_000;
const HIDDEN = '[secret]';

/** What came back for a request's owner, without the credential. */
export interface BrokeredAnswer {
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: string;
}

/**
 * Sends a request once, with its credentials put in. It follows no redirect: what answers with one may have acted, and
 * would have the credential sent elsewhere.
 */
export async function sendBrokered(
  request: BoundHttpRequest,
  values: ReadonlyMap<string, Uint8Array>,
  send: typeof fetch,
): Promise<BrokeredAnswer> {
  const words = new Map([...values].map(([ref, value]) => [ref, Buffer.from(value).toString('utf8')]));
  try {
    const headers: Record<string, string> = { ...request.headers };
    const form: Record<string, string> = { ...request.form };
    for (const { ref, delivery } of Object.values(request.credentials)) {
      const value = words.get(ref) ?? '';
      if (delivery.kind === 'header') headers[delivery.name] = `${delivery.prefix ?? ''}${value}`;
      else form[delivery.name] = value;
    }
    const hasForm = request.form !== undefined || Object.keys(form).length > 0;
    const response = await send(request.url, {
      method: request.method,
      headers,
      ...(hasForm
        ? { body: new URLSearchParams(form) }
        : request.body !== undefined && { body: request.body }),
      redirect: 'manual',
      signal: AbortSignal.timeout(ANSWER_MS),
    });
    if (response.type === 'opaqueredirect' || (response.status >= 300 && response.status < 400)) {
      throw new Error('Redirected.');
    }
    const body = response.body
      ? (
          await readBoundedBody(Readable.fromWeb(response.body as ReadableStream), BODY_LIMIT_BYTES)
        ).toString()
      : '';
    const delivered = [...words.values()].flatMap((value) => [value, encodeURIComponent(value)]);
    return {
      status: response.status,
      headers: Object.fromEntries(
        [...response.headers].map(([name, value]) => [name, hideValues(value, delivered)]),
      ),
      body: hideValues(body, delivered),
    };
  } catch {
    // The failure can quote a header that it refuses.
    throw new Error('The request could not be sent, or its answer was lost.');
  }
}

/** Words without any of the values in them, each taken as it stands. Where one begins with another, the longer goes first. */
export function hideValues(words: string, values: readonly string[], instead: string = HIDDEN): string {
  const literal = [...new Set(values)]
    .filter((value) => value !== '')
    .toSorted((one, other) => other.length - one.length)
    .map((value) => RegExp.escape(value));
  return literal.length === 0 ? words : words.replace(new RegExp(literal.join('|'), 'g'), () => instead);
}
