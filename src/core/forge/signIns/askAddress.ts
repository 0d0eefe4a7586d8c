import { Readable } from 'node:stream';
import type { ReadableStream } from 'node:stream/web';
import { readBoundedBody } from '../../common/boundedBody.ts';

const REQUEST_LIMIT_MS = 30_000;
const ANSWER_MAX_BYTES = 64 * 1024;

export interface AddressAnswer {
  readonly status: number;
  readonly headers: Headers;
  readonly body: unknown;
}

/** What an address says to somebody without a key, which tells what lives there; nothing where it gives no JSON. */
export async function askAddress(
  address: string,
  send: typeof fetch = fetch,
): Promise<AddressAnswer | undefined> {
  try {
    const signal = AbortSignal.timeout(REQUEST_LIMIT_MS);
    const accept = { Accept: 'application/json' };
    const { status, headers, body } = await send(address, { headers: accept, redirect: 'manual', signal });
    if (body === null) return undefined;
    // The two libraries declare the same stream apart.
    const stream = Readable.fromWeb(body as ReadableStream<Uint8Array>);
    const text = (await readBoundedBody(stream, ANSWER_MAX_BYTES).finally(() => stream.destroy())).toString();
    return { status, headers, body: JSON.parse(text) };
  } catch {
    return undefined;
  }
}
