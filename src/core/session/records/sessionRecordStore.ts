import { createHash } from 'node:crypto';
import { appendFile, type FileHandle, open, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { makeOwnerOnlyFolder } from '../../common/ownerOnlyFile.ts';
import { pathSegment } from '../../common/pathSegment.ts';
import { QueueOfOne } from '../../common/queueOfOne.ts';
import { unlessMissing } from '../../common/unlessMissing.ts';
import { parseEntry } from './sessionFile.ts';

export type RecordEntry = Readonly<Record<string, unknown>>;

/** What a pass did: there was nothing to copy, bytes were added, or the source no longer extends the copy. */
export type MirrorOutcome =
  | { readonly kind: 'no-source' }
  | { readonly kind: 'copied'; readonly bytes: number }
  | { readonly kind: 'diverged' };

export interface RecordIndex {
  /** Every complete line, in order. */
  readonly entries: readonly RecordEntry[];
  readonly byUuid: ReadonlyMap<string, RecordEntry>;
  /** The bytes of a last line that is still being written. */
  readonly partial: Buffer;
}

/** What a pass remembers of its copy, so that the next one reads only what was added. */
interface CopyState {
  readonly inode: number;
  readonly size: number;
  /** The digest of the copy's last block. */
  readonly end: string;
}

const BLOCK_BYTES = 64 * 1_024;
const LINE_BREAK = 0x0a;

/**
 * The app's own copies of the conversations that another program records and sweeps away: each grows byte for
 * byte with its source, and beside it lies a file of stamps that only the app writes.
 */
export class SessionRecordStore {
  readonly #folder: string;
  readonly #copies = new Map<string, CopyState>();
  readonly #indexes = new Map<string, GrowingIndex>();
  /** What grows a file and what reads one whole never overlap: bytes would be added twice, or missed. */
  readonly #queue = new QueueOfOne();

  constructor(folder: string) {
    this.#folder = folder;
  }

  /** Throws for an id that names no file in this folder. */
  transcriptPath(id: string): string {
    return this.#fileOf(id, '.jsonl');
  }

  sidecarPath(id: string): string {
    return this.#fileOf(id, '.served.jsonl');
  }

  async has(id: string): Promise<boolean> {
    return (await sizeOf(this.transcriptPath(id))) !== undefined;
  }

  /** Brings the copy up to date. What the source no longer holds stays in it. */
  mirror(id: string, source: string | null): Promise<MirrorOutcome> {
    return this.#queue.run(async () => {
      const file = source === null ? undefined : await openExisting(source);
      if (file === undefined) return { kind: 'no-source' };
      try {
        return await this.#grow(id, file);
      } finally {
        await file.close();
      }
    });
  }

  async entries(id: string): Promise<readonly RecordEntry[]> {
    return (await this.index(id)).entries;
  }

  index(id: string): Promise<RecordIndex> {
    return this.#queue.run(async () => {
      const held = this.#indexes.get(id);
      if (held) return held;
      const index = new GrowingIndex();
      index.add(await contentOf(this.transcriptPath(id)));
      this.#indexes.set(id, index);
      return index;
    });
  }

  release(id: string): void {
    this.#indexes.delete(id);
  }

  /** Appends a stamp, on a line of its own also behind one that a crash cut short. */
  stamp(id: string, record: object): Promise<void> {
    return this.#queue.run(async () => {
      makeOwnerOnlyFolder(this.#folder);
      const path = this.sidecarPath(id);
      const line = `${JSON.stringify(record)}\n`;
      await appendFile(path, (await endsTorn(path)) ? `\n${line}` : line, { mode: 0o600 });
    });
  }

  /** The stamps, oldest first. */
  async sidecar(id: string): Promise<readonly RecordEntry[]> {
    const index = new GrowingIndex();
    index.add(await contentOf(this.sidecarPath(id)));
    return index.entries;
  }

  #fileOf(id: string, ending: string): string {
    if (pathSegment(id) !== id) throw new Error(`${JSON.stringify(id)} is no conversation's id`);
    return join(this.#folder, id + ending);
  }

  async #grow(id: string, source: FileHandle): Promise<MirrorOutcome> {
    const path = this.transcriptPath(id);
    const copied = (await sizeOf(path)) ?? 0;
    const { size, ino: inode } = await source.stat();
    if (size < copied || !(await this.#extends(id, source, inode, copied))) return { kind: 'diverged' };
    const added = await read(source, copied, size - copied);
    if (added.length > 0 || copied === 0) {
      makeOwnerOnlyFolder(this.#folder);
      try {
        await appendFile(path, added, { mode: 0o600 });
      } catch (error) {
        // A full disk may have taken a part of them, which the next pass goes on behind.
        this.release(id);
        throw error;
      }
      this.#indexes.get(id)?.add(added);
    }
    const end = digest(await lastBlock(source, copied + added.length));
    this.#copies.set(id, { inode, size: copied + added.length, end });
    return { kind: 'copied', bytes: added.length };
  }

  /** Compares everything once, and from then on the last block, unless the source is another file. */
  async #extends(id: string, source: FileHandle, inode: number, copied: number): Promise<boolean> {
    const known = this.#copies.get(id);
    if (known?.inode === inode && known.size === copied) {
      if (known.end === digest(await lastBlock(source, copied))) return true;
    }
    const copy = await openExisting(this.transcriptPath(id));
    if (copy === undefined) return true;
    try {
      for (let at = 0; at < copied; at += BLOCK_BYTES) {
        const length = Math.min(BLOCK_BYTES, copied - at);
        if (!(await read(source, at, length)).equals(await read(copy, at, length))) return false;
      }
      return true;
    } finally {
      await copy.close();
    }
  }
}

