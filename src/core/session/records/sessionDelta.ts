import type { FileHandle } from 'node:fs/promises';

/** The bytes of a last line that is still being written. */
export interface SessionDeltaTail {
  readonly bytes: number;
}

/** What a file holds from an offset on. */
export interface SessionDelta {
  /** The complete lines, at most about as many as `DELTA_BYTES` hold. */
  readonly lines: readonly string[];
  /** Just after the last of them. */
  readonly offset: number;
  readonly tail: SessionDeltaTail;
}

/** How much is read at once, so that a long conversation is never held whole. */
const DELTA_BYTES = 1024 * 1024;
const LINE_BREAK = 0x0a;

/** The complete lines that follow the offset; none when nothing was completed since. */
export async function readSessionDelta(file: FileHandle, offset: number): Promise<SessionDelta> {
  for (let length = DELTA_BYTES; ; length *= 2) {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, offset);
    const end = buffer.subarray(0, bytesRead).lastIndexOf(LINE_BREAK) + 1;
    // A line longer than what was read is read again with more of it.
    if (end === 0 && bytesRead === length) continue;
    const lines = end === 0 ? [] : buffer.toString('utf8', 0, end - 1).split('\n');
    return { lines, offset: offset + end, tail: { bytes: bytesRead - end } };
  }
}

/** The offset just after the last complete line of the first `size` bytes. */
export async function sessionCompleteOffset(file: FileHandle, size: number): Promise<number> {
  const block = Buffer.alloc(Math.min(size, DELTA_BYTES));
  for (let end = size; end > 0; ) {
    const start = Math.max(0, end - block.length);
    const { bytesRead } = await file.read(block, 0, end - start, start);
    const found = block.subarray(0, bytesRead).lastIndexOf(LINE_BREAK);
    if (found !== -1) return start + found + 1;
    end = start;
  }
  return 0;
}
