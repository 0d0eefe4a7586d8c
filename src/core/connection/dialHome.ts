import type WebSocket from 'ws';
import type { DeviceGrant } from '../../shared/records/device.ts';
import { webSocketOver } from './frameSocket.ts';
import { HomeOutOfReachError, HomeRefusalError } from './linkErrors.ts';
import { dialPinned } from './pinnedSocket.ts';

/** Tries the address that answered last, and then each that is known. */
export async function dialHome(
  { at, also = [], homeKey, key, cert }: DeviceGrant,
  reachedAt: string = at,
  signal?: AbortSignal,
): Promise<DialledHome> {
  let last: unknown = new HomeOutOfReachError('The home has no address.');
  for (const address of new Set([reachedAt, at, ...also])) {
    try {
      const socket = await dialPinned({ address, homeKey, identity: { key, cert }, signal });
      return { socket: await opened(webSocketOver(socket)), address };
    } catch (error) {
      signal?.throwIfAborted();
      // The home itself answered: no other address of its will say anything else.
      if (error instanceof HomeRefusalError) throw error;
      last = error;
    }
  }
  throw last;
}

export interface DialledHome {
  readonly socket: WebSocket;
  /** The address that answered; nothing where somebody else made the connection. */
  readonly address?: string;
}

export async function opened(socket: WebSocket): Promise<WebSocket> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  socket.once('open', resolve);
  socket.once('error', reject);
  socket.once('unexpected-response', (_, response) => {
    reject(
      new HomeRefusalError(`The home refused the connection (${response.statusCode}).`, response.statusCode),
    );
    response.destroy();
  });
  try {
    await promise;
    return socket;
  } catch (error) {
    socket.on('error', () => {});
    socket.terminate();
    throw error;
  }
}
