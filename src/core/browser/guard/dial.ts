import { createConnection, type Socket } from 'node:net';

/** Opens a connection to an address; rejects when nothing there takes it. */
export type Connect = (address: string, port: number) => Promise<Socket>;

const DIAL_LIMIT_MS = 10_000;

export const connectBySystem: Connect = (address, port) => {
  const { promise, resolve, reject } = Promise.withResolvers<Socket>();
  const socket = createConnection({ host: address, port });
  const timer = setTimeout(() => {
    // On a busy thread the connection can be there, and not told yet.
    setImmediate(() => {
      if (socket.connecting) socket.destroy(new Error('It did not answer in time.'));
    });
  }, DIAL_LIMIT_MS);
  socket.once('connect', () => {
    clearTimeout(timer);
    socket.setNoDelay(true);
    socket.off('error', reject);
    resolve(socket);
  });
  socket.once('error', reject);
  socket.once('close', () => clearTimeout(timer));
  return promise;
};
