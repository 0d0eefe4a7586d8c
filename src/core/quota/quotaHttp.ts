/** The most that an answer may hold unless its reader says otherwise; no vendor's usage comes near it. */
export const BODY_LIMIT_BYTES = 1_048_576;

const REQUEST_LIMIT_MS = 15_000;

export interface QuotaRequest {
  readonly method?: string;
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: Uint8Array<ArrayBuffer>;
  /** Asks for the raw body, which is read as JSON otherwise. */
  readonly responseType?: 'bytes';
  /** For long answers, such as lists of models. */
  readonly limitBytes?: number;
  readonly signal?: AbortSignal;
}

export interface QuotaAnswer {
  readonly status: number;
  /** Absent when the body is no JSON. */
  readonly json?: unknown;
  readonly bytes?: Uint8Array;
  readonly retryAfter?: string;
  /** By their names in lower case. */
  readonly headers: Readonly<Record<string, string>>;
}

/** Rejects with a `QuotaTransportError`, and with nothing else. */
export type QuotaHttp = (address: string | URL, request?: QuotaRequest) => Promise<QuotaAnswer>;

export type TransportFailure = 'oversized' | 'aborted' | 'timeout' | 'network';

export class QuotaTransportError extends Error {
  override readonly name = 'QuotaTransportError';
  readonly failure: TransportFailure;

  constructor(failure: TransportFailure, cause?: unknown) {
    super(`The request failed: ${failure}.`, { cause });
    this.failure = failure;
  }
}

/**
 * Asks vendors within bounds: an answer costs at most its limit, and a request that is given up frees its connection. A
 * redirect is refused, since the credential would go along.
 */
export function createQuotaHttp(send: typeof fetch = (...request) => fetch(...request)): QuotaHttp {
  return async (address, { method = 'GET', headers = {}, body, ...request } = {}) => {
    const { responseType, limitBytes = BODY_LIMIT_BYTES, signal } = request;
    const tooLate = AbortSignal.timeout(REQUEST_LIMIT_MS);
    try {
      const response = await send(address, {
        method,
        headers,
        redirect: 'error',
        signal: signal ? AbortSignal.any([signal, tooLate]) : tooLate,
        ...(body && { body }),
      });
      const bytes = await readBody(response, limitBytes);
      const retryAfter = response.headers.get('retry-after');
      return {
        status: response.status,
        headers: Object.fromEntries(response.headers),
        ...(retryAfter !== null && { retryAfter }),
        ...(responseType === 'bytes' ? { bytes } : jsonOf(bytes)),
      };
    } catch (error) {
      if (error instanceof QuotaTransportError) throw error;
      if (signal?.aborted) throw new QuotaTransportError('aborted', error);
      const isLate = tooLate.aborted || saysTooLate(error);
      throw new QuotaTransportError(isLate ? 'timeout' : 'network', error);
    }
  };
}

/** A body that says it is too long is never begun, and one that turns out to be is cut off there. */
async function readBody(response: Response, limit: number): Promise<Uint8Array> {
  if (Number(response.headers.get('content-length')) > limit) {
    await response.body?.cancel();
    throw new QuotaTransportError('oversized');
  }
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    size += chunk.length;
    if (size > limit) throw new QuotaTransportError('oversized');
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

function jsonOf(bytes: Uint8Array): { readonly json?: unknown } {
  try {
    return { json: JSON.parse(Buffer.from(bytes).toString('utf8')) };
  } catch {
    return {};
  }
}

/** The platform gives up on connections by itself as well. */
function saysTooLate(error: unknown): boolean {
  const { code } = Object(error instanceof Error ? error.cause : undefined);
  return typeof code === 'string' && /TIMEDOUT|TIMEOUT/.test(code);
}