class GrowingIndex implements RecordIndex {
  readonly entries: RecordEntry[] = [];
  readonly byUuid = new Map<string, RecordEntry>();
  partial: Buffer = Buffer.alloc(0);

  add(bytes: Buffer): void {
    const text = Buffer.concat([this.partial, bytes]);
    const end = text.lastIndexOf(LINE_BREAK) + 1;
    for (const line of text.toString('utf8', 0, end).split('\n')) this.#addLine(line);
    // A copy, so that the unfinished line alone is held and not all that was read with it.
    this.partial = Buffer.alloc(text.length - end);
    text.copy(this.partial, 0, end);
  }

  #addLine(line: string): void {
    const entry = parseEntry(line);
    if (entry === undefined) return;
    this.entries.push(entry);
    if (typeof entry.uuid === 'string') this.byUuid.set(entry.uuid, entry);
  }
}

async function endsTorn(path: string): Promise<boolean> {
  const file = await openExisting(path);
  if (file === undefined) return false;
  try {
    const { size } = await file.stat();
    return size > 0 && (await read(file, size - 1, 1)).at(0) !== LINE_BREAK;
  } finally {
    await file.close();
  }
}

function lastBlock(file: FileHandle, size: number): Promise<Buffer> {
  const length = Math.min(BLOCK_BYTES, size);
  return read(file, size - length, length);
}

function digest(bytes: Buffer): string {
  return createHash('sha256').update(bytes).digest('hex');
}

/** Exactly the bytes that are there, which may be fewer while the file is being written. */
async function read(file: FileHandle, position: number, length: number): Promise<Buffer> {
  const buffer = Buffer.alloc(length);
  let filled = 0;
  while (filled < length) {
    const { bytesRead } = await file.read(buffer, filled, length - filled, position + filled);
    if (bytesRead === 0) break;
    filled += bytesRead;
  }
  return buffer.subarray(0, filled);
}

async function openExisting(path: string): Promise<FileHandle | undefined> {
  return unlessMissing(open(path, 'r'));
}

async function sizeOf(path: string): Promise<number | undefined> {
  return (await unlessMissing(stat(path)))?.size;
}

async function contentOf(path: string): Promise<Buffer> {
  return (await unlessMissing(readFile(path))) ?? Buffer.alloc(0);
}
