import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TLSSocket } from 'node:tls';
import { z } from 'zod';
import { dialPinned, type PostOptions, postOver } from './pinnedSocket.ts';

/** The door's files, in an owner-only folder: whoever reads them is this account. */
export const LOCAL_DOOR_FILES = { door: 'door', run: 'run' } as const;
/** Shows the door's key. */
export const KEY_HEADER = 'x-ambrovex-key';

const doorSchema = z.object({ address: z.string(), key: z.string().length(64), pin: z.string() });
const runSchema = z.object({ pid: z.int(), startedAt: z.string() });
export type DoorRun = Readonly<z.infer<typeof runSchema>>;

export interface ReadDoor extends Readonly<z.infer<typeof doorSchema>> {
  readonly run: DoorRun;
}

/** No app has its door open here. */
export class NoLocalDoorError extends Error {
  override readonly name = 'NoLocalDoorError';

  constructor() {
    super('Ambrovex does not run here now.');
  }
}

/** What the folder says of the door; nothing while no run has one. */
export function readLocalDoor(folder: string): ReadDoor | undefined {
  try {
    const read = (name: string): unknown => JSON.parse(readFileSync(join(folder, name), 'utf8'));
    if (!existsSync(join(folder, LOCAL_DOOR_FILES.door))) return;
    return {
      ...doorSchema.parse(read(LOCAL_DOOR_FILES.door)),
      run: runSchema.parse(read(LOCAL_DOOR_FILES.run)),
    };
  } catch {
    return;
  }
}

/** Asks the app that runs here as the captain's own command, and answers what it says. */
export async function askLocalDoor(folder: string, request: object, options?: PostOptions): Promise<string> {
  const { socket, door } = await dialDoor(folder);
  return (await postOver(socket, '/command', request, { [KEY_HEADER]: door.key }, options)).text;
}

/** A connection on which nothing was said yet. An app that was killed leaves its door's files behind. */
export async function dialDoor(
  folder: string,
): Promise<{ readonly socket: TLSSocket; readonly door: ReadDoor }> {
  const door = readLocalDoor(folder);
  if (!door) throw new NoLocalDoorError();
  try {
    return { socket: await dialPinned({ address: door.address, homeKey: door.pin }), door };
  } catch {
    throw new NoLocalDoorError();
  }
}
