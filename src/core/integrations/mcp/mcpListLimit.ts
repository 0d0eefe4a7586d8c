import { isRecord } from '../../../shared/common/isRecord.ts';
import type { CheckedFetch } from '../../common/checkedFetch.ts';
import { McpError } from './mcpFailure.ts';

/** A tool may answer with a whole film; a list that is longer than this, on all its pages, was made to hold the app up. */
const LIST_MAX_BYTES = 4 * 1024 * 1024;

export function tooMuchListed(): McpError {
  return new McpError('refused', 'The server lists more than the app can keep.');
}

/** Reads no more of what a server lists than somebody could use. Whatever else it answers goes through as it is. */
export function withShortLists(fetch: CheckedFetch): CheckedFetch {
  const sizes = new Map<string, number>();
  return async (address, init) => {
    const answer = await fetch(address, init);
    const list = listAskedFor(init?.body);
    if (!answer.body || !list) return answer;
    if (list.isFirstPage) sizes.set(list.method, 0);
    const counted = new TransformStream<Uint8Array, Uint8Array>({
      transform(chunk, stream) {
        const size = (sizes.get(list.method) ?? 0) + chunk.length;
        sizes.set(list.method, size);
        if (size > LIST_MAX_BYTES) throw tooMuchListed();
        stream.enqueue(chunk);
      },
    });
    return new Response(answer.body.pipeThrough(counted), answer);
  };
}

function listAskedFor(body: unknown) {
  const request: unknown = typeof body === 'string' ? JSON.parse(body) : undefined;
  if (!isRecord(request) || typeof request.method !== 'string') return undefined;
  const { method, params } = request;
  const isFirstPage = !isRecord(params) || params.cursor === undefined;
  return method.endsWith('/list') ? { method, isFirstPage } : undefined;
}
