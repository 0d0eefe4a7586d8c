import { mkdir, realpath, rename } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { digestOf } from '../common/digest.ts';
import { wayInto } from '../common/pathWithin.ts';
import { writePiece } from './bundles.ts';

export interface FilePiece {
  readonly name: string;
  readonly offset: number;
  /** Of the whole file. */
  readonly size: number;
  /** Base64. */
  readonly data: string;
}

/**
 * Takes a piece of a file that the home brings. Once it is whole, it stands under its name in the folder. A link that a crewmate put on
 * the way leads it nowhere else.
 */
export async function receiveFile(folder: string, scratch: string, piece: FilePiece): Promise<void> {
  const { name, offset, size, data } = piece;
  const partial = join(scratch, 'incoming', digestOf([folder, name]).slice(0, 24));
  await writePiece(partial, offset, data);
  if (offset + Buffer.byteLength(data, 'base64') < size) return;
  const place = join(folder, name);
  await mkdir(dirname(place), { recursive: true, mode: 0o700 });
  const [top, parent] = await Promise.all([realpath(folder), realpath(dirname(place))]);
  if (parent !== top && wayInto(top, parent) === undefined)
    throw new Error(`${name} leads out of its folder.`);
  await rename(partial, place);
}
