import type { TLSSocket } from 'node:tls';
import WebSocket from 'ws';
import { HOME_DIAL_TIMEOUT_MS } from './pinnedSocket.ts';

/** The path on which devices speak with their home. */
export const CONNECTION_PATH = '/connection';

/** The largest frame: a message with eight pictures takes 56 MB. */
export const FRAME_BYTES = 64 * 1024 * 1024;

/** Opens the frames' connection on a checked socket. */
export function webSocketOver(socket: TLSSocket, headers: Readonly<Record<string, string>> = {}): WebSocket {
  return new WebSocket(`wss://home.ambrovex.invalid${CONNECTION_PATH}`, {
    createConnection: () => socket,
    handshakeTimeout: HOME_DIAL_TIMEOUT_MS,
    maxPayload: FRAME_BYTES,
    perMessageDeflate: false,
    followRedirects: false,
    // A long push is pinged once for each of its pieces.
    maxPendingAutoPongs: 0,
    headers,
  } as WebSocket.ClientOptions);
}
