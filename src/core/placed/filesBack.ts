/*
 * Carries files that a call saved in the evidence folder here over to the computer where the
 * crewmate works. The folder is listed before and after the call, and what is new or changed goes
 * over in base64 pieces, one file after another. The answer is given last, so the paths it names,
 * rewritten to the folder there, point to files already sent.
 */
import { open, readdir, stat } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { PLACED_COPY_CHUNK_BYTES } from '../../shared/link/placedWork.ts';
import { unlessMissing } from '../common/unlessMissing.ts';
import type { WorkComputers } from './workComputers.ts';

interface Places {
  readonly deviceId: string;
  readonly task: string;
  /** The task's evidence folder here, and there. */
  readonly here: string;
  readonly there: string;
}

/** Runs a call of a crewmate's that can save files of its evidence here, brings them there, and names them by their place there. */
export async function withFilesBack(
  computers: Pick<WorkComputers, 'ask' | 'throughBreaks'>,
  { deviceId, task, here, there }: Places,
  signal: AbortSignal,
  call: () => Promise<{ readonly ok: true; readonly text: string }>,
): Promise<{ readonly ok: true; readonly text: string }> {
  const before = await filesIn(here);
  const { ok, text } = await call();
  for (const [name, changed] of await filesIn(here)) {
    // Size and modification time together tell a change: `1200 5000` before and `1200 9000` after
    // is sent again. A new file has no entry before, so it is sent too.
    if (before.get(name) === changed) continue;
    await computers.throughBreaks(deviceId, signal, () =>
      piecesOf(join(here, name), (piece) =>
        computers.ask(deviceId, 'amx:session:bring-file', {
          ...{ task, folder: 'evidence', name },
          ...piece,
        }),
      ),
    );
  }
  return { ok, text: text.replaceAll(here, there) };
}

async function piecesOf(
  path: string,
  send: (piece: {
    readonly offset: number;
    readonly size: number;
    readonly data: string;
  }) => Promise<unknown>,
): Promise<void> {
  const file = await open(path, 'r');
  try {
    const { size } = await file.stat();
    let offset = 0;
    // The check comes after the send, so an empty file still makes one piece, with size 0 and no
    // data. Otherwise the other side would never hear of it.
    do {
      const piece = Buffer.alloc(Math.min(PLACED_COPY_CHUNK_BYTES, size - offset));
      await file.read(piece, 0, piece.length, offset);
      await send({ offset, size, data: piece.toString('base64') });
      offset += piece.length;
    } while (offset < size);
  } finally {
    await file.close();
  }
}

/** The files of a folder, each with what changes when it is written anew. */
async function filesIn(folder: string): Promise<ReadonlyMap<string, string>> {
  const entries = (await unlessMissing(readdir(folder, { recursive: true, withFileTypes: true }))) ?? [];
  const files = entries
    .filter((entry) => entry.isFile())
    .map(({ name, parentPath }) => join(parentPath, name));
  // Names are relative and use `/` on every system, since they are sent to a computer that may
  // separate folders differently.
  const found = files.map(async (path) => {
    const { size, mtimeMs } = await stat(path);
    return [relative(folder, path).replaceAll(sep, '/'), `${size} ${mtimeMs}`] as const;
  });
  return new Map(await Promise.all(found));
}
