// Takes the connections of the tasks' commands, in a process of its own: they are answered in time also while the core is
// held up, and a flood of them never holds it up.

import { chmodSync } from 'node:fs';
import { createServer, type Socket } from 'node:net';
import { CHANNEL_BYTES } from '../../../shared/axi/channel.ts';

const sockets = new Map<number, Socket>();
const LINE_END = Buffer.from('\n');
let count = 0;

const server = createServer((socket) => {
  count += 1;
  const id = count;
  const pieces: Buffer[] = [];
  let size = 0;
  let isAsked = false;
  sockets.set(id, socket);
  socket.on('error', () => {});
  socket.on('close', () => {
    sockets.delete(id);
    if (isAsked) process.send?.({ id, gone: true });
  });
  socket.on('data', (piece) => {
    if (isAsked) return;
    size += piece.length;
    if (size > CHANNEL_BYTES) {
      socket.destroy();
      return;
    }
    pieces.push(Buffer.from(piece));
    // One request ends with its line.
    if (!pieces.at(-1)?.subarray(-1).equals(LINE_END)) return;
    isAsked = true;
    process.send?.({ id, request: Buffer.concat(pieces).toString('utf8') });
  });
});

process.on('message', (message: { listen?: string; id?: number; reply?: string }) => {
  if (message.listen !== undefined) {
    const path = message.listen;
    server.listen(path, () => {
      // Its folder is closed to others already.
      if (process.platform !== 'win32') chmodSync(path, 0o600);
      process.send?.({ listening: true });
    });
  } else if (message.id !== undefined) sockets.get(message.id)?.end(message.reply ?? '');
});
process.on('disconnect', () => process.exit());
