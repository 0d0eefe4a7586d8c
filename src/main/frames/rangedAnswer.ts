import { open, stat } from 'node:fs/promises';
import type { AddressAnswer } from '../webview/webview.ts';

/** A file that is read a piece at a time. */
export interface RangedFile {
  readonly size: number;
  /** Some of the bytes from an offset on; none past the end. */
  readonly read: (offset: number) => Promise<Uint8Array>;
}

const PIECE_BYTES = 1024 * 1024;

/**
 * Answers what a request's Range header asks of a file, which may be less than it asked: whoever plays a recording asks
 * on from there, and the recording is never read whole. Without the header it is.
 */
export async function rangedAnswer(
  { size, read }: RangedFile,
  type: string,
  range: string | undefined,
): Promise<AddressAnswer> {
  const headers = { 'content-type': type, 'accept-ranges': 'bytes' };
  const asked = range === undefined ? undefined : /^bytes=(\d*)-(\d*)$/.exec(range.trim());
  if (!asked || (!asked[1] && !asked[2])) return { headers, body: await readWhole(size, read) };
  const [, from = '', to = ''] = asked;
  const start = from ? Number(from) : Math.max(0, size - Number(to));
  const end = from && to ? Math.min(Number(to), size - 1) : size - 1;
  if (start > end) return { status: 416, headers: { 'content-range': `bytes */${size}` }, body: '' };
  const body = (await read(start)).subarray(0, end - start + 1);
  const covered = `bytes ${start}-${start + body.length - 1}/${size}`;
  return { status: 206, headers: { ...headers, 'content-range': covered }, body };
}

/** A file of this computer; nothing for what is no file. */
export async function fileOnDisk(path: string): Promise<RangedFile | null> {
  const found = await stat(path).catch(() => undefined);
  if (!found?.isFile()) return null;
  return {
    size: found.size,
    read: async (offset) => {
      const file = await open(path);
      try {
        const { buffer, bytesRead } = await file.read(Buffer.alloc(PIECE_BYTES), 0, PIECE_BYTES, offset);
        return buffer.subarray(0, bytesRead);
      } finally {
        await file.close();
      }
    },
  };
}

async function readWhole(size: number, read: RangedFile['read']): Promise<Uint8Array> {
  const pieces: Uint8Array[] = [];
  for (let offset = 0; offset < size; ) {
    const piece = await read(offset);
    if (piece.length === 0) break;
    pieces.push(piece);
    offset += piece.length;
  }
  return Buffer.concat(pieces);
}
