/*
 * Runs a loopback server for this computer's windows and commands, and holds the dialling side for
 * windows. Opening it makes a fresh key and identity, starts listening, and then writes the
 * address, key and pin to a file in the folder. A dialler sends that key back as a header, and
 * both connections and posted commands are checked against it. Closing removes the file and ends
 * the server.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto';
import { rmSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { join } from 'node:path';
import type { Writable } from 'node:stream';
import type { WebSocket } from 'ws';
import { writeOwnerOnlyFile } from '../common/ownerOnlyFile.ts';
import { type DoorRun, dialDoor, KEY_HEADER, LOCAL_DOOR_FILES } from './askLocalDoor.ts';
import { opened } from './dialHome.ts';
import { webSocketOver } from './frameSocket.ts';
import { HomeServer } from './homeServer.ts';
import { createKeyIdentity } from './keyIdentity.ts';
import { CLAIM_PATH } from './pinnedSocket.ts';

export interface LocalDoorOptions {
  readonly folder: string;
  readonly run: DoorRun;
  /** Takes a window's connection, with what carries its frames. */
  readonly connected: (socket: WebSocket, stream: Writable) => void;
  /** Answers the captain's own command, once its key was checked. */
  readonly command: (request: IncomingMessage, response: ServerResponse) => void;
}

/** How this computer's own windows and commands reach the core that runs here. The key is new at each run. */
export class LocalDoor {
  readonly #server: HomeServer;
  readonly #folder: string;
  readonly address: string;

  private constructor(server: HomeServer, folder: string, address: string) {
    this.#server = server;
    this.#folder = folder;
    this.address = address;
  }

  static async open({ folder, run, connected, command }: LocalDoorOptions): Promise<LocalDoor> {
    // 32 random bytes become 64 hex characters, all ASCII, so the key's length in characters is
    // also its length in bytes. showsKey relies on that.
    const key = randomBytes(32).toString('hex');
    const identity = createKeyIdentity();
    const server = new HomeServer({
      identities: [identity],
      admit: (request) => (showsKey(request, key) ? 0 : 401),
      connected: (socket, { socket: stream }) => connected(socket, stream),
      request: (request, response) => {
        const refusal = refusalOf(request, key);
        if (refusal) refuse(request, response, ...refusal);
        else command(request, response);
      },
    });
    // Port 0 lets the system pick a free one, so the address is known only once listening has
    // begun. The door file has to be written after this.
    const address = `127.0.0.1:${await server.listen('127.0.0.1', 0)}`;
    writeOwnerOnlyFile(join(folder, LOCAL_DOOR_FILES.run), JSON.stringify(run));
    writeOwnerOnlyFile(
      join(folder, LOCAL_DOOR_FILES.door),
      JSON.stringify({ address, key, pin: identity.pin }),
    );
    return new LocalDoor(server, folder, address);
  }

  close(): void {
    // The door file goes first, so that no new dialler finds an address that is about to end. With
    // force, a file that is already missing is no error.
    rmSync(join(this.#folder, LOCAL_DOOR_FILES.door), { force: true });
    this.#server.endAll();
  }
}

/**
 * The first match wins: a GET with a wrong key gets 405, not 401. Undefined lets the command
 * through.
 */
function refusalOf(request: IncomingMessage, key: string): readonly [number, string] | undefined {
  if (request.headers.origin !== undefined) return [403, 'No web page reaches this door.'];
  if (request.url === CLAIM_PATH) return [404, 'Nothing is paired here.'];
  if (request.method !== 'POST') return [405, 'The command posts its request.'];
  if (!showsKey(request, key)) {
    return [401, 'This key opens nothing now: Ambrovex started again since it was read.'];
  }
  return;
}

function refuse(request: IncomingMessage, response: ServerResponse, status: number, words: string): void {
  // The body is read and dropped, because 'end' doesn't come while nobody consumes it, and the
  // answer waits for 'end'.
  request.resume();
  request.once('end', () => {
    response
      .writeHead(status, { 'content-type': 'text/plain; charset=utf-8', connection: 'close' })
      .end(`1\nerror: ${words}\ncode: NO_CHANNEL\n`);
  });
}

function showsKey({ headers }: IncomingMessage, key: string): boolean {
  // A missing header turns into the text "undefined", 9 bytes against 64, and fails on length.
  // timingSafeEqual throws on unequal lengths, so the length is compared first.
  const shown = Buffer.from(String(headers[KEY_HEADER]));
  return shown.length === key.length && timingSafeEqual(shown, Buffer.from(key));
}

/**
 * Held weakly, so an entry doesn't keep a finished connection in memory.
 */
const runs = new WeakMap<WebSocket, DoorRun>();

/** Opens a window's connection to the core that runs here. */
export async function dialLocalDoor(folder: string): Promise<WebSocket> {
  const { socket, door } = await dialDoor(folder);
  const connection = await opened(webSocketOver(socket, { [KEY_HEADER]: door.key }));
  runs.set(connection, door.run);
  return connection;
}

/** Which run a connection reached that was opened that way. */
// Waits for a window beside a command that runs the app.
export function localDoorRunOf(socket: WebSocket): DoorRun | undefined {
  return runs.get(socket);
}
