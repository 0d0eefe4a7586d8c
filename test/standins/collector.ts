import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { TestContext } from 'node:test';

export interface CollectedBatch {
  readonly path: string;
  readonly headers: Readonly<Record<string, string | string[] | undefined>>;
  readonly body: Readonly<Record<string, unknown>>;
}

/** An OTLP collector on this computer. It takes every batch, unless it is told to redirect, refuse or hang. */
export async function startCollector(t: TestContext) {
  const batches: CollectedBatch[] = [];
  const behaves = { as: 'taking' as 'taking' | 'moved' | 'refusing' | 'hanging' };
  const server = createServer(async (request, response) => {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk);
    const text = Buffer.concat(chunks).toString();
    batches.push({ path: request.url ?? '', headers: request.headers, body: JSON.parse(text) });
    if (behaves.as === 'hanging') return;
    if (behaves.as === 'moved') response.writeHead(307, { location: '/elsewhere' }).end();
    else response.writeHead(behaves.as === 'refusing' ? 503 : 200).end('{}');
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => {
    server.closeAllConnections();
    server.close();
  });
  const { port } = server.address() as AddressInfo;
  return { batches, behaves, url: `http://127.0.0.1:${port}`, host: `127.0.0.1:${port}` };
}

/** The names of what was collected: metrics, spans and log events. */
export function collectedNames(batches: readonly CollectedBatch[]): readonly string[] {
  const named = JSON.stringify(
    batches.map(({ body }) => body),
    (key, value) => (key === 'attributes' || key === 'scope' ? undefined : value),
  );
  return [...named.matchAll(/"(?:name|stringValue)":"([^"]+)"/g)].map(([, name = '']) => name).toSorted();
}
