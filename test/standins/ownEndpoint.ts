import { request as forward, type RequestListener } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { networkInterfaces } from 'node:os';
import { addressKind } from '../../src/core/common/addressKind.ts';
import { type Authority, makeAuthority } from './authority.ts';
import type { ModelServer } from './modelServer.ts';

/** An address of this computer on a private network, as most computers have one. */
export function privateAddress(): string | undefined {
  return Object.values(networkInterfaces())
    .flatMap((addresses) => addresses ?? [])
    .find(({ address }) => addressKind(address) === 'private')?.address;
}

export interface OwnEndpoint {
  readonly url: string;
  readonly authority: Authority;
  /** Where it sends everybody on to, from now on. */
  movedTo: string | undefined;
}

/** A company's gateway: a model server behind a certificate that only the company's own authority vouches for. */
export async function startOwnEndpoint(
  t: { readonly after: (end: () => unknown) => void },
  server: ModelServer,
  address: string,
): Promise<OwnEndpoint> {
  const authority = makeAuthority();
  const serve: RequestListener = (request, response) => {
    const { url = '/', method, headers } = request;
    if (endpoint.movedTo) return response.writeHead(307, { location: `${endpoint.movedTo}${url}` }).end();
    if (url.endsWith('/models')) {
      const data = [
        { id: 'harbour-large', context_length: 128_000, max_output_tokens: 8_000 },
        { id: 'harbour-embed', type: 'embeddings' },
      ];
      return response.setHeader('content-type', 'application/json').end(JSON.stringify({ data }));
    }
    const onwards = forward(`${server.url}${url}`, { method, headers }, (answer) => {
      response.writeHead(answer.statusCode ?? 500, answer.headers);
      answer.pipe(response);
    });
    return request.pipe(onwards);
  };
  const gateway = createServer(authority.serverFor(`IP:${address}`), serve);
  await new Promise<void>((resolve) => gateway.listen(0, address, resolve));
  t.after(() => gateway.close());
  t.after(() => gateway.closeAllConnections());
  const { port } = gateway.address() as AddressInfo;
  const host = address.includes(':') ? `[${address}]` : address;
  const endpoint: OwnEndpoint = { url: `https://${host}:${port}`, authority, movedTo: undefined };
  return endpoint;
}

/** Has a model pass the app's checks, and say this to all else. */
export function passChecks(server: ModelServer, otherwise: string): void {
  const text = 'STEERWRIGHT_CUSTOM_API_OK';
  server.otherwise = ({ turns, tools }) => {
    const last = turns.at(-1);
    if (last?.text.startsWith('Which number')) return '47';
    if (!tools.includes('steerwright_echo')) return otherwise;
    return last?.role === 'tool' ? text : { calls: [{ name: 'steerwright_echo', args: { text } }] };
  };
}
