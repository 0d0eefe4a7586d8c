import type { X509Certificate } from 'node:crypto';
import { constants } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { createServer, type Server } from 'node:https';
import type { Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import { createSecureContext, type TLSSocket } from 'node:tls';
import { type WebSocket, WebSocketServer } from 'ws';
import { CONNECTION_PATH, FRAME_BYTES } from './frameSocket.ts';
import { type KeyIdentity, pinOfCertificate } from './keyIdentity.ts';
import { nameOfKey } from './pinnedSocket.ts';

/** So long somebody may take to say who they are. */
const HANDSHAKE_MS = 10_000;
/** So many connections may be open that haven't shown a paired key. Whoever makes more loses the oldest of them. */
const STRANGERS_MAX = 256;

export interface HomeServerOptions {
  /** The keys that this computer answers for, the present one first. */
  readonly identities: readonly KeyIdentity[];
  /** Answers 0 to let the connection in, and else the status that refuses it. */
  readonly admit: (request: IncomingMessage) => number;
  readonly connected: (socket: WebSocket, request: IncomingMessage) => void;
  readonly request: (request: IncomingMessage, response: ServerResponse) => void;
}

/** One listener that speaks TLS alone, shows the key that the dialler names, and lets frames through only once `admit` agrees. */
export class HomeServer {
  readonly #server: Server;
  readonly #sockets: WebSocketServer;
  readonly #open = new Set<Duplex>();
  /** Those that nobody has admitted, by where they come from. */
  readonly #strangers = new Map<string, Socket>();

  constructor(options: HomeServerOptions) {
    const contexts = new Map(
      options.identities.map(({ pin, key, cert }) => [nameOfKey(pin), createSecureContext({ key, cert })]),
    );
    const [present] = options.identities;
    this.#server = createServer({
      key: present?.key,
      cert: present?.cert,
      minVersion: 'TLSv1.3',
      // Whoever resumes a session shows no certificate.
      secureOptions: constants.SSL_OP_NO_TICKET,
      requestCert: true,
      rejectUnauthorized: false,
      SNICallback: (name, answer) => answer(null, contexts.get(name)),
      handshakeTimeout: HANDSHAKE_MS,
      headersTimeout: HANDSHAKE_MS,
      requestTimeout: HANDSHAKE_MS,
      connectionsCheckingInterval: HANDSHAKE_MS,
    });
    this.#sockets = new WebSocketServer({
      noServer: true,
      clientTracking: false,
      maxPayload: FRAME_BYTES,
      perMessageDeflate: false,
      maxPendingAutoPongs: 0,
    } as ConstructorParameters<typeof WebSocketServer>[0]);
    this.#server.on('connection', (socket: Socket) => this.#meet(socket));
    this.#server.on('tlsClientError', (_, socket) => socket.destroy());
    this.#server.on('request', options.request);
    this.#server.on('upgrade', (request: IncomingMessage, socket: Duplex, head: Buffer) => {
      socket.on('error', () => {});
      const refusal = refusalOf(request) || options.admit(request);
      if (refusal !== 0) {
        socket.end(`HTTP/1.1 ${refusal} \r\nConnection: close\r\nContent-Length: 0\r\n\r\n`);
        return;
      }
      this.#strangers.delete(placeOf(request.socket));
      this.#sockets.handleUpgrade(request, socket, head, (opened) => options.connected(opened, request));
    });
  }

  /** Listens at exactly this address, and answers the port: 0 asks for a free one. */
  async listen(host: string, port: number): Promise<number> {
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    this.#server.once('error', reject);
    this.#server.listen({ host, port, exclusive: true }, resolve);
    await promise;
    this.#server.off('error', reject);
    this.#server.on('error', () => {});
    const bound = this.#server.address();
    return typeof bound === 'object' && bound ? bound.port : port;
  }

  /** Takes no more connections. Those that are open go on until somebody ends them. */
  stop(): void {
    this.#server.close();
  }

  endAll(): void {
    this.#server.close();
    for (const socket of this.#open) socket.destroy();
  }

  #meet(socket: Socket): void {
    const place = placeOf(socket);
    this.#open.add(socket);
    this.#strangers.set(place, socket);
    socket.on('error', () => {});
    socket.once('close', () => {
      this.#open.delete(socket);
      if (this.#strangers.get(place) === socket) this.#strangers.delete(place);
    });
    if (this.#strangers.size <= STRANGERS_MAX) return;
    for (const [oldest, stranger] of this.#strangers) {
      this.#strangers.delete(oldest);
      stranger.destroy();
      return;
    }
  }
}

function placeOf({ remoteAddress, remotePort }: Socket): string {
  return `${remoteAddress} ${remotePort}`;
}

/** A web page can open connections to this computer too: its browser says so. */
function refusalOf({ headers, url }: IncomingMessage): number {
  if (headers.origin !== undefined) return 403;
  return url === CONNECTION_PATH ? 0 : 404;
}

/** The pin of the key that the other end proved to have. */
export function shownPin({ socket }: IncomingMessage): string | undefined {
  try {
    const certificate: X509Certificate | undefined = (socket as TLSSocket).getPeerX509Certificate();
    return certificate && pinOfCertificate(certificate);
  } catch {
    return;
  }
}
