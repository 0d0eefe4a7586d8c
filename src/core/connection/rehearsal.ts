/*
 * Starts a home server on loopback, lets a home link in the same process dial it, and waits until
 * the link reports its catch-up. One key identity serves both ends: the server holds it and the
 * link pins it. Link and server are closed again before the promise resolves.
 */
import type { HomeFrame } from '../../shared/link/frames.ts';
import type { DeviceGrant } from '../../shared/records/device.ts';
import { addressKind } from '../common/addressKind.ts';
import { opened } from './dialHome.ts';
import { webSocketOver } from './frameSocket.ts';
import { HomeLink } from './homeLink.ts';
import { HomeServer } from './homeServer.ts';
import { createKeyIdentity } from './keyIdentity.ts';
import { LinkClient } from './linkClient.ts';
import { dialPinned } from './pinnedSocket.ts';

const WELCOME: HomeFrame = {
  ...{ t: 'welcome', protocolVersion: '', epoch: '', seq: 0, catchUp: 'reload', access: 'read' },
  ...{ changes: [], addresses: [], name: '' },
};
const WAIT_MS = 5_000;

/**
 * Makes one connection from this process to itself. The first of a process takes far longer than any other, so this one is
 * made while nobody waits.
 */
export async function rehearseConnection(): Promise<void> {
  // Its result is dropped; the call is here for its first run.
  addressKind('::1');
  const identity = createKeyIdentity();
  const server = new HomeServer({
    identities: [identity],
    admit: () => 0,
    connected: (socket, { socket: stream }) => {
      // Whatever is heard gets the same welcome.
      const heard = (client: LinkClient) => client.send(WELCOME);
      new LinkClient(socket, {
        ...{ device: undefined, stream, now: Date.now, pingMs: WAIT_MS, heard, ended: () => {} },
      });
    },
    request: (_, response) => response.destroy(),
  });
  // Port 0 lets the system pick a free one, so the server must listen before the grant can name
  // the address.
  const address = `127.0.0.1:${await server.listen('127.0.0.1', 0)}`;
  const grant: DeviceGrant = {
    ...{ deviceId: '', kind: 'view', at: address, homeKey: identity.pin, key: '', cert: '' },
  };
  const { promise: welcomed, resolve } = Promise.withResolvers<void>();
  const link = new HomeLink({
    ...{ grant, as: 'view', now: Date.now, onPush: () => {}, onCatchUp: () => resolve() },
    dial: async () => ({
      socket: await opened(webSocketOver(await dialPinned({ address, homeKey: identity.pin }))),
    }),
  });
  // The timer resolves the same promise as the catch-up, so a connection that never comes ends the
  // wait after 5 seconds instead of rejecting.
  const late = setTimeout(resolve, WAIT_MS);
  link.start();
  await welcomed;
  clearTimeout(late);
  await link.close();
  server.endAll();
}
