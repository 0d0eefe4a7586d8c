import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';

/** Where a provider's page leads the browser back to. Providers let an address of this kind have any port. */
const HOST = '127.0.0.1';
const PATH = '/signed-in';

/** What came back with the browser. */
export type SignInAnswer =
  | { readonly code: string /** Who says that it answers. */; readonly issuer?: string }
  /** Why not, in the protocol's own terms: "access_denied" when the person declined. */
  | { readonly refused: string };

export interface SignInReturn {
  readonly address: string;
  readonly port: number;
  /** Goes along with the sign-in's page and comes back with its answer, which nobody else can know. */
  readonly state: string;
  /** Waits as long as it takes. */
  readonly answer: Promise<SignInAnswer>;
  /** Lets the port go, once the page of the answer has reached the browser. */
  end(): void;
}

/**
 * Listens on a port of this computer for the browser that a provider's page sends back. Any page can send a browser here:
 * whoever doesn't bring the state changes nothing, and the wait goes on.
 */
export async function awaitSignInReturn(
  /** The whole page that the person sees then. */
  page: (answer: SignInAnswer) => string,
): Promise<SignInReturn> {
  const state = randomBytes(32).toString('base64url');
  const { promise, resolve } = Promise.withResolvers<SignInAnswer>();
  const server = createServer((request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? '/', `http://${HOST}`);
    const isOurs = request.method === 'GET' && pathname === PATH && searchParams.get('state') === state;
    if (!isOurs) return show(response, 404, 'No sign-in waits for this.');
    const answer = answerIn(searchParams);
    resolve(answer);
    show(response, 200, page(answer));
  });
  server.listen({ host: HOST, port: 0, exclusive: true });
  await once(server, 'listening');
  const bound = server.address();
  const port = typeof bound === 'object' && bound !== null ? bound.port : 0;
  return {
    ...{ address: `http://${HOST}:${port}${PATH}`, port, state },
    answer: promise,
    end: () => {
      server.close();
      server.closeIdleConnections();
    },
  };
}

function answerIn(returned: URLSearchParams): SignInAnswer {
  const code = returned.get('code');
  const issuer = returned.get('iss');
  if (code && !returned.has('error')) return { code, ...(issuer !== null && { issuer }) };
  return { refused: returned.get('error') ?? 'no code' };
}

function show(response: ServerResponse, status: number, page: string): void {
  response.writeHead(status, {
    'content-type': 'text/html; charset=utf-8',
    'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'",
    'cache-control': 'no-store',
    'referrer-policy': 'no-referrer',
    connection: 'close',
  });
  response.end(page);
}
