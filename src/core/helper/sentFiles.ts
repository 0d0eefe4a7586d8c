import { createHash } from 'node:crypto';
import { type FileHandle, open, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { COPIED_END_BYTES, PLACED_COPY_CHUNK_BYTES } from '../../shared/link/placedWork.ts';
import type { WorkOrderRequest, WorkOrderResponse } from '../../shared/link/workOrders.ts';
import { unlessMissing } from '../common/unlessMissing.ts';

type HomeCopy = WorkOrderRequest<'amx:session:copy'>[0]['from'];
type SentFiles = WorkOrderResponse<'amx:session:copy'>;

/** Copies of the project's skills, which are made anew for each conversation and are no part of its record. */
const NOT_SENT = 'project-skills';

/**
 * What the home's copy of a folder lacks, in one piece. A file that was written anew since, shorter or longer, is sent from its start:
 * the end of the copy tells.
 */
export async function sentFiles(folder: string, from: HomeCopy): Promise<SentFiles> {
  const copies = new Map(from.map((copy) => [copy.name, copy]));
  const files: SentFiles['files'] = [];
  let left = PLACED_COPY_CHUNK_BYTES;
  for (const name of await filesIn(folder)) {
    const file = await unlessMissing(open(join(folder, name), 'r'));
    if (!file) continue;
    try {
      const { size } = await file.stat();
      const copy = copies.get(name);
      const offset = copy && (await goesOn(file, size, copy)) ? copy.offset : 0;
      if (copy && offset === size) continue;
      if (left === 0) return { files, more: true };
      const buffer = Buffer.alloc(Math.min(left, size - offset));
      const { bytesRead } = await file.read(buffer, 0, buffer.length, offset);
      left -= bytesRead;
      files.push({ name, offset, size, data: buffer.subarray(0, bytesRead).toString('base64') });
      if (offset + bytesRead < size) return { files, more: true };
    } finally {
      await file.close();
    }
  }
  return { files, more: false };
}

/** Whether the copy is still the file's beginning. */
async function goesOn(
  file: FileHandle,
  size: number,
  { offset, endDigest }: HomeCopy[number],
): Promise<boolean> {
  if (size < offset) return false;
  if (endDigest === undefined) return true;
  const start = Math.max(0, offset - COPIED_END_BYTES);
  const buffer = Buffer.alloc(offset - start);
  await file.read(buffer, 0, buffer.length, start);
  return createHash('sha256').update(buffer).digest('hex') === endDigest;
}

/** The plain files, by their way below the folder, in a fixed order. Links lead elsewhere, and aren't followed. */
async function filesIn(folder: string, way = ''): Promise<readonly string[]> {
  const entries = (await unlessMissing(readdir(join(folder, way), { withFileTypes: true }))) ?? [];
  const found: string[] = [];
  for (const entry of entries.toSorted((one, other) => (one.name < other.name ? -1 : 1))) {
    const name = way === '' ? entry.name : `${way}/${entry.name}`;
    if (entry.isDirectory() && name !== NOT_SENT) found.push(...(await filesIn(folder, name)));
    else if (entry.isFile() && !name.endsWith('.tmp')) found.push(name);
  }
  return found;
}
