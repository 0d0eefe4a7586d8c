import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Writable } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import type { WebSocket } from 'ws';
import { errorWords } from '../../shared/common/errorWords.ts';
import { splitDialAddress } from '../../shared/link/dialAddress.ts';
import { readBoundedBody } from '../common/boundedBody.ts';
import { HomeServer, shownPin } from './homeServer.ts';
import type { KeyIdentity } from './keyIdentity.ts';
import type { LinkDevice } from './linkClient.ts';
import { CLAIM_PATH } from './pinnedSocket.ts';

const CLAIM_BYTES = 4 * 1024;
/** An earlier run may still hold the port for a moment. */
const TAKEN_WAITS_MS = [200, 1_000, 3_000];

/** What the listener needs of the paired devices. */
export interface ListenerDevices {
  identity(): KeyIdentity;
  any(): boolean;
  admit(keyPin: string | undefined): LinkDevice | undefined;
  claim(
    request: unknown,
    shown: { readonly keyPin: string | undefined; readonly isLoopback: boolean },
  ): { readonly ok: boolean };
  offerTargets(): readonly string[];
  readonly isUnreadable: boolean;
  /** Whether any device has a grant, which names the port. */
  readonly isPaired: boolean;
  port: number;
}

export interface HomeListenerOptions {
  readonly devices: ListenerDevices;
  /** What the home is called. */
  readonly name: () => string;
  readonly onProblem: (line: string) => void;
  /** The addresses to listen at, besides this computer's own loopback. */
  readonly addresses?: (() => readonly string[]) | undefined;
  readonly connected: (socket: WebSocket, stream: Writable, device: LinkDevice) => void;
}

/** Listens for devices only while one is paired or could join, at loopback and at each address that links name. */
export class HomeListener {
  readonly #options: HomeListenerOptions;
  readonly #servers = new Map<string, HomeServer>();
  #reconciled: Promise<void> = Promise.resolve();
  #isClosed = false;

  constructor(options: HomeListenerOptions) {
    this.#options = options;
  }

  listening(): readonly string[] {
    return [...this.#servers.keys()];
  }

  /** Resolves once the listener fits what is paired. */
  async settled(): Promise<void> {
    await this.#reconciled;
  }

  /** Follows what is paired and where this computer can be reached, one change at a time. */
  follow(): void {
    this.#reconciled = this.#reconciled
      .then(() => this.#reconcile())
      .catch((error: unknown) => {
        this.#options.onProblem(`stopped following pairing: ${errorWords(error)}`);
      });
  }

  /** Takes no more connections. */
  async stop(): Promise<void> {
    this.#isClosed = true;
    await this.#reconciled;
    for (const server of this.#servers.values()) server.stop();
  }

  endAll(): void {
    for (const server of this.#servers.values()) server.endAll();
    this.#servers.clear();
  }

  async #reconcile(): Promise<void> {
    if (this.#isClosed) return;
    const { devices } = this.#options;
    const { port } = devices;
    const wanted = devices.any() ? this.#wantedAddresses() : [];
    for (const [address, server] of this.#servers) {
      if (wanted.includes(address)) continue;
      this.#servers.delete(address);
      server.stop();
    }
    for (const address of wanted) {
      // It had to take another port, and listens there everywhere by now.
      if (devices.port !== port) return;
      if (!this.#servers.has(address)) await this.#listen(address);
    }
  }

  #wantedAddresses(): readonly string[] {
    const { devices, addresses = () => devices.offerTargets(), onProblem } = this.#options;
    const offered = addresses().filter((address) => {
      const isEvery = /^(?:0\.0\.0\.0|\[::\])(?::|$)/.test(address);
      if (isEvery) {
        onProblem('not listening: The connection never listens on every address at once. Choose one.');
      }
      // Names lead to addresses that stand here as well.
      return !isEvery && /^(?:\[|[\d.]+:)/.test(address);
    });
    return [...new Set([`127.0.0.1:${devices.port}`, ...offered])];
  }

  async #listen(
    address: string,
    waits: readonly number[] = this.#options.devices.isPaired ? TAKEN_WAITS_MS : [],
  ): Promise<void> {
    const { devices, onProblem, connected } = this.#options;
    const server = new HomeServer({
      identities: [devices.identity()],
      // A list that can't be read says of nobody that they were removed.
      admit: (request) => (devices.isUnreadable ? 503 : devices.admit(shownPin(request)) ? 0 : 401),
      connected: (socket, request) => {
        const device = devices.admit(shownPin(request));
        if (device) connected(socket, request.socket, device);
        else socket.terminate();
      },
      request: (request, response) => void this.#claim(request, response),
    });
    try {
      const { host, port } = splitDialAddress(address) ?? { host: address, port: devices.port };
      await server.listen(host, port);
      this.#servers.set(address, server);
    } catch (error) {
      server.endAll();
      const isTaken = error instanceof Error && 'code' in error && error.code === 'EADDRINUSE';
      const [wait, ...later] = waits;
      if (isTaken && this.#servers.size === 0) {
        if (wait === undefined) return this.#listenElsewhere();
        await delay(wait);
        return this.#isClosed ? undefined : this.#listen(address, later);
      }
      // An address of a network that this computer has just left.
      onProblem(`not listening at ${address}: ${errorWords(error)}`);
    }
  }

  /** Another program has the port: the home takes a free one, which its links and its welcomes name from then on. */
  async #listenElsewhere(): Promise<void> {
    const { devices } = this.#options;
    const free = new HomeServer({
      identities: [],
      admit: () => 404,
      connected: () => {},
      request: () => {},
    });
    devices.port = await free.listen('127.0.0.1', 0).finally(() => free.endAll());
    await this.#reconcile();
  }

  async #claim(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const answer = (status: number, body: object) => {
      const text = JSON.stringify(body);
      response.writeHead(status, { 'content-type': 'application/json', connection: 'close' }).end(text);
    };
    if (request.headers.origin !== undefined) return answer(403, {});
    if (request.method !== 'POST' || request.url !== CLAIM_PATH) return answer(404, {});
    const claim = await bodyOf(request);
    const { remoteAddress = '', localAddress } = request.socket;
    // This computer can also be reached from itself by its address in a network.
    const isLoopback = /^(?:::ffff:)?127\.|^::1$/.test(remoteAddress) || remoteAddress === localAddress;
    try {
      const outcome = this.#options.devices.claim(claim, { keyPin: shownPin(request), isLoopback });
      answer(outcome.ok ? 200 : 409, { ...outcome, ...(outcome.ok && { name: this.#options.name() }) });
    } catch (error) {
      this.#options.onProblem(`a device could not join: ${errorWords(error)}`);
      answer(500, {});
    }
  }
}

async function bodyOf(request: IncomingMessage): Promise<unknown> {
  try {
    return JSON.parse((await readBoundedBody(request, CLAIM_BYTES)).toString('utf8'));
  } catch {
    return;
  }
}
