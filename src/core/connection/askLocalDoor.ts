import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TLSSocket } from 'node:tls';
import { isRecord } from '../../shared/common/isRecord.ts';
import { dialPinned, type PostOptions, postOver } from './pinnedSocket.ts';

/** The door's files, in an owner-only folder: whoever reads them is this account. */
export const LOCAL_DOOR_FILES = { door: 'door', run: 'run' } as const;
/** Shows the door's key. */
export const KEY_HEADER = 'x-ambrovex-key';

/** Which run of the app has the door open. */
export interface DoorRun {
  readonly pid: number;
  readonly startedAt: string;
}

export interface ReadDoor {
  readonly address: string;
  readonly key: string;
  readonly pin: string;
  readonly run: DoorRun;
}

/** No app has its door open here. */
export class NoLocalDoorError extends Error {
  override readonly name = 'NoLocalDoorError';

  constructor() {
    super('Ambrovex does not run here now.');
  }
}

/** What the folder says of the door; nothing while no run has one. Read without a schema: commands start with this. */
export function readLocalDoor(folder: string): ReadDoor | undefined {
  const door = recordIn(join(folder, LOCAL_DOOR_FILES.door));
  const run = recordIn(join(folder, LOCAL_DOOR_FILES.run));
  const { address, key, pin } = door;
  const { pid, startedAt } = run;
  if (typeof address !== 'string' || typeof key !== 'string' || typeof pin !== 'string') return;
  if (!Number.isInteger(pid) || typeof startedAt !== 'string') return;
  return { address, key, pin, run: { pid: Number(pid), startedAt } };
}

function recordIn(path: string): Readonly<Record<string, unknown>> {
  try {
    const saved: unknown = JSON.parse(readFileSync(path, 'utf8'));
    return isRecord(saved) ? saved : {};
  } catch {
    return {};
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
