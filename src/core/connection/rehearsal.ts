import { opened } from './dialHome.ts';
import { HomeServer } from './homeServer.ts';
import { createKeyIdentity } from './keyIdentity.ts';
import { dialPinned, webSocketOver } from './pinnedSocket.ts';

/**
 * Makes one connection from this process to itself. The first of a process takes far longer than any other, so this one is
 * made while nobody waits.
 */
export async function rehearseConnection(): Promise<void> {
  const identity = createKeyIdentity();
  const server = new HomeServer({
    identities: [identity],
    admit: () => 0,
    connected: (socket) => socket.terminate(),
    request: (_, response) => response.destroy(),
  });
  try {
    const port = await server.listen('127.0.0.1', 0);
    const socket = await dialPinned({ address: `127.0.0.1:${port}`, homeKey: identity.pin });
    (await opened(webSocketOver(socket))).terminate();
  } finally {
    server.endAll();
  }
}
