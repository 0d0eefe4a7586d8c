import type { IncomingMessage, ServerResponse } from 'node:http';

export interface Answer {
  readonly status: number;
  /** Sent as JSON. */
  readonly body?: unknown;
  /** Sent as they are in place of a body, or the part of them that was asked for. */
  readonly bytes?: Uint8Array;
  readonly headers?: Readonly<Record<string, string>>;
}

export function ok(body: unknown): Answer {
  return { status: 200, body };
}

export function created(body: unknown): Answer {
  return { status: 201, body };
}

const NEXT_PAGE = 'x-next-page';

/** One page of a list, with a link to the next one while there is any. */
export function page(items: readonly unknown[], query: URLSearchParams, usualLength = 30): Answer {
  const length = Math.min(Number(query.get('per_page') ?? usualLength), Math.max(100, usualLength));
  const number = Number(query.get('page') ?? 1);
  const rest = items.slice((number - 1) * length);
  return {
    status: 200,
    body: rest.slice(0, length),
    ...(rest.length > length && { headers: { [NEXT_PAGE]: String(number + 1) } }),
  };
}

/** What the words in braces stand for in a request that the template fits; those named can have slashes. */
export function namedIn(
  template: string,
  asked: string,
  withSlashes: readonly string[] = [],
): Readonly<Record<string, string>> | undefined {
  const pattern = template.replace(/\{(\w+)\}/g, (_all, name: string) =>
    withSlashes.includes(name) ? `(?<${name}>.+)` : `(?<${name}>[^/]+)`,
  );
  const found = new RegExp(`^${pattern}$`).exec(asked);
  if (found === null) return undefined;
  return Object.fromEntries(
    Object.entries(found.groups ?? {}).map(([name, value]) => [name, decodeURIComponent(value)]),
  );
}

export function send(
  { headers: { range } }: IncomingMessage,
  response: ServerResponse,
  url: URL,
  answer: Answer,
): void {
  const { status, body, bytes } = answer;
  const { [NEXT_PAGE]: next, ...headers } = answer.headers ?? {};
  if (next !== undefined) {
    url.searchParams.set('page', next);
    Object.assign(headers, { link: `<${url.href}>; rel="next"` });
  }
  if (bytes !== undefined) {
    sendBytes(response, bytes, range);
    return;
  }
  response.writeHead(status, { 'content-type': 'application/json; charset=utf-8', ...headers });
  response.end(status === 204 || body === undefined ? undefined : JSON.stringify(body));
}

function sendBytes(response: ServerResponse, bytes: Uint8Array, range = ''): void {
  const [, from, to] = /^bytes=(\d+)-(\d+)$/.exec(range) ?? [];
  if (from === undefined) return void response.writeHead(200).end(bytes);
  const part = bytes.subarray(Number(from), Number(to) + 1);
  const sent = `bytes ${from}-${Number(from) + part.length - 1}/${bytes.length}`;
  response.writeHead(206, { 'content-range': sent }).end(part);
}
