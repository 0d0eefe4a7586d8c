/*
 * Turns Node's HTTP requests into fetch requests, hands them to the test's handler and streams its
 * response back. The handler's signal aborts when the line closes, and a handler that throws drops
 * the line instead of answering with an error status.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import type { TestContext } from 'node:test';

export type FetchAnswerer = (request: Request) => Promise<Response> | Response;

/** Serves a `fetch` handler on a port of this computer, and answers its origin. An answer that breaks off drops the line. */
export async function servedFetch(
  context: Pick<TestContext, 'after'>,
  answer: FetchAnswerer,
): Promise<{ readonly origin: string; readonly cutLines: () => void }> {
  const server = createServer(async (incoming, outgoing) => {
    const left = new AbortController();
    // Close also comes after a complete answer, so an abort doesn't prove that the client left
    // early.
    outgoing.on('close', () => left.abort());
    const { method = 'GET', url = '/', headers } = incoming;
    // The Request constructor throws when a GET or HEAD has a body.
    const hasBody = method !== 'GET' && method !== 'HEAD';
    const body = hasBody ? await buffer(incoming) : undefined;
    try {
      const request = new Request(new URL(url, `http://${headers.host}`), {
        ...{ method, signal: left.signal },
        headers: Object.entries(headers).flatMap(([name, value]) =>
          value === undefined ? [] : [[name, String(value)]],
        ),
        ...(body && { body }),
      });
      const response = await answer(request);
      outgoing.writeHead(response.status, Object.fromEntries(response.headers));
      // Sends the headers at once, so the client has its response while the body is still to come.
      outgoing.flushHeaders();
      if (!response.body) return outgoing.end();
      Readable.from(response.body)
        .on('error', () => outgoing.destroy())
        .pipe(outgoing);
    } catch {
      outgoing.destroy();
    }
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  context.after(() => {
    server.close();
    // Closing the server alone would wait for streams that are still open.
    server.closeAllConnections();
  });
  const bound = server.address();
  const port = typeof bound === 'object' && bound !== null ? bound.port : 0;
  return { origin: `http://127.0.0.1:${port}`, cutLines: () => server.closeAllConnections() };
}
