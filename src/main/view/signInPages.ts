import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { errorWords } from '../../shared/common/errorWords.ts';
import type { PushPayload } from '../../shared/ipc.ts';
import type { SignInReturn } from '../../shared/records/signInReturn.ts';

/** Longer than any sign-in goes on. */
const WAIT_MS = 30 * 60_000;

export interface SignInPagesOptions {
  readonly openPage: (url: string) => Promise<unknown>;
  /** Hands the answer to the computer that waits for it. */
  readonly handBack: (id: string, path: string) => Promise<SignInReturn>;
}

/**
 * Opens a provider's page here for a sign-in that waits on another computer. The provider leads back to a port of this one:
 * whoever comes there is led through to the computer that waits.
 */
export class SignInPages {
  readonly #options: SignInPagesOptions;
  readonly #waiting = new Map<string, () => void>();

  constructor(options: SignInPagesOptions) {
    this.#options = options;
  }

  async open({ url, id, port }: PushPayload<'amx:app:sign-in-page'>): Promise<void> {
    const servers = ['127.0.0.1', '::1'].map((host) => this.#listen(id, host, port));
    const late = setTimeout(() => this.end(id), WAIT_MS).unref();
    this.#waiting.set(id, () => {
      clearTimeout(late);
      for (const server of servers) {
        server.close();
        server.closeAllConnections();
      }
    });
    await this.#options.openPage(url);
  }

  end(id: string): void {
    const end = this.#waiting.get(id);
    this.#waiting.delete(id);
    // The page of the last answer is still on its way to the browser.
    if (end) setTimeout(end, 1_000).unref();
  }

  dispose(): void {
    for (const end of this.#waiting.values()) end();
    this.#waiting.clear();
  }

  #listen(id: string, host: string, port: number): Server {
    const server = createServer((request, response) => void this.#lead(id, request, response));
    // Where another program has the port, the person pastes the address that the page leads to.
    server.on('error', (error) => console.error(`[view] no answer of a sign-in at ${host}:${port}:`, error));
    return server.listen({ host, port, exclusive: true });
  }

  async #lead(id: string, { method, url = '/' }: IncomingMessage, response: ServerResponse): Promise<void> {
    if (method !== 'GET') {
      response.writeHead(405).end();
      return;
    }
    try {
      const { status, type, body, location } = await this.#options.handBack(id, url);
      const headers = { 'content-type': type, 'cache-control': 'no-store', ...(location && { location }) };
      response.writeHead(status, headers).end(body);
    } catch (error) {
      response.writeHead(502, { 'content-type': 'text/plain; charset=utf-8' }).end(errorWords(error));
    }
  }
}
